/*
 * Maps a type number to a new renderer: GDI has one of its own, Direct3D and DirectDraw share
 * another, and for other numbers, OpenGL among them, the result is null, which callers must
 * handle.
 */
#include "qzplay/Src/VideoRender/VideoRenderFactory.h"

#include "qzplay/Src/VideoRender/D3DRender.h"
#include "qzplay/Src/VideoRender/GDIRender.h"

namespace qzplay {

std::unique_ptr<IKWVideoRender> CVideoRenderFactory::CreateRender(int type) {
    if (type == RenderType::GDI) return std::make_unique<CGDIRender>();
    const bool isD3D = type == RenderType::Direct3D || type == RenderType::DirectDraw;
    return isD3D ? std::make_unique<CD3DRender>() : nullptr;
}

CVideoRenderFactory& CVideoRenderFactory::standard() {
    // Never destroyed: ports may still play while the process ends.
    static CVideoRenderFactory& factory = *new CVideoRenderFactory;
    return factory;
}

}  // namespace qzplay
