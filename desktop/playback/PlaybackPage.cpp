#include "desktop/playback/PlaybackPage.h"

#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"
#include "desktop/common/RunBeside.h"
#include "desktop/playback/FisheyeModeDlg.h"
#include "desktop/playback/MainTimeLine.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlayWinManager.h"
#include "desktop/playback/StartPreviewLogic.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/watermark/WatermarkDlg.h"

CPlaybackPage::CPlaybackPage() = default;
CPlaybackPage::~CPlaybackPage() = default;

void CPlaybackPage::Create(void* parent, const std::shared_ptr<VEXO_MODULE::CPlayModule>& module,
                           std::shared_ptr<CCommonPlayLogic> playLogic, const CAppConfig& settings) {
    controller_ = CPlayManagerUILogic::CreateInstance(weak_from_this(), std::move(playLogic), settings);
    slicePreview_ = CSlicePreviewUILogic::CreateInstance(weak_from_this(), module);
    startPreview_ = CStartPreviewLogic::CreateInstance(weak_from_this(), *module);
    watermark_ = CWatermarkDlg::CreateInstance(module);
    timeLine_ = std::make_unique<CMainTimeLineEventImp>(parent, *this);
    windows_ = std::make_unique<CPlayWinManagerEventImp>(parent, *this, settings);
    windows_->ShowTrace();
    const auto tick = [](int, void* page) {
        static_cast<CPlaybackPage*>(page)->controller_->OnSecond();
        static_cast<CPlaybackPage*>(page)->startPreview_->OnSecond();
    };
    seconds_.Start(1000, tick, this);
}

// ---- Records taken along as files ----

std::wstring CPlaybackPage::AskForFolder() {
    KWFileDialogResult chosen;
    if (!ShowKWFileDialog(&chosen, KW_CHOOSE_FOLDER, nullptr, nullptr, windows_->GetUIWnd())) return {};
    return chosen.path.ends_with(L'/') ? chosen.path : chosen.path + L'/';
}

std::wstring CPlaybackPage::AskForFile(const wchar_t* proposedName) {
    KWFileDialogResult chosen;
    ShowKWFileDialog(&chosen, KW_SAVE_FILE, nullptr, proposedName, windows_->GetUIWnd());
    return chosen.path;
}

void CPlaybackPage::ShowMessage(const wchar_t* text) {
    ShowMessageDialog(text, GetLangText(L"Prompt"), windows_->GetUIWnd());
}

bool CPlaybackPage::RunBeside(const std::function<void()>& work) {
    return ::RunBeside(work, windows_->GetUIWnd());
}

// ---- Video windows ----

CKWVideoWindow& CPlaybackPage::GetVideoWindow() const { return windows_->GetVideoWindow(); }
int CPlaybackPage::GetWindowCount() const { return GetVideoWindow().GetCurrentSubWinCount(); }
int CPlaybackPage::GetFocusWindow() const { return GetVideoWindow().GetCurrentSubWinID(); }
void CPlaybackPage::SetFocusWindow(int window) {
    if (window != GetFocusWindow()) GetVideoWindow().SetSubWinZoom(0);
    GetVideoWindow().SetFocusSubWin(window);
}
void CPlaybackPage::SetWindowVideo(int window, bool on) { GetVideoWindow().SetSubWinVideoByID(window, on); }

void CPlaybackPage::ShowPicture(int window, const RENDER_VIDEOINFO& picture,
                                const RENDER_VIDEOINFO& overview) {
    GetVideoWindow().RenderOffScreenSurfaceFE(window, &picture, 0, 0, &overview);
}

void CPlaybackPage::RemoveFisheyeRegion(int window) { GetVideoWindow().RemoveFeRegionLocal(window); }

void CPlaybackPage::SetFisheyeRegions(int window, FISHEYE_VIDEO_REGION& regions) {
    GetVideoWindow().SetFeRegionLocal(window, &regions);
}
void CPlaybackPage::SetFisheyeMode(int window, bool flat) {
    GetVideoWindow().SetSubWinFishEyeMode(window, flat);
}

void CPlaybackPage::ApplyFisheyeMode(int window) {
    int width = 0, height = 0;
    GetVideoWindow().GetSubWinSize(window, width, height);
    windows_->GetFisheyeModeDlg().ApplyMode(0, width, height);
}

void CPlaybackPage::LeaveDragMode() {
    windows_->SetDragMode(false);
    GetVideoWindow().SetSubWinRecordState(GetFocusWindow(), 0);
}

void CPlaybackPage::SelectLayoutForCount(int count, bool force) {
    if (count > 1) GetVideoWindow().SetSubWinZoom(0);
    windows_->GetLayoutBar().SelectLayoutForCount(count, force);
}

