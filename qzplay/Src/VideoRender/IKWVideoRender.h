#pragma once

#include <cstdint>

#include "infra/Records/Picture.h"
#include "platform/surface.h"
#include "platform/window.h"

// What all renderers of the play library have in common.

namespace qzplay {

namespace RenderType {
enum : int { None = 0, GDI = 1, DirectDraw = 2, Direct3D = 3, OpenGL = 4, Automatic = 5 };
}

// Lets the caller draw over a picture before it stands in the window.
class IKWVideoRenderCallback {
public:
    virtual ~IKWVideoRenderCallback() = default;
    // `context` is the picture as the window will show it, BGRA; null where nothing can be drawn on. It is
    // valid during the call.
    virtual int Draw(platform::WindowHandle window, platform::Surface* context, std::intptr_t user) = 0;
};

class IEffectEnable {
public:
    static constexpr int kKind = 1;
    virtual ~IEffectEnable() = default;
    virtual int VerticalSyncEnable(int value) = 0;
    virtual int AntiAliasEnable(int value) = 0;
};

// The view of a fisheye picture in space.
class IChangeView {
public:
    static constexpr int kKind = 2;
    virtual ~IChangeView() = default;
    virtual int SetStereoPerspectiveFovy(float fovy) = 0;
    virtual int SetStereoEyeMoveDistance(int axis, float distance) = 0;
    virtual int SetStereoRotate(float x, float y, float z) = 0;
    virtual int SetStereoView(float x, float y) = 0;
    virtual int SetCalibratMode(int mode) = 0;
    virtual int SetStereoViewMode(int mode) = 0;
    virtual int GetStereoPerspectiveFovy(float* fovy) = 0;
    virtual int GetStereoEyeMoveDistance(int axis, float* distance) = 0;
    virtual int GetStereoRotate(float* x, float* y, float* z) = 0;
    virtual int SetFishRenderParam(const void* /*parameters*/) { return 0; }
};

// Draws pictures into one window. Render comes on the port's play-timer thread, all else from the caller's
// threads; the render manager lets one in at a time.
class IKWVideoRender {
public:
    virtual ~IKWVideoRender() = default;
    virtual int Open() = 0;  // below 0: failed
    // Null rectangles mean the whole picture and the whole window.
    virtual int Render(const VideoDecodeOutput& picture, const platform::Rect* source,
                       const platform::Rect* destination) = 0;
    virtual int Close() = 0;  // can be opened again
    virtual void CleanScreen(float /*red*/, float /*green*/, float /*blue*/, float /*alpha*/) {}
    virtual int AddWindow(platform::WindowHandle window) = 0;  // below 0: failed
    virtual int SetVideoRenderCallback(IKWVideoRenderCallback* callback, std::intptr_t user) = 0;
    // Leaves the pointer as it is for a kind that the renderer does not offer; see offered().
    virtual int GetInterface(int /*kind*/, void** /*out*/) { return 0; }
};

// An interface of a renderer, null when it has none or there is no renderer.
template <typename Interface>
Interface* offered(IKWVideoRender* renderer) {
    void* found = nullptr;
    if (renderer) renderer->GetInterface(Interface::kKind, &found);
    return static_cast<Interface*>(found);
}

}  // namespace qzplay
