/*
 * Scales the chosen part of a picture into a surface as large as the window, lets the callback
 * draw on it, and presents the place that the picture takes. Render does this in a fixed order:
 * find the window, fit the surface, clip the rectangles, blit, draw, present. The surface lasts
 * until Close or a change of size, and a derived class can prepare each new one in OnNewSurface.
 */
#include "qzplay/Src/VideoRender/SurfaceRender.h"

#include <algorithm>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/ImageProcessor/PicturePixels.h"

namespace qzplay {
namespace {

using platform::Rect;
namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoRender\\SurfaceRender"};

constexpr int kNoMemory = 6;
constexpr int kNotShown = 8;

// Rectangles that don't meet give a negative width or height, which isEmpty takes for empty.
Rect intersection(const Rect& one, const Rect& other) {
    return {std::max(one.left, other.left), std::max(one.top, other.top), std::min(one.right, other.right),
            std::min(one.bottom, other.bottom)};
}
bool isEmpty(const Rect& rect) { return rect.width() <= 0 || rect.height() <= 0; }

// The stream's pictures can have become smaller since the part was chosen.
Rect shownPart(const platform::Pixels& picture, const Rect* wanted) {
    const Rect part = wanted ? intersection(*wanted, whole(picture)) : whole(picture);
    return isEmpty(part) ? whole(picture) : part;
}

// What of the range from `from` to `to` belongs to the visible part of a place.
void cut(int& from, int& to, int placeFrom, int placeTo, int visibleFrom, int visibleTo) {
    // Example: a part from 0 to 1920 goes to a place from -320 to 320, of which 0 to 320 is
    // visible. Then 0 maps to 320 * 1920 / 640 = 960 and 320 maps to 1920, so the right half is
    // left. The place must not be empty, as its length is the divisor; the products are taken in
    // 64 bits.
    const std::int64_t length = to - from, placeLength = std::int64_t{placeTo} - placeFrom;
    // Keeps the old start by value, because `from` is overwritten before the second use.
    const auto at = [&, first = from](int place) {
        return first + static_cast<int>((std::int64_t{place} - placeFrom) * length / placeLength);
    };
    // At least one pixel stays, even where a few source pixels are stretched so far that both ends
    // map to the same one.
    from = std::min(at(visibleFrom), to - 1);
    to = std::max(at(visibleTo), from + 1);
}

}  // namespace

int CSurfaceRender::AddWindow(platform::WindowHandle window) {
    window_ = window;
    return 0;
}

int CSurfaceRender::Close() {
    surface_.reset();
    return 0;
}

int CSurfaceRender::SetVideoRenderCallback(IKWVideoRenderCallback* callback, std::intptr_t user) {
    // Render holds the same lock during Draw, so when another thread calls, the former callback is
    // no longer in use after this returns.
    const CKWAutoMutexLock lock(callback_.mutex);
    callback_.function = callback;
    callback_.user = user;
    return 1;
}

platform::Surface* CSurfaceRender::FitSurface(platform::Window& window, const Rect& area) {
    if (!surface_ || surface_->width() != area.width() || surface_->height() != area.height()) {
        surface_ = platform::Surface::create(platform::PixelFormat::BGRA, area.width(), area.height());
        // Only on creation: a surface that still fits keeps its contents, including what lies
        // around the picture.
        if (surface_) OnNewSurface(window, *surface_);
    }
    return surface_.get();
}

// Hands the result back, so that a caller can log and return in one statement.
int CSurfaceRender::Fail(int result, const char* reason) const {
    QZ_LOG(kLog, LogLevel::Error, "%s Render Failed, %s.\n", name_, reason);
    return result;
}

int CSurfaceRender::Render(const VideoDecodeOutput& picture, const Rect* source, const Rect* destination) {
    QZ_LOG(kLog, LogLevel::Trace, "Enter %s Render\n", name_);
    if (!window_) return Fail(0, "hWnd is NULL");
    const auto window = platform::findWindow(window_);
    if (!window) return Fail(kNotShown, "hDC is NULL");
    const Rect area = window->area();
    if (isEmpty(area)) return 0;
    platform::Surface* const surface = FitSurface(*window, area);
    if (!surface) return Fail(kNoMemory, "Out of memory");

    const platform::Pixels pixels = pixelsOf(picture);
    const platform::Pixels& shown = surface->pixels();
    Rect part = shownPart(pixels, source);
    const Rect place = destination && !isEmpty(*destination) ? *destination : whole(shown);
    const Rect visible = intersection(place, whole(shown));
    // A place wholly outside the window is no failure; nothing is drawn, and the callback is not
    // called.
    if (isEmpty(visible)) return 0;
    // Without the cut the whole part would be squeezed into what is visible of the place, and the
    // scale would change at the window's edge.
    if (visible != place) {
        cut(part.left, part.right, place.left, place.right, visible.left, visible.right);
        cut(part.top, part.bottom, place.top, place.bottom, visible.top, visible.bottom);
    }
    if (!blitter_.blit(pixels, part, shown, visible)) return Fail(kNotShown, "hBitMap is NULL");
    {
        const CKWAutoMutexLock lock(callback_.mutex);
        if (callback_.function) callback_.function->Draw(window_, surface, callback_.user);
    }
    return window->present(*surface, visible) ? 0 : Fail(kNotShown, "hDC is NULL");
}

}  // namespace qzplay
