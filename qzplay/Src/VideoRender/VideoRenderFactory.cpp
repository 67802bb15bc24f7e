#include "qzplay/Src/VideoRender/VideoRenderFactory.h"

#include "qzplay/Src/VideoRender/GDIRender.h"

namespace qzplay {

std::unique_ptr<IKWVideoRender> CVideoRenderFactory::CreateRender(int type) {
    return type == RenderType::GDI ? std::make_unique<CGDIRender>() : nullptr;
}

CVideoRenderFactory& CVideoRenderFactory::standard() {
    // Never destroyed: ports may still play while the process ends.
    static CVideoRenderFactory& factory = *new CVideoRenderFactory;
    return factory;
}

}  // namespace qzplay
