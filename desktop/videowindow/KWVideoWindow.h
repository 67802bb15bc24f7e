#pragma once

#include <string>
#include <vector>

#include "desktop/base/FisheyeSubwinRegion.h"
#include "desktop/base/RenderVideoInfo.h"
#include "desktop/uiframework/KWGeometry.h"

struct ImageVideoWindowStyle;

// The video window: up to 36 moving pictures side by side. It is a control like those of the toolkit (see
// KWControls.h) and used in this order, all on the GUI thread:
//
//   CKWVideoWindow* const window = CreateKWVideoWindow(VIDEOWINDOW_PLAY, this, 4, 4);
//   window->SetSkin(&style);
//   window->Create(L"VideoWindow", {0, 0, 400, 400}, GetUIWnd(), 411);
//   window->SetDefaultLayout(LAYOUT_4, nullptr);
//   window->SetFrameZoomMode(1);
//   …
//   window->RenderOffScreenSurface(id, &picture, 0, 0);  // as often as pictures come, also before …
//   window->SetSubWinVideoByID(id, 1);                   // … they are to be seen
//   window->SetSubWinVideoByID(id, 0);                   // the end of this video, its zoom and its regions
//
// A sub-window has an id for life. Its index is its place in the layout, which changes when two of them are
// exchanged; only those with an index below GetCurrentSubWinCount() are shown. The focused sub-window is the
// one chosen by a click or SetFocusSubWin, whatever has the keyboard. Queries answer -1 for none; other
// results are 1 for done and 0 for not.

enum VIDEOWINDOWMODE {
    VIDEOWINDOW_PLAY = 0,
    VIDEOWINDOW_DESIGN = 1,  // no videos: the user joins and parts the windows of a layout by clicks
};

// The built-in layouts by their number of windows.
enum LAYOUT_TYPE {
    LAYOUT_1 = 0,
    LAYOUT_4 = 1,
    LAYOUT_6 = 2,
    LAYOUT_8 = 3,
    LAYOUT_9 = 4,
    LAYOUT_13 = 5,
    LAYOUT_16 = 6,
    LAYOUT_20 = 7,
    LAYOUT_25 = 8,
    LAYOUT_36 = 9,
    LAYOUT_CUSTOM = 10,  // the caller gives the text
};

// Frames drawn over the picture of a window.
enum INNER_SPLIT_MODE {
    INNER_SPLIT_NONE = 0,
    INNER_SPLIT_THREE = 1,  // quarters: all but the upper left one
    INNER_SPLIT_FIVE = 2,   // around the upper left two thirds
};

enum RENDER_DATA_TYPE : int;

// The views of a fisheye record, to be drawn over its round picture.
struct FISHEYE_VIDEO_REGION {
    int width = 0;  // of the picture that the regions were reckoned for
    int height = 0;
    int value = 0;
    int calibrationMode = 0;
    int mountMode = 0;
    int flag = 0;  // 0: they lie on the main picture; 1: on the overview, which measures 1000 x 1000 then
    int kind = 0;
    std::vector<FISHEYE_SUBWIN_REGION> regions;
};

// The wheel or a drag over a window in fisheye display. Points count from the corner of the picture's window.
struct FISHEYE_EPTZ_INFO {
    int regionKind = -1;  // of the FISHEYE_VIDEO_REGION; -1 when that is negative or there are no regions
    int subRegion = -1;  // index of the region where the button went down or the wheel turned; -1 beside them
    int centreX = 0;     // of the picture on which the regions lie
    int centreY = 0;
    int pressX = 0;
    int pressY = 0;
    int currentX = 0;
    int currentY = 0;
    int wheel = 0;  // 1 forward, -1 backward, 0 a drag
    int left = 0;   // the picture's window
    int top = 0;
    int right = 0;
    int bottom = 0;
};

