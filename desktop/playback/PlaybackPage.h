#pragma once

#include <memory>

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/slicepreview/SlicePreviewSurroundings.h"
#include "desktop/uiframework/KWTimer.h"

class CAppConfig;
class CCommonPlayLogic;
class CKWVideoWindow;
class CMainTimeLineEventImp;
class CPlayManagerUILogic;
class CPlayWinManagerEventImp;
class CSlicePreviewUILogic;
class CWatermarkDlg;
class CStartPreviewLogic;
namespace VEXO_MODULE {
class CPlayModule;
}

// Where records are watched: the video windows, the time line, and the controller behind both. The controller
// sees the program through this page, which shows it what is its own: windows, layouts, time line and play
// bar. Whoever has the rest, such as the rows and the main window, derives from it and adds that.
//
//   page_ = std::make_shared<CPageOfTheProgram>();
//   const auto module = VEXO_MODULE::CreatePlayModule();
//   page_->Create(GetUIWnd(), module, CreatePlayLogic(module), *CAppConfig::GetInstance());
//   page_->GetController().PlaySelectedRecords(0, {ChooseRecord(rows, row)}, 0, 0);
//
// GUI thread only. It must outlive the window in which its views stand.
class CPlaybackPage : public IPlaybackSurroundings,
                      public ISlicePreviewSurroundings,
                      public std::enable_shared_from_this<CPlaybackPage> {
public:
    CPlaybackPage();
    ~CPlaybackPage() override;

    // Once, before anything else. The views are placed by their owner.
    void Create(void* parent, const std::shared_ptr<VEXO_MODULE::CPlayModule>& module,
                std::shared_ptr<CCommonPlayLogic> playLogic, const CAppConfig& settings);

    CPlayManagerUILogic& GetController() const { return *controller_; }
    CSlicePreviewUILogic& GetSlicePreview() const { return *slicePreview_; }
    CWatermarkDlg& GetWatermarkDlg() const { return *watermark_; }
    CPlayWinManagerEventImp& GetPlayWinManager() const { return *windows_; }
    CMainTimeLineEventImp& GetTimeLine() const { return *timeLine_; }
    CKWVideoWindow& GetVideoWindow() const;

    std::wstring AskForFolder() override;
    std::wstring AskForFile(const wchar_t* proposedName) override;
    void ShowMessage(const wchar_t* text) override;
    bool RunBeside(const std::function<void()>& work) override;

    int GetWindowCount() const override;
    int GetFocusWindow() const override;
    void SetFocusWindow(int window) override;
    void SetWindowVideo(int window, bool on) override;
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO& overview) override;
    void RemoveFisheyeRegion(int window) override;
    void SetFisheyeRegions(int window, FISHEYE_VIDEO_REGION& regions) override;
    void SetFisheyeMode(int window, bool flat) override;
    void ApplyFisheyeMode(int window) override;
    void LeaveDragMode() override;
    void SelectLayoutForCount(int count, bool force) override;

    void SetChannelRecord(int window, std::uint32_t start, std::uint32_t end, int typeFlag) override;
    void RemoveChannel(int window) override;
    void ShowTime(int window, std::uint32_t time) override;
    void SetPosition(int window, std::uint32_t time) override;
    std::uint32_t GetPosition(int window) const override;
    void ShowCommonPosition(bool on) override;
    void ShowCutMarks(bool on) override;
    void SetCutMark(int which, std::uint32_t time) override;

    void SetPlayPauseState(bool playing) override;
    bool IsReverseChecked() const override;
    void UncheckReverse() override;
    float ReadSliderSpeed() const override;
    void ShowNormalSpeed() override;
    void ShowFisheyeButton(bool on) override;
    void ShowCutMenuButton(bool on) override;

    bool HasSlicePlayers() const override;
    void StopSlicePreview() override;
    void SnapSlice(int window, const std::wstring& path, VEXO_MODULE::PM_IMAGE_TYPE type) override;
    void SelectSliceRecord(const ChosenRecord& record) override;
    std::vector<int> GetWindows() const override;
    void ShowSliceRange(std::uint32_t start, std::uint32_t end) override;
    void HideSliceRange() override;
    void OnSlicePreviewClosed() override;
    void PreviewStart(const ChosenRecord& record) override;
    // Another window was chosen.
    virtual void OnFocusChanged() {}

    // Both ask for it, and whoever has the rows shows it.
    void SetRecordHighlight(const ChosenRecord& /*record*/, bool /*on*/) override {}

    void ShowNotification(const wchar_t* text, int milliseconds) override;
    void ShowNotificationModal(const wchar_t* text, int milliseconds) override;

private:
    std::shared_ptr<CPlayManagerUILogic> controller_;
    std::shared_ptr<CSlicePreviewUILogic> slicePreview_;
    std::shared_ptr<CWatermarkDlg> watermark_;
    std::shared_ptr<CStartPreviewLogic> startPreview_;
    std::unique_ptr<CMainTimeLineEventImp> timeLine_;
    std::unique_ptr<CPlayWinManagerEventImp> windows_;
    CKWTimer seconds_;
};
