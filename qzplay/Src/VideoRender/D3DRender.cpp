/*
 * Keeps a colour and fills each new surface with it, so that the window shows it wherever no
 * picture is drawn.
 */
#include "qzplay/Src/VideoRender/D3DRender.h"

#include <algorithm>

namespace qzplay {

void CD3DRender::CleanScreen(float red, float green, float blue, float /*alpha*/) {
    const auto byte = [](float value) {  // a NaN is 0, too
        return value > 0 ? static_cast<std::uint32_t>(std::min(value, 255.0F)) : 0;
    };
    // Pure red, (255, 0, 0), gives 0xFFFF0000; fractions are cut off.
    colour_ = byte(blue) | byte(green) << 8 | byte(red) << 16 | 0xFF000000;
    const auto window = platform::findWindow(window_);
    if (!window) return;
    // FitSurface calls OnNewSurface only when it makes a surface, so one that already fits has to
    // go first.
    Close();  // a new surface gets the colour
    FitSurface(*window, window->area());
}

void CD3DRender::OnNewSurface(platform::Window& window, platform::Surface& surface) {
    if (!colour_) return;
    const platform::Pixels& pixels = surface.pixels();
    for (int y = 0; y < pixels.height; ++y) {
        auto* const row =
            reinterpret_cast<std::uint32_t*>(pixels.planes[0] + std::ptrdiff_t{pixels.pitches[0]} * y);
        std::fill_n(row, pixels.width, *colour_);
    }
    // Render presents only the place of the picture, so the rest of the window has to be shown
    // here.
    window.present(surface, whole(pixels));
}

}  // namespace qzplay
