#pragma once

#include <memory>

#include "qzplay/Src/VideoRender/IKWVideoRender.h"

namespace qzplay {

// Makes renderers; tests put their own in its place.
class CVideoRenderFactory {
public:
    virtual ~CVideoRenderFactory() = default;
    // A new renderer, not opened yet. Null for a type (RenderType) that is not to be had here.
    virtual std::unique_ptr<IKWVideoRender> CreateRender(int type);

    static CVideoRenderFactory& standard();
};

}  // namespace qzplay
