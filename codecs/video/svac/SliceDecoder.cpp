/*
 * Decodes the macroblocks of one slice into the picture. For each address, run() has begin() find
 * the neighbours, then one of the decode methods reads the elements, predicts the samples and adds
 * the residual, and finish() records what later macroblocks, slices and pictures are predicted
 * from. Elements must be read in the order of the stream, and blocks finished in order, since each
 * may be predicted from those before it. The class is a template over the reader of elements, so
 * one course of decoding serves both ways of coding them. PictureState is shared with the other
 * slices of the picture and keeps count of what is still missing.
 */
#include "codecs/video/svac/SliceDecoder.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/video/svac/Elements.h"
#include "codecs/video/svac/InterPrediction.h"
#include "codecs/video/svac/IntraPrediction.h"
#include "codecs/video/svac/LoopFilter.h"
#include "codecs/video/svac/MotionPrediction.h"

namespace codecs::svac {

namespace {

// In a P picture codes 0 to 3 are inter types and code 4 is intra code 0; in a B picture intra
// begins at 23.
constexpr int kTypesP = 4;  // in front of the intra ones
constexpr int kTypesB = 23;

using Prefer = MotionCache::Prefer;
using Spread = MotionCache::Spread;

// How a macroblock is cut for prediction, and where the cache has what each partition needs.
struct Partition {
    std::size_t entry;
    // Entries lie in rows of four, with the macroblock's own at 5, 6, 9 and 10. Where the upper
    // right isn't decoded yet, the upper left is named instead: the last quarter at 10 has 5,
    // since 7 would lie in the next macroblock.
    std::size_t topRight;
    Prefer prefer;
    Spread spread;
};
constexpr Partition kWhole[] = {{5, 3, Prefer::None, Spread::All}};
constexpr Partition kUpperLower[] = {{5, 3, Prefer::Top, Spread::Right}, {9, 4, Prefer::Left, Spread::Right}};
constexpr Partition kLeftRight[] = {{5, 2, Prefer::Left, Spread::Down},
                                    {6, 3, Prefer::TopRight, Spread::Down}};
constexpr Partition kQuarters[] = {{5, 2, Prefer::None, Spread::Own},
                                   {6, 3, Prefer::None, Spread::Own},
                                   {9, 6, Prefer::None, Spread::Own},
                                   {10, 5, Prefer::None, Spread::Own}};

// How the partitions of each two are predicted. Types of 16x8 and 8x16 blocks take turns.
constexpr SubType kTwoPartitions[][2] = {
    {SubForward, SubForward},   {SubBackward, SubBackward},  {SubForward, SubBackward},
    {SubBackward, SubForward},  {SubForward, SubSymmetric},  {SubBackward, SubSymmetric},
    {SubSymmetric, SubForward}, {SubSymmetric, SubBackward}, {SubSymmetric, SubSymmetric}};

constexpr std::size_t kForward = 0, kBackward = 1;  // lists of B pictures
// B pictures predict forward from the older and backward from the newer reference. P pictures use
// list 0 alone and may name either.
constexpr int kNewer = 0, kOlder = 1;               // reference indices

// Symmetric blocks use both lists, direct ones neither, so the loops in decodeB pass over direct
// blocks and leave their derived vectors alone.
bool uses(SubType type, std::size_t list) {
    return type == SubSymmetric || type == (list == kForward ? SubForward : SubBackward);
}

// Some functions stay functions: copies of them would push each other out of the processor's cache.
template <class Elements>
class SliceDecoder {
public:
    SliceDecoder(PictureState& picture, const PictureParameters& parameters, const SliceHeader& header,
                 Elements elements, Messages& messages)
        : picture_(picture),
          parameters_(parameters),
          header_(header),
          elements_(std::move(elements)),
          messages_(messages),
          kernels_(*picture.kernels),
          format_(picture.frame->format()),
          depth_(format_.bitDepth - 8),
          quantiser_(header.quantiser) {
        const Frame* const newer = header.type != PictureType::I ? picture.references[kNewer] : nullptr;
        const Frame* const older = header.type == PictureType::B ? picture.references[kOlder] : nullptr;
        // A reference that is missing or not needed is replaced by the picture itself, so
        // fetchAhead can follow all three pointers without a test.
        fetched_ = {picture.frame.get(), newer ? newer : picture.frame.get(),
                    older ? older : picture.frame.get()};
    }

