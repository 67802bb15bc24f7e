#pragma once

#include <memory>

#include "desktop/playback/LayoutBar.h"
#include "desktop/playback/PlayBar.h"
#include "desktop/uiframework/KWView.h"
#include "desktop/videowindow/KWVideoWindow.h"

class CAppConfig;
class CFisheyeModeDlgEventImp;
class CPlaybackPage;

// The video windows with their bars: the layouts on the left, the play bar below.
class CPlayWinManagerEventImp final : public IKWViewEvent, public IKWVideoWindowEvent {
public:
    // Both must outlive it.
    CPlayWinManagerEventImp(void* parent, CPlaybackPage& page, const CAppConfig& settings);
    ~CPlayWinManagerEventImp() override;

    CKWView* GetView() const { return view_; }
    // In which pictures of 16:9 leave nothing empty.
    static int GetWidthFor(int height);
    CKWVideoWindow& GetVideoWindow() const { return *videoWindow_; }
    CLayoutBarEventImp& GetLayoutBar() const { return *layoutBar_; }
    CPlayBarEventImp& GetPlayBar() const { return *playBar_; }
    CFisheyeModeDlgEventImp& GetFisheyeModeDlg() const { return *fisheyeModes_; }

    // A drag in a picture chooses the part to enlarge, or moves the enlarged picture.
    void SetDragMode(bool on);
    // Shows the lines of the video analysis that the settings have now. They lie on whole pictures only.
    void ShowTrace();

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

    CPlaybackPage& page_;
    const CAppConfig& settings_;
    CKWVideoWindow* videoWindow_ = nullptr;
    std::unique_ptr<CLayoutBarEventImp> layoutBar_;
    std::unique_ptr<CPlayBarEventImp> playBar_;
    std::unique_ptr<CFisheyeModeDlgEventImp> fisheyeModes_;
    CKWView* const view_;
};
