#pragma once

#include <optional>

#include "desktop/vexomodule/VexoModule.h"

// A place on the map, in degrees.
struct MapPoint {
    double longitude = 0;
    double latitude = 0;

    // Too near to each other to be two points of a track: some 4 m.
    bool IsAt(const MapPoint& other) const;
};

// Nothing for a record without a position, or with one that no map has.
std::optional<MapPoint> ToMapPoint(const VEXO_MODULE::VideoGPS& gps);
