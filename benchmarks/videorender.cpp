// A 1080p picture into windows of a virtual screen, against plain libswscale and shared-memory images.
#include <cstdlib>
#include <memory>

#include "benchmarks/Bench.h"
#include "benchmarks/PlainWindow.h"
#include "qzplay/Src/VideoRender/VideoRender.h"
#include "testkit/VirtualScreen.h"

namespace {

using namespace qzplay;
using bench::PlainWindow, bench::settle, bench::Size;

constexpr int kPictures = 50;

// Opens columns * columns windows of the given size, and both sides draw into the same ones.
void compare(const char* name, const VideoDecodeOutput& picture, int columns, Size size) {
    testkit::VirtualScreen screen(1920, 1080);
    xcb_connection_t* server = xcb_connect(nullptr, nullptr);
    CVideoRender render(0);
    std::vector<std::unique_ptr<PlainWindow>> plain;
    for (int i = 0; i < columns * columns; ++i) {
        // Row by row from the top left. Window 5 of 4 columns at 480 x 270 has column 1 and row 1,
        // so it begins at 480, 270.
        const auto window =
            screen.open(i % columns * size.width, i / columns * size.height, size.width, size.height);
        // The number kSecondRegion is left out: windows before it keep their index, later ones
        // move up by one.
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
                for (const auto& window : plain) window->show(picture.planes, picture.strides);
                settle(server);  // the memory is written again next
            }
        },
        15);
    xcb_disconnect(server);
}

}  // namespace

int main() {
    // More than needed: a plane of 2048 * 1080 and two of 1024 * 540 take 3,317,760 of these
    // 4,423,680 bytes. The picture only points into it, so it has to outlive the comparisons.
    std::vector<std::uint8_t> memory(2048 * 1080 * 2);
    for (auto& byte : memory) byte = static_cast<std::uint8_t>(std::rand());
    VideoDecodeOutput picture;
    picture.kind = PictureKind::Memory;
    std::uint8_t* plane = memory.data();
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = plane;
        // Rows are longer than the picture is wide, so 128 bytes after each row of the first
        // plane, and 64 in the others, must not be shown.
        picture.strides[i] = i ? 1024 : 2048;
        picture.widths[i] = i ? 960 : 1920;
        picture.heights[i] = i ? 540 : 1080;
        plane += picture.strides[i] * picture.heights[i];
    }
    compare("show 50 pictures of 1080p in 1 window", picture, 1, {1920, 1080});
    // Neither side is even, so it divides into no whole number of 2 x 2 blocks, and the picture
    // has to be scaled.
    compare("show 50 pictures of 1080p in 1 odd window", picture, 1, {1281, 721});
    // Four by four windows of 480 x 270 fill the screen of 1920 x 1080 exactly.
    compare("show 50 pictures of 1080p in 16 windows", picture, 4, {480, 270});
}
