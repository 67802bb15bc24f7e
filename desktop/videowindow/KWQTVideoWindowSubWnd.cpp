/*
 * Passes the mouse to the picture, tells the application of it and drags the whole sub-window when
 * the picture has no use for the press. Handlers run in the middle of these methods and may hide
 * or delete the widget, so tell answers whether to go on, and a QPointer guards what must happen
 * even if it was merely hidden. Positions are turned from the widget's corner to the picture's by
 * inPicture; press_ stays in the widget's. A press arms the drag, follow moves the window and
 * release drops it.
 */
#include "desktop/videowindow/KWQTVideoWindowSubWnd.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QToolTip>
#include <QWheelEvent>

#include "desktop/uiframework/KWFramework.h"
#include "desktop/videowindow/KWQTVideoWindow.h"

namespace {

tagPOINT pointOf(const QPoint& at) { return {at.x(), at.y()}; }

const wchar_t* toolTipOf(CKWQTVideoWindowPlayWnd::Button button) {
    using Button = CKWQTVideoWindowPlayWnd::Button;
    switch (button) {
        case Button::Close:
            return KWText(L"Close");
        case Button::Snapshot:
            return KWText(L"Save the picture");
        case Button::Drag:
            return KWText(L"Drag");
        case Button::None:
            break;
    }
    return L"";
}

}  // namespace

CKWQTVideoWindowSubWnd::CKWQTVideoWindowSubWnd(CKWQTVideoWindow& window, int id)
    : QWidget(&window),
      window_(window),
      id_(id),
      play_(*this, window.GetSettings(), window.GetThreads(), window.GetEvents(), id) {
    setFocusPolicy(Qt::ClickFocus);
    // Moves must come without a button held, too, for the hover of buttons, regions and overview.
    setMouseTracking(true);
    // Qt then clears nothing beforehand, so paintEvent has to fill the whole widget.
    setAttribute(Qt::WA_OpaquePaintEvent);
}

template <class Handler, class... Values>
bool CKWQTVideoWindowSubWnd::tell(Handler handler, Values... values) {
    // Checked first on return: after a deletion not even isVisible may be called. The index is
    // looked up anew for each call, since an exchange changes it.
    const QPointer<CKWQTVideoWindowSubWnd> alive(this);
    (window_.GetEvents().*handler)(window_.GetSubWinIndexByID(id_), id_, values...);
    return alive && isVisible();
}

bool CKWQTVideoWindowSubWnd::tellClick(CKWQTVideoWindowPlayWnd::Button button) {
    using Button = CKWQTVideoWindowPlayWnd::Button;
    switch (button) {
        case Button::Close:
            return tell(&IKWVideoWindowEvent::OnBnClickedVideoClose);
        case Button::Snapshot:
            return tell(&IKWVideoWindowEvent::OnBnClickedVideoSnap);
        case Button::Drag:
            // Switched before the call, so that the handler gets the new state.
            play_.SetDragOn(!play_.IsDragOn());
            return tell(&IKWVideoWindowEvent::OnBnClickedVideoRecord, play_.IsDragOn() ? 1 : 0);
        case Button::None:
            break;
    }
    // No button was clicked, so release goes on to report the mouse button.
    return true;
}

// The buttons in the corner are painted: the window has their tool tips.
bool CKWQTVideoWindowSubWnd::event(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QWidget::event(event);
    const auto& help = static_cast<const QHelpEvent&>(*event);
    const auto button = play_.ButtonAt(inPicture(help.pos()));
    // The rectangle is moved to the widget's coordinates; Qt takes the tip away when the mouse
    // leaves it.
    QToolTip::showText(help.globalPos(), WTextToQString(toolTipOf(button)), this,
                       play_.GetButtonPlace(button).translated(play_.GetPlace().topLeft()));
    return true;
}

void CKWQTVideoWindowSubWnd::mousePressEvent(QMouseEvent* event) {
    const QPointer<CKWQTVideoWindowSubWnd> alive(this);
    window_.Choose(*this);
    // Any button chooses the window, but only the left one goes on, and only if the choice left it
    // on the screen.
    if (!alive || !isVisible() || event->button() != Qt::LeftButton) return;
    window_.SetDrawRect(1);
    const bool taken = play_.Press(inPicture(event->pos()));
    // Dragging the window is what remains when neither picture nor split took the press.
    armed_ = !taken && window_.CanExchange();
    press_ = event->pos();
    window_.UpdateCursor(true);
    tell(&IKWVideoWindowEvent::VideoWidow_OnLButtonDown, pointOf(inPicture(event->pos())));
}