// What the video window tells the application. A handler may change layouts, close videos and open dialogs.
class KW_UI_API IKWVideoWindowEvent {
public:
    virtual ~IKWVideoWindowEvent() = default;
    virtual void OnLayoutChanged() {}
    virtual void OnBnClickedVideoClose(int /*index*/, int /*id*/) {}
    virtual void OnBnClickedVideoSnap(int /*index*/, int /*id*/) {}
    // The hand of the drag mode: 1 when this click switched it on, 0 when off.
    virtual void OnBnClickedVideoRecord(int /*index*/, int /*id*/, int /*state*/) {}
    virtual void OnBnClickedVideoProperty(int /*index*/, int /*id*/) {}
    virtual void OnBnDoubleClickedVideo(int /*index*/, int /*id*/) {}
    virtual void OnFocusWndChanged(int /*newId*/, int /*oldId*/) {}
    virtual void OnSubWndExchanged(int /*idA*/, int /*idB*/) {}
    virtual void OnSubWinZoom(int /*index*/, int /*id*/, int /*wheelUp*/) {}
    // A double click made the sub-window fill the whole place, or brought it back.
    virtual void OnSubWinOccupyRoom(int /*index*/, int /*id*/, int /*zoomed*/) {}
    virtual void VideoWidow_OnLButtonDown(int /*index*/, int /*id*/, tagPOINT /*inPicture*/) {}
    virtual void VideoWidow_OnLButtonUp(int /*index*/, int /*id*/, tagPOINT /*inPicture*/) {}
    virtual void VideoWidow_OnMouseWheel(int /*index*/, int /*id*/, int /*delta*/) {}
    virtual void VideoWidow_OnMouseMove(int /*index*/, int /*id*/, tagPOINT /*onScreen*/) {}
    virtual void VideoWidow_OnFishEyeEptz(int, int /*id*/, FISHEYE_EPTZ_INFO& /*gesture*/) {}
    // Whether a region holds a point, which counts from 0 to 8191 over the region's rectangle. After a 0 its
    // outline decides.
    virtual int VideoWidow_InPtInFishEyeRegion(int /*id*/, int /*region*/, int /*x*/, int /*y*/) { return 0; }
    // The sub-window has a new place.
    virtual void VideoWidow_OnAnimationFinished(int /*id*/) {}
    virtual void VideoWidow_OnSplitRectChanged(int /*id*/, CKWRect* /*fiveRects*/) {}
    // The part of a picture that is shown may have changed: see IsZooming.
    virtual void VideoWidow_OnAmplifyVideo() {}
};

class KW_UI_API CKWVideoWindow {
public:
    explicit CKWVideoWindow(IKWVideoWindowEvent* sink_) : sink(sink_) {}
    virtual ~CKWVideoWindow() = default;

