#include "desktop/map/MapPoint.h"

#include <cmath>

bool MapPoint::IsAt(const MapPoint& other) const {
    return std::hypot(longitude - other.longitude, latitude - other.latitude) < 0.00004;
}

std::optional<MapPoint> ToMapPoint(const VEXO_MODULE::VideoGPS& gps) {
    constexpr double kUnits = 3'600'000, kHighest = 89.1F;  // as a float: 89.1 itself is too high
    if (!gps.IsUsable()) return {};
    MapPoint point{gps.longitude / kUnits, gps.latitude / kUnits};
    if (point.longitude > 180) point.longitude -= 360;  // recorders count on to 360 and 180
    if (point.latitude > 90) point.latitude -= 180;
    if (std::abs(point.latitude) > kHighest) return {};
    return point;
}