    Result run() {
        // Fields may come in pairs. What has more pictures in one packet would hold up everything for hours.
        constexpr std::int64_t kMostPictures = 8;
        const auto most = kMostPictures * static_cast<std::int64_t>(picture_.macroblocks.size());
        // A run of 2 skips two macroblocks and falls to 0. The third then finds 0, is coded, and
        // leaves -1, so a new run is read for the fourth.
        int skipRun = -1;  // macroblocks still to be skipped; below 0 their number is due
        for (int address = header_.firstMacroblock; address >= 0; address = next(address)) {
            // The count is kept in the picture, and next() adds its searches to it.
            if (picture_.decoded++ >= most) return Result::Invalid;
            begin(address);
            // Such a macroblock has no elements in the stream, so neither a skip run nor an end of
            // slice is read for it, and a run that has begun stays as it is.
            const bool isEmpty = header_.layer > 0 && parameters_.hasEmptyLargerLayer &&
                                 picture_.regionOf(address) == PictureState::kBackground;
            Result result = Result::Done;
            if (isEmpty) {
                result = decodeEmpty();
            } else {
                if (header_.type != PictureType::I && skipRun < 0) {
                    // The data may end here in good order, after a coded macroblock. The one just
                    // begun is not finished and so not counted as decoded.
                    if (elements_.isAtEnd()) break;
                    skipRun = elements_.readSkipRun();
                    if (skipRun < 0) return fail(Result::Invalid);
                }
                if (header_.type != PictureType::I && skipRun-- > 0) {
                    result = decodeSkipped();
                } else {
                    // A slice may also end with skipped macroblocks, in which case nothing follows
                    // their run.
                    if (elements_.isAtEnd()) break;
                    result = decodeCoded();
                }
            }
            // Reading past the end may go unnoticed by the decode methods, so it is asked for even
            // after success, and before finish() counts the macroblock.
            if (failed(result) || elements_.isOverrun()) return fail(result);
            // Has to come before the test below: it moves inOrder on, and address == inOrder - 1
            // then says that no macroblock up to this one is missing.
            finish();
            // While the row is still at hand. The next one is predicted from this one as it is. Regions are
            // predicted from all around them, and come in any order.
            if (!picture_.hasRegions && column_ + 1 == picture_.columns && address == picture_.inOrder - 1)
                filterRows(picture_, row_);
            if (!isEmpty && elements_.readSliceEnd()) break;
        }
        // Reached by each way of ending without an error. Macroblocks from earlier slices count as
        // well, since missing belongs to the picture.
        return picture_.missing == 0 ? Result::Done : Result::NotWhole;
    }

private:
    // Damage often shows first as something else than the end of the data that it is.
    Result fail(Result result) const { return elements_.isOverrun() ? Result::OutOfData : result; }

    void begin(int address) {
        // Vectors and luma modes to the left are carried along within the slice.
        const bool isFirst = address == header_.firstMacroblock;
        // One step to the right within a row is cheap. At the end of a row, or after a jump
        // between regions, everything is found anew: with 11 columns, address 11 after 10 is
        // column 0 of row 1.
        if (!isFirst && address == address_ + 1 && column_ + 1 < picture_.columns) {
            ++column_;
            ++macroblock_;
            samples_.moveRight();
            picture_.findNextNeighbours(column_, row_, neighbours_);
        } else {
            column_ = address % picture_.columns;
            row_ = address / picture_.columns;
            macroblock_ = &picture_.macroblocks[static_cast<std::size_t>(address)];
            samples_ = MacroblockSamples(*picture_.frame, column_, row_);
            picture_.findNeighbours(column_, row_, neighbours_);
        }
        address_ = address;
        // For the first macroblock of a slice the left neighbour is hidden, and with it the upper
        // left one. neighbours_ stays complete for the samples around and for reading elements.
        followed_.left = isFirst ? nullptr : neighbours_.left;
        followed_.top = neighbours_.top;
        followed_.topRight = neighbours_.topRight;
        followed_.topLeft = isFirst && neighbours_.left ? nullptr : neighbours_.topLeft;
        // Skipped and empty macroblocks don't set these, yet finish() stores them. What the
        // previous macroblock had must not remain.
        pattern_ = 0;
        chromaMode_ = 0;
        fetchAhead();
        // Needs followed_ as it was set above.
        if (header_.type != PictureType::I) motion_.load(followed_, header_.type == PictureType::B);
    }

    // Rows of a picture lie far apart in memory, so that the processor doesn't see by itself what it will
    // need: the samples further right in this picture, and those in the same place of its references, since
    // most of a scene stands still. Vectors and filters reach a little further down; what they need above is
    // there since the last row.
    void fetchAhead() const {
        const auto fetch = [this](int which, int width, int rows) {
            // What is loaded at once has a row of several macroblocks. Each asks for its share.
            constexpr int kLine = 64;
            // With 8 bits, luma has 16 * 16 / 64 = 4 lines to ask for and chroma of 4:2:0 has 1.
            // Four macroblocks lie in one line, so four in a row ask for 4 different rows each and
            // cover all 16.
            const int share = rows * width / kLine;
            const Plane& plane = picture_.frame->plane(which);
            // The mask works as a remainder because rows is 8 or 16. A quarter of the height is
            // added to reach further down.
            const int row = row_ * rows + rows / 4 + (column_ * share & (rows - 1));
            std::ptrdiff_t at = column_ * width + kLine + row * plane.stride;
            for (int i = 0; i < share; ++i, at += plane.stride)
                for (const Frame* frame : fetched_) {
                    // A hint that can't fault, so places beyond the end of a row or plane need no
                    // test.
                    __builtin_prefetch(frame->plane(which).data + at);
                    asm volatile("");  // else the compiler sees no use in it
                }
        };
        __builtin_prefetch(macroblock_ + 4);
        // Four vectors are kept for each macroblock, hence the factor; these are for the one eight
        // places ahead.
        if (header_.type == PictureType::B && picture_.references[kNewer])
            __builtin_prefetch(picture_.references[kNewer]->motion.data() + 4 * (address_ + 8));
        fetch(0, 16 * format_.sampleSize(), 16);
        if (format_.chroma == Chroma::None) return;
        fetch(1, 8 * format_.sampleSize(), 8 * chromaHalves());
        fetch(2, 8 * format_.sampleSize(), 8 * chromaHalves());
    }

