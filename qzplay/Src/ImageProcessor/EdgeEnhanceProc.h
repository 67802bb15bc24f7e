#pragma once

#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"

namespace qzplay {

// Makes soft pictures sharper: what sets a sample apart from those around it counts more.
class CEdgeEnhanceProc final : public IVideoAlgorithm {
public:
    static constexpr int kType = AlgorithmType::EdgeEnhance;

    explicit CEdgeEnhanceProc(int level) { SetLevel(level); }
    // From 0, which changes nothing, to 6.
    void SetLevel(int level);
    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) override;

private:
    int level_ = 0;
};

}  // namespace qzplay
