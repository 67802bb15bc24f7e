/*
 * Decodes the macroblocks of one picture into memory that the caller provides. decode sets the
 * state that the other methods share and walks through the macroblocks in order: readMacroblock
 * reads types, vectors and coefficients and writes the samples, and markers give a known place
 * again after damage. What is lost is concealed. The infos serve vectors and intra prediction as
 * neighbours within the picture and later, as those of a reference, bidirectional pictures.
 * packetStart_ limits both uses of neighbours to the packet in work.
 */
#include "codecs/video/mpeg4/VopDecoder.h"

#include <algorithm>
#include <bit>

#include "codecs/dct/IntegerIdct.h"

namespace codecs::mpeg4 {
namespace {

// Types of macroblocks, by the rows of their code tables.
enum Type : int { Inter, InterNewQuantiser, InterFour, Intra, IntraNewQuantiser };

int readQuantiserChange(BitReader& reader) {
    constexpr int kChanges[4] = {-1, -2, 1, 2};
    return kChanges[reader.read(2)];
}

}  // namespace

bool VopDecoder::decode(const Headers& headers, const Vop& vop, const BitReader& reader,
                        const References& references, const Picture& picture,
                        std::vector<MacroblockInfo>& infos) {
    // Only pointers are kept, so the headers and infos have to live until decode returns.
    headers_ = &headers;
    vop_ = vop;
    reader_ = reader;
    references_ = references;
    infos_ = &infos;
    planes_ = picture.frame();
    // Without a reference, last_ and older_ keep the planes of an earlier picture; references_
    // tells whether they count.
    if (references.last) last_ = references.last->frame();
    if (references.older) older_ = references.older->frame();
    columns_ = picture.width() / 16;
    rows_ = picture.height() / 16;
    const int count = columns_ * rows_;
    infos.resize(static_cast<std::size_t>(count));
    intra_.begin(columns_);
    quantiser_ = vop.quantiser;
    // Has to come after reader_ is set, as it notes the reader's place.
    beginPacket(0);

    bool isWhole = true;
    for (int index = 0; index < count;) {
        // Macroblocks without bits can follow those before a marker.
        const bool canBeMarker = !hasNoBits(index) && isAtMarker();
        // At a marker no macroblock is read in this round; without one, `next` stays at the
        // macroblock that is about to fail.
        int next = canBeMarker ? readMarker() : index;
        if (!canBeMarker && readMacroblock(index)) {
            ++index;
            continue;
        }
        // Only a marker that names the very macroblock expected means that nothing is lost. If it
        // says 44 where 40 is due, 40 to 43 are concealed.
        if (next != index || !canBeMarker) isWhole = false;
        // A marker can also lead back: with a packet from 20 on and 35 due, one that says 30 has
        // 30 to 34 decoded again. It has to lie behind the start of the packet, though, so that
        // packetStart_ grows with each round and the loop ends.
        if (!canBeMarker || next <= packetStart_) next = findMarker();
        // No marker is left, so the rest of the picture is concealed.
        if (next < 0) next = count;
        conceal(index, next);
        index = next;
        beginPacket(next);
    }
    return isWhole;
}

void VopDecoder::beginPacket(int macroblock) {
    packetStart_ = macroblock;
    // findMarker searches from here, which is already behind the marker of this packet.
    packetByte_ = reader_.byte();
    // Vectors of bidirectional macroblocks are predicted from zero again.
    passes_ = {};
}

// Stuffing up to the next byte, a 0 and then ones, and the marker behind it.
bool VopDecoder::isAtMarker() const {
    const std::uint64_t window = reader_.window();
    // 1 to 8 bits. Three bits into a byte it is 5, and they have to be 01111; on a byte boundary
    // it is a whole byte, 01111111.
    const int stuffing = 8 - static_cast<int>(reader_.bit() % 8);
    if (window >> (64 - stuffing) != (1u << (stuffing - 1)) - 1) return false;
    // The count has to match exactly: one zero more is no marker of this picture.
    return std::countl_zero(window << stuffing) == vop_.markerZeros() && !reader_.isBeyondEnd();
}

// The macroblock that follows a marker; -1 where there can't be one.
int VopDecoder::readMarker() {
    // With a whole byte of stuffing the reader stands on a byte boundary already, so one bit is
    // skipped first to make align go over the rest.
    reader_.skip(1);
    reader_.align();
    reader_.skip(vop_.markerZeros() + 1);
    return headers_->readPacketHeader(reader_, vop_, quantiser_);
}

// Damage is found some way behind it, so this begins where the packet does.
int VopDecoder::findMarker() {
    const std::span data = reader_.data();
    for (std::size_t at = packetByte_; at + 3 < data.size(); ++at) {
        // A quick test before a reader is made: markers begin on a byte and have at least 16
        // zeros.
        if (data[at] != 0 || data[at + 1] != 0) continue;
        BitReader there(data, at);
        if (std::countl_zero(there.window()) != vop_.markerZeros()) continue;
        there.skip(vop_.markerZeros() + 1);
        int quantiser = 0;
        const int macroblock = headers_->readPacketHeader(there, vop_, quantiser);
        // Refuses -1 as well as places that the packet in work has already passed at its start.
        if (macroblock <= packetStart_) continue;
        // Until here only local values have changed, so bits that merely look like a marker leave
        // no trace.
        reader_ = there;
        quantiser_ = quantiser;
        return macroblock;
    }
    return -1;
}

void VopDecoder::conceal(int from, int to) {
    for (int index = from; index < to; ++index) {
        MacroblockInfo& info = (*infos_)[static_cast<std::size_t>(index)];
        // With this mode readIntra doesn't use it as an intra neighbour, and hasNoBits doesn't
        // take it for one that was skipped.
        info = {.motion = {}, .mode = MacroblockInfo::Inter};
        const int column = index % columns_, row = index / columns_;
        const Target target(planes_, column, row);
        // Copies the same place of the last reference, for bidirectional pictures too.
        if (references_.last) {
            predict(last_, column, row, info.motion, 0, target);
            continue;
        }
        // Luma 16 is black in the limited range, and chroma 128 is without colour.
        constexpr std::uint8_t kBlack[3] = {16, 128, 128};
        for (std::size_t p = 0; p < 3; ++p) {
            const int size = p == 0 ? 16 : 8;
            for (int i = 0; i < size; ++i)
                std::fill_n(target.data[p] + i * target.strides[p], size, kBlack[p]);
        }
    }
}

// Where the later reference skipped a macroblock, a bidirectional picture has nothing in the
// stream. Its infos therefore have to cover as many macroblocks as this picture.
bool VopDecoder::hasNoBits(int index) const {
    return vop_.type == VopType::Bidirectional &&
           (*references_.colocated)[static_cast<std::size_t>(index)].mode == MacroblockInfo::Skipped;
}

bool VopDecoder::readMacroblock(int index) {
    if (reader_.isBeyondEnd()) return false;
    column_ = index % columns_;
    row_ = index / columns_;
    target_ = Target(planes_, column_, row_);
    MacroblockInfo& info = (*infos_)[static_cast<std::size_t>(index)];
    // The vector of infos is used again from picture to picture, so the old motion must go before
    // neighbours look at it.
    info = {};
    hasFieldTransform_ = false;
    if (vop_.type == VopType::Bidirectional) {
        // The predictors of bidirectional vectors start from zero in each row.
        if (column_ == 0) passes_ = {};
        if (!hasNoBits(index)) return readBidirectional(info);
        // The motion is still zero, so this copies the older reference.
        predict(older_, column_, row_, info.motion, 0, target_);
        return true;
    }
    return readIntraOrInter(info);
}

// ---- Pictures that others refer to ----

bool VopDecoder::readIntraOrInter(MacroblockInfo& info) {
    const bool isIntraPicture = vop_.type == VopType::Intra;
    // Stuffing is eight zeros and a 1. In a predicted picture the 0 of a macroblock that isn't
    // skipped stands in front, which makes ten bits of value 1.
    const int stuffing = isIntraPicture ? 9 : 10;
    while (reader_.peek(stuffing) == 1 && !reader_.isBeyondEnd()) reader_.skip(stuffing);
    if (!isIntraPicture && reader_.readBit()) {
        predict(last_, column_, row_, info.motion, 0, target_);
        return true;
    }
    constexpr Type kIntraTypesOf[2] = {Intra, IntraNewQuantiser};
    // In the order of the rows of kInterTypes, which isn't that of the enum: code 13 is row 3,
    // IntraNewQuantiser.
    constexpr Type kInterTypesOf[5] = {Inter, Intra, InterNewQuantiser, IntraNewQuantiser, InterFour};
    const int code = reader_.readCode(isIntraPicture ? kIntraTypeTable : kInterTypeTable);
    // The last code, stuffing, has no type: 8 / 4 or 20 / 4 would be beyond the arrays above.
    if (code < 0 || code >= (isIntraPicture ? 8 : 20)) return false;
    const Type type = isIntraPicture ? kIntraTypesOf[code / 4] : kInterTypesOf[code / 4];
    const bool isIntra = type == Intra || type == IntraNewQuantiser;
    const bool hasPrediction = isIntra && reader_.readBit();
    const int luma = reader_.readCode(kLumaPatternTable);
    if (luma < 0) return false;
    // Six bits, the highest for block 0. In an inter macroblock a luma value of 15 becomes 0; with
    // code % 4 = 2 the pattern is 000010, and only block 4 has coefficients.
    const int pattern = (isIntra ? luma : 15 - luma) << 2 | code % 4;
    // Decided by the quantiser before the change on the next line, so the two can't be swapped.
    const bool isDcApart = quantiser_ < vop_.dcThreshold;
    if (type == InterNewQuantiser || type == IntraNewQuantiser) changeQuantiser(readQuantiserChange(reader_));
    if (headers_->vol().interlaced && (isIntra || pattern != 0)) hasFieldTransform_ = reader_.readBit();

    info.mode = isIntra ? MacroblockInfo::Intra : MacroblockInfo::Inter;
    if (isIntra) return readIntra(pattern, hasPrediction, isDcApart);
    readVectors(info, type);
    predict(last_, column_, row_, info.motion, vop_.rounding, target_);
    addResidual(pattern);
    return true;
}

bool VopDecoder::readIntra(int pattern, bool hasPrediction, bool isDcApart) {
    const auto isIntra = [this](int column, int row) {
        const int index = row * columns_ + column;
        // The column is tested by itself, since column -1 would give the index of the last
        // macroblock in the row above.
        return column >= 0 && row >= 0 && index >= packetStart_ &&
               (*infos_)[static_cast<std::size_t>(index)].mode == MacroblockInfo::Intra;
    };
    intra_.beginMacroblock(column_, row_, quantiser_, isIntra(column_ - 1, row_),
                           isIntra(column_ - 1, row_ - 1), isIntra(column_, row_ - 1));
    const Matrix* const matrix = headers_->vol().hasMatrices ? &headers_->vol().intraMatrix : nullptr;
    Block levels;
    for (int block = 0; block < 6; ++block) {
        const int dcScale = (block < 4 ? kLumaDcScale : kChromaDcScale)[quantiser_];
        // Comes before the levels are read, because the direction it finds can choose their scan
        // order.
        const IntraPrediction::Prediction prediction = intra_.predict(block, dcScale);
        levels.values.fill(0);
        levels.topHalf = true;
        if (isDcApart) {
            const int size =
                block < 4 ? reader_.readCode(kLumaDcSizeTable) : reader_.readCode(kChromaDcSizeTable);
            if (size < 0) return false;
            if (size > 0) {
                const int value = reader_.read(size);
                // A first bit of 1 means a positive value: with size 3, 101 is 5, while 010 is 2 -
                // 8 + 1 = -5.
                levels.values[0] =
                    static_cast<std::int16_t>(value >> (size - 1) ? value : value - (1 << size) + 1);
            }
            // One more bit follows long values and carries nothing that is used here.
            if (size > 8) reader_.skip(1);
        }
        if (pattern >> (5 - block) & 1) {
            const bool isFromAbove = prediction.from == IntraPrediction::From::Above;
            const auto& order = !hasPrediction || vop_.alternateVerticalScan ? scan()
                                : isFromAbove                                ? kHorizontal
                                                                             : kVertical;
            if (!readIntraLevels(reader_, order, isDcApart, levels)) return false;
        }
        // Also for blocks without coefficients: they still get the prediction and serve later
        // ones. It works on levels, so scaling has to wait until after it.
        intra_.complete(block, dcScale, prediction, hasPrediction, levels);
        scaleIntraBlock(quantiser_, dcScale, matrix, levels);
        std::ptrdiff_t stride;
        std::uint8_t* const to = blockAt(block, stride);
        Mpeg4IntegerIdctStore(levels.values.data(), levels.topHalf, to, stride);
    }
    return true;
}

// Where a block begins. With a transform by fields the upper ones are the even rows.
std::uint8_t* VopDecoder::blockAt(int block, std::ptrdiff_t& stride) const {
    // Blocks 0 to 3 are luma, 4 and 5 the two chroma planes.
    const auto plane = static_cast<std::size_t>(std::max(block - 3, 0));
    stride = target_.strides[plane];
    std::uint8_t* const to = target_.data[plane];
    if (plane > 0) return to;
    // Block 2 begins at row 8, or at row 1 with a transform by fields, where each block then takes
    // every second row. This needs the stride before it is doubled.
    const std::ptrdiff_t down = block / 2 * (hasFieldTransform_ ? stride : 8 * stride);
    if (hasFieldTransform_) stride *= 2;
    return to + down + block % 2 * 8;
}

// Adds to the samples that stand in the target, so the prediction has to be written before. A
// pattern of 0 reads and changes nothing.
void VopDecoder::addResidual(int pattern) {
    const Matrix* const matrix = headers_->vol().hasMatrices ? &headers_->vol().interMatrix : nullptr;
    Block coefficients;
    for (int block = 0; block < 6; ++block) {
        if (!(pattern >> (5 - block) & 1)) continue;
        readInterBlock(reader_, scan(), quantiser_, matrix, coefficients);
        std::ptrdiff_t stride;
        std::uint8_t* const to = blockAt(block, stride);
        Mpeg4IntegerIdctAdd(coefficients.values.data(), coefficients.topHalf, to, stride);
    }
}

// ---- Vectors ----

void VopDecoder::readVectors(MacroblockInfo& info, int type) {
    Motion& motion = info.motion;
    if (type == InterFour) {
        motion.kind = Motion::Four;
        // Each vector is stored before the next one is read, as blocks 1 to 3 are predicted from
        // those before them.
        for (int block = 0; block < 4; ++block)
            motion.vectors[static_cast<std::size_t>(block)] =
                readVector(predictVector(motion, block), vop_.fcodeForward);
        return;
    }
    if (headers_->vol().interlaced && reader_.readBit()) {
        for (std::uint8_t& source : motion.sources) source = static_cast<std::uint8_t>(reader_.read(1));
        // Both fields start from the same predictor. It counts in rows of the frame, so y is
        // halved for a field.
        const Vector predictor = predictVector(motion, 0);
        for (Vector& field : motion.fields)
            field = readVector({predictor.x, predictor.y / 2}, vop_.fcodeForward);
        const auto& [top, bottom] = motion.fields;
        const int sum = top.x + bottom.x;
        motion.kind = Motion::Fields;
        // The mean in x, where a half left over makes the result odd: 4 and 5 give 4 | 1 = 5. In
        // y, field rows count double, so the mean of 2 * 3 and 2 * 4 is just the sum, 7.
        motion.vectors.fill({sum >> 1 | (sum & 1), top.y + bottom.y});
        return;
    }
    motion = Motion::one(readVector(predictVector(motion, 0), vop_.fcodeForward));
}

Vector VopDecoder::readVector(Vector predictor, int fcode) {
    const auto read = [&](int from) {
        // A code that doesn't exist counts as no difference.
        int value = std::max(reader_.readCode(kVectorTable), 0);
        if (value > 0) {
            const bool isNegative = reader_.readBit();
            // Each code covers a range that the extra bits divide: with fcode 2, code 3 stands for
            // 5 or 6, and a bit of 1 gives (2 << 1) + 1 + 1 = 6.
            if (fcode > 1) value = ((value - 1) << (fcode - 1)) + reader_.read(fcode - 1) + 1;
            if (isNegative) value = -value;
        }
        // What goes too far comes back from the other side.
        const int unused = 32 - 5 - fcode;
        return static_cast<int>(static_cast<unsigned>(from + value) << unused) >> unused;
    };
    const int x = read(predictor.x);
    return {x, read(predictor.y)};
}

// The median of the vectors to the left, above and above right. Within a macroblock with four
// vectors these can be its own, which have to be read already.
Vector VopDecoder::predictVector(const Motion& motion, int block) const {
    const auto of = [this](int column, int row, std::size_t which) -> const Vector* {
        const int index = row * columns_ + column;
        // Without the test of the column, one beyond the right edge would give the first
        // macroblock of the next row.
        if (column < 0 || column >= columns_ || row < 0 || index < packetStart_) return nullptr;
        return &(*infos_)[static_cast<std::size_t>(index)].motion.vectors[which];
    };
    const auto& own = motion.vectors;
    // Blocks 1 and 3 have their left neighbour in the same macroblock; for 0 and 2 it is block 1
    // or 3 of the one before.
    const Vector* const left = block % 2 ? &own[static_cast<std::size_t>(block - 1)]
                                         : of(column_ - 1, row_, static_cast<std::size_t>(block + 1));
    const Vector* const above =
        block < 2 ? of(column_, row_ - 1, static_cast<std::size_t>(block + 2)) : &own[0];
    // The lower blocks have nothing decoded to their right above, except block 2; both take block
    // 1.
    const Vector* const right = block < 2 ? of(column_ + 1, row_ - 1, 2) : &own[1];
    const int count = (left != nullptr) + (above != nullptr) + (right != nullptr);
    if (count == 0) return {};
    // A single neighbour is taken as it is. With two, the third counts as zero: 4, 6 and none give
    // 4.
    if (count == 1) return left ? *left : above ? *above : *right;
    constexpr Vector kNone;
    const Vector a = left ? *left : kNone, b = above ? *above : kNone, c = right ? *right : kNone;
    const auto median = [](int x, int y, int z) {
        return std::max(std::min(x, y), std::min(std::max(x, y), z));
    };
    return {median(a.x, b.x, c.x), median(a.y, b.y, c.y)};
}

// ---- Pictures between two others ----

bool VopDecoder::readBidirectional(MacroblockInfo& info) {
    // In the order of their codes, told by the zeros in front of a 1: 1 is Direct, 0001 is
    // Forward.
    enum { Direct, Interpolated, Backward, Forward };
    // `info` has to be an element of infos_, as its address gives the index for the later
    // reference.
    const auto place = static_cast<std::size_t>(&info - infos_->data());
    const Motion& later = (*references_.colocated)[place].motion;
    int type = Direct, pattern = 0;
    Vector delta;
    std::array<std::uint8_t, 2> sources[2]{};
    bool isField = false;
    // A 1 here is the whole macroblock: direct, without delta or coefficients.
    if (!reader_.readBit()) {
        const bool hasNoPattern = reader_.readBit();
        type = std::countl_zero(reader_.window());
        if (type > Forward) return false;
        reader_.skip(type + 1);
        if (!hasNoPattern) pattern = reader_.read(6);
        // 0 keeps the quantiser, 10 lowers it by 2 and 11 raises it by 2.
        if (type != Direct && pattern != 0 && reader_.readBit()) changeQuantiser(reader_.readBit() ? 2 : -2);
        if (headers_->vol().interlaced) {
            if (pattern != 0) hasFieldTransform_ = reader_.readBit();
            isField = type != Direct && reader_.readBit();
            for (int pass = 0; pass < 2 && isField; ++pass)
                if (type == Interpolated || type == (pass == 0 ? Forward : Backward))
                    for (std::uint8_t& source : sources[pass])
                        source = static_cast<std::uint8_t>(reader_.read(1));
        }
        // Predicted from zero and not kept in passes_, so direct macroblocks leave the predictors
        // of the others alone.
        if (type == Direct) delta = readVector({}, 1);
    }
    Motion forward, backward;
    if (type == Direct) {
        if (later.kind == Motion::Fields)
            predictDirectFields(later, delta, forward, backward);
        else
            predictDirect(later, delta, forward, backward);
    }
    // Forward vectors stand before backward ones in the stream. Each direction has its own
    // predictors, and one that isn't used keeps them.
    if (type == Forward || type == Interpolated)
        forward = readPass(passes_[0], vop_.fcodeForward, isField, sources[0]);
    if (type == Backward || type == Interpolated)
        backward = readPass(passes_[1], vop_.fcodeBackward, isField, sources[1]);
    if (type == Backward) {
        predict(last_, column_, row_, backward, 0, target_);
    } else {
        predict(older_, column_, row_, forward, 0, target_);
        // The mean needs the forward prediction in the target, written just before.
        if (type != Forward) average(last_, column_, row_, backward, target_);
    }
    addResidual(pattern);
    return true;
}

Motion VopDecoder::readPass(Pass& pass, int fcode, bool isField, std::array<std::uint8_t, 2> sources) {
    if (!isField) {
        const Vector vector = readVector(pass.predictors[0], fcode);
        // A frame vector predicts both fields of the next macroblock.
        pass.predictors.fill(vector);
        return Motion::one(vector);
    }
    Motion motion{.sources = sources, .kind = Motion::Fields};
    for (std::size_t i = 0; i < 2; ++i) {
        Vector& predictor = pass.predictors[i];
        motion.fields[i] = readVector({predictor.x, predictor.y / 2}, fcode);
        // Predictors are kept in rows of the frame: a predictor of 10 is used as 5, and a field
        // vector of 6 is stored as 12.
        predictor = {motion.fields[i].x, motion.fields[i].y * 2};
    }
    return motion;
}

// As the later reference moves, on the way to it.
void VopDecoder::predictDirect(const Motion& later, Vector delta, Motion& forward, Motion& backward) const {
    forward.kind = backward.kind = later.kind;
    const auto part = [this](int whole, std::int64_t time) {
        // Cut off towards zero. trd is above 0, which Mpeg4Decoder::decode checks before.
        return static_cast<int>(time * whole / vop_.trd);
    };
    for (std::size_t i = 0; i < 4; ++i) {
        const Vector whole = later.vectors[i];
        Vector& there = forward.vectors[i];
        there = {part(whole.x, vop_.trb) + delta.x, part(whole.y, vop_.trb) + delta.y};
        // x and y are treated apart. With trb 1, trd 3 and a whole of 10, forward is 3; without a
        // delta backward is -20 / 3 = -6, not 3 - 10 = -7. With a delta of 1 it is 4 - 10 = -6.
        backward.vectors[i] = {delta.x ? there.x - whole.x : part(whole.x, vop_.trb - vop_.trd),
                               delta.y ? there.y - whole.y : part(whole.y, vop_.trb - vop_.trd)};
    }
}

void VopDecoder::predictDirectFields(const Motion& later, Vector delta, Motion& forward,
                                     Motion& backward) const {
    forward.kind = backward.kind = Motion::Fields;
    forward.sources = later.sources;
    // Backward, each field comes from the same field of the later reference; forward, from the one
    // that reference used itself.
    backward.sources = {0, 1};
    for (int i = 0; i < 2; ++i) {
        const auto field = static_cast<std::size_t>(i);
        const Vector whole = later.fields[field];
        // The fields of a frame are one field apart in time. With the top field first, a bottom
        // field predicted from a top field is one field further away, so shift is 1; between equal
        // fields it is 0.
        const int shift = vop_.topFieldFirst ? i - later.sources[field] : later.sources[field] - i;
        const int distance = vop_.fieldTrd + shift, place = vop_.fieldTrb + shift;
        const int back = vop_.fieldTrb - vop_.fieldTrd;
        Vector& there = forward.fields[field];
        // With fieldTrd 4, fieldTrb 2 and shift 1, a whole of 10 gives 10 * 3 / 5 = 6 forward and,
        // without a delta, 10 * -2 / 5 = -4 backward.
        there = {whole.x * place / distance + delta.x, whole.y * place / distance + delta.y};
        backward.fields[field] = {delta.x ? there.x - whole.x : whole.x * back / distance,
                                  delta.y ? there.y - whole.y : whole.y * back / distance};
    }
}

}  // namespace codecs::mpeg4