    void finish() {
        // A slice number below firstSlice means that this picture hasn't decoded the macroblock
        // yet. The test must come before the number is overwritten, and a macroblock decoded twice
        // is counted once.
        if (macroblock_->slice < picture_.firstSlice) --picture_.missing;
        // Stops at the first gap, whatever is decoded beyond it.
        if (address_ == picture_.inOrder) ++picture_.inOrder;
        macroblock_->slice = picture_.slice();
        macroblock_->type = type_;
        macroblock_->pattern = static_cast<std::uint8_t>(pattern_);
        macroblock_->quantiser = static_cast<std::uint8_t>(quantiser_);
        macroblock_->chromaMode = static_cast<std::uint8_t>(chromaMode_);
        // isOneBlock_ is set in predictInter, so for an intra macroblock it is left over from an
        // earlier one and mustn't be used.
        macroblock_->isOneBlock = isOneBlock_ && type_ > Intra8x8;
        macroblock_->hasLeft = neighbours_.left != nullptr;
        macroblock_->hasTop = neighbours_.top != nullptr;
        // Inter macroblocks leave a mode for intra neighbours to predict from, and intra ones
        // leave a mark in place of vectors for inter neighbours.
        const bool isIntra = type_ <= Intra8x8;
        if (!isIntra) {
            macroblock_->rightModes.fill(LumaBoth);
            macroblock_->lowerModes.fill(LumaBoth);
        }
        if (isIntra) motion_.setAll({.reference = BlockMotion::kIntra});
        motion_.store(*macroblock_);
        if (header_.type == PictureType::B) return;
        for (std::size_t block = 0; block < 4; ++block) {
            const BlockMotion& from = macroblock_->motion[0][block];
            picture_.frame->motion[static_cast<std::size_t>(address_) * 4 + block] =
                isIntra
                    ? ColocatedMotion{}
                    : ColocatedMotion{from.vector.x, from.vector.y, static_cast<std::int8_t>(from.reference)};
        }
    }

    // The next macroblock of the same region; from the last region, the slice can go on with what lies in
    // none.
    int next(int address) {
        const int end = picture_.columns * picture_.rows;
        // Without regions the addresses simply go up. -1 ends the slice.
        if (picture_.regions.empty()) return address + 1 < end ? address + 1 : -1;
        const std::int32_t region = picture_.regionOf(address);
        const auto find = [&](int from, std::int32_t wanted) {
            // Passing over 640 macroblocks counts as 10 decoded, so long searches use up the limit
            // in run() too.
            constexpr int kAsFast = 64;  // are so many looked at as one is decoded
            const auto begin = picture_.regions.begin() + from;
            const auto at = std::find(begin, picture_.regions.end(), wanted);
            picture_.decoded += (at - begin) / kAsFast;
            return at != picture_.regions.end() ? static_cast<int>(at - picture_.regions.begin()) : -1;
        };
        const int found = find(address + 1, region);
        // What lies in no region comes last: once there, finding no more ends the slice, so the
        // search can't start over again.
        if (found >= 0 || region == PictureState::kBackground || !parameters_.hasBackground ||
            header_.type == PictureType::I)
            return found;
        // From 0, since the background may begin before the region that just ended.
        return find(0, PictureState::kBackground);
    }

    // --- Macroblocks

    // Nothing of it is coded: it lies outside all regions of the larger layer.
    Result decodeEmpty() {
        if (header_.type != PictureType::I) return decodeSkipped();
        type_ = Intra8x8;
        macroblock_->rightModes.fill(LumaBoth);
        macroblock_->lowerModes.fill(LumaBoth);
        // Called wherever no delta is read, so that the reader knows of such macroblocks as well.
        elements_.skipQuantiserDelta();
        return predictFromSmaller();
    }

    Result decodeSkipped() {
        elements_.skipQuantiserDelta();
        if (header_.type == PictureType::B) {
            type_ = BSkipped;
            // Fails when the newer reference is missing.
            return predictDirect() ? predictInter() : Result::Invalid;
        }
        type_ = PSkipped;
        // Clears what load() or the last macroblock left in its own entries, before foretell sets
        // the one vector. No residual follows, and pattern_ stays 0 from begin().
        motion_.setAll({});
        foretell(0, kWhole[0], kNewer);
        return predictInter();
    }

    Result decodeCoded() {
        int code = 0;
        switch (header_.type) {
            case PictureType::I:
                code = elements_.readIntraCode();
                break;
            case PictureType::P:
                code = elements_.readCodeP();
                // In a P picture code 2 is the third inter type, while code 6 goes on as intra
                // code 6 - 4 = 2.
                if (code >= 0 && code < kTypesP) return decodeP(static_cast<MacroblockType>(P16x16 + code));
                code -= kTypesP;
                break;
            case PictureType::B:
                code = elements_.readCodeB(neighbours_);
                if (code >= 0 && code < kTypesB) return decodeB(static_cast<MacroblockType>(BDirect + code));
                code -= kTypesB;
                break;
        }
        // A negative code from the reader stays negative after the subtraction, so one test serves
        // all three types of picture.
        if (code < 0) {
            messages_.tell("invalid mb_type");
            return Result::Invalid;
        }
        return decodeIntra(code);
    }

    // --- Intra

