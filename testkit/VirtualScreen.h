#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <vector>

struct xcb_connection_t;

namespace testkit {

// A screen of the test's own, without hardware: an X server that DISPLAY names as long as the object lives.
class VirtualScreen {
public:
    // `without` names an extension that the server shall not have.
    explicit VirtualScreen(int width = 1280, int height = 720, const char* without = nullptr);
    ~VirtualScreen();
    VirtualScreen(const VirtualScreen&) = delete;
    VirtualScreen& operator=(const VirtualScreen&) = delete;

    // What a desktop tells the programs on it, such as "Xft.dpi: 192" for twice the usual size.
    void setResources(const std::string& resources);

    // A mapped window in this place; its id is a window handle.
    std::uintptr_t open(int x, int y, int width, int height);
    void resize(std::uintptr_t window, int width, int height);
    void close(std::uintptr_t window);

    struct Picture {
        int width = 0;
        int height = 0;
        std::vector<std::uint8_t> bgra;
        const std::uint8_t* at(int x, int y) const {
            return &bgra[(static_cast<std::size_t>(y) * width + x) * 4];
        }
    };
    // What stands on the screen where the window is.
    Picture read(std::uintptr_t window) const;
    // The first values of the next client message to one of the windows; empty when none comes in time.
    std::vector<std::uint32_t> message(int milliseconds) const;

private:
    pid_t server_ = -1;
    xcb_connection_t* connection_ = nullptr;
    std::string displayBefore_;
};

}  // namespace testkit
