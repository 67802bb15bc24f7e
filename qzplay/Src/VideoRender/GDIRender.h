#pragma once

#include "qzplay/Src/VideoRender/SurfaceRender.h"

namespace qzplay {

// The simplest one: pictures always fill the whole window.
class CGDIRender final : public CSurfaceRender {
public:
    CGDIRender() : CSurfaceRender("GDI") {}
    int Render(const VideoDecodeOutput& picture, const platform::Rect* source,
               const platform::Rect* /*destination*/) override {
        return CSurfaceRender::Render(picture, source, nullptr);
    }
};

}  // namespace qzplay