    [[gnu::noinline]] Result decodeIntra(int code) {
        // Code 0 means 4x4 blocks, any other 8x8. The code is needed again when the pattern is
        // read.
        type_ = code == 0 ? Intra4x4 : Intra8x8;
        const bool has4x4 = type_ == Intra4x4;
        int fromSmaller = 0;
        if (header_.layer > 0) {
            fromSmaller = elements_.readFromSmaller();
            if (fromSmaller < 0) return Result::Invalid;
        }
        // From here to the quantiser the order is that of the stream. Prediction can wait, as it
        // needs the modes and not the reader.
        readLumaModes(has4x4, fromSmaller != 0);
        std::array<int, 2> chromaModes{};  // of the upper and the lower blocks
        // With 4:2:2 the upper and the lower half have a mode each, so two are read. Prediction
        // from the smaller layer replaces the modes.
        if (format_.chroma != Chroma::None && fromSmaller == 0) {
            for (int i = 0; i < chromaHalves(); ++i) {
                int& mode = chromaModes[static_cast<std::size_t>(i)];
                mode = elements_.readChromaMode(neighbours_);
                if (mode < 0 || mode > ChromaGrey) {
                    messages_.tell("illegal intra_chroma_pred_mode(%d)", mode);
                    return Result::Invalid;
                }
            }
        }
        // Of the two modes, the upper one is what finish() records.
        chromaMode_ = chromaModes[0];

        pattern_ = elements_.readIntraPattern(code, format_.chroma, neighbours_);
        if (pattern_ < 0) {
            messages_.tell("illegal intra cbp code");
            return Result::Invalid;
        }
        std::array<int, 4> patterns4x4{};
        // Blocks without levels get no pattern of their own and keep 0, so decode4x4Blocks adds
        // nothing to them.
        for (std::size_t block = 0; has4x4 && block < 4; ++block) {
            if (!hasLevels(block)) continue;
            patterns4x4[block] = elements_.readPattern4x4(format_.chroma, neighbours_);
            if (patterns4x4[block] < 0) return Result::Invalid;
        }
        // Must follow the pattern, as a delta comes only with one that isn't 0.
        readQuantiserDelta();

        // Fills the whole macroblock at once, before any residual is added to it.
        if (fromSmaller != 0) {
            const Result result = predictFromSmaller();
            if (failed(result)) return result;
        }
        // Block by block, each predicted and completed in turn, because the next is predicted from
        // its final samples.
        for (std::size_t block = 0; block < 4; ++block) {
            const Result result = has4x4 ? decode4x4Blocks(block, patterns4x4[block], fromSmaller == 0)
                                         : decodeIntra8x8(block, fromSmaller == 0);
            if (failed(result)) return result;
        }
        return decodeChroma(fromSmaller == 0 ? &chromaModes : nullptr);
    }

    // A grid of 4x4 blocks with those of the neighbours to the left and above. A block of 8x8 takes four
    // places.
    void readLumaModes(bool has4x4, bool fromSmaller) {
        for (std::size_t i = 0; i < 4; ++i) {
            // -1 marks a neighbour that isn't there. It is lower than any mode, so it comes out of
            // the minimum below.
            lumaModes_[i + 1][0] = followed_.left ? followed_.left->rightModes[i] : std::int8_t{-1};
            lumaModes_[0][i + 1] = followed_.top ? followed_.top->lowerModes[i] : std::int8_t{-1};
        }
        const int step = has4x4 ? 1 : 2;
        // 16 single blocks, or steps of 4 for the first place of each 8x8 block.
        for (int i = 0; i < 16; i += step * step) {
            // Four blocks of 4x4 in turn make one of 8x8.
            const auto x = static_cast<std::size_t>(1 + (i & 1) + ((i >> 2) & 1) * 2);
            // Places count within each 8x8 block and then over those blocks: i = 6 gives x = 1 + 0
            // + 2 = 3 and y = 1 + 1 + 0 = 2. The 1 in front passes over the neighbours' row and
            // column.
            const auto y = static_cast<std::size_t>(1 + ((i >> 1) & 1) + (i >> 3) * 2);
            // The smaller of both modes is the forecast; if either neighbour is missing, it is
            // LumaBoth. Without modes in the stream the forecast itself is stored.
            int mode = std::min(lumaModes_[y][x - 1], lumaModes_[y - 1][x]);
            if (mode < 0) mode = LumaBoth;
            if (!fromSmaller) mode = elements_.readLumaMode(mode);
            lumaModes_[y][x] = static_cast<std::int8_t>(mode);
            if (!has4x4)
                lumaModes_[y][x + 1] = lumaModes_[y + 1][x] = lumaModes_[y + 1][x + 1] = lumaModes_[y][x];
        }
        for (std::size_t i = 0; i < 4; ++i) {
            // The right column and the lower row are all that later macroblocks look at.
            macroblock_->rightModes[i] = lumaModes_[i + 1][4];
            macroblock_->lowerModes[i] = lumaModes_[4][i + 1];
        }
    }

    // What is there around a block of luma with this size, at this place among its like.
    Sides sidesOf(std::size_t x, std::size_t y, std::size_t count, bool isTopRightInside) const {
        // Inside the macroblock left and upper blocks are done already, so neighbouring
        // macroblocks matter at its borders alone.
        Sides sides;
        sides.left = x > 0 || neighbours_.left;
        sides.top = y > 0 || neighbours_.top;
        // Away from the left border the corner belongs to what is above; on it but further down,
        // to what is to the left; in the first block, to the macroblock across the corner.
        sides.topLeft = x > 0 ? sides.top : y > 0 ? sides.left : neighbours_.topLeft != nullptr;
        // In the upper row it lies in the macroblock above, except for the last block: with 4 in a
        // row, x = 3 looks at the one to the upper right.
        sides.topRight = y > 0           ? isTopRightInside
                         : x + 1 < count ? sides.top
                                         : neighbours_.topRight != nullptr;
        return sides;
    }

