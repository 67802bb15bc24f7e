#pragma once

#include <QWidget>

#include "desktop/videowindow/KWQTVideoWindowPlayWnd.h"

class CKWQTVideoWindow;

// One place of a video window: the picture, the frame that tells whether it is the chosen one, and the mouse.
// The mouse ends here: it must not move the program's window.
class CKWQTVideoWindowSubWnd final : public QWidget {
public:
    CKWQTVideoWindowSubWnd(CKWQTVideoWindow& window, int id);

    int GetId() const { return id_; }
    CKWQTVideoWindowPlayWnd& Play() { return play_; }

    // Ends whatever the mouse is doing to its place.
    void Disarm() { armed_ = false; }

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    static constexpr int kFrame = 4;

    // Tells the application. False when its answer was to take this window off the screen: nothing of it may
    // be touched then.
    template <class Handler, class... Values>
    bool tell(Handler handler, Values... values);
    void follow(const QPoint& at);
    void release(const QPoint& at);
    bool tellClick(CKWQTVideoWindowPlayWnd::Button button);
    QRect inside() const { return rect().adjusted(kFrame, kFrame, -kFrame, -kFrame); }
    QPoint inPicture(const QPoint& at) const { return at - play_.GetPlace().topLeft(); }

    CKWQTVideoWindow& window_;
    const int id_;
    CKWQTVideoWindowPlayWnd play_;
    bool armed_ = false;  // a drag takes the whole window along
    QPoint press_;
};
