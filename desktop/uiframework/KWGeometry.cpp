/*
 * Does the rectangle arithmetic that is too long for the header. The set operations deal with
 * empty inputs first and report 0 for an empty outcome; the operators run them on a fresh
 * rectangle and drop that status. An input may be the target itself, as in &= and |=, because the
 * inputs are read before the target is overwritten.
 */
#include "desktop/uiframework/KWGeometry.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace {

// Reversed edges count as empty too, so such a rectangle needs NormalizeRect before it can take
// part in the set operations.
bool empty(const tagRECT& rect) { return rect.right <= rect.left || rect.bottom <= rect.top; }

// In 64 bits the product of two 32-bit values cannot overflow. Integer division truncates, so half
// the divisor is added to the magnitude and the sign put back last: 5 * 1 / 2 gives (5 + 1) / 2 =
// 3, and -5 gives -3.
int scaled(std::int64_t value, std::int64_t numerator, std::int64_t denominator) {
    if (denominator == 0) return -1;
    const std::int64_t product = value * numerator;
    const std::int64_t half = std::abs(denominator) / 2;
    const bool negative = (product < 0) != (denominator < 0);
    const std::int64_t size = (std::abs(product) + half) / std::abs(denominator);
    const std::int64_t result = negative ? -size : size;
    using Limits = std::numeric_limits<std::int32_t>;
    return result < Limits::min() || result > Limits::max() ? -1 : static_cast<int>(result);
}

}  // namespace

void CKWRect::NormalizeRect() {
    if (right < left) std::swap(left, right);
    if (bottom < top) std::swap(top, bottom);
}

void CKWRect::SwapLeftRight(tagRECT* rect) { std::swap(rect->left, rect->right); }

int CKWRect::IntersectRect(const tagRECT* a, const tagRECT* b) {
    const tagRECT overlap{std::max(a->left, b->left), std::max(a->top, b->top), std::min(a->right, b->right),
                          std::min(a->bottom, b->bottom)};
    // Rectangles that only touch do not overlap: 0 to 10 and 10 to 20 give left = right = 10.
    const bool none = empty(*a) || empty(*b) || empty(overlap);
    *this = none ? tagRECT{} : overlap;
    return !none;
}

int CKWRect::UnionRect(const tagRECT* a, const tagRECT* b) {
    if (empty(*a) && empty(*b)) {
        SetRectEmpty();
        return 0;
    }
    // The other one stands in for an empty one, whose position would otherwise stretch the result.
    if (empty(*a)) a = b;
    if (empty(*b)) b = a;
    *this = {std::min(a->left, b->left), std::min(a->top, b->top), std::max(a->right, b->right),
             std::max(a->bottom, b->bottom)};
    return 1;
}

int CKWRect::SubtractRect(const tagRECT* a, const tagRECT* b) {
    if (empty(*a)) {
        SetRectEmpty();
        return 0;
    }
    // Copied because a may be this rectangle.
    const CKWRect whole = *a;
    CKWRect overlap;
    const int overlaps = overlap.IntersectRect(a, b);
    *this = whole;
    if (!overlaps) return 1;
    // Only a cut across the full height or width, at an edge, leaves one rectangle. From
    // 0,0,100,50 without 60,0,120,50 the overlap starts at 60, so right becomes 60; a hole, a
    // corner or a middle strip changes nothing.
    const bool fullHeight = overlap.top == whole.top && overlap.bottom == whole.bottom;
    const bool fullWidth = overlap.left == whole.left && overlap.right == whole.right;
    if (fullHeight && fullWidth) {
        SetRectEmpty();
        return 0;
    }
    if (fullHeight && overlap.left == whole.left) {
        left = overlap.right;
    } else if (fullHeight && overlap.right == whole.right) {
        right = overlap.left;
    } else if (fullWidth && overlap.top == whole.top) {
        top = overlap.bottom;
    } else if (fullWidth && overlap.bottom == whole.bottom) {
        bottom = overlap.top;
    }
    return 1;
}

CKWRect CKWRect::operator&(const tagRECT& other) const {
    CKWRect result;
    result.IntersectRect(this, &other);
    return result;
}

CKWRect CKWRect::operator|(const tagRECT& other) const {
    CKWRect result;
    result.UnionRect(this, &other);
    return result;
}

// Edges are rounded one by one, so shared edges stay shared but widths can shift: left 1 and right
// 2, halved, both become 1.
CKWRect CKWRect::MulDiv(int numerator, int denominator) const {
    return {scaled(left, numerator, denominator), scaled(top, numerator, denominator),
            scaled(right, numerator, denominator), scaled(bottom, numerator, denominator)};
}
