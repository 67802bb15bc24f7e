#pragma once

#include <cstdint>
#include <vector>

#include "infra/Records/Picture.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Takes one view out of a fisheye picture. Where its samples stand there is worked out for every eighth pixel
// of every eighth row, and lies evenly between them: a view that is dragged costs little more than one that
// stands still.
class FisheyeMap {
public:
    static constexpr int kLargestSide = 16384;  // of what is read and written, in pixels; the least is 16

    // Does nothing while all stays the same. The place has even edges.
    void Aim(int mount, const VEXO_FISHEYE_VIEW& view, int sourceWidth, int sourceHeight);
    // Writes the place of the view. What the camera didn't see is black.
    void Draw(const VideoDecodeOutput& source, VideoDecodeOutput& target) const;

private:
    struct Position {
        std::int32_t x, y;  // in 4096ths of a luma pixel
    };
    struct Aimed {
        int mount;
        VEXO_FISHEYE_VIEW view;
        int sourceWidth, sourceHeight;
    };
    // Luma, or both planes of chroma, which have half as many samples.
    template <int Share>
    void DrawPlanes(const VideoDecodeOutput& source, VideoDecodeOutput& target) const;

    Aimed aimed_{};
    int columns_ = 0;  // of positions; cells have one less
    std::vector<Position> positions_;
    std::vector<std::uint8_t> isWithin_;  // the position lies well in the circle
};

}  // namespace qzplay
