#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "qzplay/Src/FileSource/FileAccessor.h"

namespace qzplay {

// Finds a moment in a record of QZAV frames that nobody has indexed yet. Each frame tells its date, and dates
// rise: a guess from those at both ends, then ever nearer ones lead there in a few small reads. A hard disk
// has to move its head for each.
class CMomentSearch {
public:
    // Asked before each read: false ends the search.
    using GoesOn = std::function<bool()>;
    struct Place {
        std::int64_t position;
        std::uint32_t date;  // seconds since 1970
    };

    // Moves in the record, which must stay as long as this does.
    CMomentSearch(CFileAccessor& record, GoesOn goesOn) : record_(record), goesOn_(std::move(goesOn)) {}

    // A place of the record where all that comes before is older than `date`, and what has that date is near:
    // seconds or a little reading away. `first` is a frame, `end` the end of the record with the last date.
    // Nothing where dates don't rise, and after a stop.
    std::optional<std::int64_t> FindBefore(std::uint32_t date, Place first, Place end);
    // The next picture before a place; behind what can't be read there may be one, too.
    std::optional<Place> ReadNext(std::int64_t from, std::int64_t end);

private:
    CFileAccessor& record_;
    const GoesOn goesOn_;
    std::vector<std::uint8_t> piece_;
};

}  // namespace qzplay