    std::size_t lumaMode(std::size_t x, std::size_t y, const Sides& sides) {
        return static_cast<std::size_t>(
            legalMode(lumaModeWithout(lumaModes_[y + 1][x + 1], sides.left, sides.top)));
    }
    int legalMode(int mode) {
        // An illegal mode is reported, but doesn't end the slice: mode 0 takes its place.
        if (mode != kNoMode) return mode;
        messages_.tell("Illegal intra prediction mode");
        return 0;
    }

    Result decodeIntra8x8(std::size_t block, bool isPredicted) {
        const std::size_t x = block % 2, y = block / 2;
        std::uint8_t* const at = samples_.at(0, static_cast<int>(8 * x), static_cast<int>(8 * y));
        if (isPredicted) {
            // In the lower row the left block has a finished one to its upper right; for the right
            // block that place belongs to the next macroblock.
            const Sides sides = sidesOf(x, y, 2, x == 0);
            predictIntra8x8(kernels_.intra8x8[lumaMode(2 * x, 2 * y, sides)], at, samples_.stride(0),
                            format_.sampleSize(), sides);
        }
        // The prediction has to stand in the picture before the residual is added to it.
        return hasLevels(block) ? add8x8(BlockKind::IntraLuma, at, samples_.stride(0), quantiser_)
                                : Result::Done;
    }

    // The four in one block of 8x8.
    Result decode4x4Blocks(std::size_t block, int pattern, bool isPredicted) {
        for (std::size_t i = 0; i < 4; ++i) {
            const std::size_t x = block % 2 * 2 + i % 2, y = block / 2 * 2 + i / 2;
            std::uint8_t* const at = samples_.at(0, static_cast<int>(4 * x), static_cast<int>(4 * y));
            if (isPredicted) {
                // Inside the macroblock, what stands there comes later for the right blocks of each 8x8 one.
                // Only the lower left one has the upper right one there.
                const Sides sides = sidesOf(x, y, 4, i % 2 == 0 || (i == 1 && block == 2));
                predictIntra4x4(kernels_.intra4x4[lumaMode(x, y, sides)], at, samples_.stride(0),
                                format_.sampleSize(), sides);
            }
            // Bit i belongs to block i. Without it the block is its prediction.
            if (!((pattern >> i) & 1)) continue;
            const Result result = elements_.read4x4(levels_);
            if (failed(result)) return result;
            // levels_ and coefficients_ are used again for each block; dequantise clears the
            // latter first.
            kernels_.dequantise4x4(levels_.span(), coefficients_, quantiser_, header_.isField);
            kernels_.addResidual4x4(at, coefficients_, samples_.stride(0));
        }
        return Result::Done;
    }

    Result predictFromSmaller() {
        if (!picture_.smaller) {
            messages_.tell("can not find base layer picture");
            return Result::Invalid;
        }
        // The prefix is needed, since this method hides the free function of the same name.
        svac::predictFromSmaller(kernels_, *picture_.smaller, *picture_.frame, column_, row_);
        return Result::Done;
    }

    // --- Inter

    Result decodeP(MacroblockType type) {
        type_ = type;
        motion_.setAll({});
        const std::span<const Partition> partitions = type == P16x16 ? std::span<const Partition>(kWhole)
                                                      : type == P16x8
                                                          ? std::span<const Partition>(kUpperLower)
                                                      : type == P8x16 ? std::span<const Partition>(kLeftRight)
                                                                      : std::span<const Partition>(kQuarters);
        // All references come before the first vector. readVector takes its reference back out of
        // the cache, and predicting from neighbouring partitions needs theirs.
        for (const Partition& partition : partitions)
            if (!readReference(0, partition)) return Result::Invalid;
        // In order, as the second partition may be predicted from the vector of the first.
        for (const Partition& partition : partitions) readVector(0, partition);
        return completeInter();
    }

    Result decodeB(MacroblockType type) {
        type_ = type;
        // Direct vectors are derived, not read, but a pattern and residual may follow, unlike in a
        // skipped macroblock.
        if (type == BDirect) return predictDirect() ? completeInter() : Result::Invalid;
        motion_.setAll({});
        std::array<SubType, 4> types{};
        std::span<const Partition> partitions = kWhole;
        if (type < BTwoPartitions) {
            types[0] = static_cast<SubType>(type - BForward + int{SubForward});
        } else if (type < B8x8) {
            // Two types for each pair of predictions: index 5 takes pair 5 / 2 = 2, forward then
            // backward, and being odd it lies left and right.
            const int index = type - BTwoPartitions;
            std::copy_n(kTwoPartitions[index / 2], 2, types.begin());
            partitions = index % 2 == 0 ? std::span<const Partition>(kUpperLower) : kLeftRight;
        } else {
            partitions = kQuarters;
            // The four types are read together first. Direct blocks are then filled in, so that
            // their vectors are there when the others are predicted.
            for (SubType& sub : types) sub = elements_.readSubType();
            for (std::size_t block = 0; block < 4; ++block)
                if (types[block] == SubDirect && !predictDirectBlock(block)) return Result::Invalid;
        }
        for (const std::size_t list : {kForward, kBackward}) {
            for (std::size_t i = 0; i < partitions.size(); ++i) {
                if (!uses(types[i], list)) continue;
                // The backward half of a symmetric block isn't in the stream. Its reference is
                // known and its vector follows from the forward one.
                if (types[i] == SubSymmetric && list == kBackward) {
                    setReference(list, partitions[i], kNewer);
                } else if (!readReference(list, partitions[i])) {
                    return Result::Invalid;
                }
            }
        }
        // Forward comes first, since mirrorVector needs the finished forward vector of the same
        // partition.
        for (const std::size_t list : {kForward, kBackward}) {
            for (std::size_t i = 0; i < partitions.size(); ++i) {
                if (!uses(types[i], list)) continue;
                if (types[i] == SubSymmetric && list == kBackward) {
                    mirrorVector(partitions[i]);
                } else {
                    readVector(list, partitions[i]);
                }
            }
        }
        return completeInter();
    }

