/*
 * Presents the planes of a picture as up to three components and cuts these into 8 x 8 blocks.
 * layoutOf gives the sampling factors of a colour space, componentsOf turns them into pointers,
 * pitches, steps and sizes, and cutBlock reads through such a component. Going from limited to
 * full range is no pass of its own: componentsOf attaches a table, and samples are looked up as
 * they are read.
 */
#include "codecs/image/jpegenc/Samples.h"

#include "codecs/Lanes.h"

namespace codecs {
namespace {

// Works with 7 extra bits: luma 235 becomes 30080, then 32640 after scale and shift, and 255 after
// rounding. Values above last take beyond instead, which for luma rounds to 256, so without the
// clamp they would wrap to 0.
constexpr RangeTable makeRange(int scale, int offset, int shift, int last, int beyond) {
    RangeTable table{};
    for (int value = 0; value < 256; ++value) {
        const int in = value > last ? beyond : value * 128;
        const int out = (((in * scale - offset) >> shift) + 64) >> 7;
        table[static_cast<std::size_t>(value)] = static_cast<std::uint8_t>(std::clamp(out, 0, 255));
    }
    return table;
}

}  // namespace

constexpr RangeTable kFullRangeLuma = makeRange(19077, 39057361, 14, 235, 30189);
// Neutral chroma stays neutral: 128 gives 16383 before the rounding and 128 after it.
constexpr RangeTable kFullRangeChroma = makeRange(4663, 9289992, 12, 240, 30775);

void cutBlock(const Component& from, int x, int y, int levelShift, SampleBlock& to) {
    const bool isInside = x + 8 <= from.width && y + 8 <= from.height;
    std::int16_t* out = to.data();
    if (isInside && from.step == 1 && !from.range) {
        const std::uint8_t* in = from.first + y * from.pitch + x;
        for (int row = 0; row < 8; ++row, in += from.pitch, out += 8) {
            __builtin_prefetch(in + 128);  // for the blocks to come: each row is far from the last one
            storeLanes(loadLanes(in) - allLanes(levelShift), out);
        }
        return;
    }
    for (int row = 0; row < 8; ++row, out += 8) {
        const int line = std::min(y + row, from.height - 1);
        // At width 61 the block from x = 56 has columns 56 to 60 of its own and then repeats
        // column 60 three times.
        for (int i = 0; i < 8; ++i)
            out[i] = static_cast<std::int16_t>(from.at(std::min(x + i, from.width - 1), line) - levelShift);
    }
}

ColourLayout layoutOf(int colourSpace) {
    switch (colourSpace) {
        case JpegColourSpace::Yuv420:
        case JpegColourSpace::InterleavedUV:
        case JpegColourSpace::InterleavedVU:
            return {3, 2, 2, true, true};
        case JpegColourSpace::Yuv420Full:
            return {3, 2, 2, false, true};
        case JpegColourSpace::Yuv422:
            return {3, 2, 1, true, true};
        case JpegColourSpace::Yuv422Full:
            return {3, 2, 1, false, true};
        case JpegColourSpace::Yuv444:
            return {3, 1, 1, true, true};
        case JpegColourSpace::Yuv444Full:
            return {3, 1, 1, false, true};
        case JpegColourSpace::JPEG_PIX_TYPE_GRAY:
            return {1, 1, 1, true, true};
        // Numbers without a case of their own land here too, so this does not check the colour
        // space.
        default:
            return {3, 1, 1, false, false};
    }
}

std::array<Component, 3> componentsOf(const jpg_enc_picture& picture, int colourSpace, bool convertRange) {
    const ColourLayout layout = layoutOf(colourSpace);
    const auto uPitch = static_cast<std::ptrdiff_t>(picture.uStride);
    const std::ptrdiff_t vPitch = picture.vStride > 0 ? static_cast<std::ptrdiff_t>(picture.vStride) : uPitch;
    std::array<Component, 3> out;
    out[0] = {picture.y, picture.yStride, 1, picture.width, picture.height, nullptr};
    // Rounded up, so that an odd last column or row keeps its chroma: 641 becomes 321 when halved.
    const int width = (picture.width + layout.horizontal - 1) / layout.horizontal;
    const int height = (picture.height + layout.vertical - 1) / layout.vertical;
    out[1] = {picture.u, uPitch, 1, width, height, nullptr};
    out[2] = {picture.v, vPitch, 1, width, height, nullptr};
    if (colourSpace == JpegColourSpace::InterleavedUV) {
        // Pitch and step are copied along with the pointer, so both components walk the same
        // plane, one byte apart.
        out[1].step = 2;
        out[2] = out[1];
        ++out[2].first;
    } else if (colourSpace == JpegColourSpace::InterleavedVU) {
        out[2].step = 2;
        out[1] = out[2];
        ++out[1].first;
    }
    if (convertRange && layout.canConvertRange) {
        out[0].range = &kFullRangeLuma;
        out[1].range = out[2].range = &kFullRangeChroma;
    }
    return out;
}

}  // namespace codecs
