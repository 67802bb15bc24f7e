/*
 * Scales a picture to the size of the window, lets the callback draw over it and then presents it.
 * Render looks the window up anew for each picture and fits the surface to its area before it
 * blits. The surface is kept from picture to picture, until Close or until the window has another
 * size. The callback has a lock of its own, which is held while it draws.
 */
#include "qzplay/Src/VideoRender/GDIRender.h"

#include <algorithm>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/ImageProcessor/PicturePixels.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoRender\\GDIRender"};

constexpr int kNoMemory = 6;
constexpr int kNotShown = 8;

// The stream's pictures can have become smaller since the part was chosen.
platform::Rect shownPart(const platform::Pixels& picture, const platform::Rect* wanted) {
    // With a picture 640 wide, a part from 800 to 1000 is cut to 800 and 640; its width is then
    // -160, so the whole picture is shown instead.
    if (!wanted) return whole(picture);
    const platform::Rect part{std::max(wanted->left, 0), std::max(wanted->top, 0),
                              std::min(wanted->right, picture.width),
                              std::min(wanted->bottom, picture.height)};
    return part.width() > 0 && part.height() > 0 ? part : whole(picture);
}

}  // namespace

int CGDIRender::AddWindow(platform::WindowHandle window) {
    window_ = window;
    return 0;
}

int CGDIRender::Close() {
    surface_.reset();
    return 0;
}

int CGDIRender::SetVideoRenderCallback(IKWVideoRenderCallback* callback, std::intptr_t user) {
    // Render holds this lock during Draw, so a call from another thread waits for a drawing that
    // is under way, and the former callback is not used after it returns.
    const CKWAutoMutexLock lock(callback_.mutex);
    callback_.function = callback;
    callback_.user = user;
    return 1;
}

bool CGDIRender::fitSurface(platform::Rect area) {
    if (surface_ && surface_->width() == area.width() && surface_->height() == area.height()) return true;
    // A failure leaves surface_ null, so the next picture tries again.
    surface_ = platform::Surface::create(platform::PixelFormat::BGRA, area.width(), area.height());
    return surface_ != nullptr;
}

int CGDIRender::Render(const VideoDecodeOutput& picture, const platform::Rect* source,
                       const platform::Rect* /*destination*/) {
    QZ_LOG(kLog, LogLevel::Trace, "Enter CGDIRender.Render\n");
    if (!window_) {
        QZ_LOG(kLog, LogLevel::Error, "GDI Render Failed, hWnd is NULL.\n");
        return 0;
    }
    const auto window = platform::findWindow(window_);
    if (!window) {
        QZ_LOG(kLog, LogLevel::Error, "GDI Render Failed, hDC is NULL.\n");
        return kNotShown;
    }
    const platform::Rect area = window->area();
    // A window without any area counts as success, and no surface of that size is asked for.
    if (area.width() <= 0 || area.height() <= 0) return 0;
    if (!fitSurface(area)) {
        QZ_LOG(kLog, LogLevel::Error, "GDI Render Failed, Out of memory.\n");
        return kNoMemory;
    }
    const platform::Pixels pixels = pixelsOf(picture);
    const platform::Pixels& shown = surface_->pixels();
    if (!blitter_.blit(pixels, shownPart(pixels, source), shown, whole(shown))) {
        QZ_LOG(kLog, LogLevel::Error, "GDI Render Failed, hBitMap is NULL.\n");
        return kNotShown;
    }
    {
        // Draw has to come after the blit, which would paint over it, and before present, which
        // shows the result.
        const CKWAutoMutexLock lock(callback_.mutex);
        if (callback_.function) callback_.function->Draw(window_, surface_.get(), callback_.user);
    }
    if (window->present(*surface_, area)) return 0;
    QZ_LOG(kLog, LogLevel::Error, "GDI Render Failed, hDC is NULL.\n");
    return kNotShown;
}

}  // namespace qzplay
