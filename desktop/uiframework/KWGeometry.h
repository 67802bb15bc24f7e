#pragma once

#include "desktop/uiframework/types.h"

// Points, sizes and rectangles as the application's layouts reckon with them. They hold what the plain
// records hold and pass for them everywhere. The right and bottom edge of a rectangle lie outside of it; only
// MoveWindow(rect) of the controls counts them in.

class CKWSize;

class CKWPoint : public tagPOINT {
public:
    CKWPoint() = default;
    CKWPoint(int px, int py) : tagPOINT{px, py} {}
    CKWPoint(tagPOINT point) : tagPOINT(point) {}
    explicit CKWPoint(tagSIZE size) : tagPOINT{size.cx, size.cy} {}
    // x in the low and y in the high 16 bits, both signed.
    explicit CKWPoint(std::int32_t packed)
        : tagPOINT{static_cast<std::int16_t>(packed), static_cast<std::int16_t>(packed >> 16)} {}

    void SetPoint(int px, int py) { *this = {px, py}; }
    void Offset(int dx, int dy) { x += dx, y += dy; }
    void Offset(tagPOINT by) { Offset(by.x, by.y); }
    void Offset(tagSIZE by) { Offset(by.cx, by.cy); }

    bool operator==(const CKWPoint& other) const { return x == other.x && y == other.y; }
    void operator+=(tagPOINT by) { Offset(by); }
    void operator+=(tagSIZE by) { Offset(by); }
    void operator-=(tagPOINT by) { Offset(-by.x, -by.y); }
    void operator-=(tagSIZE by) { Offset(-by.cx, -by.cy); }

    CKWPoint operator+(tagPOINT by) const { return {x + by.x, y + by.y}; }
    CKWPoint operator+(tagSIZE by) const { return {x + by.cx, y + by.cy}; }
    CKWPoint operator-(tagSIZE by) const { return {x - by.cx, y - by.cy}; }
    CKWPoint operator-() const { return {-x, -y}; }
    inline CKWSize operator-(tagPOINT from) const;
    // A copy of the rectangle, moved by this point.
    inline class CKWRect operator+(const tagRECT* rect) const;
    inline class CKWRect operator-(const tagRECT* rect) const;
};

class CKWSize : public tagSIZE {
public:
    CKWSize() = default;
    CKWSize(int width, int height) : tagSIZE{width, height} {}
    CKWSize(tagSIZE size) : tagSIZE(size) {}
    explicit CKWSize(tagPOINT point) : tagSIZE{point.x, point.y} {}
    // cx in the low and cy in the high 16 bits, both signed.
    explicit CKWSize(std::int32_t packed) : CKWSize(CKWPoint(packed)) {}

    void SetSize(int width, int height) { *this = {width, height}; }

    bool operator==(const CKWSize& other) const { return cx == other.cx && cy == other.cy; }
    void operator+=(tagSIZE by) { cx += by.cx, cy += by.cy; }
    void operator-=(tagSIZE by) { cx -= by.cx, cy -= by.cy; }

    CKWSize operator+(tagSIZE by) const { return {cx + by.cx, cy + by.cy}; }
    CKWSize operator-(tagSIZE by) const { return {cx - by.cx, cy - by.cy}; }
    CKWSize operator-() const { return {-cx, -cy}; }
    CKWPoint operator+(tagPOINT point) const { return {cx + point.x, cy + point.y}; }
    CKWPoint operator-(tagPOINT point) const { return {cx - point.x, cy - point.y}; }
    // A copy of the rectangle, moved by this size.
    inline class CKWRect operator+(const tagRECT* rect) const;
    inline class CKWRect operator-(const tagRECT* rect) const;
};

// A corner inside a rectangle: what is written to it changes the rectangle.
struct CKWCorner {
    std::int32_t& x;
    std::int32_t& y;
    operator CKWPoint() const { return {x, y}; }
    CKWCorner& operator=(tagPOINT point) {
        x = point.x, y = point.y;
        return *this;
    }
};

// Nothing puts the edges in order unless it says so: width and height may be negative. Status results are 0
// for an empty outcome.
class CKWRect : public tagRECT {
public:
    CKWRect() = default;
    CKWRect(int l, int t, int r, int b) : tagRECT{l, t, r, b} {}
    CKWRect(const tagRECT& rect) : tagRECT(rect) {}
    explicit CKWRect(const tagRECT* rect) : tagRECT(*rect) {}
    CKWRect(tagPOINT topLeft, tagPOINT bottomRight)
        : tagRECT{topLeft.x, topLeft.y, bottomRight.x, bottomRight.y} {}
    CKWRect(tagPOINT topLeft, tagSIZE size)
        : tagRECT{topLeft.x, topLeft.y, topLeft.x + size.cx, topLeft.y + size.cy} {}
    operator tagRECT*() { return this; }
    operator const tagRECT*() const { return this; }
    void CopyRect(const tagRECT* rect) { *this = *rect; }