// ---- Time line ----

void CPlaybackPage::SetChannelRecord(int window, std::uint32_t start, std::uint32_t end, int) {
    timeLine_->SetChannelRecord(window, start, end);
    if (window == GetFocusWindow()) timeLine_->GetPlayProgressPanel().SetHighlightChannel(window);
}

void CPlaybackPage::RemoveChannel(int window) { timeLine_->GetPlayProgressPanel().RemoveChannel(window); }

void CPlaybackPage::ShowTime(int window, std::uint32_t time) {
    timeLine_->GetPlayProgressPanel().ShowTime(window, static_cast<int>(time));
}

void CPlaybackPage::SetPosition(int window, std::uint32_t time) {
    timeLine_->GetPlayProgressPanel().SetPosition(window, static_cast<int>(time), false);
}

std::uint32_t CPlaybackPage::GetPosition(int window) const {
    if (const std::uint32_t time = slicePreview_->GetPosition(window)) return time;
    return static_cast<std::uint32_t>(timeLine_->GetPlayProgressPanel().GetPosition(window));
}

void CPlaybackPage::ShowCommonPosition(bool on) { timeLine_->GetPlayProgressPanel().SetShowFlag(on); }
void CPlaybackPage::ShowCutMarks(bool on) { timeLine_->GetPlayProgressPanel().EnableCut(on); }

void CPlaybackPage::SetCutMark(int which, std::uint32_t time) {
    timeLine_->GetPlayProgressPanel().SetCutPosition(static_cast<unsigned>(which), time);
}

// ---- Play bar ----

void CPlaybackPage::SetPlayPauseState(bool playing) { windows_->GetPlayBar().SetPlayPauseState(playing); }
bool CPlaybackPage::IsReverseChecked() const { return windows_->GetPlayBar().IsReverseChecked(); }
void CPlaybackPage::UncheckReverse() { windows_->GetPlayBar().UncheckReverse(); }
float CPlaybackPage::ReadSliderSpeed() const { return windows_->GetPlayBar().ReadSliderSpeed(); }
void CPlaybackPage::ShowNormalSpeed() { windows_->GetPlayBar().SetSpeedText(1); }
void CPlaybackPage::ShowFisheyeButton(bool on) {
    windows_->GetPlayBar().ShowFisheyeButton(on);
    if (!on) windows_->GetFisheyeModeDlg().Hide();
}
void CPlaybackPage::ShowCutMenuButton(bool on) { windows_->GetPlayBar().ShowCutMenuButton(on); }

// ---- Slice preview ----

bool CPlaybackPage::HasSlicePlayers() const { return slicePreview_->HasPlayers(); }
void CPlaybackPage::StopSlicePreview() { slicePreview_->StopPreview(); }
void CPlaybackPage::SnapSlice(int window, const std::wstring& path, VEXO_MODULE::PM_IMAGE_TYPE type) {
    slicePreview_->SnapPicture(window, path, type);
}

void CPlaybackPage::SelectSliceRecord(const ChosenRecord& record) {
    if (controller_->CheckBusy() != CPlayManagerUILogic::BUSY_NONE) return;
    GetVideoWindow().SetSubWinZoom(0);
    if (!controller_->IsAtRest()) controller_->CloseAllChannel();
    SetFocusWindow(0);
    slicePreview_->SelectSliceRecord(record);
}

std::vector<int> CPlaybackPage::GetWindows() const {
    std::vector<int> windows;
    for (int i = 0; i < GetWindowCount(); ++i) windows.push_back(GetVideoWindow().GetSubWinIDByIndex(i));
    return windows;
}

void CPlaybackPage::ShowSliceRange(std::uint32_t start, std::uint32_t end) {
    SetChannelRecord(0, start, end, 0);
    ShowCutMarks(true);
    SetCutMark(0, start);
    SetCutMark(1, end);
}

void CPlaybackPage::HideSliceRange() {
    RemoveChannel(0);
    ShowCutMarks(false);
}

void CPlaybackPage::OnSlicePreviewClosed() {
    controller_->StartPendingPlay();
    ContinueClose();
}

// ---- Map ----

void CPlaybackPage::PreviewStart(const ChosenRecord& record) {
    if (controller_->CheckBusy() == CPlayManagerUILogic::BUSY_NONE) startPreview_->GetStartPos(record.path);
}

// ---- Notices ----

void CPlaybackPage::ShowNotification(const wchar_t* text, int milliseconds) {
    ::ShowNotification(text, milliseconds);
}
void CPlaybackPage::ShowNotificationModal(const wchar_t* text, int milliseconds) {
    ::ShowNotificationModal(text, milliseconds);
}
