#pragma once

#include <cstdint>
#include <memory>

namespace platform {

using WindowHandle = std::uintptr_t;

// What the play library asks of a window that the caller named by its handle. Any thread may call.
class Window {
public:
    virtual ~Window() = default;
    virtual bool alive() const = 0;
    // Leaves a message in the window's queue and never waits. False when the window can't take it.
    virtual bool post(unsigned int message, std::uintptr_t first, std::intptr_t second) = 0;
};

// All windows of the process. Whoever makes a window registers it before the play library hears of its
// handle, and takes it out again when it goes; a handle that was in use names the new window from then on.
void registerWindow(WindowHandle handle, std::shared_ptr<Window> window);
void unregisterWindow(WindowHandle handle);

// Null when there is no such window or when it is gone.
std::shared_ptr<Window> findWindow(WindowHandle handle);

}  // namespace platform
