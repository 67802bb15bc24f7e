/*
 * Tests grid layouts as bare geometry, with no window on the screen. A layout is built from
 * columns, rows and a size, then changed by text, by clicks on splitters or by new counts, and its
 * rectangles are compared with worked-out ones. expectTiled is the common check that they still
 * fill the grid. After a text was read with ParseLayout, the tests assign the layout to another
 * one or call RebuildWindows before they look at its windows; keep one of these steps in new
 * tests.
 */
#include <gtest/gtest.h>

#include <random>

#include "desktop/videowindow/KWVideoWindow.h"
#include "desktop/videowindow/QTVideoWindowLayout.h"

namespace {

// Each cell of the grid must lie in exactly one window, and the windows cover nothing else.
void expectTiled(const CQTVideoWindowLayout& layout) {
    const int width = layout.GetSize().width() / layout.GetColumns();
    const int height = layout.GetSize().height() / layout.GetRows();
    const auto inside = [&layout](QPoint at) {
        return std::ranges::count_if(layout.GetWindows(), [at](const QRect& r) { return r.contains(at); });
    };
    int area = 0;
    for (const QRect& window : layout.GetWindows()) area += window.width() * window.height();
    // The sum alone would let an overlap hide a gap, and the middles alone would miss a window
    // that reaches too far. An ASSERT here leaves just this helper, not the test that called it.
    ASSERT_EQ(area, layout.GetSize().width() * layout.GetSize().height());
    for (int row = 0; row < layout.GetRows(); ++row)
        for (int column = 0; column < layout.GetColumns(); ++column)
            ASSERT_EQ(inside({column * width + width / 2, row * height + height / 2}), 1);
}

TEST(VideoWindowLayout, BuiltInOnesSurviveTheirTexts) {
    // Indexed by the enum's own value, so a layout added before LAYOUT_CUSTOM needs its count at
    // the same place.
    constexpr int counts[] = {1, 4, 6, 8, 9, 13, 16, 20, 25, 36};
    for (int type = LAYOUT_1; type < LAYOUT_CUSTOM; ++type) {
        SCOPED_TRACE(type);
        CQTVideoWindowLayout layout(1, 1, 600, 600);
        CQTVideoWindowLayout parsed = layout;
        ASSERT_TRUE(parsed.ParseLayout(CKWVideoWindow::GetDefaultLayout(static_cast<LAYOUT_TYPE>(type))));
        layout = parsed;
        EXPECT_EQ(layout.GetWindowCount(), counts[type]);
        expectTiled(layout);

        CQTVideoWindowLayout again(1, 1, 600, 600);
        ASSERT_TRUE(parsed.ParseLayout(layout.FormatLayout()));
        again = parsed;
        EXPECT_EQ(again.GetWindows(), layout.GetWindows());
        EXPECT_EQ(again.FormatLayout(), layout.FormatLayout());
    }
    EXPECT_STREQ(CKWVideoWindow::GetDefaultLayout(LAYOUT_1), "1/1/1/400:300//0:0:400:300");
    EXPECT_EQ(std::string(CKWVideoWindow::GetDefaultLayout(LAYOUT_6)).substr(0, 30),
              "3/3/6/400:300/0:0:0:95:133:105");
    EXPECT_EQ(CKWVideoWindow::GetDefaultLayout(LAYOUT_CUSTOM), nullptr);
    EXPECT_EQ(CKWVideoWindow::GetDefaultLayout(static_cast<LAYOUT_TYPE>(-1)), nullptr);
}

TEST(VideoWindowLayout, WindowsStayRectanglesWhateverIsClicked) {
    // The fixed seed makes a failing round and click come back in the next run of the same build.
    std::mt19937 random(1);
    const auto below = [&random](int end) { return static_cast<int>(random() % static_cast<unsigned>(end)); };
    for (int round = 0; round < 200; ++round) {
        CQTVideoWindowLayout layout(1 + below(6), 1 + below(6), 600, 600);
        for (int click = 0; click < 50; ++click) {
            const int before = layout.GetWindowCount();
            // A point beside the splitters is no click, so a round has at most 50 of them.
            if (!layout.HoverSplitter({below(600), below(600)})) continue;
            ASSERT_TRUE(layout.ToggleHoveredSplitters());
            ASSERT_NE(layout.GetWindowCount(), before);
            ASSERT_NO_FATAL_FAILURE(expectTiled(layout)) << "round " << round << ", click " << click;
        }
    }
}

TEST(VideoWindowLayout, ClickJoinsAndPartsWholeLines) {
    CQTVideoWindowLayout layout(2, 2, 400, 400);
    ASSERT_TRUE(layout.HoverSplitter({100, 200}));
    ASSERT_TRUE(layout.ToggleHoveredSplitters());
    EXPECT_EQ(layout.GetWindows(),
              (std::vector<QRect>{{0, 0, 200, 400}, {200, 0, 200, 200}, {200, 200, 200, 200}}));

    // The assignment takes the grid but leaves the size at 400 x 400: the columns below are 400 /
    // 3 = 133 wide.
    layout = CQTVideoWindowLayout(3, 3, 1, 1);
    layout.Join({0, 0, 2, 2});
    ASSERT_TRUE(layout.HoverSplitter({133, 50}));
    ASSERT_TRUE(layout.ToggleHoveredSplitters());
    EXPECT_EQ(layout.GetWindows()[0], QRect(0, 0, 133, 266));
    EXPECT_EQ(layout.GetWindows()[1], QRect(133, 0, 133, 266));
    EXPECT_FALSE(layout.HoverSplitter({50, 50}));
    EXPECT_FALSE(layout.ToggleHoveredSplitters());
}

TEST(VideoWindowLayout, ReshapesWhatRemains) {
    CQTVideoWindowLayout layout(2, 2, 401, 300);
    layout.Join({0, 0, 1, 2});
    EXPECT_TRUE(layout.SetColumns(3));
    EXPECT_EQ(layout.GetWindowCount(), 5);
    // 401 / 3 is 133, so the third column starts at 266 and takes the rest, 401 - 266 = 135.
    EXPECT_EQ(layout.GetWindows()[2], QRect(266, 0, 135, 150));
    EXPECT_TRUE(layout.SetColumns(1));
    EXPECT_EQ(layout.GetWindowCount(), 1);
    // 2 is refused because the layout has two rows already.
    for (const int rows : {-1, 0, 2, 257}) EXPECT_FALSE(layout.SetRows(rows)) << rows;
    EXPECT_FALSE(layout.Resize(401, 300));
    EXPECT_TRUE(layout.Resize(-3, 0));
}

TEST(VideoWindowLayout, ReadsOnlyWhatIsALayout) {
    CQTVideoWindowLayout layout(2, 2, 400, 300);
    const std::string before = layout.FormatLayout();
    for (const char* text : {"", "1/1/1/400:300/", "0/1/1/400:300//", "1/257/1/400:300//", "a/b/c/d/e/f",
                             "1/1/1/400:300//0:0:400:300/"}) {
        EXPECT_FALSE(layout.ParseLayout(text)) << text;
        EXPECT_EQ(layout.FormatLayout(), before) << text;
    }
    // Short entries and keys outside the grid mean nothing; what isn't named joins.
    EXPECT_TRUE(layout.ParseLayout("2/2/9/x/0:1-1:1:1:1:1:1-65537:1:0:0:0:0-7:1:0:0:0:0/"));
    layout.RebuildWindows();
    EXPECT_EQ(layout.GetWindowCount(), 1);

    // Nearly no room.
    layout = CQTVideoWindowLayout(3, 3, 0, 0);
    for (const int side : {0, -20, 7}) {
        layout.Resize(side, side);
        ASSERT_TRUE(layout.ParseLayout(layout.FormatLayout()));
        layout.RebuildWindows();
        EXPECT_EQ(layout.GetWindowCount(), 9) << side;
    }
}

}  // namespace
