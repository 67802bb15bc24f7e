// Records of fisheye cameras: flat views in place of the round picture, which the mouse turns.

#include <chrono>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;
using namespace VEXO_MODULE;

void CPlayManagerUILogic::SetFisheyeParameter(FISHEYE_MOUNTMODE mount, FISHEYE_CALIBRATMODE mode, int width,
                                              int height) {
    fisheyeMount_ = mount;
    fisheyeMode_ = mode;
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SetFisheyeParameter, PAGE_MAIN, mount, mode,
                 width, height);
    for (const auto& [id, window] : windows_) {
        Around().RemoveFisheyeRegion(id);
        if (window.isFisheye) Around().SetFisheyeMode(id, mode != FISHEYE_CALIBRAT_ROUND);
    }
}

void CPlayManagerUILogic::Task_SetFisheyeParameter_Ret(int result) {
    if (!result) Refuse(GetLangText(L"Lack of memory,please decrease playing video!"));
}

void CPlayManagerUILogic::SetFisheyeEptzParam(int window, const FISHEYE_EPTZ_INFO& gesture) {
    using namespace std::chrono;
    const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    FISHEYE_EPTZPARAM param;
    if (fisheyeDrag_.BuildEptzParam(gesture, fisheyeMode_, fisheyeMount_, now, param))
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SetFisheyeEptzParam, PAGE_MAIN, window,
                     param);
}

void CPlayManagerUILogic::ApplyFisheyeWindowSize(int window) {
    std::vector<int> resized;
    for (const auto& [id, state] : windows_)
        if (state.isFisheye && (window < 0 || window == id)) resized.push_back(id);
    for (const int id : resized) Around().ApplyFisheyeMode(id);
}

void CPlayManagerUILogic::OnFishEyeStart(int, PlayHandle player) {
    auto* const found = FindPlayer(player);
    if (!found) return;
    found->second.isFisheye = true;
    Around().ShowFisheyeButton(true);
    Around().ApplyFisheyeMode(found->first);
}

void CPlayManagerUILogic::OnGetFeRegion(PlayHandle player, std::vector<FISHEYE_SUBWIN_REGION> regions,
                                        int width, int height) {
    const auto* const found = FindPlayer(player);
    if (!found) return;
    FISHEYE_VIDEO_REGION region;
    region.width = width;
    region.height = height;
    region.calibrationMode = fisheyeMode_;
    region.mountMode = fisheyeMount_;
    region.kind = -2;  // they are all that can be steered there
    region.regions = std::move(regions);
    Around().SetFisheyeRegions(found->first, region);
}
