/*
 * Keeps the set of windows that show a fisheye record, and carries the chosen mount and
 * calibration to them and to the play logic. OnStarted and OnClosed maintain that set, while
 * OnRegions passes the views that arrive for a window on to it, labelled with the current mode.
 * Mouse gestures go through drag_, which decides whether there is anything to post. One mount and
 * one mode serve every window, so a record that starts later takes them over.
 */
#include "desktop/playback/FisheyeControl.h"

#include <chrono>
#include <utility>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/playmanager/CommonPlayLogic.h"

using namespace LumaplayBase;
using namespace VEXO_MODULE;

CFisheyeControl::CFisheyeControl(std::weak_ptr<IPlaybackSurroundings> surroundings,
                                 std::shared_ptr<CCommonPlayLogic> playLogic, const PlayWindows& windows)
    : CPlaybackPart(std::move(surroundings), std::move(playLogic)), windows_(windows) {}

void CFisheyeControl::SetFisheyeParameter(FISHEYE_MOUNTMODE mount, FISHEYE_CALIBRATMODE mode, int width,
                                          int height) {
    mount_ = mount;
    mode_ = mode;
    // Regions are removed everywhere, but the mode is set only where a fisheye is shown.
    for (const auto& [id, window] : windows_) {
        Windows().RemoveFisheyeRegion(id);
        if (fisheyes_.contains(id)) Windows().SetFisheyeMode(id, mode != FISHEYE_CALIBRAT_ROUND);
    }
    // Flat views have another size than the round picture.
    if (width == 0 && !fisheyes_.empty()) return ApplyFisheyeWindowSize(-1);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SetFisheyeParameter, PAGE_MAIN, mount, mode,
                 width, height);
}

void CFisheyeControl::SetFisheyeEptzParam(int window, const FISHEYE_EPTZ_INFO& gesture) {
    using namespace std::chrono;
    const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    FISHEYE_EPTZPARAM param;
    // The steady clock keeps the pause between two moves right even when the system time is
    // changed.
    if (drag_.BuildEptzParam(gesture, mode_, mount_, now, param))
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SetFisheyeEptzParam, PAGE_MAIN, window,
                     param);
}

void CFisheyeControl::ApplyFisheyeWindowSize(int window) {
    // A copy, so that the loop would hold even if a call led back here and changed the set.
    const std::set<int> fisheyes = fisheyes_;
    for (const int id : fisheyes)
        if (window < 0 || window == id) Windows().ApplyFisheyeMode(id);
}

void CFisheyeControl::OnStarted(int window) {
    fisheyes_.insert(window);
    Windows().SetFisheyeMode(window, mode_ != FISHEYE_CALIBRAT_ROUND);
    PlayBar().ShowFisheyeButton(true);
    Windows().ApplyFisheyeMode(window);
}

void CFisheyeControl::OnRegions(int window, std::vector<FISHEYE_SUBWIN_REGION> regions, int width,
                                int height) {
    FISHEYE_VIDEO_REGION region;
    region.width = width;
    region.height = height;
    region.calibrationMode = mode_;
    region.mountMode = mount_;
    region.kind = -2;  // they are all that can be steered there
    region.regions = std::move(regions);
    Windows().SetFisheyeRegions(window, region);
}

void CFisheyeControl::OnClosed(int window) {
    fisheyes_.erase(window);
    if (fisheyes_.empty()) PlayBar().ShowFisheyeButton(false);
}