void CKWQTVideoWindowSubWnd::mouseMoveEvent(QMouseEvent* event) {
    follow(event->pos());
    tell(&IKWVideoWindowEvent::VideoWidow_OnMouseMove, pointOf(event->globalPos()));
}

void CKWQTVideoWindowSubWnd::mouseReleaseEvent(QMouseEvent* event) {
    const QPointer<CKWQTVideoWindowSubWnd> alive(this);
    if (event->button() == Qt::LeftButton)
        release(event->pos());
    else if (event->button() == Qt::RightButton)
        play_.ShowWhole();
    else
        return;
    // The handlers called by release may have deleted this widget.
    if (alive) window_.GetEvents().VideoWidow_OnAmplifyVideo();
}

void CKWQTVideoWindowSubWnd::follow(const QPoint& at) {
    play_.Move(inPicture(at));
    // Once the window has followed, the pointer is at press_ again and there is nothing to move.
    if (!armed_ || at == press_) return;
    // Keeps the grabbed point under the mouse: pressed at (30, 20) and now at (50, 25), the window
    // goes 20 right and 5 down.
    move(mapToParent(at - press_));
    window_.DragMoved(*this);
}

void CKWQTVideoWindowSubWnd::release(const QPoint& at) {
    const QPointer<CKWQTVideoWindowSubWnd> alive(this);
    const tagPOINT point = pointOf(inPicture(at));
    follow(at);  // a busy program is not told of every move
    window_.UpdateCursor(false);
    if (tellClick(play_.Release())) tell(&IKWVideoWindowEvent::VideoWidow_OnLButtonUp, point);
    // Asks only whether the widget lives, so that a drag also ends when it was hidden. A handler
    // that called Disarm prevents the drop.
    if (alive && std::exchange(armed_, false)) window_.Drop(*this);
}

void CKWQTVideoWindowSubWnd::mouseDoubleClickEvent(QMouseEvent* event) {
    const QPoint at = inPicture(event->pos());
    // Buttons may be clicked as fast as one likes.
    if (event->button() != Qt::LeftButton || play_.ButtonAt(at) != CKWQTVideoWindowPlayWnd::Button::None)
        mousePressEvent(event);
    else if (tell(&IKWVideoWindowEvent::OnBnDoubleClickedVideo))
        window_.SubWinDblClickZoom(*this);
}

void CKWQTVideoWindowSubWnd::wheelEvent(QWheelEvent* event) {
    event->accept();
    const int delta = event->angleDelta().y();
    // Purely sideways turns have no vertical part.
    if (delta == 0) return;
    // A step is 120, so 240 gives 2 and a finer wheel's 60 gives 0.5.
    play_.Turn(inPicture(event->position().toPoint()), delta / double{QWheelEvent::DefaultDeltasPerStep});
    if (!tell(&IKWVideoWindowEvent::VideoWidow_OnMouseWheel, delta) || !play_.HasVideo()) return;
    if (tell(&IKWVideoWindowEvent::OnSubWinZoom, delta > 0 ? 1 : 0))
        window_.GetEvents().VideoWidow_OnAmplifyVideo();
}

void CKWQTVideoWindowSubWnd::leaveEvent(QEvent*) { play_.Leave(); }

void CKWQTVideoWindowSubWnd::resizeEvent(QResizeEvent*) { play_.SetRoom(inside()); }
// The size in pixels depends on the position, and moving, showing or hiding can change whether the
// picture is wanted.
void CKWQTVideoWindowSubWnd::moveEvent(QMoveEvent*) { play_.UpdateView(); }
void CKWQTVideoWindowSubWnd::showEvent(QShowEvent*) { play_.UpdateView(); }
void CKWQTVideoWindowSubWnd::hideEvent(QHideEvent*) { play_.UpdateView(); }

void CKWQTVideoWindowSubWnd::paintEvent(QPaintEvent* event) {
    QPainter painter(this);
    const VideoWindowSettings& settings = window_.GetSettings();
    const QColor ground = play_.HasVideo() ? Qt::black : settings.windowColour;
    // A window without the frame keeps its border in the ground's colour, so the picture doesn't
    // change size.
    const QColor frame = window_.IsFramed(*this) ? settings.focusColour : ground;
    for (const QRect& edge : QRegion(rect()) - inside()) painter.fillRect(edge, frame);
    // A widget of 400 x 400 has 392 x 392 inside; a 4:3 picture takes 392 x 294 of it and leaves
    // strips of 49 above and below.
    for (const QRect& edge : QRegion(inside()) - play_.GetPlace()) painter.fillRect(edge, ground);
    if (event->rect().intersects(play_.GetPlace())) play_.Paint(painter);
}
