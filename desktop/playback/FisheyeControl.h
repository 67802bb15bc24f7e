#pragma once

#include <set>

#include "desktop/playback/FisheyeDrag.h"
#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"

// Records of fisheye cameras: flat views in place of the round picture, which the mouse turns.
class CFisheyeControl final : private CPlaybackPart {
public:
    // What plays is the controller's.
    CFisheyeControl(std::weak_ptr<IPlaybackSurroundings> surroundings,
                    std::shared_ptr<CCommonPlayLogic> playLogic, const PlayWindows& windows);

    // For all windows. The size is that of a window; 0 when it stays.
    void SetFisheyeParameter(VEXO_MODULE::FISHEYE_MOUNTMODE mount, VEXO_MODULE::FISHEYE_CALIBRATMODE mode,
                             int width, int height);
    // The mouse over the flat views of a window.
    void SetFisheyeEptzParam(int window, const FISHEYE_EPTZ_INFO& gesture);
    // This window, or with -1 all, may have another size: pictures are made as large as they are shown.
    void ApplyFisheyeWindowSize(int window);

    // ---- For the controller: what happens in the windows ----

    void OnStarted(int window);
    void OnRegions(int window, std::vector<FISHEYE_SUBWIN_REGION> regions, int width, int height);
    void OnClosed(int window);

private:
    const PlayWindows& windows_;
    std::set<int> fisheyes_;  // the windows that show one
    VEXO_MODULE::FISHEYE_MOUNTMODE mount_ = VEXO_MODULE::FISHEYE_MOUNT_TOP;
    VEXO_MODULE::FISHEYE_CALIBRATMODE mode_ = VEXO_MODULE::FISHEYE_CALIBRAT_ROUND;
    CFisheyeDrag drag_;
};
