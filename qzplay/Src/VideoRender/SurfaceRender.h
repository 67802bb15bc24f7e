#pragma once

#include "platform/surface.h"
#include "qzplay/Src/KW_Platform/KWMutex.h"
#include "qzplay/Src/VideoRender/IKWVideoRender.h"

namespace qzplay {

// What renderers have in common that scale each picture straight into memory which the window shows.
class CSurfaceRender : public IKWVideoRender {
public:
    int Open() override { return 0; }
    // 0 when the picture is shown or there is no window, 6 without memory, 8 when the window takes nothing.
    int Render(const VideoDecodeOutput& picture, const platform::Rect* source,
               const platform::Rect* destination) override;
    int Close() override;
    int AddWindow(platform::WindowHandle window) override;
    int SetVideoRenderCallback(IKWVideoRenderCallback* callback, std::intptr_t user) override;

protected:
    explicit CSurfaceRender(const char* name) : name_(name) {}  // for the log

    // The surface has been made anew, and nobody has drawn on it.
    virtual void OnNewSurface(platform::Window& /*window*/, platform::Surface& /*surface*/) {}
    // As large as the window's area. Null without memory.
    platform::Surface* FitSurface(platform::Window& window, const platform::Rect& area);

    platform::WindowHandle window_ = 0;

private:
    int Fail(int result, const char* reason) const;

    const char* const name_;
    std::unique_ptr<platform::Surface> surface_;
    platform::Blitter blitter_;
    struct {
        CKWMutex mutex;
        IKWVideoRenderCallback* function = nullptr;
        std::intptr_t user = 0;
    } callback_;
};

}  // namespace qzplay
