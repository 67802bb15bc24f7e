#pragma once

#include <vector>

#include "qzplay/Src/ImageProcessor/FisheyeMap.h"
#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Flattens the round pictures of fisheye cameras. Until it is told how, they stay as they are.
class CFisheyeProc final : public IVideoAlgorithm {
public:
    static constexpr int kType = AlgorithmType::Fisheye;
    static constexpr VEXO_SIZE kLargestOutput{1280, 1024};

    // `largest` is a size that it can make.
    explicit CFisheyeProc(VEXO_SIZE largest = kLargestOutput) : largest_(largest) {}

    static bool CanMake(VEXO_SIZE size);
    // Whether it knows the modes, and can make pictures of that size.
    static bool Knows(const VEXO_FISHEYE_PARAM& parameters);
    // 0, or -1 for what it doesn't know. The same mode again leaves the views where they have been turned.
    int SetFisheyeParams(const VEXO_FISHEYE_PARAM& parameters);
    VEXO_FISHEYE_PARAM GetFisheyeParams() const;
    int EptzUpdateMap(const VEXO_FISHEYE_EPTZ& move);

    void ChangeSize(int& width, int& height) override;
    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) override;

private:
    VEXO_SIZE outputSize() const;
    void place();
    VEXO_FISHEYE_VIEW* flatView(int target);
    template <typename Turn>
    void turnAll(Turn turn);

    const VEXO_SIZE largest_;
    VEXO_SIZE wanted_{};
    VEXO_SIZE source_{};
    int mount_ = VEXO_MOUNT_CEILING;
    int calibration_ = 1;
    std::vector<VEXO_FISHEYE_VIEW> views_;
    std::vector<FisheyeMap> maps_;  // one a view
};

}  // namespace qzplay
