#include "desktop/videowindow/FisheyeRegions.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "desktop/uiframework/qt/KWConvert.h"

namespace {

constexpr int kOverviewSide = 1000;
constexpr int kLastUnit = 8191;

}  // namespace

FisheyeRegions::Outline FisheyeRegions::OutlineOf(const FISHEYE_SUBWIN_REGION& region, const QRectF& picture,
                                                  double margin) const {
    const double scaleX = picture.width() / std::max(AreOnOverview() ? kOverviewSide : regions_.width, 1);
    const double scaleY = picture.height() / std::max(AreOnOverview() ? kOverviewSide : regions_.height, 1);
    const auto onScreen = [&](int x, int y) { return picture.topLeft() + QPointF(x * scaleX, y * scaleY); };
    Outline outline;
    outline.rect = {onScreen(region.left, region.top), onScreen(region.right, region.bottom)};

    // Small regions have no room for the whole margin.
    const auto jumps = [margin](double from, double to, double low, double high) {
        const double near = std::min(margin, (high - low) / 4);
        return std::min(from, to) < low + near && std::max(from, to) > high - near;
    };
    QPolygonF line;
    const auto endLine = [&] {
        if (line.size() > 1) outline.lines.push_back(line);
        line.clear();
    };
    for (const auto& [x, y] : region.outline) {
        if (x == 0 && y == 0) {
            endLine();
            continue;
        }
        const QPointF point = onScreen(x, y);
        const QRectF& rect = outline.rect;
        if (!line.isEmpty() && (jumps(line.last().x(), point.x(), rect.left(), rect.right()) ||
                                jumps(line.last().y(), point.y(), rect.top(), rect.bottom())))
            endLine();
        line << point;
    }
    endLine();
    return outline;
}

void FisheyeRegions::Paint(QPainter& painter, const QRectF& picture, int marked) const {
    constexpr double kMargin = 10;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    for (int i = 0; i < static_cast<int>(regions_.regions.size()); ++i) {
        const FISHEYE_SUBWIN_REGION& region = regions_.regions[static_cast<std::size_t>(i)];
        painter.setPen(QPen(ColorRefToQColor(region.colour), i == marked ? 3 : 2));
        for (const QPolygonF& line : OutlineOf(region, picture, kMargin).lines) painter.drawPolyline(line);
    }
    painter.restore();
}

int FisheyeRegions::At(QPointF point, const QRectF& picture, const Holds& holds) const {
    constexpr double kMargin = 50;
    for (int i = 0; i < static_cast<int>(regions_.regions.size()); ++i) {
        const auto [rect, lines] = OutlineOf(regions_.regions[static_cast<std::size_t>(i)], picture, kMargin);
        if (rect.contains(point) && !rect.isEmpty()) {
            const auto unit = [](double at, double length) {
                return static_cast<int>(at / length * kLastUnit);
            };
            if (holds(i, unit(point.x() - rect.left(), rect.width()),
                      unit(point.y() - rect.top(), rect.height())))
                return i;
        }
        const auto inside = [point](const QPolygonF& line) {
            return line.containsPoint(point, Qt::OddEvenFill);
        };
        if (std::ranges::any_of(lines, inside)) return i;
    }
    return -1;
}
