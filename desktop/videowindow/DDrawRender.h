#pragma once

#include <QRect>
#include <QSize>
#include <memory>

#include "desktop/base/RenderVideoInfo.h"
#include "desktop/videowindow/DrawThreads.h"
#include "platform/surface.h"

class QPainter;
class QWidget;

// Brings the newest picture of one window onto the screen. Other threads scale the part that is shown to the
// window's own pixels, so that the GUI thread, which makes all calls, only has to paint the result. While one
// picture is being scaled, newer ones replace each other.
class CDDrawRender final : private DrawThreads::Work {
public:
    // The widget is updated when there is something new to paint. The threads have to be done before any of
    // the three is destroyed.
    CDDrawRender(DrawThreads& threads, QWidget& widget);

    // Keeps the picture, of which this part is to be shown, and copies nothing. An empty one frees all
    // memory.
    void SetPicture(const RENDER_VIDEOINFO& picture, const QRect& part);
    const RENDER_VIDEOINFO& GetPicture() const { return picture_; }

    // What is to be painted next: a part of the picture, and how large on the screen. Nothing is scaled for
    // an empty size, that of a window that can't be seen.
    void SetView(const QRect& part, QSize pixels);
    // Paints the newest result with its upper left corner at this point. It never waits, but for the first
    // one after the window has come up, which would else be black for a moment. False when there is no
    // picture.
    bool Paint(QPainter& painter, QPoint at);

private:
    struct View {
        platform::Rect part;
        QSize pixels;
        bool operator==(const View&) const = default;
    };
    // Belongs to the thread that scales while `scaling_` is set, else to the GUI thread.
    struct Work {
        RENDER_VIDEOINFO picture;
        View view;
        std::unique_ptr<platform::Surface> surface;
        platform::Blitter blitter;
        bool done = false;
        int number = 0;
    };

    void Run() noexcept override;
    void start();
    void finish();

    DrawThreads& threads_;
    QWidget& widget_;
    RENDER_VIDEOINFO picture_;
    View view_;
    std::unique_ptr<platform::Surface> result_;
    Work work_;
    bool scaling_ = false;
    bool outdated_ = false;  // something changed since the work began
};
