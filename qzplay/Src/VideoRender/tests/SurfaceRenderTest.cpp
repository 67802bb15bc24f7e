/*
 * Renders colour bars into windows of a virtual screen and compares the pixels with what FFmpeg
 * makes of the same bars, scaled, cropped or laid over a background. The bytes of colourBars
 * become a picture through asPicture, which copies nothing, so the vector has to outlive the
 * picture. After Render, expectShown reads the window back and lets meanError judge each colour.
 * The last three tests use CGDIRender directly and look at results, not at pixels.
 */
#include "qzplay/Src/VideoRender/SurfaceRender.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "platform/window.h"
#include "qzplay/Src/VideoRender/D3DRender.h"
#include "qzplay/Src/VideoRender/GDIRender.h"
#include "qzplay/Src/VideoRender/VideoRender.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace qzplay {
namespace {

using platform::Rect;

// The filter goes into the command line as it is, so graphs with brackets and semicolons bring
// their own single quotes.
std::vector<std::uint8_t> colourBars(const std::string& filter) {
    return testkit::outputOf("ffmpeg -nostdin -v error -f lavfi -i smptebars=size=704x576 -frames:v 1 -vf " +
                             filter + " -f rawvideo -");
}

// Expects the planes Y, U and V without gaps. For 704 x 576, U begins at byte 405,504 and V at
// 506,880, and 608,256 bytes are needed in all.
VideoDecodeOutput asPicture(std::vector<std::uint8_t>& planes, int width, int height) {
    VideoDecodeOutput picture;
    picture.kind = PictureKind::Memory;
    std::uint8_t* plane = planes.data();
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = plane;
        picture.strides[i] = picture.widths[i] = i ? width / 2 : width;
        picture.heights[i] = i ? height / 2 : height;
        plane += picture.widths[i] * picture.heights[i];
    }
    return picture;
}

// Starts at the channel's byte and steps from pixel to pixel, so the divisor is the number of
// pixels. Differences of 2 and 4 in two pixels give 3, which expectShown already refuses.
double meanError(const testkit::VirtualScreen::Picture& shown, const std::vector<std::uint8_t>& want,
                 int channel) {
    double sum = 0;
    for (std::size_t i = static_cast<std::size_t>(channel); i < want.size(); i += 4)
        sum += std::abs(shown.bgra[i] - want[i]);
    return sum / (static_cast<double>(want.size()) / 4);
}

void expectShown(testkit::VirtualScreen& screen, platform::WindowHandle window,
                 const std::vector<std::uint8_t>& want) {
    platform::findWindow(0x1234567);  // its answer comes after the picture
    const auto shown = screen.read(window);
    // Must hold before meanError, which indexes the shown bytes by the size of the wanted ones. A
    // failure leaves this helper alone; the calling test goes on.
    ASSERT_EQ(shown.bgra.size(), want.size());
    for (int channel = 0; channel < 3; ++channel) EXPECT_LT(meanError(shown, want, channel), 3) << channel;
}

class Marker : public IKWVideoRenderCallback {
public:
    int Draw(platform::WindowHandle window, platform::Surface* context, std::intptr_t region) override {
        calls.emplace_back(window, region);
        const platform::Pixels& pixels = context->pixels();
        // With 4 bytes a pixel, offset 40 is column 10 and 40 bytes are 10 pixels: the square
        // covers 10 to 19 both ways, so (20, 19) is the first pixel beside it.
        for (int y = 10; y < 20; ++y)
            std::memset(pixels.planes[0] + std::ptrdiff_t{pixels.pitches[0]} * y + 40, 1, 40);
        return 0;
    }
    std::vector<std::pair<platform::WindowHandle, std::intptr_t>> calls;
};

// Of both kinds; nothing but the part of the window differs.
TEST(SurfaceRender, ColourBarsStandInEveryRegion) {
    auto planes = colourBars("format=yuv420p");
    const VideoDecodeOutput picture = asPicture(planes, 704, 576);
    testkit::VirtualScreen screen;
    const auto first = screen.open(0, 0, 640, 480);
    const auto second = screen.open(900, 0, 301, 201);

    CVideoRender render(0);
    render.SetInt32(PropertyId::RenderType, RenderType::GDI);
    ASSERT_EQ(render.SetDisplayRegion(first, 0, nullptr, nullptr), 0);
    const Rect source{0, 0, 352, 288};
    // The GDI renderer fills the window whatever destination it gets: the picture is expected in
    // all of the 301 x 201 pixels.
    const Rect ignored{10, 10, 20, 20};
    ASSERT_EQ(render.SetDisplayRegion(second, 5, &source, &ignored), 0);
    EXPECT_EQ(render.Render(picture, 0), 0);
    expectShown(screen, first, colourBars("scale=640:480:flags=bilinear,format=bgra"));
    expectShown(screen, second, colourBars("crop=352:288:0:0,scale=301:201:flags=bilinear,format=bgra"));

    // The new size arrives some time later. Without the loop below, Render could still draw for
    // 640 x 480.
    screen.resize(first, 800, 600);
    while (platform::findWindow(first)->area().right != 800) continue;
    Marker marker;
    render.SetDrawCallback(&marker, 0);
    EXPECT_EQ(render.Render(picture, 0), 0);
    // Region 5 is still set, but the callback belongs to region 0 and hears of that window alone.
    EXPECT_EQ(marker.calls, (std::vector<std::pair<platform::WindowHandle, std::intptr_t>>{{first, 0}}));
    // The marker's 100 pixels hardly count among 480,000: they move the mean by at most 0.06, far
    // below the limit of 3.
    expectShown(screen, first, colourBars("scale=800:600:flags=bilinear,format=bgra"));
    EXPECT_EQ(*screen.read(first).at(10, 10), 1);
    EXPECT_EQ(*screen.read(first).at(19, 19), 1);
    EXPECT_NE(*screen.read(first).at(20, 19), 1);

    // Once region 5 is taken away with window 0, the closed window is the only one left, and
    // Render answers 8. The loop waits until the closing is known.
    screen.close(first);
    render.SetDisplayRegion(0, 5, nullptr, nullptr);
    while (platform::findWindow(first)) continue;
    EXPECT_EQ(render.Render(picture, 0), 8);
}

