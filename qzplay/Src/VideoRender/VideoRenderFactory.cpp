#include "qzplay/Src/VideoRender/VideoRenderFactory.h"

#include "qzplay/Src/VideoRender/GDIRender.h"

namespace qzplay {

std::unique_ptr<IKWVideoRender> CVideoRenderFactory::CreateRender(int type) {
    return type == RenderType::GDI ? std::make_unique<CGDIRender>() : nullptr;
}

CVideoRenderFactory& CVideoRenderFactory::standard() {
    static CVideoRenderFactory factory;
    return factory;
}

}  // namespace qzplay