    // The vector stays at its default until readVector or mirrorVector puts the real one in its
    // place.
    void setReference(std::size_t list, const Partition& partition, int reference) {
        motion_.set(list, partition.entry, {.reference = static_cast<std::int16_t>(reference)},
                    partition.spread);
    }

    bool readReference(std::size_t list, const Partition& partition) {
        const bool isB = header_.type == PictureType::B;
        // The one index that a B picture allows in this list, and what a P picture takes when the
        // stream has no indices.
        const int only = isB && list == kForward ? kOlder : kNewer;
        int reference = only;
        if (!header_.hasNoReferenceIndices) {
            reference = elements_.readReference(isB, motion_.left(list, partition.entry),
                                                motion_.top(list, partition.entry));
            // A P picture may name 0 or 1. In a B picture any index but the expected one is
            // refused, even if it is a valid number.
            if (reference < 0 || reference > kOlder || (isB && reference != only)) return false;
        }
        setReference(list, partition, reference);
        return true;
    }

    void readVector(std::size_t list, const Partition& partition) {
        // Set by readReference or setReference before. The prediction depends on it, through the
        // distances.
        const int reference = motion_.at(list, partition.entry).reference;
        const Vector predicted = motion_.predict(list, partition.entry, partition.topRight, partition.prefer,
                                                 reference, picture_.distances);
        const Vector difference =
            elements_.readDifference(motion_.left(list, partition.entry), motion_.top(list, partition.entry));
        // A sum that leaves 16 bits wraps around: 32767 + 1 becomes -32768.
        BlockMotion motion{{static_cast<std::int16_t>(predicted.x + difference.x),
                            static_cast<std::int16_t>(predicted.y + difference.y)},
                           static_cast<std::int16_t>(reference)};
        // Kept beside the vector because readDifference looks at the differences to the left and
        // above.
        motion.setDifference(difference.x, difference.y);
        motion_.set(list, partition.entry, motion, partition.spread);
    }

    // The prediction is the vector.
    void foretell(std::size_t list, const Partition& partition, int reference) {
        // Prefer::None, whatever the partition says, since nothing is read here that could correct
        // the prediction. No difference is set either.
        const Vector vector = motion_.predict(list, partition.entry, partition.topRight, Prefer::None,
                                              reference, picture_.distances);
        motion_.set(list, partition.entry, {vector, static_cast<std::int16_t>(reference)}, partition.spread);
    }

    // Backward, as far as the way to there is long, the opposite of forward.
    void mirrorVector(const Partition& partition) {
        // Not used for the vector itself, but for the difference recorded below.
        const Vector predicted = motion_.predict(kBackward, partition.entry, partition.topRight,
                                                 partition.prefer, kNewer, picture_.distances);
        const Vector forward = motion_.at(kForward, partition.entry).vector;
        const int factor = picture_.distances.to[0] * picture_.distances.inverse[1];
        const auto mirrored = [&](int v) {
            // A factor of 512 stands for equal ways: 10 gives -((5120 + 256) >> 9) = -10. With 256
            // a forward 5 gives -((1280 + 256) >> 9) = -3. The product is made in 64 bits so that
            // it can't overflow.
            return static_cast<std::int16_t>(-((std::int64_t{v} * factor + 256) >> 9));
        };
        BlockMotion motion{{mirrored(forward.x), mirrored(forward.y)}, kNewer};
        // The stream had no difference here, but later partitions look for one, so it is worked
        // out from what the vector became.
        motion.setDifference(motion.vector.x - predicted.x, motion.vector.y - predicted.y);
        motion_.set(kBackward, partition.entry, motion, partition.spread);
    }

    const ColocatedMotion* colocated(std::size_t block) const {
        // The newer reference must exist; callers test it first. Null means that the block there
        // has no vector to follow.
        const ColocatedMotion& motion =
            picture_.references[kNewer]->motion[static_cast<std::size_t>(address_) * 4 + block];
        return motion.reference >= 0 ? &motion : nullptr;
    }

    // Vectors of a macroblock that has none of its own. False: a reference is missing.
    [[gnu::noinline]] bool predictDirect() {
        motion_.setAll({});
        if (!picture_.references[kNewer]) return false;
        // finish() stores an intra macroblock as four equal entries, so the first block speaks for
        // all. When it has motion, the others have it too and may be followed without a test.
        if (!colocated(0)) {
            foretell(kForward, kWhole[0], kOlder);
            foretell(kBackward, kWhole[0], kNewer);
            return true;
        }
        // Mostly it was one block there, too.
        const ColocatedMotion& first = *colocated(0);
        bool isOne = true;
        for (std::size_t block = 1; block < 4; ++block) isOne &= *colocated(block) == first;
        // One vector for everything lets predictInter make a single block of 16x16 instead of
        // four.
        if (isOne) {
            deriveBlock(0, first, Spread::All);
        } else {
            for (std::size_t block = 0; block < 4; ++block)
                deriveBlock(block, *colocated(block), Spread::Own);
        }
        return true;
    }