// The place where a picture stands, and what is around it.
TEST(SurfaceRender, FillsAPartOfTheWindow) {
    auto planes = colourBars("format=yuv420p");
    const VideoDecodeOutput picture = asPicture(planes, 704, 576);
    testkit::VirtualScreen screen;
    const auto window = screen.open(0, 0, 400, 300);
    CVideoRender render(0);
    // The picture scaled to so many pixels, at a place of the window that can lie outside.
    const auto expectAt = [&](Rect place, const std::string& background) {
        SCOPED_TRACE(testing::Message() << place.left << ',' << place.top);
        const std::string size = std::to_string(place.width()) + ":" + std::to_string(place.height());
        const std::string at = std::to_string(place.left) + ":" + std::to_string(place.top);
        ASSERT_EQ(render.SetDisplayRegion(window, 0, nullptr, &place), 0);
        EXPECT_EQ(render.Render(picture, 0), 0);
        // FFmpeg lays the scaled picture over a plain 400 x 300 background and cuts off what lies
        // outside, just as the window has to.
        expectShown(
            screen, window,
            colourBars("'scale=" + size + ":flags=bilinear,format=bgra[p];color=" + background +
                       ":size=400x300,format=bgra[b];[b][p]overlay=" + at + ":format=rgb,format=bgra'"));
    };
    expectAt({40, 20, 240, 120}, "black");
    // The colour stays around the next picture. 100.7 loses its fraction and becomes 0x64; further
    // down 999 is limited to 0xFF.
    render.CleanScreen(200, 100.7F, 0, 0, 0);
    expectAt({200, 100, 300, 200}, "0xC86400");
    render.CleanScreen(0, 0, 999, 1, 0);
    expectAt({-100, -50, 200, 150}, "0x0000FF");
    // Filled again because a picture leaves its surroundings alone: the one before would still
    // stand beside the new place.
    render.CleanScreen(0, 0, 999, 1, 0);
    expectAt({300, 200, 600, 500}, "0x0000FF");
    // Begins at column 400, just behind the last one, so no pixel is visible. That still counts as
    // success.
    const Rect outside{400, 0, 500, 100};
    render.SetDisplayRegion(window, 0, nullptr, &outside);
    EXPECT_EQ(render.Render(picture, 0), 0);
    // Closing fills the window with the last colour, so nothing of the earlier picture is left in
    // the blue.
    render.Close();
    expectShown(screen, window, colourBars("'drawbox=color=blue:t=fill,scale=400:300,format=bgra'"));
}

TEST(SurfaceRender, PictureThatShrankBelowThePartIsShownWhole) {
    std::vector<std::uint8_t> planes(64 * 64 * 3 / 2, 128);
    testkit::VirtualScreen screen;
    CGDIRender render;
    render.AddWindow(screen.open(0, 0, 100, 100));
    // The first part has nothing in common with a 64 x 64 picture, the second only the pixels from
    // 32 on. Neither may make Render fail.
    const Rect outside{100, 100, 200, 200};
    const Rect larger{32, 32, 200, 200};
    EXPECT_EQ(render.Render(asPicture(planes, 64, 64), &outside, nullptr), 0);
    EXPECT_EQ(render.Render(asPicture(planes, 64, 64), &larger, nullptr), 0);
}

// Windows of an unusual depth, for example.
TEST(SurfaceRender, TellsWhenAWindowShowsNothing) {
    // Alive and with a size, so that the 8 below can't come from a window that is missing or
    // empty.
    class Blind : public platform::Window {
        bool alive() const override { return true; }
        bool post(unsigned int, std::uintptr_t, std::intptr_t) override { return true; }
        Rect area() const override { return {0, 0, 64, 64}; }
    };
    std::vector<std::uint8_t> planes(64 * 64 * 3 / 2, 128);
    platform::registerWindow(7, std::make_shared<Blind>());
    CGDIRender render;
    render.AddWindow(7);
    testing::internal::CaptureStdout();
    EXPECT_EQ(render.Render(asPicture(planes, 64, 64), nullptr, nullptr), 8);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("GDI Render Failed"), std::string::npos);
    // The registration would otherwise outlast this test.
    platform::unregisterWindow(7);
}

// Unlike a window that shows nothing, having no window at all is no failure.
TEST(SurfaceRender, NoWindowIsSuccess) {
    std::vector<std::uint8_t> planes(64 * 64 * 3 / 2, 128);
    CGDIRender render;
    EXPECT_EQ(render.Render(asPicture(planes, 64, 64), nullptr, nullptr), 0);
}

}  // namespace
}  // namespace qzplay
