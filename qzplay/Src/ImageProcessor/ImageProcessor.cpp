/*
 * Checks pictures, then writes a changed copy of the source into the target's planes. Each
 * operation refuses with a negative number before its first write, takes the picture's properties
 * over with inherit, and then goes through the planes row by row, since source and target may have
 * different strides. Colour operations send luma through a table of 256 bytes and either copy the
 * chroma or turn it with ChromaAdjustment, which serves planar and interleaved rows alike.
 * MosaicRegions works on its own target: it copies first and then pixelates the copy. Nothing is
 * kept between calls.
 */
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "qzplay/Src/ImageProcessor/Rotate.h"

namespace qzplay {
namespace {

using Table = std::array<std::uint8_t, 256>;

// Has an entry for each value a byte can take, so mapLuma looks up without a range check.
constexpr Table kStretch = {
    0,   0,   1,   1,   2,   2,   3,   4,   4,   5,   6,   6,   7,   8,   8,   9,    //
    10,  10,  11,  12,  12,  13,  14,  14,  15,  16,  17,  18,  19,  20,  21,  22,   //
    23,  24,  25,  27,  28,  29,  30,  31,  32,  33,  34,  35,  36,  37,  39,  40,   //
    41,  42,  43,  44,  45,  46,  47,  48,  49,  51,  52,  53,  54,  55,  56,  57,   //
    58,  59,  60,  61,  63,  64,  65,  66,  67,  68,  69,  70,  71,  72,  73,  75,   //
    76,  77,  78,  79,  80,  81,  82,  83,  84,  85,  87,  88,  89,  90,  91,  92,   //
    93,  94,  95,  96,  97,  99,  100, 101, 102, 103, 104, 105, 106, 107, 108, 109,  //
    111, 112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 123, 124, 125, 126, 127,  //
    128, 129, 130, 131, 132, 133, 135, 136, 137, 138, 139, 140, 141, 142, 143, 144,  //
    145, 147, 148, 149, 150, 151, 152, 153, 154, 155, 156, 157, 159, 160, 161, 162,  //
    163, 164, 165, 166, 167, 168, 169, 171, 172, 173, 174, 175, 176, 177, 178, 179,  //
    180, 181, 183, 184, 185, 186, 187, 188, 189, 190, 191, 192, 193, 195, 196, 197,  //
    198, 199, 200, 201, 202, 203, 204, 205, 207, 208, 209, 210, 211, 212, 213, 214,  //
    215, 216, 217, 219, 220, 221, 222, 223, 224, 225, 226, 227, 228, 229, 231, 232,  //
    233, 234, 235, 236, 237, 238, 239, 240, 241, 241, 242, 243, 243, 244, 245, 245,  //
    246, 247, 247, 248, 249, 249, 250, 251, 251, 252, 253, 253, 254, 254, 255, 255};

std::uint8_t clamped(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// The stride is widened before it is multiplied, so the offset is not computed in int.
const std::uint8_t* row(const VideoDecodeOutput& picture, int plane, int y) {
    return picture.planes[plane] + std::ptrdiff_t{picture.strides[plane]} * y;
}
std::uint8_t* row(VideoDecodeOutput& picture, int plane, int y) {
    return picture.planes[plane] + std::ptrdiff_t{picture.strides[plane]} * y;
}

// Whether the target has room for every plane of the source. The rows of an interleaved plane are as long as
// those of luma.
bool fits(const VideoDecodeOutput& source, const VideoDecodeOutput& target, int planes) {
    for (int i = 0; i < planes; ++i) {
        // An interleaved row holds a U and a V for each started pair of columns: a width of 5
        // needs 6 bytes. With two planes the same is asked of the luma row.
        const int bytes = planes == 2 ? (source.widths[0] + 1) / 2 * 2 : source.widths[i];
        // The same memory on both sides is refused, because the planes are copied with memcpy,
        // which must not overlap.
        if (!source.planes[i] || !target.planes[i] || source.planes[i] == target.planes[i]) return false;
        if (source.widths[i] <= 0 || source.heights[i] <= 0 || target.strides[i] < bytes) return false;
        // Sizes must be equal, not just large enough: the loops run over the source's sizes and
        // write at the same places in the target.
        if (target.widths[i] != source.widths[i] || target.heights[i] != source.heights[i]) return false;
    }
    return true;
}

// Planes, strides and sizes are left out, because they describe the target's own memory.
void inherit(const VideoDecodeOutput& source, VideoDecodeOutput& target) {
    target.kind = source.kind;
    target.bitDepth = source.bitDepth;
    target.fullRange = source.fullRange;
    target.bt709 = source.bt709;
    target.shapeWidth = source.shapeWidth;
    target.shapeHeight = source.shapeHeight;
}

// The length of a row is passed in, because widths[1] does not have to be the number of bytes in
// an interleaved row.
void copyPlane(const VideoDecodeOutput& source, VideoDecodeOutput& target, int plane, int bytes) {
    for (int y = 0; y < source.heights[plane]; ++y)
        std::memcpy(row(target, plane, y), row(source, plane, y), static_cast<std::size_t>(bytes));
}

void mapLuma(const VideoDecodeOutput& source, VideoDecodeOutput& target, const Table& table) {
    for (int y = 0; y < source.heights[0]; ++y) {
        const std::uint8_t* from = row(source, 0, y);
        std::uint8_t* to = row(target, 0, y);
        for (int x = 0; x < source.widths[0]; ++x) to[x] = table[from[x]];
    }
}

// Contrast is a factor in 128ths, and the 64 rounds to the nearest. With contrast 160 and
// brightness 10, an input of 100 gives (16000 + 64) >> 7 = 125, and 135 in the end. The table
// costs 256 such steps for a whole picture instead of one for each sample.
void adjustLuma(const VideoDecodeOutput& source, VideoDecodeOutput& target, int contrast, int brightness) {
    // The table would map each value to itself here, so copying gives the same picture faster.
    if (contrast == 128 && brightness == 0) return copyPlane(source, target, 0, source.widths[0]);
    Table table;
    for (int in = 0; in < 256; ++in)
        table[static_cast<std::size_t>(in)] = clamped(brightness + ((contrast * in + 64) >> 7));
    mapLuma(source, target, table);
}

// Turns the colour circle by the hue and scales it by the saturation. U and V lie `step` bytes apart from one
// sample to the next.
class ChromaAdjustment {
public:
    // Prepares the products for all 256 values, so that a sample needs just two sums. Chroma is
    // centred on 128, hence i - 128. The saturation stays multiplied in, in 64ths, until
    // operator() shifts it out.
    ChromaAdjustment(int hue, int saturation) {
        const double angle = hue * 3.1415926 / 180;
        // Sine and cosine become whole 128ths, cut off towards zero: a hue of 30 gives 63 and 110.
        const int sine = static_cast<int>(std::sin(angle) * 128);
        const int cosine = static_cast<int>(std::cos(angle) * 128);
        for (int i = 0; i < 256; ++i) {
            along_[i] = saturation * ((cosine * (i - 128)) >> 7);
            across_[i] = saturation * ((sine * (i - 128)) >> 7);
        }
    }
    void operator()(const std::uint8_t* u, const std::uint8_t* v, std::uint8_t* toU, std::uint8_t* toV,
                    int count, int step) const {
        // `step` is 1 for separate planes and 2 for interleaved ones, where v is u + 1 and the
        // loop touches count * 2 bytes.
        for (int i = 0; i < count * step; i += step) {
            const int oldU = u[i];
            const int oldV = v[i];
            // Each result needs both old values: U' = U cos + V sin, V' = V cos - U sin. With hue
            // 0 and saturation 128, a U of 100 has along_ = 128 * -28 = -3584; shifted by 6 that
            // is -56, which gives 72. Strong saturation can leave the range of a byte, so the
            // result is clamped.
            toU[i] = clamped(((along_[oldU] + across_[oldV]) >> 6) + 128);
            toV[i] = clamped(((along_[oldV] - across_[oldU]) >> 6) + 128);
        }
    }

private:
    int along_[256];
    int across_[256];
};

// A quarter, a half and a quarter of three rows.
void soften(const std::uint8_t* above, const std::uint8_t* middle, const std::uint8_t* below,
            std::uint8_t* to, int width) {
    // The largest sum is 4 * 255 + 2 = 1022, which gives 255 after the shift, so no clamping is
    // needed. The 2 rounds to the nearest.
    for (int x = 0; x < width; ++x)
        to[x] = static_cast<std::uint8_t>((above[x] + 2 * middle[x] + below[x] + 2) >> 2);
}

// Each block takes the colour of its first sample. The last row and column belong to the area.
void pixelate(VideoDecodeOutput& picture, int plane, const VEXO_RECT& area, int side) {
    const int right = std::min(area.right, picture.widths[plane] - 1);
    const int bottom = std::min(area.bottom, picture.heights[plane] - 1);
    // Without this the lengths below would be negative and turn into huge unsigned ones. An area
    // without rows needs no test, because the loop then does not run.
    if (right < area.left) return;
    for (int top = area.top; top <= bottom; top += side) {
        std::uint8_t* const first = row(picture, plane, top);
        // The first row of a band gets its blocks, the last one cut at the edge: columns 0 to 9
        // with side 4 give 4, 4 and 2. The other rows of the band are then copies of it.
        for (int x = area.left; x <= right; x += side)
            std::memset(first + x, first[x], static_cast<std::size_t>(std::min(side, right + 1 - x)));
        for (int y = top + 1; y < std::min(top + side, bottom + 1); ++y)
            std::memcpy(row(picture, plane, y) + area.left, first + area.left,
                        static_cast<std::size_t>(right + 1 - area.left));
    }
}

// With these values the calculation would return each sample unchanged, so the callers copy. A hue
// of 360 is not caught and is calculated.
bool keepsChroma(int hue, int saturation) { return hue == 0 && saturation == 64; }

}  // namespace

// Chroma sizes are rounded up, so odd pictures keep their last column and row. For 5 x 3, luma
// takes 15 bytes and each chroma plane 3 x 2 = 6: U begins at 15, V at 21, and the end at 27 is
// what sizeI420 returns.
void placeI420(std::uint8_t* memory, int width, int height, VideoDecodeOutput& picture) {
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = memory;
        picture.widths[i] = picture.strides[i] = i ? (width + 1) / 2 : width;
        picture.heights[i] = i ? (height + 1) / 2 : height;
        memory += static_cast<std::ptrdiff_t>(picture.strides[i]) * picture.heights[i];
    }
}

int CImageProcessor::RotateAngle(const VideoDecodeOutput& source, VideoDecodeOutput& target, int rotateType) {
    if (!source.planes[0] || !target.planes[0] || source.planes[0] == target.planes[0]) return -1;
    if (source.widths[0] <= 0 || source.heights[0] <= 0) return -2;
    if (rotateType < 1 || rotateType > 3) return -3;
    const bool half = rotateType == 2;
    inherit(source, target);
    // Must follow inherit, which would otherwise overwrite the exchanged shape. Half a turn keeps
    // the shape.
    if (!half) std::swap(target.shapeWidth, target.shapeHeight);
    // Replaces the target's planes, strides and sizes, so only planes[0] has to be set beforehand.
    // For a quarter turn width and height change places, and so must the layout.
    placeI420(target.planes[0], half ? source.widths[0] : source.heights[0],
              half ? source.heights[0] : source.widths[0], target);
    for (int i = 0; i < 3; ++i) {
        const PlaneView from{source.planes[i], source.strides[i]};
        const PlaneView to{target.planes[i], target.strides[i]};
        if (half) {
            rotateHalf(from, to, source.widths[i], source.heights[i]);
        } else {
            rotateQuarter(from, to, source.widths[i], source.heights[i], rotateType == 1);
        }
    }
    return 1;
}

int CImageProcessor::LumaStretch(const VideoDecodeOutput& source, VideoDecodeOutput& target) {
    if (!fits(source, target, 3)) return -1;
    inherit(source, target);
    mapLuma(source, target, kStretch);
    for (int plane = 1; plane < 3; ++plane) copyPlane(source, target, plane, source.widths[plane]);
    return 1;
}

int CImageProcessor::AdjustColorI420(const VideoDecodeOutput& source, VideoDecodeOutput& target, int contrast,
                                     int brightness, int hue, int saturation) {
    if (!fits(source, target, 3)) return -1;
    inherit(source, target);
    adjustLuma(source, target, contrast, brightness);
    if (keepsChroma(hue, saturation)) {
        for (int plane = 1; plane < 3; ++plane) copyPlane(source, target, plane, source.widths[plane]);
        return 1;
    }
    // Built once for the picture; the rows share its tables.
    const ChromaAdjustment adjust(hue, saturation);
    for (int y = 0; y < source.heights[1]; ++y)
        adjust(row(source, 1, y), row(source, 2, y), row(target, 1, y), row(target, 2, y), source.widths[1],
               1);
    return 1;
}

int CImageProcessor::AdjustColorNV12(const VideoDecodeOutput& source, VideoDecodeOutput& target, int contrast,
                                     int brightness, int hue, int saturation) {
    if (!fits(source, target, 2)) return -1;
    inherit(source, target);
    adjustLuma(source, target, contrast, brightness);
    // Rounded up as in fits, which has made sure that a target row holds pairs * 2 bytes.
    const int pairs = (source.widths[0] + 1) / 2;
    if (keepsChroma(hue, saturation)) {
        copyPlane(source, target, 1, pairs * 2);
        return 1;
    }
    const ChromaAdjustment adjust(hue, saturation);
    for (int y = 0; y < source.heights[1]; ++y) {
        const std::uint8_t* from = row(source, 1, y);
        std::uint8_t* to = row(target, 1, y);
        // U comes first in each pair, V one byte later.
        adjust(from, from + 1, to, to + 1, pairs, 2);
    }
    return 1;
}

int CImageProcessor::WeaveFields(const VideoDecodeOutput& first, const VideoDecodeOutput& second,
                                 VideoDecodeOutput& frame) {
    // All planes are checked before any is written. fits does not serve here, because a field has
    // about half the rows of the frame.
    for (int i = 0; i < 3; ++i) {
        if (!first.planes[i] || !second.planes[i] || !frame.planes[i]) return -1;
        const bool sameWidth = first.widths[i] == frame.widths[i] && second.widths[i] == frame.widths[i];
        // The first field needs the odd row more: a frame of 5 rows takes 3 from the first and 2
        // from the second.
        const bool enoughRows =
            first.heights[i] >= (frame.heights[i] + 1) / 2 && second.heights[i] >= frame.heights[i] / 2;
        if (!sameWidth || !enoughRows || frame.strides[i] < frame.widths[i]) return -2;
    }
    inherit(first, frame);
    for (int i = 0; i < 3; ++i) {
        const auto width = static_cast<std::size_t>(frame.widths[i]);
        for (int y = 0; y < frame.heights[i]; y += 2)
            std::memcpy(row(frame, i, y), row(first, i, y / 2), width);
        for (int y = 1; y < frame.heights[i]; y += 2) {
            const std::uint8_t* above = row(first, i, y / 2);
            // The last row of an even frame has no row of the first field below it. Row 3 of 4
            // would ask for row 2 of a field that may have just 2, so the row above counts twice.
            const std::uint8_t* below = y + 1 < frame.heights[i] ? row(first, i, y / 2 + 1) : above;
            soften(above, row(second, i, y / 2), below, row(frame, i, y), frame.widths[i]);
        }
    }
    return 1;
}

int CImageProcessor::Copy(const VideoDecodeOutput& source, VideoDecodeOutput& target) {
    if (!fits(source, target, 3)) return -1;
    inherit(source, target);
    for (int plane = 0; plane < 3; ++plane) copyPlane(source, target, plane, source.widths[plane]);
    return 1;
}

int CImageProcessor::MosaicRegions(const VideoDecodeOutput& source, VideoDecodeOutput& target,
                                   const VEXO_MOSAIC& mosaic) {
    if (!hasRegions(mosaic) || Copy(source, target) < 0) return -1;
    const int width = source.widths[0], height = source.heights[0];
    // Rounded up to a multiple of 4, so that side / 2 is a whole, even number for chroma: a block
    // size of 10 gives 12 and 6. Limiting it to the picture first keeps the + 3 from overflowing.
    const int side = (std::min(mosaic.blockSize, std::max(width, height)) + 3) / 4 * 4;
    for (int i = 0; i < mosaic.count; ++i) {
        const VEXO_RECT& region = mosaic.regions[i];
        // The region is reckoned in chroma samples and doubled for luma, so that the blocks of all
        // planes begin at the same place: columns 3 to 9 become 1 to 5 in chroma and 2 to 10 in
        // luma. The shift rounds down below 0 as well: a right edge of -2 gives -1 and nothing is
        // drawn, where a division would give 0 and colour the first column. An edge past the last
        // sample is cut in pixelate.
        const VEXO_RECT half{std::max(region.left, 0) / 2, std::max(region.top, 0) / 2,
                             (std::min(region.right, width) + 1) >> 1,
                             (std::min(region.bottom, height) + 1) >> 1};
        pixelate(target, 0, {half.left * 2, half.top * 2, half.right * 2, half.bottom * 2}, side);
        for (int plane = 1; plane < 3; ++plane) pixelate(target, plane, half, side / 2);
    }
    return 1;
}

}  // namespace qzplay
