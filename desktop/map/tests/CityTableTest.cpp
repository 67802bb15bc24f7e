#include "desktop/map/CityTable.h"

#include <gtest/gtest.h>

namespace {

TEST(CityTable, ShiftsPlacesAsTheNearestCityTells) {
    // The first three lie near each other.
    const CCityTable cities(
        "0,first,110,30.0045,0.5,0.25\r\n"
        "1,second,110,30.0027,7,7\n"
        "\n"
        "cut short,110,30\n"
        "2,far, 116.4 ,+40,-0.01,0.02\n"
        "3,same place,116.4,40,0.03,0.04,0.05\n"
        "4,no numbers,x,y,z,\n"
        "5,on the border,100,42,1,2\n"
        "6,no end,105,35,9,9");
    struct Case {
        const char* name;
        MapPoint at;
        MapPoint shift;
    };
    for (const Case& c : {Case{"the first within a kilometre", {110, 30}, {0.5, 0.25}},
                          {"nothing but the nearest", {115, 39}, {0.03, 0.05}},
                          {"on the border of an area", {100, 42}, {1, 2}},
                          {"just outside", {72.9, 35}, {0, 0}},
                          {"in an area that is left out", {120, 23}, {0, 0}},
                          {"its border belongs to it", {119, 25}, {0, 0}},
                          {"far away", {11.5, 48.1}, {0, 0}}}) {
        SCOPED_TRACE(c.name);
        const MapPoint shown = cities.Correct(c.at);
        EXPECT_NEAR(shown.longitude, c.at.longitude - c.shift.longitude, 1e-9);
        EXPECT_NEAR(shown.latitude, c.at.latitude - c.shift.latitude, 1e-9);
    }
    EXPECT_EQ(CCityTable::Read(L"/missing/\u5f55/City.dat").Correct({110, 30}).longitude, 110);
}

}  // namespace
