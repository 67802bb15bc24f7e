#pragma once

#include <QPoint>
#include <QRect>
#include <QSize>
#include <vector>

#include "desktop/videowindow/DDrawRender.h"
#include "desktop/videowindow/FisheyeRegions.h"
#include "desktop/videowindow/KWVideoWindow.h"
#include "desktop/videowindow/PictureZoom.h"

struct VideoWindowSettings;

// The picture in a sub-window with all that lies over it: buttons, the selection that enlarges a part, the
// frames of a split and the regions of a fisheye. It is a part of the sub-window's widget, which hands it the
// mouse and tells the application what came of it. All points count from the picture's corner.
class CKWQTVideoWindowPlayWnd {
public:
    enum class Button { None, Close, Snapshot, Drag };  // from the right

    CKWQTVideoWindowPlayWnd(QWidget& widget, const VideoWindowSettings& settings, DrawThreads& threads,
                            IKWVideoWindowEvent& events, int id);

    // The room for it in the widget, of which it takes what its proportion allows.
    void SetRoom(const QRect& room);
    const QRect& GetPlace() const { return place_; }
    // As large as its pictures are wanted: flat views of a fisheye fill the room.
    QSize GetWantedSize() const { return fisheye_ ? room_.size() : place_.size(); }
    void SetProportion(QSize proportion);  // empty: it fills the room
    void SetOriginalProportion(bool on);

    // Pictures may come before the video is shown. Its end takes them and all that was set for it along.
    void SetVideo(bool on);
    bool HasVideo() const { return video_; }
    // Without a picture it loads again; its zoom and regions stay.
    void Render(const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO& overview);
    // After the widget was shown, hidden or moved.
    void UpdateView();

    bool IsZoomed() const { return zoom_.IsZoomed(); }
    void ShowWhole();

    void SetFisheye(bool on);
    void SetRegions(const FISHEYE_VIDEO_REGION& regions);
    void RemoveRegions();
    void SetSplit(INNER_SPLIT_MODE mode);
    // The frames of the split; the others of the five stay as they are.
    void GetSplitRects(CKWRect* fiveRects) const;

    bool IsDragOn() const { return dragOn_; }
    void SetDragOn(bool on);

    Button ButtonAt(QPoint at) const;
    QRect GetButtonPlace(Button button) const;
    // False when the picture has no use for the press.
    bool Press(QPoint at);
    void Move(QPoint at);
    // Where the mouse is. Answers the button that was clicked.
    Button Release();
    void Leave();
    void Turn(QPoint at, double steps);  // of the wheel, forward or backward

    void Paint(QPainter& painter);

private:
    enum class Grip { None, Button, Selection, Hand, Fisheye };

    void update();
    void fit();
    std::vector<QRect> splitRects() const;
    QRect overviewPlace() const;
    bool isOverviewShown() const;
    QRect regionsPlace() const;
    int regionAt(QPoint at);
    void sendGesture(QPoint at, int wheel, int region);
    QSize pixelsOf(const QRect& place) const;
    QRect shownPart() const;  // of the picture
    QRect selection() const { return QRect(press_, mouse_).normalized(); }

    bool paintPicture(QPainter& painter, CDDrawRender& render, const QRect& place) const;
    void paintEmpty(QPainter& painter) const;
    void paintLoading(QPainter& painter) const;
    void paintFisheye(QPainter& painter);
    void paintSplit(QPainter& painter) const;
    void paintButtons(QPainter& painter) const;

    QWidget& widget_;
    const VideoWindowSettings& settings_;
    IKWVideoWindowEvent& events_;
    const int id_;

    QRect room_;
    QRect place_;
    QSize proportion_;
    bool originalProportion_ = false;

    bool video_ = false;
    CDDrawRender render_;
    CDDrawRender overview_;
    PictureZoom zoom_;
    QSize shape_;  // of the picture, in whatever measure

    bool fisheye_ = false;
    FisheyeRegions regions_;
    int markedRegion_ = -1;  // held, or else under the pointer
    INNER_SPLIT_MODE split_ = INNER_SPLIT_NONE;
    bool dragOn_ = false;

    static constexpr QPoint kOutside{-1, -1};
    QPoint mouse_ = kOutside;
    QPoint press_;
    Grip grip_ = Grip::None;
    Button pressed_ = Button::None;
};
