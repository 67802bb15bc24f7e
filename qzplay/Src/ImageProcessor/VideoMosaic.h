#pragma once

#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Hides parts of pictures. Whoever runs the algorithms says before each picture which parts these are.
class CVideoMosaic final : public IVideoAlgorithm {
public:
    static constexpr int kType = AlgorithmType::Mosaic;

    void SetRegions(const VEXO_MOSAIC& regions) { regions_ = regions; }
    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) override;

private:
    VEXO_MOSAIC regions_{};
};

}  // namespace qzplay
