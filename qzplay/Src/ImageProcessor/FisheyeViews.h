#pragma once

#include <vector>

#include "qzplay/include/vexo.h"

// Which views a fisheye picture is flattened into, where they stand, and where they may look.

namespace qzplay {

constexpr int kDegree = 128;

// Known to VEXO_FISHEYE_PARAM.
bool IsFisheyeMode(int mount, int calibration);

// The views of a mode as they look at first; none where the picture stays as it is.
std::vector<VEXO_FISHEYE_VIEW> FisheyeViews(int mount, int calibration);
// Fills a picture with them.
void PlaceViews(int calibration, int width, int height, std::vector<VEXO_FISHEYE_VIEW>& views);
// The angle from the upper to the lower edge of a panorama.
int PanoramaHeight(int mount, const VEXO_FISHEYE_VIEW& panorama);
// Turns a view back to what the camera has seen.
void LimitView(int mount, VEXO_FISHEYE_VIEW& view);

}  // namespace qzplay
