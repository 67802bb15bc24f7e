#pragma once

#include <QPointF>
#include <QPolygonF>
#include <QRectF>
#include <functional>
#include <vector>

#include "desktop/videowindow/KWVideoWindow.h"

class QPainter;

// The views of a fisheye record, drawn over the picture on which they lie.
class FisheyeRegions {
public:
    // Whether a region holds a point, which counts from 0 to 8191 over the region's rectangle.
    using Holds = std::function<bool(int region, int x, int y)>;

    void Set(const FISHEYE_VIDEO_REGION& regions) { regions_ = regions; }
    void Clear() { regions_ = {}; }

    bool AreOnOverview() const { return regions_.flag == 1; }
    int Kind() const { return regions_.regions.empty() ? -1 : std::max(regions_.kind, -1); }

    // `picture` is where that picture stands.
    void Paint(QPainter& painter, const QRectF& picture, int marked) const;
    // The index of the region at a point; -1 when there is none.
    int At(QPointF point, const QRectF& picture, const Holds& holds) const;

private:
    struct Outline {
        QRectF rect;
        std::vector<QPolygonF> lines;
    };
    // The outline of a view on the screen. A line that leaves its rectangle on one side and goes on at the
    // other is cut there.
    Outline OutlineOf(const FISHEYE_SUBWIN_REGION& region, const QRectF& picture, double margin) const;

    FISHEYE_VIDEO_REGION regions_;
};
