#pragma once

#include <cstddef>
#include <cstdint>

#include "infra/Records/Picture.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// What the play graph does to decoded pictures by itself, outside the image algorithms: turn them, stretch
// their luma, adjust their colours, weave two fields into a frame. Any thread may call; each call stands
// alone.
//
// Source and target are different pictures of planar 4:2:0, unless NV12 is said. The caller gives the target
// its memory, with placeI420 or plane by plane; everything else that belongs to the picture (kind, range,
// colour matrix) comes along from the source. All return 1, or below 0 when the target does not fit and
// nothing was written.
class CImageProcessor {
public:
    // 1 turns by 90 degrees clockwise, 2 by 180, 3 by 90 counter-clockwise. target.planes[0] is memory for a
    // picture of the same size, which is laid out here.
    static int RotateAngle(const VideoDecodeOutput& source, VideoDecodeOutput& target, int rotateType);

    // Spreads the range of video (16 to 235) over nearly all values.
    static int LumaStretch(const VideoDecodeOutput& source, VideoDecodeOutput& target);

    // Contrast 128, brightness 0, hue 0 (degrees) and saturation 64 leave the picture as it is.
    static int AdjustColorI420(const VideoDecodeOutput& source, VideoDecodeOutput& target, int contrast,
                               int brightness, int hue, int saturation);
    static int AdjustColorNV12(const VideoDecodeOutput& source, VideoDecodeOutput& target, int contrast,
                               int brightness, int hue, int saturation);

    // The first field gives the even rows of the frame. Those of the second are softened with their
    // neighbours, which takes the combs from moving edges.
    static int WeaveFields(const VideoDecodeOutput& first, const VideoDecodeOutput& second,
                           VideoDecodeOutput& frame);

    // Fills what of the regions lies in the picture with blocks of one colour.
    static int MosaicRegions(const VideoDecodeOutput& source, VideoDecodeOutput& target,
                             const VEXO_MOSAIC& mosaic);
    static int Copy(const VideoDecodeOutput& source, VideoDecodeOutput& target);
};

// Whether it names regions at all.
constexpr bool hasRegions(const VEXO_MOSAIC& mosaic) {
    return mosaic.blockSize > 0 && mosaic.count > 0 && mosaic.count <= 32;
}

// Lays a 4:2:0 picture out in one block, row by row without gaps, planes one after another.
void placeI420(std::uint8_t* memory, int width, int height, VideoDecodeOutput& picture);
constexpr std::size_t sizeI420(int width, int height) {
    return static_cast<std::size_t>(width) * height +
           2 * (static_cast<std::size_t>(width + 1) / 2) * (static_cast<std::size_t>(height + 1) / 2);
}

}  // namespace qzplay
