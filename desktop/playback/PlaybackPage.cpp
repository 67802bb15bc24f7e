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
    timeLine_ = std::make_unique<CMainTimeLineEventImp>(parent, *controller_, *slicePreview_, *this);
    windows_ = std::make_unique<CPlayWinManagerEventImp>(parent, *controller_, *slicePreview_, *watermark_,
                                                         *timeLine_, *this, settings);
    windows_->ShowTrace();
    seconds_.Start(
        1000,
        [](int, void* page) {
            static_cast<CPlaybackPage*>(page)->controller_->OnSecond();
            static_cast<CPlaybackPage*>(page)->startPreview_->OnSecond();
        },
        this);
    quarters_.Start(
        250, [](int, void* page) { static_cast<CPlaybackPage*>(page)->controller_->OnQuarterSecond(); },
        this);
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

// ---- Who shows what ----

IPlaybackWindows& CPlaybackPage::GetPlaybackWindows() { return *windows_; }
IPlaybackTimeLine& CPlaybackPage::GetPlaybackTimeLine() { return *timeLine_; }
IPlaybackBar& CPlaybackPage::GetPlaybackBar() { return windows_->GetPlayBar(); }

// ---- Slice preview ----

bool CPlaybackPage::HasSlicePlayers() const { return slicePreview_->HasPlayers(); }
void CPlaybackPage::StopSlicePreview() { slicePreview_->StopPreview(); }
void CPlaybackPage::SnapSlice(int window, const std::wstring& path, VEXO_MODULE::PM_IMAGE_TYPE type) {
    slicePreview_->SnapPicture(window, path, type);
}

void CPlaybackPage::SelectSliceRecord(const ChosenRecord& record) {
    if (controller_->CheckBusy() != CPlayManagerUILogic::BUSY_NONE) return;
    windows_->GetVideoWindow().SetSubWinZoom(0);
    if (!controller_->IsAtRest()) controller_->CloseAllChannel();
    windows_->SetFocusWindow(0);
    sliceRecord_ = record.record;
    slicePreview_->SelectSliceRecord(record);
}

std::vector<int> CPlaybackPage::GetWindows() const {
    std::vector<int> windows;
    for (int i = 0; i < windows_->GetWindowCount(); ++i)
        windows.push_back(windows_->GetVideoWindow().GetSubWinIDByIndex(i));
    return windows;
}

void CPlaybackPage::SetWindowVideo(int window, bool on) { windows_->SetWindowVideo(window, on); }

void CPlaybackPage::ShowPicture(int window, const RENDER_VIDEOINFO& picture,
                                const RENDER_VIDEOINFO& overview) {
    windows_->ShowPicture(window, picture, overview);
}

void CPlaybackPage::ShowSliceRange(std::uint32_t start, std::uint32_t end) {
    sliceStart_ = start;
    timeLine_->SetChannelRecord(0, sliceRecord_, start, end);
    timeLine_->ShowTime(0, start);
    timeLine_->ShowCutMarks(true);
    timeLine_->SetCutMark(0, start);
    timeLine_->SetCutMark(1, end);
}

void CPlaybackPage::HideSliceRange() {
    timeLine_->RemoveChannel(0);
    timeLine_->ShowCutMarks(false);
}

void CPlaybackPage::SetRecordHighlight(const ChosenRecord& record, bool on) {
    GetPlaybackRecords().SetRecordHighlight(record, on);
}

void CPlaybackPage::SetPlayPauseState(bool playing) { windows_->GetPlayBar().SetPlayPauseState(playing); }

void CPlaybackPage::OnPictureSaved(int result) { controller_->GetTakeAlong().OnPictureSaved(result); }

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
