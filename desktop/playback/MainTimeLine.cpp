/*
 * Joins the progress panel to play in both directions. The play logic sets rows, positions and cut
 * marks here, and what the user does on the panel comes back through OnPositionChanged and
 * OnSetHighlight as seeks, cut marks or a new focus. The number of a window is also the id of its
 * row. OnCreate must have run before rows or positions are set, as panel_ is null until then.
 */
#include "desktop/playback/MainTimeLine.h"

#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/records/RecordRow.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/timeline/TimeLinePanelSkin.h"

CMainTimeLineEventImp::CMainTimeLineEventImp(void* parent, CPlayManagerUILogic& controller,
                                             CSlicePreviewUILogic& slicePreview, IPlaybackSurroundings& page)
    : controller_(controller), slicePreview_(slicePreview), page_(page), view_(CreateKWView(this)) {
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

// Windows have no numbers that anybody could see: a row is named like its record in the list.
void CMainTimeLineEventImp::SetChannelRecord(int window, const RecordRow& record, std::uint32_t start,
                                             std::uint32_t end) {
    constexpr int kNormalRecord = 2;  // all look the same here
    const PlayProgressChannel row{window,
                                  DescribeChannel(record.channel),
                                  {{0, static_cast<int>(start), static_cast<int>(end), kNormalRecord}},
                                  {},
                                  !IsUndated(record, start)};
    panel_->AddChannel(&row);
    // A record can start in the window that already has the focus. ShowFocus need not run then, so
    // the new row is highlighted here.
    if (window == page_.GetPlaybackWindows().GetFocusWindow()) panel_->SetHighlightChannel(window);
}

void CMainTimeLineEventImp::RemoveChannel(int window) { panel_->RemoveChannel(window); }

void CMainTimeLineEventImp::ShowTime(int window, std::uint32_t time) {
    panel_->ShowTime(window, static_cast<int>(time));
}

void CMainTimeLineEventImp::SetPosition(int window, std::uint32_t time) {
    panel_->SetPosition(window, static_cast<int>(time), false);
}

std::uint32_t CMainTimeLineEventImp::GetPosition(int window) const {
    // A preview of slices goes before the panel; 0 from it means that it has no position for this
    // window.
    if (const std::uint32_t time = slicePreview_.GetPosition(window)) return time;
    return static_cast<std::uint32_t>(panel_->GetPosition(window));
}

void CMainTimeLineEventImp::ShowCommonPosition(bool on) { panel_->SetShowFlag(on); }
void CMainTimeLineEventImp::ShowCutMarks(bool on) { panel_->EnableCut(on); }

void CMainTimeLineEventImp::SetCutMark(int which, std::uint32_t time) {
    panel_->SetCutPosition(static_cast<unsigned>(which), time);
}

void CMainTimeLineEventImp::ShowFocus(int window) {
    panel_->SetDisplayMode(1);
    panel_->SetHighlightChannel(window);
    controller_.GetTakeAlong().OnTimesChanged();
    // A playing window shows the marks while the cut state is CUT_MARKS. Of the others only window
    // 0 can show them, and only with a slice record. The state is read after OnTimesChanged, so
    // that a change made there counts.
    panel_->EnableCut(controller_.IsWindowPlaying(window)
                          ? controller_.GetTakeAlong().GetCutState() == CTakeAlong::CUT_MARKS
                          : window == 0 && slicePreview_.HasSliceRecord());
}

// While a handle is dragged, too: the picture follows.
void CMainTimeLineEventImp::OnPositionChanged(unsigned, int window, int segment, int time, VIDEOCUT_TYPE cut,
                                              bool) {
    if (cut != VIDEOCUT_NONE) {
        controller_.GetTakeAlong().SetCutMark(static_cast<std::uint32_t>(time), cut);
        slicePreview_.SetSliceBound(static_cast<std::uint32_t>(time), cut);
    }
    // In step it is the moment of all windows, whatever this one has then.
    const bool isMoment = controller_.IsInStep() && cut == VIDEOCUT_NONE;
    // A segment of -1 does not seek unless the windows are in step and the position handle was
    // moved. A cut handle with segment -1 thus moves its mark and leaves the picture; with another
    // segment it does both.
    if (segment != -1 || isMoment) controller_.Seek(window, static_cast<std::uint32_t>(time));
}

// The layout may have become too small for a window that still plays.
void CMainTimeLineEventImp::OnSetHighlight(unsigned, int window) {
    IPlaybackWindows& windows = page_.GetPlaybackWindows();
    // Windows count from 0, so window 5 needs a layout of at least 6. The layout grows first, so
    // that the focus goes to a window that is shown.
    if (window >= windows.GetWindowCount()) windows.SelectLayoutForCount(window + 1, false);
    windows.SetFocusWindow(window);
    panel_->SetDisplayMode(1);
}
