#pragma once

#include <memory>

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/slicepreview/SlicePreviewSurroundings.h"
#include "desktop/uiframework/KWTimer.h"

class CAppConfig;
class CCommonPlayLogic;
class CMainTimeLineEventImp;
class CPlayManagerUILogic;
class CPlayWinManagerEventImp;
class CSlicePreviewUILogic;
class CWatermarkDlg;
class CStartPreviewLogic;
namespace VEXO_MODULE {
class CPlayModule;
}

// Where records are watched: builds the video windows, the time line and the controller behind both, and
// connects them. The controller sees the program through this page. Whoever has the rest, such as the records
// and the main window, derives from it and adds that.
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
    CPlayWinManagerEventImp& GetPlayWinManager() const { return *windows_; }
    CMainTimeLineEventImp& GetTimeLine() const { return *timeLine_; }

    IPlaybackWindows& GetPlaybackWindows() override;
    IPlaybackTimeLine& GetPlaybackTimeLine() override;
    IPlaybackBar& GetPlaybackBar() override;

    std::wstring AskForFolder() override;
    std::wstring AskForFile(const wchar_t* proposedName) override;
    void ShowMessage(const wchar_t* text) override;
    bool RunBeside(const std::function<void()>& work) override;

    bool HasSlicePlayers() const override;
    void StopSlicePreview() override;
    std::wstring NameSliceMoment(std::uint32_t time) const override {
        return NameMoment(sliceRecord_, sliceStart_, time);
    }
    void SnapSlice(int window, const std::wstring& path, VEXO_MODULE::PM_IMAGE_TYPE type) override;
    void SelectSliceRecord(const ChosenRecord& record) override;
    void PreviewStart(const ChosenRecord& record) override;

    // The slice preview has the same notices.
    void ShowNotification(const wchar_t* text, int milliseconds) override;
    void ShowNotificationModal(const wchar_t* text, int milliseconds) override;

private:
    // ---- What the slice preview shows ----

    std::vector<int> GetWindows() const override;
    void SetWindowVideo(int window, bool on) override;
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO& overview) override;
    void ShowSliceRange(std::uint32_t start, std::uint32_t end) override;
    void HideSliceRange() override;
    void SetRecordHighlight(const ChosenRecord& record, bool on) override;
    void SetPlayPauseState(bool playing) override;
    void OnPictureSaved(int result) override;
    void OnSlicePreviewClosed() override;

    std::shared_ptr<CPlayManagerUILogic> controller_;
    std::shared_ptr<CSlicePreviewUILogic> slicePreview_;
    std::shared_ptr<CWatermarkDlg> watermark_;
    std::shared_ptr<CStartPreviewLogic> startPreview_;
    std::unique_ptr<CMainTimeLineEventImp> timeLine_;
    std::unique_ptr<CPlayWinManagerEventImp> windows_;
    RecordRow sliceRecord_;  // that the slice preview shows
    std::uint32_t sliceStart_ = 0;
    CKWTimer seconds_, quarters_;
};
