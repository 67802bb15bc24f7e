#include "desktop/playback/MainTimeLine.h"

#include <string>

#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackPage.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/timeline/TimeLinePanelSkin.h"
#include "desktop/videowindow/KWVideoWindow.h"

CMainTimeLineEventImp::CMainTimeLineEventImp(void* parent, CPlaybackPage& page)
    : page_(page), view_(CreateKWView(this)) {
    view_->SetBackground(L"bg_timeline.png");
    view_->Create(nullptr, L"MainTimeLine", KW_STYLE_VISIBLE, {0, 0, 1000, 110}, parent, 200);
}

int CMainTimeLineEventImp::OnCreate() {
    panel_ = CreateKWPlayProgressPanel(this);
    panel_->SetBkImage(L"bg_timeline.png");
    panel_->SetSkin(&kTimeLinePanelSkin);
    const tagRECT place{0, 0, 1000, 97};
    panel_->Create(0, L"", KW_STYLE_VISIBLE, &place, GetUIWnd(), 201);
    panel_->ShowWindow(1);
    return 1;
}

void CMainTimeLineEventImp::OnSize(unsigned, int width, int height) {
    panel_->MoveWindow(0, 0, width, height);
    UpdateTimeLinePanelSkin(panel_, width, height);
}

void CMainTimeLineEventImp::SetChannelRecord(int window, std::uint32_t start, std::uint32_t end) {
    constexpr int kNormalRecord = 2;  // all look the same here
    const PlayProgressChannel row{window,
                                  std::to_wstring(window + 1),
                                  {{0, static_cast<int>(start), static_cast<int>(end), kNormalRecord}},
                                  {}};
    panel_->AddChannel(&row);
}

// While a handle is dragged, too: the picture follows.
void CMainTimeLineEventImp::OnPositionChanged(unsigned, int window, int segment, int time, VIDEOCUT_TYPE cut,
                                              bool) {
    CPlayManagerUILogic& controller = page_.GetController();
    if (cut != VIDEOCUT_NONE) {
        controller.GetTakeAlong().SetCutMark(static_cast<std::uint32_t>(time), cut);
        page_.GetSlicePreview().SetSliceBound(static_cast<std::uint32_t>(time), cut);
    }
    if (segment != -1) controller.Seek(window, static_cast<std::uint32_t>(time));
}

void CMainTimeLineEventImp::OnSetHighlight(unsigned, int window) {
    page_.SetFocusWindow(window);
    panel_->SetDisplayMode(1);
}
