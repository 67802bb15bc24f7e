/*
 * Corrects a point on the map by the offset of the nearest known city, in the regions where maps
 * are off. The constructor turns comma-separated lines into places with their offsets, and Read()
 * feeds it from a file. Correct() returns a point outside those regions unchanged; otherwise it
 * goes through the cities in the order of the lines, comparing distances along the earth's
 * surface.
 */
#include "desktop/map/CityTable.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <fstream>
#include <iterator>
#include <numbers>

#include "desktop/base/KWStreamConvert.h"

namespace {

// ---- Where maps are off ----

struct Box {
    int north, west, south, east;  // degrees; all four belong to it

    bool Contains(const MapPoint& point) const {
        return point.latitude <= north && point.latitude >= south && point.longitude >= west &&
               point.longitude <= east;
    }
};
constexpr Box kInside[] = {{49, 79, 42, 96}, {54, 109, 39, 135}, {42, 73, 29, 124},
                           {29, 82, 26, 97}, {29, 97, 20, 124},  {20, 107, 17, 111}};
constexpr Box kOutside[] = {{25, 119, 21, 122}, {22, 101, 20, 106}, {21, 106, 20, 108},
                            {55, 109, 50, 119}, {55, 127, 49, 137}, {44, 131, 42, 137}};

// One box of kOutside outweighs any of kInside. Latitude 24, longitude 120 lies in {29, 97, 20,
// 124} but also in {25, 119, 21, 122}, and so is not corrected.
bool NeedsCorrection(const MapPoint& point) {
    const auto lies = [&point](const Box& box) { return box.Contains(point); };
    return std::ranges::any_of(kInside, lies) && std::ranges::none_of(kOutside, lies);
}

// ---- Distances ----

using Vector = std::array<double, 3>;

// From the middle of the earth, which is flatter at the poles.
Vector DirectionOf(const MapPoint& point) {
    constexpr double kDegree = std::numbers::pi / 180, kFlatness = 0.9933056200098587;
    // Draws latitudes between equator and pole a little towards the equator: 45 degrees become
    // about 44.81.
    const double latitude = std::atan(kFlatness * std::tan(point.latitude * kDegree));
    const double longitude = point.longitude * kDegree;
    return {std::cos(latitude) * std::cos(longitude), std::cos(latitude) * std::sin(longitude),
            std::sin(latitude)};
}

double MetresBetween(const Vector& a, const Vector& b) {
    constexpr double kRadius = 6'378'137;
    // The length of the cross product and the dot product together give the angle. This stays
    // exact for points close to each other, where an arc cosine would lose digits. One degree
    // comes to about 111 km.
    const double cross =
        std::hypot(a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]);
    return kRadius * std::atan2(cross, a[0] * b[0] + a[1] * b[1] + a[2] * b[2]);
}

// ---- The file ----

std::vector<std::string_view> Split(std::string_view line) {
    // The fields are views into the line and last no longer than its text. Empty ones are kept:
    // "a,,b" gives three.
    std::vector<std::string_view> fields;
    for (;;) {
        const std::size_t comma = line.find(',');
        fields.push_back(line.substr(0, comma));
        if (comma == line.npos) return fields;
        line.remove_prefix(comma + 1);
    }
}

// The number at the start of a field, the same in every locale; 0 when there is none.
double ReadNumber(std::string_view field) {
    // from_chars() takes neither leading blanks nor a plus sign. For a field of nothing else the
    // search gives npos, which min() cuts down to the field's size.
    field.remove_prefix(std::min(field.find_first_not_of(" \t+"), field.size()));
    double number = 0;
    std::from_chars(field.data(), field.data() + field.size(), number);
    // "nan" and "inf" are read as numbers too. A NaN must not get into the table: its distance
    // would compare as not greater than the best, and the city would be taken.
    return std::isfinite(number) ? number : 0;
}

}  // namespace

CCityTable::CCityTable(std::string_view lines) {
    constexpr std::size_t kFields = 6;
    // A line counts once its '\n' is there; what follows the last one is not read.
    for (std::size_t end; (end = lines.find('\n')) != lines.npos; lines.remove_prefix(end + 1)) {
        const std::vector<std::string_view> fields = Split(lines.substr(0, end));
        if (fields.size() < kFields) continue;
        // Longitude comes before latitude, in the place and in the offset. The last number is that
        // of the last field, however many there are; a '\r' after it does no harm, as reading
        // stops there.
        cities_.push_back({{ReadNumber(fields[2]), ReadNumber(fields[3])},
                           {ReadNumber(fields[4]), ReadNumber(fields.back())}});
    }
}

CCityTable CCityTable::Read(const std::wstring& path) {
    std::ifstream file(KW_SOFT_BASE::ToUtf8(path), std::ios::binary);
    // A file that cannot be opened yields no characters and thus an empty table. The text may go
    // after this line, since the cities hold numbers and no views.
    return CCityTable(std::string(std::istreambuf_iterator<char>(file), {}));
}

// The nearest city counts. One within a kilometre is near enough to look no further.
MapPoint CCityTable::Correct(const MapPoint& point) const {
    constexpr double kNearEnough = 1000;
    if (!NeedsCorrection(point)) return point;
    const Vector here = DirectionOf(point);
    // More than any distance on earth, which is at most about 20 million metres, so the first city
    // is always taken.
    double best = 99'999'999;
    MapPoint offset;
    for (const City& city : cities_) {
        const double distance = MetresBetween(here, DirectionOf(city.place));
        // Of two cities equally far away the later one wins.
        if (distance > best) continue;
        best = distance;
        offset = city.offset;
        // The order of the lines matters here: the first city within the kilometre ends the
        // search, even if a nearer one follows.
        if (best <= kNearEnough) break;
    }
    return {point.longitude - offset.longitude, point.latitude - offset.latitude};
}
