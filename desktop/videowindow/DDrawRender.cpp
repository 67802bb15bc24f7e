#include "desktop/videowindow/DDrawRender.h"

#include <QImage>
#include <QMetaObject>
#include <QPainter>
#include <QWidget>
#include <new>
#include <utility>

namespace {

platform::Rect rectOf(const QRect& rect) {
    return {rect.left(), rect.top(), rect.left() + rect.width(), rect.top() + rect.height()};
}

}  // namespace

CDDrawRender::CDDrawRender(DrawThreads& threads, QWidget& widget) : threads_(threads), widget_(widget) {}

void CDDrawRender::SetPicture(const RENDER_VIDEOINFO& picture, const QRect& part) {
    picture_ = picture;
    view_.part = rectOf(part);
    if (!picture_) {
        // What is being scaled must not come up in front of the next video.
        if (scaling_) threads_.WaitForDone();
        scaling_ = false;
        work_.picture = {};
        result_.reset();
    }
    start();
}

void CDDrawRender::SetView(const QRect& part, QSize pixels) {
    const View view{rectOf(part), pixels};
    if (view == view_) return;
    view_ = view;
    if (pixels.isEmpty()) result_.reset();
    start();
}

void CDDrawRender::start() {
    outdated_ = scaling_;
    if (scaling_ || !picture_ || view_.pixels.isEmpty()) return;
    work_.picture = picture_;
    work_.view = view_;
    ++work_.number;
    scaling_ = true;
    threads_.Start(*this);
}

void CDDrawRender::Run() noexcept {
    const auto& [part, pixels] = work_.view;
    auto& surface = work_.surface;
    work_.done = false;
    try {
        if (!surface || surface->width() != pixels.width() || surface->height() != pixels.height())
            surface = platform::Surface::create(platform::PixelFormat::BGRA, pixels.width(), pixels.height());
        work_.done = surface && work_.blitter.blit(work_.picture.picture, part, surface->pixels(),
                                                   platform::whole(surface->pixels()));
    } catch (const std::bad_alloc&) {
        // The next one may find memory again.
    }
    // Paint may have taken the result by then.
    const auto finishThis = [this, number = work_.number] {
        if (scaling_ && number == work_.number) finish();
    };
    QMetaObject::invokeMethod(&widget_, finishThis, Qt::QueuedConnection);
}

void CDDrawRender::finish() {
    scaling_ = false;
    work_.picture = {};
    if (work_.done && !view_.pixels.isEmpty()) {
        std::swap(result_, work_.surface);
        widget_.update();
    }
    if (outdated_) start();
}

bool CDDrawRender::Paint(QPainter& painter, QPoint at) {
    while (scaling_ && !result_) {
        threads_.WaitForDone();
        finish();
    }
    if (!result_) return false;
    const platform::Pixels& pixels = result_->pixels();
    const QImage image(pixels.planes[0], pixels.width, pixels.height, pixels.pitches[0],
                       QImage::Format_RGB32);
    // One of the size before is stretched until the next comes.
    painter.drawImage(QRect(at, view_.pixels), image);
    return true;
}