    virtual int Create(const wchar_t* /*title*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual int SetSkin(ImageVideoWindowStyle* /*style*/) { return 0; }  // before Create
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}  // right and bottom are outside, unlike other controls
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void* GetLayoutOverView(int, int, unsigned long, unsigned long) { return nullptr; }
    virtual int GetLayoutOverView(void*, int, int, unsigned long, unsigned long) { return 0; }
    virtual int GetVideoWindowMode() { return 0; }

    // Layouts. Their texts are those of CQTVideoWindowLayout.
    virtual int SetRows(int /*rows*/) { return 0; }
    virtual int SetColumns(int /*columns*/) { return 0; }
    virtual void SetSubWinProportion(int /*width*/, int /*height*/, int /*id*/) {}  // id -1: all of them
    virtual int GetLayout(char* /*buffer*/, int /*size*/) { return 0; }  // 0: too small, nothing written
    virtual int SetDefaultLayout(LAYOUT_TYPE /*type*/, const char* /*customText*/) { return 0; }

    virtual void* GetSubWinHandle(int /*index*/) { return nullptr; }  // pictures have no native windows
    virtual int GetCurrentSubWinIndex() { return -1; }
    virtual int GetCurrentSubWinID() { return -1; }
    virtual int GetSubWinIDByIndex(int /*index*/) { return -1; }
    virtual int GetSubWinIndexByID(int /*id*/) { return -1; }
    virtual int GetCurrentSubWinCount() { return 0; }

    // Whether a sub-window shows a video, which loads until the first picture comes.
    virtual void SetSubWinVideoByIndex(int /*index*/, int /*video*/) {}
    virtual void SetSubWinVideoByID(int /*id*/, int /*video*/) {}
    // What a drag in a picture does: it moves the enlarged picture, or it selects the part to enlarge. With
    // neither, sub-windows can be exchanged by dragging.
    virtual void SetDragMode(int /*on*/) {}
    virtual void SetFrameZoomMode(int /*on*/) {}
    virtual int IsEnableFrameZoom() { return 0; }
    virtual void SetDrawOSDHandle(int, void*) {}
    virtual void GetFrameOSDRect(tagRECT& /*rect*/) {}
    virtual void SetDragSubWinCursor(unsigned, unsigned) {}
    virtual void SetSubWinCtrlsVisible(int /*visible*/) {}  // the buttons in the picture
    virtual void SetSubWinRecordState(int /*id*/, int /*state*/) {}
    virtual void EableSubWinExchange(int /*on*/) {}
    virtual void ResetSubWinSizeToMin(int /*index*/) {}  // shows the whole picture again
    virtual void ResetSubWinSizeToMinByID(int /*id*/) {}
    virtual int SetFocusSubWin(int /*id*/) { return 0; }
    virtual void SetActiveCheckMode(int /*on*/) {}

    // Pictures, which are kept and not copied; the two ints mean nothing. The sub-window shows the newest
    // one. With an empty one it loads again, and keeps what was set for the video.
    virtual int RenderSubWin(int /*id*/, RENDER_DATA_TYPE, unsigned char*, int, int, unsigned char*, int, int,
                             int) {
        return 0;
    }
    virtual int RenderOffScreenSurface(int /*id*/, const RENDER_VIDEOINFO* /*picture*/, int, int) {
        return 0;
    }
    // With the overview picture of a fisheye, which may be null.
    virtual int RenderOffScreenSurfaceFE(int /*id*/, const RENDER_VIDEOINFO* /*picture*/, int, int,
                                         const RENDER_VIDEOINFO* /*overview*/) {
        return 0;
    }
    virtual int GetOffScreenSurface(int /*id*/, void*& /*surface*/, void (*&/*convert*/)(), int, int) {
        return 0;
    }

    virtual int SHowSubWinAtLeast(int /*count*/) { return 0; }  // answers how many there are now
    virtual int EnableSubWinAnimation(int /*on*/) { return 0; }
    virtual int VerticalSyncEnable(int /*on*/) { return 0; }
    virtual void SnapLastFrame(int) {}
    virtual void SetLockScreen(int) {}
    virtual void SetDrawRect(int /*on*/) {}  // the frame of the focused sub-window
    virtual int IsDragMode() { return 0; }
    virtual int ResetString(std::wstring /*loading*/, std::wstring /*replay*/) { return 0; }
    virtual void CancelZoom(int /*on*/) {}  // 1: a double click enlarges nothing, and no frame is drawn

    // Fisheye records.
    virtual int SetFeRegionLocal(int /*id*/, FISHEYE_VIDEO_REGION* /*regions*/) { return 0; }
    virtual void RemoveFeRegionLocal(int /*id*/) {}
    virtual void SetSubWinFishEyeMode(int /*id*/, int /*on*/) {}

    // The size that its pictures shall have.
    virtual void GetSubWinSize(int /*id*/, int& /*width*/, int& /*height*/) {}
    virtual void SetInnerSplitMode(INNER_SPLIT_MODE, unsigned /*id*/) {}
    virtual void GetInnerSplitRect(int /*id*/, CKWRect* /*fiveRects*/) {}
    // 1: pictures look as the camera saw them, 0: they fill their window.
    virtual void SetOriginalProportion(int /*on*/) {}
    virtual void SetSubWinZoom(int /*keep*/) {}  // 0 brings back what a double click enlarged
    virtual int IsZooming() { return 1; }        // less than the whole of some picture is shown

    // The text of a built-in layout, null for any other type.
    static const char* GetDefaultLayout(LAYOUT_TYPE type);

protected:
    IKWVideoWindowEvent* sink;
};

// It makes rows x columns sub-windows; layouts with more leave the rest of their places empty.
CKWVideoWindow* CreateKWVideoWindow(VIDEOWINDOWMODE mode, IKWVideoWindowEvent* sink, int rows, int columns);
