#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "desktop/map/MapPoint.h"

// Maps of some areas are drawn a little beside the places where they belong. How much is known for single
// cities, and holds around them.
class CCityTable {
public:
    CCityTable() = default;
    // Lines of six fields: a number, the city's name, its longitude and latitude, and what to take off both.
    explicit CCityTable(std::string_view lines);
    // A file that can't be read gives an empty table.
    static CCityTable Read(const std::wstring& path);

    // Where a map of the area has the place.
    MapPoint Correct(const MapPoint& point) const;

private:
    struct City {
        MapPoint place;
        MapPoint offset;
    };
    std::vector<City> cities_;
};
