#pragma once

#include <cstdint>
#include <memory>

#include "platform/surface.h"

namespace platform {

using WindowHandle = std::uintptr_t;

// What the play library asks of a window that the caller named by its handle. Any thread may call.
class Window {
public:
    virtual ~Window() = default;
    virtual bool alive() const = 0;
    // Leaves a message in the window's queue and never waits. False when the window can't take it.
    virtual bool post(unsigned int message, std::uintptr_t first, std::intptr_t second) = 0;

    // The area that pictures fill: from 0, 0 to its width and height. Empty where nothing can be drawn.
    virtual Rect area() const { return {}; }
    // Shows this part of the surface, which is BGRA, at the same place of the window. The window may still
    // read the surface afterwards; Surface::pixels waits for that. False when it shows nothing.
    virtual bool present(Surface& /*surface*/, Rect /*part*/) { return false; }
};

// All windows of the process. Whoever makes a window registers it before the play library hears of its
// handle, and takes it out again when it goes; a handle that was in use names the new window from then on.
// Windows of an X11 server need not be registered: their ids are handles as they are.
void registerWindow(WindowHandle handle, std::shared_ptr<Window> window);
void unregisterWindow(WindowHandle handle);

// Null when there is no such window or when it is gone.
std::shared_ptr<Window> findWindow(WindowHandle handle);

}  // namespace platform
