#pragma once

#include <optional>

#include "qzplay/Src/ImageProcessor/FisheyeProc.h"
#include "qzplay/include/Fisheye.h"

namespace qzplay {

// The flat views of fisheye pictures for callers who have the pictures themselves.
class CFisheyeInstance final : public IFisheye {
public:
    int Start(int width, int height) override;
    int Stop() override;
    int SetParams(const VEXO_FISHEYE_PARAM* parameters) override;
    int GetParams(VEXO_FISHEYE_PARAM* parameters) override;
    int EptzUpdate(const VEXO_FISHEYE_EPTZ* move) override;
    int Process(const VEXO_DECODE_INFO* picture, unsigned char* buffer, int size) override;

private:
    std::optional<CFisheyeProc> fisheye_;
};

}  // namespace qzplay
