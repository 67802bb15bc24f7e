/*
 * Runs the X11 side of findWindow and Window against a virtual screen. The tests open windows
 * there, look them up by handle, and present surfaces or post messages through the Window; the
 * screen then tells which pixels and messages arrived. Changes made on the screen reach the Window
 * some time later, so the tests poll area() or alive() until they show.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "platform/window.h"
#include "testkit/VirtualScreen.h"

namespace platform {
namespace {

void fill(Surface& surface, int blue, int green, int red) {
    const Pixels& pixels = surface.pixels();
    for (int y = 0; y < pixels.height; ++y) {
        // The pitch is the distance between rows in bytes and may exceed width * 4, so each row is
        // found anew from the start of the plane.
        std::uint8_t* row = pixels.planes[0] + std::ptrdiff_t{pixels.pitches[0]} * y;
        for (int x = 0; x < pixels.width; ++x, row += 4) {
            row[0] = static_cast<std::uint8_t>(blue);
            row[1] = static_cast<std::uint8_t>(green);
            row[2] = static_cast<std::uint8_t>(red);
            row[3] = 255;
        }
    }
}

TEST(X11Window, ShowsWhatIsPresentedInPlace) {
    // Once with all extensions and once without MIT-SHM, so that both ways of handing over a
    // picture have to show the same result.
    for (const char* without : {static_cast<const char*>(nullptr), "MIT-SHM"}) {
        SCOPED_TRACE(without ? "copied" : "shared");
        testkit::VirtualScreen screen(1280, 720, without);
        const auto handle = screen.open(10, 20, 320, 200);
        const auto window = findWindow(handle);
        ASSERT_TRUE(window);
        EXPECT_EQ(window->area(), (Rect{0, 0, 320, 200}));

        const auto surface = Surface::create(PixelFormat::BGRA, 320, 200);
        fill(*surface, 10, 20, 30);
        EXPECT_TRUE(window->present(*surface, {0, 0, 320, 200}));
        fill(*surface, 200, 100, 50);  // waits for the first picture to be read
        // The numbers are left, top, right and bottom, the last two exclusive: row 59 changes and
        // row 60 keeps the first colour. The right edge of 900 lies far outside the window, whose
        // last column, 319, is still drawn.
        EXPECT_TRUE(window->present(*surface, {100, 50, 900, 60}));
        findWindow(0x1234567);  // its answer comes after the picture
        const auto shown = screen.read(handle);
        for (const auto& [x, y, blue] : {std::tuple{0, 0, 10},
                                         {319, 199, 10},
                                         {99, 50, 10},
                                         {100, 50, 200},
                                         {319, 59, 200},
                                         {319, 60, 10}})
            EXPECT_EQ(*shown.at(x, y), blue) << x << ", " << y;

        const auto yuv = Surface::create(PixelFormat::YV12, 320, 200);
        EXPECT_FALSE(window->present(*yuv, {0, 0, 320, 200}));
    }
}

TEST(X11Window, IsKnownWhileItLives) {
    testkit::VirtualScreen screen;
    EXPECT_EQ(findWindow(0x1234567), nullptr);
    EXPECT_EQ(findWindow(~WindowHandle{0}), nullptr);
    const auto handle = screen.open(0, 0, 100, 100);
    const auto window = findWindow(handle);
    ASSERT_TRUE(window);
    // Any size but the old one ends the loop below, so the check after it also shows that no
    // half-made size is seen.
    screen.resize(handle, 640, 301);
    while (window->area() == Rect{0, 0, 100, 100}) continue;
    EXPECT_EQ(window->area(), (Rect{0, 0, 640, 301}));

    const auto surface = Surface::create(PixelFormat::BGRA, 64, 64);
    EXPECT_TRUE(window->present(*surface, {0, 0, 64, 64}));
    screen.close(handle);
    while (window->alive()) continue;
    EXPECT_EQ(findWindow(handle), nullptr);
    EXPECT_FALSE(window->present(*surface, {0, 0, 64, 64}));
    EXPECT_FALSE(window->post(1, 2, 3));
}

TEST(X11Window, TakesMessages) {
    testkit::VirtualScreen screen;
    const auto window = findWindow(screen.open(0, 0, 100, 100));
    ASSERT_TRUE(window);
    EXPECT_TRUE(window->post(0x8001, 5, -2));
    // The last parameter travels as two halves of 32 bits, the low one first: 5 becomes 5, 0 and
    // -2 becomes 0xFFFFFFFE, 0xFFFFFFFF.
    EXPECT_EQ(screen.message(10'000), (std::vector<std::uint32_t>{0x8001, 5, 0, 0xFFFFFFFE, 0xFFFFFFFF}));
}

TEST(X11Window, ServerThatGoesAwayTakesItsWindowsAlong) {
    // Declared outside the block, so the Window outlives its server.
    std::shared_ptr<Window> window;
    {
        testkit::VirtualScreen screen;
        window = findWindow(screen.open(0, 0, 100, 100));
        ASSERT_TRUE(window);
    }
    while (window->alive()) continue;
    testkit::VirtualScreen another;
    // After losing one server, findWindow has to work with the next.
    EXPECT_TRUE(findWindow(another.open(0, 0, 100, 100)));
}

}  // namespace
}  // namespace platform
