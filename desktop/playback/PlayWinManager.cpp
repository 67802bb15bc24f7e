/*
 * Lays out the video windows with the layout bar at their left and the play bar below, and stands
 * between them and the playback controller. Pictures, focus and fisheye settings come in through
 * the IPlaybackWindows methods and go on to the video window. Clicks, gestures and focus changes
 * come back from it as events and mostly end in a call to the controller. The video window and the
 * bars exist only once OnCreate has run, so whatever uses them has to come later.
 */
#include "desktop/playback/PlayWinManager.h"

#include <algorithm>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/FisheyeModeDlg.h"
#include "desktop/playback/MainTimeLine.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/uiframework/KWSkin.h"

namespace {

// In pixels: the width of the layout bar, the height and width of the play bar, and the strip left
// free at the right edge.
constexpr int kLayouts = 48, kBar = 56, kBarWidth = 690, kMargin = 5;

}  // namespace

// view_ is the last member of the class, so the references are bound before CreateKWView receives
// this object.
CPlayWinManagerEventImp::CPlayWinManagerEventImp(void* parent, CPlayManagerUILogic& controller,
                                                 CSlicePreviewUILogic& slicePreview, CWatermarkDlg& watermark,
                                                 CMainTimeLineEventImp& timeLine, IPlaybackSurroundings& page,
                                                 const CAppConfig& settings)
    : controller_(controller),
      slicePreview_(slicePreview),
      watermark_(watermark),
      timeLine_(timeLine),
      page_(page),
      settings_(settings),
      view_(CreateKWView(this)) {
    view_->SetBackground(L"bg_monitor.png");
    view_->Create(nullptr, L"PlayWinManager", KW_STYLE_VISIBLE, {0, 0, 900, 500}, parent, 399);
}

// Defined here because the header only declares CFisheyeModeDlgEventImp, and unique_ptr needs the
// whole type to delete it.
CPlayWinManagerEventImp::~CPlayWinManagerEventImp() = default;

// The order matters: the layout bar takes a reference to the video window, and the play bar one to
// the fisheye modes.
int CPlayWinManagerEventImp::OnCreate() {
    ImageVideoWindowStyle skin{
        .noVideo = L"NoVideo.png",
        .close = {L"btn_videoclose.png", L"btn_videoclose.png", L"btn_videoclosedown.png"},
        .snapshot = {L"btn_videosnap.png", L"btn_videosnap.png", L"btn_videosnapdown.png"},
        .dragOn = L"btn_dragcheck.png",
        .dragOff = L"btn_draguncheck.png",
        .buttonSize = L"20,20",
        .windowColour = L"5a6470",
        .background = L"4d5560",
        .hoverColour = L"fa0000",
        .joinedColour = L"586f1b",
        .joinedHoverColour = L"00fa00",
        .focusColour = L"4891dc",
        .splitterWidth = L"2",
        .splitterDash = L"2",
        .loading = GetLangText(L"Loading..."),
        .replay = GetLangText(L"Replay"),
    };
    videoWindow_ = CreateKWVideoWindow(VIDEOWINDOW_PLAY, this, 4, 4);
    videoWindow_->SetSkin(&skin);
    videoWindow_->Create(L"VideoWindow", {0, 0, 400, 400}, GetUIWnd(), 411);
    videoWindow_->EableSubWinExchange(0);
    videoWindow_->SetDefaultLayout(LAYOUT_4, nullptr);
    // The same state as after SetDragMode(false).
    videoWindow_->SetFrameZoomMode(1);
    videoWindow_->SetOriginalProportion(1);
    layoutBar_ = std::make_unique<CLayoutBarEventImp>(GetUIWnd(), *videoWindow_);
    fisheyeModes_ = std::make_unique<CFisheyeModeDlgEventImp>(GetUIWnd(), controller_.GetFisheye());
    playBar_ = std::make_unique<CPlayBarEventImp>(GetUIWnd(), controller_, slicePreview_, watermark_,
                                                  *fisheyeModes_, page_);
    return 1;
}

// A height of 596 leaves 540 above the bar, which makes 960 of width, and 1013 with layouts and
// margin. A height of 300 would give only 481, so the play bar decides: 695.
int CPlayWinManagerEventImp::GetWidthFor(int height) {
    return std::max(kLayouts + (height - kBar) * 16 / 9, kBarWidth) + kMargin;
}

void CPlayWinManagerEventImp::OnSize(unsigned, int width, int height) {
    // Centres the play bar under the videos: a width of 900 puts it at 48 + 157 / 2 = 126. From
    // 741 down the result is less than 48, and the layout bar ends above the play bar.
    const int left = kLayouts + (width - kMargin - kLayouts - kBarWidth) / 2;
    // In a narrow window the bar needs the place below the layouts, too.
    tagRECT layouts{0, 0, kLayouts, left < kLayouts ? height - kBar : height - 1},
        videos{kLayouts, 2, width - kMargin, height - kBar};
    layoutBar_->GetView()->MoveWindow(&layouts);
    videoWindow_->MoveWindow(&videos);
    tagRECT bar{left, height - kBar, left + kBarWidth, height - 1};
    playBar_->GetView()->MoveWindow(&bar);
}

