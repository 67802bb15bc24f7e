#pragma once

#include <QTimer>
#include <vector>

#include "desktop/uiframework/qt/KWQTControl.h"
#include "desktop/videowindow/KWQTVideoWindowSubWnd.h"
#include "desktop/videowindow/KWVideoWindow.h"
#include "desktop/videowindow/QTVideoWindowLayout.h"
#include "desktop/videowindow/VideoWindowSettings.h"
#include "platform/thread.h"

// Gives the sub-windows their places, knows which one is chosen, and exchanges and enlarges them. All state
// is in the members; arrange() puts the sub-windows where they belong by it.
class CKWQTVideoWindow final : public KWQTControl<QWidget, CKWVideoWindow> {
public:
    CKWQTVideoWindow(VIDEOWINDOWMODE mode, IKWVideoWindowEvent* sink, int rows, int columns);
    ~CKWQTVideoWindow() override;

    int Create(const wchar_t* title, const tagRECT& rect, void* parent, unsigned id) override;
    int SetSkin(ImageVideoWindowStyle* style) override;
    void MoveWindow(tagRECT* rect) override { setGeometry(CreateRectToQRect(*rect)); }
    using KWQTControl::MoveWindow;
    int GetVideoWindowMode() override { return mode_; }

    int SetRows(int rows) override;
    int SetColumns(int columns) override;
    void SetSubWinProportion(int width, int height, int id) override;
    int GetLayout(char* buffer, int size) override;
    int SetDefaultLayout(LAYOUT_TYPE type, const char* customText) override;
    int SHowSubWinAtLeast(int count) override;

    int GetCurrentSubWinIndex() override;
    int GetCurrentSubWinID() override;
    int GetSubWinIDByIndex(int index) override;
    int GetSubWinIndexByID(int id) override;
    int GetCurrentSubWinCount() override { return layout_.GetWindowCount(); }
    int SetFocusSubWin(int id) override;

    void SetSubWinVideoByIndex(int index, int video) override;
    void SetSubWinVideoByID(int id, int video) override;
    int RenderOffScreenSurface(int id, const RENDER_VIDEOINFO* picture, int, int) override;
    int RenderOffScreenSurfaceFE(int id, const RENDER_VIDEOINFO* picture, int, int,
                                 const RENDER_VIDEOINFO* overview) override;

    void SetDragMode(int on) override;
    int IsDragMode() override { return settings_.movesPicture; }
    void SetFrameZoomMode(int on) override { settings_.selectsPart = on != 0; }
    int IsEnableFrameZoom() override { return settings_.selectsPart; }
    void EableSubWinExchange(int on) override { settings_.exchangesWindows = on != 0; }
    void SetActiveCheckMode(int on) override { settings_.checksActively = on != 0; }
    void SetSubWinCtrlsVisible(int visible) override;
    void SetSubWinRecordState(int id, int state) override;
    void SetDrawRect(int on) override;
    void CancelZoom(int on) override;
    int EnableSubWinAnimation(int on) override { return std::exchange(animation_, on); }
    int VerticalSyncEnable(int) override { return 1; }
    int ResetString(std::wstring loading, std::wstring replay) override;

    void ResetSubWinSizeToMin(int index) override;
    void ResetSubWinSizeToMinByID(int id) override;
    void SetSubWinZoom(int keep) override;
    int IsZooming() override;
    void GetSubWinSize(int id, int& width, int& height) override;
    void SetOriginalProportion(int on) override;

    int SetFeRegionLocal(int id, FISHEYE_VIDEO_REGION* regions) override;
    void RemoveFeRegionLocal(int id) override;
    void SetSubWinFishEyeMode(int id, int on) override;
    void SetInnerSplitMode(INNER_SPLIT_MODE mode, unsigned id) override;
    void GetInnerSplitRect(int id, CKWRect* fiveRects) override;

    // For the sub-windows.
    const VideoWindowSettings& GetSettings() const { return settings_; }
    DrawThreads& GetThreads() { return threads_; }
    IKWVideoWindowEvent& GetEvents() const { return *events_; }
    void Choose(CKWQTVideoWindowSubWnd& chosen);
    bool IsFramed(const CKWQTVideoWindowSubWnd& window) const;
    void UpdateCursor(bool held);
    // A double click: the window fills the whole place, or comes back.
    void SubWinDblClickZoom(CKWQTVideoWindowSubWnd& window);
    // A drag that exchanges windows: when the pointer rests, and when it lets go.
    bool CanExchange() const;
    void DragMoved(CKWQTVideoWindowSubWnd& dragged);
    void Drop(CKWQTVideoWindowSubWnd& dragged);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    CKWQTVideoWindowSubWnd* find(int id) const;
    CKWQTVideoWindowSubWnd* at(int index) const;  // null beyond the layout, too
    QRect placeOf(int index) const;
    void arrange();
    void layoutChanged();
    bool exchange(CKWQTVideoWindowSubWnd& dragged);
    void paintSplitters(QPainter& painter) const;

    const VIDEOWINDOWMODE mode_;
    IKWVideoWindowEvent* const events_;  // the sink, or one that does nothing
    const int count_;
    VideoWindowSettings settings_;
    int animation_ = 1;
    DrawThreads threads_{platform::processorCount()};
    CQTVideoWindowLayout layout_{1, 1, 400, 300};
    std::vector<CKWQTVideoWindowSubWnd*> windows_;  // by index
    CKWQTVideoWindowSubWnd* focused_ = nullptr;
    CKWQTVideoWindowSubWnd* enlarged_ = nullptr;
    CKWQTVideoWindowSubWnd* dragged_ = nullptr;
    QTimer rest_;
};
