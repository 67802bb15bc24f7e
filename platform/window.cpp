#include "platform/window.h"

#include <mutex>
#include <unordered_map>
#include <utility>

#include "platform/x11window.h"

namespace platform {
namespace {

struct Registry {
    std::mutex mutex;
    std::unordered_map<WindowHandle, std::shared_ptr<Window>> windows;
};

// Never destroyed: threads that show pictures may still ask while the process ends.
Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

}  // namespace

void registerWindow(WindowHandle handle, std::shared_ptr<Window> window) {
    const std::lock_guard lock(registry().mutex);
    registry().windows[handle].swap(window);  // the one before goes when the lock is released
}

void unregisterWindow(WindowHandle handle) {
    std::shared_ptr<Window> gone;
    const std::lock_guard lock(registry().mutex);
    const auto found = registry().windows.find(handle);
    if (found == registry().windows.end()) return;
    gone = std::move(found->second);
    registry().windows.erase(found);
}

std::shared_ptr<Window> findWindow(WindowHandle handle) {
    std::shared_ptr<Window> window;
    {
        const std::lock_guard lock(registry().mutex);
        const auto found = registry().windows.find(handle);
        if (found != registry().windows.end()) window = found->second;
    }
    if (!window) return findX11Window(handle);
    return window->alive() ? window : nullptr;
}

}  // namespace platform
