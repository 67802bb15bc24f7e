/*
 * Drives PictureZoom with repeatable random mouse input on a wide, an odd-sized and a very tall
 * picture, then with chosen selections on both sides of its lower size limit.
 */
#include <gtest/gtest.h>

#include <random>

#include "desktop/videowindow/PictureZoom.h"

namespace {

// Whatever the mouse does, a part of the picture's shape is shown that the scaler can take.
TEST(PictureZoom, StaysInThePicture) {
    std::mt19937 random(1);
    const auto part = [&random] { return static_cast<double>(random() % 1001) / 1000; };
    for (const QSize picture : {QSize(1920, 1080), QSize(353, 287), QSize(16, 1200)}) {
        PictureZoom zoom;
        zoom.SetPicture(picture);
        for (int i = 0; i < 5'000; ++i) {
            const QPointF at(part(), part());
            const int way = static_cast<int>(random() % 3);
            // The size is a part of what is left beside and below `at`, so the selection ends
            // inside the picture.
            if (way == 0) zoom.Select({at, QSizeF((1 - at.x()) * part(), (1 - at.y()) * part())});
            if (way == 1) zoom.Turn(part() * 16 - 10, at);
            if (way == 2) zoom.Move(at - QPointF(0.5, 0.5));
            const QRect shown = zoom.Part();
            ASSERT_TRUE(QRect({0, 0}, picture).contains(shown)) << i;
            ASSERT_EQ(shown.left() % 2 + shown.top() % 2, 0) << i;
            ASSERT_GE(std::min(shown.width(), shown.height()), 10) << i;
            // Whole pixels can't keep the shape exactly: at 1920x1080 the width may be off by 2 +
            // 3.56 pixels.
            ASSERT_NEAR(shown.width(), double{1} * shown.height() * picture.width() / picture.height(),
                        2 + 2. * picture.width() / picture.height())
                << i;
        }
        zoom.Turn(-1'000, {0.3, 0.3});
        EXPECT_FALSE(zoom.IsZoomed());
        EXPECT_EQ(zoom.Part(), QRect({0, 0}, picture));
    }
}

TEST(PictureZoom, IgnoresTooSmallSelections) {
    PictureZoom zoom;
    zoom.SetPicture({100, 100});
    zoom.Select({0.5, 0.5, 0.09, 0.5});
    EXPECT_FALSE(zoom.IsZoomed());
    // 0.1 of 100 is 10 pixels, just enough. The 10x50 selection grows to the picture's square
    // shape around its middle, x = 55, and so begins at 55 - 25 = 30.
    zoom.Select({0.5, 0, 0.1, 0.5});
    EXPECT_EQ(zoom.Part(), QRect(30, 0, 50, 50));
    zoom.SetPicture({100, 100});
    EXPECT_TRUE(zoom.IsZoomed());
    zoom.SetPicture({100, 102});
    EXPECT_FALSE(zoom.IsZoomed());
}

}  // namespace
