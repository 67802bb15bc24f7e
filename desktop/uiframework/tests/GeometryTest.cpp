/*
 * Checks the point, size and rectangle types by plain values: unpacking packed coordinates,
 * changing one rectangle in place, joining and cutting two, and finding a point or the centre.
 * Rectangles are written left, top, right, bottom. The two larger tests are tables whose rows hold
 * a name, the input, the operation and the result wanted; the name goes into SCOPED_TRACE, so a
 * failure tells which row it came from.
 */
#include "desktop/uiframework/KWGeometry.h"

#include <gtest/gtest.h>

#include <functional>
#include <ostream>

// GoogleTest finds this through the namespace of CKWRect, so it has to stay outside the unnamed
// namespace below.
void PrintTo(const CKWRect& r, std::ostream* out) {
    *out << r.left << "," << r.top << "," << r.right << "," << r.bottom;
}

namespace {

TEST(Geometry, UnpacksSigned16BitHalves) {
    // The low half is x and the high half y, both signed: 0x0001 is 1 and 0xFFFF is -1.
    EXPECT_EQ(CKWPoint(0xFFFF0001), CKWPoint(1, -1));
    EXPECT_EQ(CKWSize(0x8000FFFF), CKWSize(-1, -32768));
}

TEST(Geometry, ChangesRectanglesInPlace) {
    // Four different numbers, so that mixing up two sides changes the result: inflating gives 10 -
    // 1, 10 - 2, 20 + 3, 20 + 4.
    const CKWRect edges{1, 2, 3, 4};
    struct Case {
        const char* name;
        CKWRect from;
        std::function<void(CKWRect&)> change;
        CKWRect want;
    };
    // MulDiv rounds halves away from 0: 1 * 3 / 2 = 1.5 becomes 2, and -1.5 becomes -2. Dividing
    // by 0 gives -1 for every side, while a product too large for an int, such as 2^30 * 4, gives
    // -1 for that side alone.
    for (const Case& c : {
             Case{"inflate", {10, 10, 20, 20}, [](auto& r) { r.InflateRect(1, 2); }, {9, 8, 21, 22}},
             Case{"inflate by edges", {10, 10, 20, 20}, [&](auto& r) { r += &edges; }, {9, 8, 23, 24}},
             Case{"deflate by edges",
                  {10, 10, 20, 20},
                  [&](auto& r) { r.DeflateRect(edges); },
                  {11, 12, 17, 16}},
             Case{"offset", {0, 0, 10, 10}, [](auto& r) { r -= CKWSize(1, 2); }, {-1, -2, 9, 8}},
             Case{"move", {0, 0, 10, 20}, [](auto& r) { r.MoveToXY(5, 5); }, {5, 5, 15, 25}},
             Case{"normalize", {10, 20, 0, 5}, [](auto& r) { r.NormalizeRect(); }, {0, 5, 10, 20}},
             Case{"swap", {0, 0, 10, 10}, [](auto& r) { r.SwapLeftRight(); }, {10, 0, 0, 10}},
             Case{"corner", {0, 0, 10, 10}, [](auto& r) { r.TopLeft() = CKWPoint(3, 4); }, {3, 4, 10, 10}},
             Case{"scale", {1, 2, 3, 4}, [](auto& r) { r = r.MulDiv(3, 2); }, {2, 3, 5, 6}},
             Case{"scale below 0", {-1, -2, -3, -4}, [](auto& r) { r = r.MulDiv(3, 2); }, {-2, -3, -5, -6}},
             Case{"scale by nothing", {1, 2, 3, 4}, [](auto& r) { r = r.MulDiv(1, 0); }, {-1, -1, -1, -1}},
             Case{"scale too far", {1 << 30, 0, 0, 0}, [](auto& r) { r = r.MulDiv(4, 1); }, {-1, 0, 0, 0}},
         }) {
        SCOPED_TRACE(c.name);
        CKWRect rect = c.from;
        c.change(rect);
        EXPECT_EQ(rect, c.want);
    }
}

TEST(Geometry, JoinsAndCutsRectangles) {
    using Operation = int (CKWRect::*)(const tagRECT*, const tagRECT*);
    constexpr Operation intersect = &CKWRect::IntersectRect;
    constexpr Operation unite = &CKWRect::UnionRect;
    constexpr Operation subtract = &CKWRect::SubtractRect;
    const CKWRect all{0, 0, 10, 10};
    struct Case {
        const char* name;
        Operation operation;
        CKWRect a, b, want;
        int status;
    };
    // The status is 0 when the result is empty. A rectangle without width, or with its sides
    // reversed, adds nothing to a union. Subtracting cuts when the rest is still one rectangle, so
    // a hole leaves the first rectangle whole, with status 1.
    for (const Case& c : {
             Case{"overlap", intersect, all, {5, -5, 15, 5}, {5, 0, 10, 5}, 1},
             Case{"touching edges", intersect, all, {10, 0, 20, 10}, {}, 0},
             Case{"union", unite, all, {20, 5, 30, 15}, {0, 0, 30, 15}, 1},
             Case{"union with nothing", unite, {3, 3, 3, 9}, all, all, 1},
             Case{"union of nothings", unite, {3, 3, 3, 9}, {5, 5, 1, 1}, {}, 0},
             Case{"left part away", subtract, all, {0, 0, 5, 10}, {5, 0, 10, 10}, 1},
             Case{"right part away", subtract, all, {5, -1, 11, 11}, {0, 0, 5, 10}, 1},
             Case{"upper part away", subtract, all, {0, 0, 10, 4}, {0, 4, 10, 10}, 1},
             Case{"lower part away", subtract, all, {0, 4, 10, 10}, {0, 0, 10, 4}, 1},
             Case{"hole", subtract, all, {2, 2, 5, 5}, all, 1},
             Case{"all away", subtract, all, {-1, -1, 11, 11}, {}, 0},
             Case{"elsewhere", subtract, all, {20, 20, 30, 30}, all, 1},
         }) {
        SCOPED_TRACE(c.name);
        // Begins as something other than empty, so that the cases wanting {} show that the result
        // was written.
        CKWRect result{7, 7, 7, 7};
        EXPECT_EQ((result.*c.operation)(c.a, c.b) != 0, c.status);
        EXPECT_EQ(result, c.want);
    }
}

TEST(Geometry, LeavesRightAndBottomOutside) {
    const CKWRect rect{10, 10, 20, 20};
    EXPECT_TRUE(rect.PtInRect(CKWPoint(10, 10)));
    EXPECT_FALSE(rect.PtInRect(CKWPoint(20, 15)));
    // The middle is -3 / 2 = -1.5, which goes towards 0, to -1.
    EXPECT_EQ(CKWRect(-3, -3, 0, 0).CenterPoint(), CKWPoint(-1, -1));
}

}  // namespace
