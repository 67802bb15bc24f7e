#pragma once

#include <cstdint>
#include <optional>

#include "qzplay/Src/VideoRender/SurfaceRender.h"

namespace qzplay {

// Can show pictures in a part of the window, and leave the rest of it in a colour.
class CD3DRender final : public CSurfaceRender {
public:
    CD3DRender() : CSurfaceRender("D3D") {}
    // The colours go from 0 to 255, and everything is opaque.
    void CleanScreen(float red, float green, float blue, float alpha) override;

private:
    void OnNewSurface(platform::Window& window, platform::Surface& surface) override;

    std::optional<std::uint32_t> colour_;  // BGRA, lowest byte first
};

}  // namespace qzplay
