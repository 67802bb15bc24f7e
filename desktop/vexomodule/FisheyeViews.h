#pragma once

#include <vector>

#include "desktop/base/FisheyeEptzParam.h"
#include "desktop/base/FisheyeSubwinRegion.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {

// The flat views, with a line around each.
std::vector<FISHEYE_SUBWIN_REGION> FisheyeRegions(const VEXO_FISHEYE_PARAM& views);
// What the program asks for, as the library knows it.
VEXO_FISHEYE_EPTZ FisheyeMove(const FISHEYE_EPTZPARAM& param, int mode);

}  // namespace VEXO_MODULE