    bool predictDirectBlock(std::size_t block) {
        // Other blocks of this macroblock may not need this reference, so it is tested here and
        // not for the whole.
        if (!picture_.references[kNewer]) return false;
        if (const ColocatedMotion* motion = colocated(block)) {
            deriveBlock(block, *motion, Spread::Own);
        } else {
            foretell(kForward, kQuarters[block], kOlder);
            foretell(kBackward, kQuarters[block], kNewer);
        }
        return true;
    }

    // On the way that this block of the newer reference took.
    void deriveBlock(std::size_t block, const ColocatedMotion& motion, Spread spread) {
        // Taken from the reference picture, since the vector was measured by the distances that
        // held there.
        const std::int64_t inverse =
            picture_.references[kNewer]->inverseDistances[static_cast<std::size_t>(motion.reference)];
        const auto part = [&](int v, int distance) {
            // Works on the magnitude and puts the sign back, so that both directions round alike.
            // With an inverse of 4096 and a distance of 2, -8 gives (65536 + 4095) >> 14 = 4 and
            // so -4.
            const auto magnitude = static_cast<int>((std::abs(v) * distance * inverse + inverse - 1) >> 14);
            return v < 0 ? -magnitude : magnitude;
        };
        const auto& to = picture_.distances.to;
        const std::size_t entry = kQuarters[block].entry;
        motion_.set(kForward, entry,
                    {{static_cast<std::int16_t>(part(motion.x, to[kOlder])),
                      static_cast<std::int16_t>(part(motion.y, to[kOlder]))},
                     kOlder},
                    spread);
        // Same vector, scaled by the way to the newer picture and turned round: if both distances
        // are 2, a forward -4 goes with a backward 4.
        motion_.set(kBackward, entry,
                    {{static_cast<std::int16_t>(-part(motion.x, to[kNewer])),
                      static_cast<std::int16_t>(-part(motion.y, to[kNewer]))},
                     kNewer},
                    spread);
    }

    // All of the macroblock moves alike. Skipped ones mostly do, though their blocks are told apart.
    bool isOneBlock() const {
        bool isOne = true;
        // Both lists have to agree in all four blocks; in P pictures the second is alike
        // throughout, as setAll left it.
        for (const std::size_t list : {kForward, kBackward}) {
            const BlockMotion& first = motion_.at(list, MotionCache::kOwn[0]);
            for (std::size_t block = 1; block < 4; ++block)
                isOne &= motion_.at(list, MotionCache::kOwn[block]).isLike(first);
        }
        return isOne;
    }

    [[gnu::noinline]] Result predictInter() {
        isOneBlock_ = isOneBlock();
        for (std::size_t block = 0; block < (isOneBlock_ ? 1 : 4); ++block) {
            const int x = static_cast<int>(block % 2) * 8, y = static_cast<int>(block / 2) * 8;
            // 4:2:0 halves the height of chroma, 4:2:2 doesn't: block 3 at (8, 8) has its chroma
            // at (4, 4) or at (4, 8).
            const int chromaY = format_.chroma == Chroma::Yuv420 ? y / 2 : y;
            const std::array to{samples_.at(0, x, y), samples_.at(1, x / 2, chromaY),
                                samples_.at(2, x / 2, chromaY)};
            // Starts anew for each block. The first list in use puts, and a second one averages
            // with it, so a block that is predicted backward alone is put as well.
            Kernels::Operation operation = Kernels::Put;
            for (const std::size_t list : {kForward, kBackward}) {
                const BlockMotion& motion = motion_.at(list, MotionCache::kOwn[block]);
                if (motion.reference < 0) continue;
                // References are indices into the picture's own list, whichever direction they
                // belong to.
                const Frame* const from = picture_.references[static_cast<std::size_t>(motion.reference)];
                // A stream can name a reference that isn't there, for example after a loss.
                if (!from) return Result::Invalid;
                svac::predictInter(kernels_, *from, column_ * 16 + x, row_ * 16 + y, to,
                                   isOneBlock_ ? Kernels::Luma16x16 : Kernels::Luma8x8, motion.vector,
                                   operation);
                operation = Kernels::Average;
            }
        }
        return Result::Done;
    }

    [[gnu::noinline]] Result completeInter() {
        // Vectors read past the end mean nothing, so no samples are fetched for them.
        if (elements_.isOverrun()) return Result::OutOfData;
        const Result predicted = predictInter();
        if (failed(predicted)) return predicted;
        // Prediction reads no elements, so it can stand between the vectors and the pattern
        // without upsetting the order.
        pattern_ = elements_.readInterPattern(format_.chroma, neighbours_);
        if (pattern_ < 0) {
            messages_.tell("illegal inter cbp");
            return Result::BadCoefficients;
        }
        readQuantiserDelta();
        for (std::size_t block = 0; block < 4; ++block) {
            if (!hasLevels(block)) continue;
            std::uint8_t* const at =
                samples_.at(0, static_cast<int>(block % 2) * 8, static_cast<int>(block / 2) * 8);
            const Result result = add8x8(BlockKind::InterLuma, at, samples_.stride(0), quantiser_);
            if (failed(result)) return result;
        }
        // No modes: predictInter has done chroma along with luma.
        return decodeChroma(nullptr);
    }

