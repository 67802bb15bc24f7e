#pragma once

#include <array>
#include <vector>

#include "platform/surface.h"
#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Shows the whole picture and enlarged areas of it side by side, in one picture of the same size.
class CSplitProc final : public IVideoAlgorithm {
public:
    static constexpr int kType = AlgorithmType::Split;
    static constexpr int kModes = 6;

    // From 1 to kModes; VEXO_SplitProc tells what they look like.
    explicit CSplitProc(int mode) : mode_(mode) {}

    // The caller's areas, as many as the mode has, in luma pixels. Until they are set the picture stays
    // whole.
    void SetAreas(const VEXO_RECT* areas);
    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) override;

private:
    static constexpr std::size_t kMostAreas = 6;

    std::vector<platform::Rect> tiles(int width, int height) const;

    const int mode_;
    std::array<platform::Rect, kMostAreas> areas_{};
    std::array<platform::Blitter, kMostAreas + 1> blitters_;  // one a tile: each has its own sizes
};

}  // namespace qzplay
