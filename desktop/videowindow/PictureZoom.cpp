/*
 * Keeps the part of a picture that a window shows, in picture pixels with fractions. Selecting,
 * turning the wheel and moving each work out a wanted size and corner from the present part and
 * hand them to Show, which pushes the rectangle back inside the picture. Rounding to even pixels
 * happens only in Part, so its errors don't add up over many small steps.
 */
#include "desktop/videowindow/PictureZoom.h"

#include <algorithm>

namespace {

constexpr double kSmallest = 10;  // pixels of the picture on the shorter side
constexpr double kStep =
    20;  // pixels that a step of the wheel takes off at least; large parts lose an eighth

}  // namespace

void PictureZoom::SetPicture(QSize size) {
    if (size == picture_) return;
    picture_ = size;
    ShowWhole();
}

void PictureZoom::Show(QSizeF size, QPointF corner) {
    const auto inside = [](double at, double length, int all) {
        return std::clamp(at, 0.0, std::max(0.0, all - length));
    };
    part_ = {{inside(corner.x(), size.width(), picture_.width()),
              inside(corner.y(), size.height(), picture_.height())},
             size};
}

void PictureZoom::Select(const QRectF& selection) {
    const double width = selection.width() * part_.width();
    const double height = selection.height() * part_.height();
    if (width < kSmallest || height < kSmallest) return;
    // The larger factor serves both sides, which keeps the shape and the whole selection in view:
    // 0.5 x 0.25 of the window gives half the width and half the height.
    const QSizeF size = part_.size() * std::max(selection.width(), selection.height());
    const QPointF centre = part_.topLeft() + QPointF(selection.center().x() * part_.width(),
                                                     selection.center().y() * part_.height());
    Show(size, centre - QPointF(size.width(), size.height()) / 2);
}

void PictureZoom::Turn(double steps, QPointF pointer) {
    if (picture_.isEmpty()) return;
    const double step = std::max(kStep, part_.width() / 8);
    const double smallest = std::min(1.0, kSmallest / std::min(picture_.width(), picture_.height()));
    // From a whole 1920 x 1080 picture one step takes 240 off, so the scale is 1680 / 1920 =
    // 0.875. With the pointer at 0.5, 0.5 the corner moves to 120, 67.5.
    const double scale = std::clamp((part_.width() - steps * step) / picture_.width(), smallest, 1.0);
    const QSizeF size = QSizeF(picture_) * scale;
    const QSizeF off = part_.size() - size;
    Show(size, part_.topLeft() + QPointF(pointer.x() * off.width(), pointer.y() * off.height()));
}

void PictureZoom::Move(QPointF distance) {
    Show(part_.size(),
         part_.topLeft() - QPointF(distance.x() * part_.width(), distance.y() * part_.height()));
}

QRect PictureZoom::Part() const {
    if (!IsZoomed()) return {{0, 0}, picture_};
    // The size must not flicker while the part moves: the scaler is prepared for it.
    const auto even = [](double value) { return static_cast<int>(value / 2 + 0.5) * 2; };
    const QSize size(std::min(even(part_.width()), picture_.width()),
                     std::min(even(part_.height()), picture_.height()));
    // Rounding up could push the part over the edge, so the corner stops at the last even place
    // that fits.
    const auto corner = [&even](double at, int length, int all) {
        return std::min(even(at), (all - length) / 2 * 2);
    };
    return {{corner(part_.left(), size.width(), picture_.width()),
             corner(part_.top(), size.height(), picture_.height())},
            size};
}
