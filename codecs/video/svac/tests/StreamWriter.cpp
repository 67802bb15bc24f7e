#include "codecs/video/svac/tests/StreamWriter.h"

#include <algorithm>

#include "codecs/video/svac/tests/ArithmeticSlice.h"
#include "codecs/video/svac/tests/BitWriter.h"
#include "codecs/video/svac/tests/CodeSlice.h"

namespace svactest {
namespace {

constexpr int kDistances = 512;

}  // namespace

// Random choices come from two generators: draw() and chance() use random_, which shapes the
// pictures, while formRandom_ settles only how they are wrapped. The same seed and format
// therefore give the same pictures with or without encryption.
std::vector<std::uint8_t> StreamWriter::write(PictureKind kind, int number, const Picture* source,
                                              const Picture* largerSource) {
    // The previous call moved its buffer out, which leaves out_ in an unspecified state; clearing
    // makes it empty again.
    out_.clear();
    if (formRandom_() % 4 == 0)
        unit(10 + static_cast<int>(formRandom_() % 6), false, {1, 0, 0, 2, 0x80});  // unknown
    const bool key = kind == PictureKind::i;
    // I pictures may also come in units like those of other pictures.
    restarts_ = key && (!layers_[0].newer || source || formRandom_() % 2 == 0);
    if (key && format_.secret.cipher != Cipher::none) securityParameters();
    if (key) sequenceHeader();
    if (key || (!source && !format_.usual && chance(30))) {
        drawParameters(source != nullptr || format_.usual);
        pictureParameters();
    }
    // Drawn once for the whole picture, so that both layers agree on being a field and on its
    // parity.
    field_ = format_.fields && chance(50);
    fieldParity_ = draw(2);
    // The smaller layer has to be finished first, since its coded picture is handed to the larger
    // one.
    const auto smaller = picture(0, kind, number, source, nullptr);
    if (format_.larger) picture(1, kind, number, largerSource, smaller);
    return std::move(out_);
}

std::vector<Shown> StreamWriter::shown() const {
    std::vector<Shown> ordered = shown_;
    // Pictures were added in coding order. The sort has to be stable: both layers of a picture
    // share its number, and the smaller one, added first, must stay in front.
    std::ranges::stable_sort(ordered, {}, &Shown::number);
    return ordered;
}

// The security parameters themselves go out in the clear. A type below sequenceUnit gets the
// secret each time; for the others it is an even draw.
void StreamWriter::unit(int type, bool reference, std::vector<std::uint8_t> payload) {
    // Only some of the units are encrypted: each one tells for itself.
    const bool secretly = type != securityUnit && (type < sequenceUnit || formRandom_() % 2 == 0);
    appendUnit(out_, type, reference, std::move(payload), secretly ? format_.secret : Secret{},
               format_.secret.cipher != Cipher::none && formRandom_() % 3 == 0);
}

void StreamWriter::securityParameters() {
    BitWriter bits;
    const bool authenticated = formRandom_() % 2 == 0;
    bits.flag(true);
    bits.flag(authenticated);
    bits.bits(4, static_cast<unsigned>(format_.secret.cipher));
    if (authenticated) {
        bits.bits(4, 3);  // SHA-256
        bits.bits(4, formRandom_());
        bits.bits(4, 1);
        bits.bits(16, formRandom_());
    }
    unit(securityUnit, true, bits.finish());
}

void StreamWriter::sequenceHeader() {
    BitWriter bits;
    bits.bits(8, 1);
    bits.bits(8, 0);
    bits.number(0);
    bits.bits(2, static_cast<unsigned>(format_.chroma));
    bits.number(format_.depth - 8);
    bits.number(format_.depth - 8);
    // Sizes go out less one, so 6 columns are written as 5. They are those of the smaller layer;
    // the larger one is told by a flag alone.
    bits.number(format_.columns - 1);
    bits.number(format_.rows - 1);
    bits.flag(!format_.fields);
    bits.flag(format_.regions);
    bits.flag(format_.larger);
    const bool more = formRandom_() % 2 == 0;
    bits.flag(more);
    if (more) timing(bits);
    unit(sequenceUnit, true, bits.finish());
}

// Nothing of it matters to pictures.
void StreamWriter::timing(BitWriter& bits) {
    const bool rate = formRandom_() % 2 == 0;
    bits.flag(rate);
    if (rate) {
        bits.bits(32, 1);
        bits.bits(32, 50);
        bits.flag(true);
    }
    const bool buffers = formRandom_() % 2 == 0;
    bits.flag(buffers);
    if (buffers) {
        const int count = static_cast<int>(formRandom_() % 3);
        bits.number(count);
        bits.bits(8, formRandom_());
        // One pair more than the number written: a count of 2 is followed by three pairs, a count
        // of 0 by one.
        for (int i = 0; i <= count; ++i) {
            bits.number(formRandom_() % 1000);
            bits.number(formRandom_() % 1000);
            bits.flag(true);
        }
        bits.bits(16, formRandom_());
    }
    bits.number(3);
}

// Starts from the defaults, so nothing of the last set lingers. When a source is followed, only
// regions and background are left to chance: the id stays 0, smoothing stays on and both
// quantisers are the format's.
void StreamWriter::drawParameters(bool followsSource) {
    parameters_ = {};
    parameters_.quantiser = parameters_.regionQuantiser = format_.quantiser;
    // There may be half as many regions as macroblocks.
    const int most = format_.regions ? std::min(3, format_.columns * format_.rows / 2) : 0;
    for (int count = draw(most + 1); count > 0; --count) {
        // Right and bottom are drawn from what remains, so a region stays inside the picture and
        // holds at least one macroblock: with 6 columns and left = 4, draw(2) makes right 4 or 5.
        // Regions may overlap.
        const int left = draw(format_.columns);
        const int top = draw(format_.rows);
        parameters_.regions.push_back(
            {left, top, left + draw(format_.columns - left), top + draw(format_.rows - top)});
    }
    if (!parameters_.regions.empty()) {
        // What isn't written can't follow a source.
        parameters_.background = (!followsSource || !format_.larger) && chance(50);
        // A background implies leaving out, which is why pictureParameters() writes this flag only
        // without one. With a single layer it may be set yet goes untold, which does no harm
        // because picture() heeds it in layer 1 alone.
        parameters_.leavesOut = parameters_.background || (!followsSource && chance(50));
    }
    if (followsSource) return;
    parameters_.id = draw(256);
    parameters_.quantiser = draw(highestQuantiser() + 1);
    parameters_.regionQuantiser = draw(highestQuantiser() + 1);
    parameters_.fixedQuantiser = chance(20);
    parameters_.smooths = chance(80);
}

void StreamWriter::pictureParameters() {
    // The highest quantiser is 55 at 8 bits, which fits in six bits, but 69 at 10 bits, which
    // needs seven.
    const int width = format_.depth == 8 ? 6 : 7;
    BitWriter bits;
    bits.number(parameters_.id);
    bits.number(0);
    bits.flag(format_.arithmetic);
    bits.bits(width, parameters_.quantiser);
    if (format_.regions) {
        bits.number(static_cast<unsigned>(parameters_.regions.size()));
        if (!parameters_.regions.empty()) {
            bits.flag(parameters_.background);
            if (!parameters_.background && format_.larger) bits.flag(parameters_.leavesOut);
            bits.bits(width, parameters_.regionQuantiser);
            for (const Region& region : parameters_.regions) {
                // Both corners are written as addresses in the smaller layer: with 6 columns, top
                // 1 and left 2 give 8.
                bits.number(region.top * format_.columns + region.left);
                bits.number(region.bottom * format_.columns + region.right);
            }
        }
    }
    bits.flag(parameters_.fixedQuantiser);
    bits.flag(false);
    bits.flag(!parameters_.smooths);
    unit(parameterUnit, true, bits.finish());
}

int StreamWriter::regionOf(int layer, int address) const {
    // Regions are measured in macroblocks of the smaller layer, so a larger layer's position is
    // halved each way. With 3 columns, address 13 of layer 1 lies at column 13 % 6 = 1 and row 13
    // / 6 = 2, which become column 0 and row 1.
    const int column = address % (format_.columns << layer) >> layer;
    const int row = address / (format_.columns << layer) >> layer;
    // The first match wins, so where regions overlap a macroblock belongs to the earlier one and
    // is coded once.
    for (std::size_t i = 0; i < parameters_.regions.size(); ++i) {
        const Region& region = parameters_.regions[i];
        if (column >= region.left && column <= region.right && row >= region.top && row <= region.bottom) {
            return static_cast<int>(i);
        }
    }
    return -1;
}

// Regions in their order, the background behind them. None is empty.
std::vector<std::vector<int>> StreamWriter::macroblocksByRegion(int layer) const {
    std::vector<std::vector<int>> groups(parameters_.regions.size() + 1);
    for (int address = 0; address < format_.columns * format_.rows << 2 * layer; ++address) {
        const int region = regionOf(layer, address);
        (region < 0 ? groups.back() : groups[region]).push_back(address);
    }
    // A region wholly covered by earlier ones has no macroblocks left. picture() reads the first
    // entry of a group without asking for its size, so such groups must go.
    std::erase_if(groups, [](const std::vector<int>& group) { return group.empty(); });
    return groups;
}

// Writes the header and returns what the coder has to know of it; number and kind are filled in by
// the caller. Hidden references and offsets that a header leaves untold keep their values from an
// earlier slice, which may belong to another picture or layer.
SliceTask StreamWriter::sliceHeader(BitWriter& bits, int layer, PictureKind kind, int number, int address,
                                    bool followsSource) {
    SliceTask slice;
    bits.number(parameters_.id);
    bits.bits(8, (firstDistance_ + number) & 255);
    if (restarts_) bits.number(number % 5);
    if (format_.fields) {
        bits.flag(field_);
        if (field_) bits.flag(fieldParity_);
    }
    bits.number(address);
    bits.number(static_cast<unsigned>(kind) + 3 * (formRandom_() % 2));  // there are two numbers for each
    if (kind == PictureKind::p || (kind == PictureKind::b && field_)) {
        hidesReferences_ = chance(30) || format_.seekable;
        bits.flag(hidesReferences_);
    }
    slice.codesReferences = !hidesReferences_;
    slice.quantiser = parameters_.quantiser;
    slice.fixedQuantiser = parameters_.fixedQuantiser;
    if (!parameters_.fixedQuantiser) {
        // The slice's first macroblock decides which quantiser is the base.
        const int base = regionOf(layer, address) < 0 ? parameters_.quantiser : parameters_.regionQuantiser;
        slice.quantiser = base;
        if (!followsSource) {
            slice.fixedQuantiser = chance(20);
            // The draw moves the base by −5 to 5, and clamping comes before the difference is
            // written: at 8 bits, base 54 and a draw of 10 make 59, held to 55, so 1 goes out.
            slice.quantiser = std::clamp(base + draw(11) - 5, 0, highestQuantiser());
        }
        bits.flag(slice.fixedQuantiser);
        bits.signedNumber(slice.quantiser - base);
    }
    if (parameters_.smooths) {
        // Key pictures tell the offsets, so that decoding can begin there.
        const bool told = format_.seekable || kind == PictureKind::i || followsSource || chance(50);
        bits.flag(told);
        if (told) {
            offsetA_ = followsSource ? 0 : draw(13) - 6;
            offsetB_ = followsSource ? 0 : draw(13) - 6;
            bits.signedNumber(offsetA_);
            bits.signedNumber(offsetB_);
        }
    }
    slice.offsetA = offsetA_;
    slice.offsetB = offsetB_;
    return slice;
}

std::shared_ptr<const CodedPicture> StreamWriter::picture(int layer, PictureKind kind, int number,
                                                          const Picture* source,
                                                          std::shared_ptr<const CodedPicture> smaller) {
    PictureTask task;
    task.kind = kind;
    task.number = number;
    // Twice the eight bits that the slice header tells, wrapping along with them: if
    // firstDistance_ + number is 260, the header says 4 and this is 520 % 512 = 8.
    task.distance = 2 * (firstDistance_ + number) % kDistances;
    task.field = field_;
    task.arithmetic = format_.arithmetic;
    task.smooths = parameters_.smooths;
    // A P picture that follows a source needs an earlier reference in its layer, since the kind of
    // newer is read below.
    task.newer = layers_[layer].newer;
    task.older = layers_[layer].older;
    // So that decoding can begin at a key picture, nothing but the B pictures before it looks behind it.
    if (source && kind == PictureKind::p && task.newer->kind == PictureKind::i) task.older = nullptr;
    task.smaller = std::move(smaller);
    task.source = source;
    task.usual = format_.usual;
    PictureCoder coder(task, format_.columns << layer, format_.rows << layer, format_.chroma, format_.depth,
                       random_);

    const auto groups = macroblocksByRegion(layer);
    // group and next point at the next macroblock to code. They outlive the slices, so each slice
    // begins where the last one stopped.
    std::size_t group = 0;
    std::size_t next = 0;
    // One slice of its own kind makes a picture what it is. Others may be simpler ones.
    const bool isPlain = source || format_.usual;
    const bool mixes = !isPlain && kind != PictureKind::i && !(layer == 1 && parameters_.leavesOut);
    bool isMade = false;
    int left = format_.columns * format_.rows << 2 * layer;
    for (int count = 0; group < groups.size(); ++count) {
        PictureKind own = kind;
        // Until a slice of the picture's own kind exists, the last macroblock is reserved for one:
        // with left at 1, no other kind is drawn.
        if (mixes && (isMade || left > 1) && chance(30))
            own = kind == PictureKind::b && chance(50) ? PictureKind::p : PictureKind::i;
        isMade = isMade || own == kind;
        BitWriter bits;
        SliceTask slice = sliceHeader(bits, layer, own, number, groups[group][next], isPlain);
        slice.number = count;
        slice.kind = own;
        coder.beginSlice(slice);
        std::vector<MacroblockSyntax> macroblocks;
        bool open = false;
        for (bool ends = false; !ends;) {
            const int address = groups[group][next++];
            const int region = regionOf(layer, address);
            // Left out macroblocks add no syntax. After the loop, open tells the arithmetic writer
            // whether the slice ended among them.
            open = layer == 1 && region < 0 && parameters_.leavesOut;
            if (open) {
                coder.leaveOut(address, region);
            } else {
                macroblocks.push_back(coder.code(address, region));
            }
            // left still counts this macroblock, so 2 means that one remains; stopping here saves
            // it for the picture's own kind if that is still due. Otherwise chance ends the slice:
            // not at all for usual blocks, else 1 time in 100 with a source and 8 without.
            ends = !open && (chance(format_.usual ? 0 : source ? 1 : 8) || (!isMade && left == 2));
            --left;
            if (next < groups[group].size()) continue;
            next = 0;
            ++group;
            // The slice of the last region may go on with the background.
            const bool goesOn = own != PictureKind::i && parameters_.background && region >= 0 &&
                                group + 1 == groups.size() && regionOf(layer, groups[group][0]) < 0;
            // Where nothing is told about it, the end of the data doesn't stop it: only an end bin could.
            const bool mustGoOn = layer == 1 && parameters_.leavesOut && !format_.arithmetic;
            // At the end of a group the slice stops unless it may go on into the background. If it
            // may, an end already drawn stands, and otherwise the choice is even.
            ends = !goesOn || (!mustGoOn && (ends || chance(50)));
        }
        if (format_.arithmetic) {
            bits.align();
            bits.bytes(ArithmeticSlice::write(macroblocks, open));
        } else {
            writeCodeSlice(bits, macroblocks);
        }
        const int type = (restarts_ ? keySliceUnit : sliceUnit) + 2 * layer;
        unit(type, kind != PictureKind::b, bits.finish());
    }
    auto coded = coder.finish();
    shown_.push_back({layer, number, coded->samples});
    // B pictures don't become references, in line with the flag given to unit(). The right side is
    // built before the assignment, so older receives the previous newer picture.
    if (kind != PictureKind::b) layers_[layer] = {.newer = coded, .older = layers_[layer].newer};
    return coded;
}

}  // namespace svactest