// Frame zoom and drag mode both use the mouse drag, so one goes off when the other comes on.
void CPlayWinManagerEventImp::SetDragMode(bool on) {
    videoWindow_->SetFrameZoomMode(!on);
    videoWindow_->SetDragMode(on);
}

void CPlayWinManagerEventImp::ShowTrace() {
    controller_.ShowTrace(videoWindow_->IsZooming() ? 0 : settings_.ShowTrace.load());
}

// ---- What it shows ----

int CPlayWinManagerEventImp::GetWindowCount() const { return videoWindow_->GetCurrentSubWinCount(); }
int CPlayWinManagerEventImp::GetFocusWindow() const { return videoWindow_->GetCurrentSubWinID(); }
void CPlayWinManagerEventImp::SetFocusWindow(int window) {
    // The zoom ends only when the focus really moves; choosing the same window again keeps it.
    if (window != GetFocusWindow()) videoWindow_->SetSubWinZoom(0);
    videoWindow_->SetFocusSubWin(window);
}
void CPlayWinManagerEventImp::SetWindowVideo(int window, bool on) {
    videoWindow_->SetSubWinVideoByID(window, on);
}

void CPlayWinManagerEventImp::ShowPicture(int window, const RENDER_VIDEOINFO& picture,
                                          const RENDER_VIDEOINFO& overview) {
    // Callers may pass temporaries, as SetView does with two empty pictures for loading, so these
    // pointers are good only during the call.
    videoWindow_->RenderOffScreenSurfaceFE(window, &picture, 0, 0, &overview);
}

void CPlayWinManagerEventImp::RemoveFisheyeRegion(int window) { videoWindow_->RemoveFeRegionLocal(window); }

void CPlayWinManagerEventImp::SetFisheyeRegions(int window, FISHEYE_VIDEO_REGION& regions) {
    videoWindow_->SetFeRegionLocal(window, &regions);
}
void CPlayWinManagerEventImp::SetFisheyeMode(int window, bool flat) {
    videoWindow_->SetSubWinFishEyeMode(window, flat);
}

// Without room there is nothing to be seen; a change of the layout comes here again.
void CPlayWinManagerEventImp::ApplyFisheyeMode(int window) {
    // Zero counts as no room, should the call leave them unset.
    int width = 0, height = 0;
    videoWindow_->GetSubWinSize(window, width, height);
    if (width > 0 && height > 0) fisheyeModes_->ApplyMode(0, width, height);
}

void CPlayWinManagerEventImp::LeaveDragMode() {
    SetDragMode(false);
    // Only the focused window carries the mark, since OnFocusWndChanged moves it along.
    videoWindow_->SetSubWinRecordState(GetFocusWindow(), 0);
}

void CPlayWinManagerEventImp::SelectLayoutForCount(int count, bool force) {
    // Several windows can't be seen while one is zoomed; for a count of 1 the zoom may stay.
    if (count > 1) videoWindow_->SetSubWinZoom(0);
    layoutBar_->SelectLayoutForCount(count, force);
}

// ---- What the user does ----

void CPlayWinManagerEventImp::OnBnClickedVideoClose(int, int id) {
    if (slicePreview_.IsPreviewing())
        return page_.ShowNotificationModal(GetLangText(L"The video is previewing,can not close window!"), 0);
    controller_.CloseChannel(id);
}

// A slice is played on from its beginning.
void CPlayWinManagerEventImp::OnBnDoubleClickedVideo(int, int id) {
    // Without a slice in this window the double click does nothing here.
    if (const auto slice = slicePreview_.GetSliceStart(id))
        controller_.PlayRecordFromTime(id, slice->record, slice->time);
}

void CPlayWinManagerEventImp::OnBnClickedVideoSnap(int, int id) {
    controller_.GetTakeAlong().SnapPicture(id);
}
void CPlayWinManagerEventImp::OnBnClickedVideoRecord(int, int, int state) { SetDragMode(state == 1); }

// A layout concerns no single window, so -1 takes the place of the id.
void CPlayWinManagerEventImp::OnLayoutChanged() { controller_.GetFisheye().ApplyFisheyeWindowSize(-1); }
void CPlayWinManagerEventImp::VideoWidow_OnAnimationFinished(int id) {
    controller_.GetFisheye().ApplyFisheyeWindowSize(id);
}
void CPlayWinManagerEventImp::VideoWidow_OnFishEyeEptz(int, int id, FISHEYE_EPTZ_INFO& gesture) {
    controller_.GetFisheye().SetFisheyeEptzParam(id, gesture);
}

void CPlayWinManagerEventImp::OnFocusWndChanged(int newId, int oldId) {
    if (videoWindow_->IsDragMode()) {  // its mark goes with the focus
        videoWindow_->SetSubWinRecordState(newId, 1);
        videoWindow_->SetSubWinRecordState(oldId, 0);
    }
    controller_.ChangeAudio(newId, oldId);
    page_.OnFocusChanged();

    videoWindow_->SetDrawRect(1);
    timeLine_.ShowFocus(newId);
}