    int Width() const { return right - left; }
    int Height() const { return bottom - top; }
    CKWSize Size() const { return {Width(), Height()}; }
    CKWCorner TopLeft() { return {left, top}; }
    CKWPoint TopLeft() const { return {left, top}; }
    CKWCorner BottomRight() { return {right, bottom}; }
    CKWPoint BottomRight() const { return {right, bottom}; }
    CKWPoint CenterPoint() const { return {(left + right) / 2, (top + bottom) / 2}; }
    int IsRectEmpty() const { return right <= left || bottom <= top; }
    int IsRectNull() const { return !left && !top && !right && !bottom; }
    int PtInRect(tagPOINT p) const { return left <= p.x && p.x < right && top <= p.y && p.y < bottom; }
    int EqualRect(const tagRECT* other) const {
        return left == other->left && top == other->top && right == other->right && bottom == other->bottom;
    }
    bool operator==(const CKWRect& other) const { return EqualRect(&other); }

    void SetRect(int l, int t, int r, int b) { *this = {l, t, r, b}; }
    void SetRect(tagPOINT topLeft, tagPOINT bottomRight) { *this = {topLeft, bottomRight}; }
    void SetRectEmpty() { *this = {}; }
    void InflateRect(int l, int t, int r, int b) { left -= l, top -= t, right += r, bottom += b; }
    void InflateRect(int dx, int dy) { InflateRect(dx, dy, dx, dy); }
    void InflateRect(tagSIZE by) { InflateRect(by.cx, by.cy); }
    void InflateRect(const tagRECT* by) { InflateRect(by->left, by->top, by->right, by->bottom); }
    void DeflateRect(int l, int t, int r, int b) { InflateRect(-l, -t, -r, -b); }
    void DeflateRect(int dx, int dy) { InflateRect(-dx, -dy); }
    void DeflateRect(tagSIZE by) { DeflateRect(by.cx, by.cy); }
    void DeflateRect(const tagRECT* by) { DeflateRect(by->left, by->top, by->right, by->bottom); }
    void OffsetRect(int dx, int dy) { left += dx, right += dx, top += dy, bottom += dy; }
    void OffsetRect(tagPOINT by) { OffsetRect(by.x, by.y); }
    void OffsetRect(tagSIZE by) { OffsetRect(by.cx, by.cy); }
    void MoveToX(int x) { OffsetRect(x - left, 0); }
    void MoveToY(int y) { OffsetRect(0, y - top); }
    void MoveToXY(int x, int y) { OffsetRect(x - left, y - top); }
    void MoveToXY(tagPOINT to) { MoveToXY(to.x, to.y); }
    void NormalizeRect();
    void SwapLeftRight() { SwapLeftRight(this); }
    static void SwapLeftRight(tagRECT* rect);

    int IntersectRect(const tagRECT* a, const tagRECT* b);
    // The smallest rectangle around both; an empty one does not count.
    int UnionRect(const tagRECT* a, const tagRECT* b);
    // a without b, where that leaves a rectangle; otherwise a itself.
    int SubtractRect(const tagRECT* a, const tagRECT* b);
    void operator&=(const tagRECT& other) { IntersectRect(this, &other); }
    void operator|=(const tagRECT& other) { UnionRect(this, &other); }
    void operator+=(tagPOINT by) { OffsetRect(by); }
    void operator+=(tagSIZE by) { OffsetRect(by); }
    void operator+=(const tagRECT* by) { InflateRect(by); }
    void operator-=(tagPOINT by) { OffsetRect(-by.x, -by.y); }
    void operator-=(tagSIZE by) { OffsetRect(-by.cx, -by.cy); }
    void operator-=(const tagRECT* by) { DeflateRect(by); }

    // Results of the operators above on a copy.
    template <typename By>
    CKWRect operator+(const By& by) const {
        CKWRect result = *this;
        result += by;
        return result;
    }
    template <typename By>
    CKWRect operator-(const By& by) const {
        CKWRect result = *this;
        result -= by;
        return result;
    }
    CKWRect operator&(const tagRECT& other) const;
    CKWRect operator|(const tagRECT& other) const;
    // Each value times numerator / denominator, rounded to the nearest, halves away from zero; -1 where that
    // does not exist.
    CKWRect MulDiv(int numerator, int denominator) const;
};

inline CKWSize CKWPoint::operator-(tagPOINT from) const { return {x - from.x, y - from.y}; }
inline CKWRect CKWPoint::operator+(const tagRECT* rect) const { return CKWRect(rect) + *this; }
inline CKWRect CKWPoint::operator-(const tagRECT* rect) const { return CKWRect(rect) - *this; }
inline CKWRect CKWSize::operator+(const tagRECT* rect) const { return CKWRect(rect) + *this; }
inline CKWRect CKWSize::operator-(const tagRECT* rect) const { return CKWRect(rect) - *this; }
