/*
 * Lets the mouse resize a window that has no system border, through a child widget that covers the
 * window but is masked down to a thin rim. An event filter keeps the rim fitted to the window's
 * size and state. Moves over the rim choose a cursor, and a left press hands the edges to the
 * window system, which does the resizing.
 */
#include "desktop/uiframework/qt/KWResizeEdges.h"

#include <QMouseEvent>
#include <QWindow>

namespace {

constexpr int kWidth = 5;
constexpr int kCorner = 20;  // so far along an edge it is still the corner that moves

Qt::CursorShape cursorOf(Qt::Edges edges) {
    if (edges == (Qt::LeftEdge | Qt::TopEdge) || edges == (Qt::RightEdge | Qt::BottomEdge))
        return Qt::SizeFDiagCursor;
    if (edges == (Qt::RightEdge | Qt::TopEdge) || edges == (Qt::LeftEdge | Qt::BottomEdge))
        return Qt::SizeBDiagCursor;
    return edges & (Qt::LeftEdge | Qt::RightEdge) ? Qt::SizeHorCursor : Qt::SizeVerCursor;
}

}  // namespace

KWResizeEdges::KWResizeEdges(QWidget* window) : QWidget(window) {
    setMouseTracking(true);
    window->installEventFilter(this);
    place();
}

bool KWResizeEdges::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::Resize:
        case QEvent::WindowStateChange:
        case QEvent::ParentChange:
            place();
            break;
        // A child added later is stacked on top and would cover the rim.
        case QEvent::ChildAdded:
            raise();
            break;
        default:
            break;
    }
    return false;
}

void KWResizeEdges::place() {
    const QWidget& window = *parentWidget();
    setGeometry(window.rect());
    // In a window of 400 x 300 this cuts out the inner 390 x 290, so clicks there reach the
    // controls.
    setMask(QRegion(rect()) - rect().adjusted(kWidth, kWidth, -kWidth, -kWidth));
    setVisible(window.isWindow() && !window.isMaximized() && !window.isFullScreen());
}

// The mask lets only points at the border come here.
Qt::Edges KWResizeEdges::edgesAt(QPoint at) const {
    Qt::Edges edges;
    // In a width of 400, x below 20 counts as left and x from 380 on as right.
    edges.setFlag(Qt::LeftEdge, at.x() < kCorner);
    edges.setFlag(Qt::RightEdge, at.x() >= width() - kCorner);
    edges.setFlag(Qt::TopEdge, at.y() < kCorner);
    edges.setFlag(Qt::BottomEdge, at.y() >= height() - kCorner);
    return edges;
}

void KWResizeEdges::mouseMoveEvent(QMouseEvent* event) { setCursor(cursorOf(edgesAt(event->pos()))); }

void KWResizeEdges::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) window()->windowHandle()->startSystemResize(edgesAt(event->pos()));
}