    // --- Residuals

    bool hasLevels(std::size_t block) const { return ((pattern_ >> block) & 1) != 0; }
    // Blocks of 8x8 on top of each other in each chroma plane.
    int chromaHalves() const { return format_.chroma == Chroma::Yuv422 ? 2 : 1; }
    void readQuantiserDelta() {
        // Without levels there is nothing to scale, so the stream has no delta and the quantiser
        // stays as it was.
        if (pattern_ == 0 || header_.hasFixedQuantiser) {
            elements_.skipQuantiserDelta();
            return;
        }
        constexpr int kRange = 56;
        const int highest = kRange - 1 + 7 * depth_;
        // Added to the last macroblock's value, and brought back into range by steps of 56. With 8
        // bits the highest is 55, so 54 + 3 = 57 becomes 1; with 10 bits it is 69, and 70 becomes
        // 14. Below 0, -2 becomes 54.
        quantiser_ += elements_.readQuantiserDelta();
        while (quantiser_ < 0) quantiser_ += kRange;
        while (quantiser_ > highest) quantiser_ -= kRange;
    }

    // The quantiser is passed in, as chroma has one of its own.
    Result add8x8(BlockKind kind, std::uint8_t* at, std::ptrdiff_t stride, int quantiser) {
        const Result result = elements_.read8x8(kind, levels_);
        if (failed(result)) return result;
        kernels_.dequantise8x8(levels_.span(), coefficients_, quantiser, header_.isField);
        kernels_.addResidual8x8(at, coefficients_, stride);
        return Result::Done;
    }

    // Without modes the prediction stands there already.
    Result decodeChroma(const std::array<int, 2>* modes) {
        if (format_.chroma == Chroma::None) return Result::Done;
        // Derived after the delta was read, so a change in this macroblock counts for chroma as
        // well.
        const int quantiser = chromaQuantiser(quantiser_, depth_);
        for (int half = 0; half < chromaHalves(); ++half) {
            for (int plane = 1; plane < 3; ++plane) {
                std::uint8_t* const at = samples_.at(plane, 0, 8 * half);
                if (modes) {
                    // The lower half always has the upper one above it, whatever the neighbours
                    // are. The upper right side is then switched off for both halves.
                    Sides sides = sidesOf(0, static_cast<std::size_t>(half), 1, false);
                    sides.topRight = false;
                    const int mode = legalMode(
                        chromaModeWithout((*modes)[static_cast<std::size_t>(half)], sides.left, sides.top));
                    predictIntra8x8(kernels_.intraChroma[static_cast<std::size_t>(mode)], at,
                                    samples_.stride(plane), format_.sampleSize(), sides);
                }
                // Bits 0 to 3 are luma. The upper half has bits 4 and 5 for its two planes, the
                // lower one 6 and 7.
                if (!hasLevels(static_cast<std::size_t>(3 + 2 * half + plane))) continue;
                const Result result = add8x8(BlockKind::Chroma, at, samples_.stride(plane), quantiser);
                if (failed(result)) return result;
            }
        }
        return Result::Done;
    }

    // References, like the ones below: what they point to must outlive the decoder, which lasts
    // for one call of decodeSlice.
    PictureState& picture_;
    const PictureParameters& parameters_;
    const SliceHeader& header_;
    Elements elements_;
    Messages& messages_;
    const Kernels& kernels_;
    // Declared before depth_, which is worked out from it; members are set up in the order they
    // stand here.
    const FrameFormat& format_;
    const int depth_;  // bits above 8
    // Starts with the slice's value and is carried from one macroblock to the next.
    int quantiser_;
    std::array<const Frame*, 3> fetched_;  // whose samples are needed

    // The macroblock in work.
    int address_ = 0;
    int column_ = 0;
    int row_ = 0;
    Macroblock* macroblock_ = nullptr;
    MacroblockSamples samples_;
    // All that is there around the macroblock, for samples, for reading elements and for the flags
    // that finish() stores.
    Neighbours neighbours_;
    Neighbours followed_;  // those that vectors and luma modes are predicted from
    MotionCache motion_;
    MacroblockType type_ = Intra8x8;
    bool isOneBlock_ = false;
    int pattern_ = 0;
    int chromaMode_ = 0;
    // Row 0 and column 0 hold the neighbours' modes, so the block at (x, y) stands at [y + 1][x +
    // 1].
    std::array<std::array<std::int8_t, 5>, 5> lumaModes_{};
    // Working space for one block at a time, shared by luma and chroma.
    Levels levels_;
    Coefficients coefficients_;
};

}  // namespace

Result decodeSlice(PictureState& picture, const PictureParameters& parameters, const SliceHeader& header,
                   const BitReader& data, Messages& messages) {
    // The parameters choose the reader of elements, and its type makes the decoder, so no choice
    // is left to be made for each element.
    if (!parameters.isArithmetic)
        return SliceDecoder(picture, parameters, header, CodeElements(data, messages), messages).run();
    const std::span<const std::uint8_t> bytes = data.bytesAhead();
    // Refused before ArithmeticElements is made, which gets at least two bytes.
    if (bytes.size() < 2) return Result::OutOfData;
    return SliceDecoder(picture, parameters, header, ArithmeticElements(bytes), messages).run();
}

}  // namespace codecs::svac
