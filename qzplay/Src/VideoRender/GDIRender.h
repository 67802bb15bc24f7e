#pragma once

#include "platform/surface.h"
#include "qzplay/Src/KW_Platform/KWMutex.h"
#include "qzplay/Src/VideoRender/IKWVideoRender.h"

namespace qzplay {

// Works everywhere: scales each picture straight into memory that the window shows. The picture always fills
// the whole window.
class CGDIRender final : public IKWVideoRender {
public:
    int Open() override { return 0; }
    // 0 when the picture is shown or there is no window, 6 without memory, 8 when the window takes nothing.
    int Render(const VideoDecodeOutput& picture, const platform::Rect* source,
               const platform::Rect* destination) override;
    int Close() override;
    int AddWindow(platform::WindowHandle window) override;
    int SetVideoRenderCallback(IKWVideoRenderCallback* callback, std::intptr_t user) override;

private:
    bool fitSurface(platform::Rect area);

    platform::WindowHandle window_ = 0;
    std::unique_ptr<platform::Surface> surface_;  // as large as the window
    platform::Blitter blitter_;
    struct {
        CKWMutex mutex;
        IKWVideoRenderCallback* function = nullptr;
        std::intptr_t user = 0;
    } callback_;
};

}  // namespace qzplay
