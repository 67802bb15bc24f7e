// A 1080p picture into windows of a virtual screen, against plain libswscale and shared-memory images.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>

#include "benchmarks/Bench.h"
#include "qzplay/Src/VideoRender/VideoRender.h"
#include "testkit/VirtualScreen.h"

extern "C" {
#include <libswscale/swscale.h>
}

namespace {

using namespace qzplay;

struct Size {
    int width, height;
};
constexpr int kPictures = 50;

// What one would write by hand for one window.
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
        xcb_shm_attach_fd(server, segment_ = xcb_generate_id(server), file, 1);
        xcb_create_gc(server, context_ = xcb_generate_id(server), window_, 0, nullptr);
        scaler_ = sws_getContext(1920, 1080, AV_PIX_FMT_YUV420P, size.width, size.height, AV_PIX_FMT_BGRA,
                                 SWS_BILINEAR, nullptr, nullptr, nullptr);
    }
    void show(const VideoDecodeOutput& picture) {
        std::uint8_t* target[] = {memory_, nullptr, nullptr, nullptr};
        const int pitch[] = {size_.width * 4, 0, 0, 0};
        const std::uint8_t* source[] = {picture.planes[0], picture.planes[1], picture.planes[2], nullptr};
        const int strides[] = {picture.strides[0], picture.strides[1], picture.strides[2], 0};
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

void settle(xcb_connection_t* server) {
    std::free(xcb_get_input_focus_reply(server, xcb_get_input_focus(server), nullptr));
}

void compare(const char* name, const VideoDecodeOutput& picture, int columns, Size size) {
    testkit::VirtualScreen screen(1920, 1080);
    xcb_connection_t* server = xcb_connect(nullptr, nullptr);
    CVideoRender render(0);
    std::vector<std::unique_ptr<PlainWindow>> plain;
    for (int i = 0; i < columns * columns; ++i) {
        const auto window =
            screen.open(i % columns * size.width, i / columns * size.height, size.width, size.height);
        render.SetDisplayRegion(window, i < CVideoRender::kSecondRegion ? i : i + 1, nullptr, nullptr);
        plain.push_back(std::make_unique<PlainWindow>(server, window, size));
    }
    bench::compare(
        name,
        [&] {
            for (int i = 0; i < kPictures; ++i) render.Render(picture, 0);
            platform::findWindow(0x1234567);  // its answer comes after the pictures
        },
        "libswscale + XShmPutImage",
        [&] {
            for (int i = 0; i < kPictures; ++i) {
                for (const auto& window : plain) window->show(picture);
                settle(server);  // the memory is written again next
            }
        },
        15);
    xcb_disconnect(server);
}

}  // namespace

int main() {
    std::vector<std::uint8_t> memory(2048 * 1080 * 2);
    for (auto& byte : memory) byte = static_cast<std::uint8_t>(std::rand());
    VideoDecodeOutput picture;
    picture.kind = PictureKind::Memory;
    std::uint8_t* plane = memory.data();
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = plane;
        picture.strides[i] = i ? 1024 : 2048;
        picture.widths[i] = i ? 960 : 1920;
        picture.heights[i] = i ? 540 : 1080;
        plane += picture.strides[i] * picture.heights[i];
    }
    compare("show 50 pictures of 1080p in 1 window", picture, 1, {1920, 1080});
    compare("show 50 pictures of 1080p in 1 odd window", picture, 1, {1281, 721});
    compare("show 50 pictures of 1080p in 16 windows", picture, 4, {480, 270});
}
