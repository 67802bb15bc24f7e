#pragma once

#include <memory>

#include "desktop/playback/LayoutBar.h"
#include "desktop/playback/PlayBar.h"
#include "desktop/uiframework/KWView.h"
#include "desktop/videowindow/KWVideoWindow.h"

class CAppConfig;
class CFisheyeModeDlgEventImp;
class CMainTimeLineEventImp;
class CPlayManagerUILogic;
class CSlicePreviewUILogic;
class CWatermarkDlg;

// The video windows with their bars: the layouts on the left, the play bar below.
class CPlayWinManagerEventImp final : public IKWViewEvent,
                                      public IKWVideoWindowEvent,
                                      public IPlaybackWindows {
public:
    // All must outlive it.
    CPlayWinManagerEventImp(void* parent, CPlayManagerUILogic& controller, CSlicePreviewUILogic& slicePreview,
                            CWatermarkDlg& watermark, CMainTimeLineEventImp& timeLine,
                            IPlaybackSurroundings& page, const CAppConfig& settings);
    ~CPlayWinManagerEventImp() override;

    CKWView* GetView() const { return view_; }
    // In which pictures of 16:9 leave nothing empty.
    static int GetWidthFor(int height);
    CKWVideoWindow& GetVideoWindow() const { return *videoWindow_; }
    CPlayBarEventImp& GetPlayBar() const { return *playBar_; }

    // A drag in a picture chooses the part to enlarge, or moves the enlarged picture.
    void SetDragMode(bool on);
    // Shows the lines of the video analysis that the settings have now. They lie on whole pictures only.
    void ShowTrace();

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

private:
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;

    void OnBnClickedVideoClose(int index, int id) override;
    void OnBnClickedVideoSnap(int index, int id) override;
    void OnBnDoubleClickedVideo(int index, int id) override;
    void OnBnClickedVideoRecord(int index, int id, int state) override;
    void OnFocusWndChanged(int newId, int oldId) override;
    void VideoWidow_OnAmplifyVideo() override { ShowTrace(); }
    void OnLayoutChanged() override;
    void VideoWidow_OnAnimationFinished(int id) override;
    void VideoWidow_OnFishEyeEptz(int, int id, FISHEYE_EPTZ_INFO& gesture) override;

    CPlayManagerUILogic& controller_;
    CSlicePreviewUILogic& slicePreview_;
    CWatermarkDlg& watermark_;
    CMainTimeLineEventImp& timeLine_;
    IPlaybackSurroundings& page_;
    const CAppConfig& settings_;
    CKWVideoWindow* videoWindow_ = nullptr;
    std::unique_ptr<CLayoutBarEventImp> layoutBar_;
    std::unique_ptr<CFisheyeModeDlgEventImp> fisheyeModes_;
    std::unique_ptr<CPlayBarEventImp> playBar_;
    CKWView* const view_;
};
