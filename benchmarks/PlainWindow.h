/*
 * Scales 1080p YUV 4:2:0 pictures to the window's size and converts them to BGRA with libswscale,
 * straight into memory that the X server maps too. Showing a picture only queues a request, so a
 * caller that times it must also call settle() to count the server's part. One buffer serves all
 * pictures.
 */
#pragma once

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>

extern "C" {
#include <libswscale/swscale.h>
}

namespace bench {

struct Size {
    int width, height;
};

// What one would write by hand to show 1080p pictures in a window: libswscale and shared-memory images.
class PlainWindow {
public:
    PlainWindow(xcb_connection_t* server, std::uintptr_t window, Size size)
        : server_(server), window_(static_cast<xcb_window_t>(window)), size_(size) {
        const std::size_t bytes =
            static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height) * 4;
        const int file = memfd_create("plain", 0);
        if (ftruncate(file, static_cast<off_t>(bytes)) != 0) std::abort();
        memory_ =
            static_cast<std::uint8_t*>(mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
        // The server maps the same memory through the descriptor, which xcb closes after sending
        // it, so it isn't closed here. The last argument makes the server's mapping read-only.
        xcb_shm_attach_fd(server, segment_ = xcb_generate_id(server), file, 1);
        xcb_create_gc(server, context_ = xcb_generate_id(server), window_, 0, nullptr);
        scaler_ = sws_getContext(1920, 1080, AV_PIX_FMT_YUV420P, size.width, size.height, AV_PIX_FMT_BGRA,
                                 SWS_BILINEAR, nullptr, nullptr, nullptr);
    }
    void show(std::uint8_t* const (&planes)[3], const int (&pitches)[3]) {
        // libswscale takes arrays of four planes. BGRA is packed and uses only the first, at 4
        // bytes a pixel: a window 1280 wide has rows of 5120 bytes.
        std::uint8_t* target[] = {memory_, nullptr, nullptr, nullptr};
        const int pitch[] = {size_.width * 4, 0, 0, 0};
        const std::uint8_t* source[] = {planes[0], planes[1], planes[2], nullptr};
        const int strides[] = {pitches[0], pitches[1], pitches[2], 0};
        sws_scale(scaler_, source, strides, 0, 1080, target, pitch);
        const auto width = static_cast<std::uint16_t>(size_.width);
        const auto height = static_cast<std::uint16_t>(size_.height);
        xcb_shm_put_image(server_, window_, context_, width, height, 0, 0, width, height, 0, 0, 24,
                          XCB_IMAGE_FORMAT_Z_PIXMAP, 0, segment_, 0);
    }

private:
    xcb_connection_t* const server_;
    const xcb_window_t window_;
    const Size size_;
    xcb_shm_seg_t segment_ = 0;
    xcb_gcontext_t context_ = 0;
    std::uint8_t* memory_ = nullptr;
    SwsContext* scaler_ = nullptr;
};

// Returns once the server has read all pictures.
inline void settle(xcb_connection_t* server) {
    // The server answers the requests of a connection in order, so this reply comes after the
    // pictures queued before it. The caller owns the reply, hence the free.
    std::free(xcb_get_input_focus_reply(server, xcb_get_input_focus(server), nullptr));
}

}  // namespace bench
