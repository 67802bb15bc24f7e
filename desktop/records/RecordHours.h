#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

// Which hour each record is of, where the recorder's clock was set back and showed an hour twice: records of
// both have the same times then.
//
// On a recorder disk records lie in the order in which they began, which tells the hours apart. The order is
// believed only where it is that of a recorder: cameras take turns, and times hardly ever go back. Files in a
// folder have no order. That there are two hours is seen there from files of one camera with the same times,
// which can also be those of two recorders; which file is of which hour is a guess.
//
// All limits for records that lie at the same time are here. Times are seconds since 1970.

struct TimedRecord {
    int camera = 0;
    std::uint32_t start = 0, end = 0;
    bool isEndKnown = true;  // or it may have ended earlier
    // Where it lies: partitions in the order in which they were written, and -1 for a file in a folder.
    int partition = -1;
    std::uint32_t cluster = 0;
};

// What the clock showed, and in which stretch of time.
struct ClockMoment {
    std::size_t stretch = 0;
    std::uint32_t time = 0;
    auto operator<=>(const ClockMoment&) const = default;
};

struct RecordHours {
    // From one change of the clock to the next, in the order in which they passed.
    struct Stretch {
        std::uint32_t begin = 0, end = std::numeric_limits<std::uint32_t>::max();
        // False: it was that late at least when the clock was set back.
        bool isEndKnown = true;
        bool Has(std::uint32_t time) const { return begin <= time && time < end; }
    };
    std::vector<Stretch> stretches{Stretch{}};

    // When a record was recorded. One that went on while the clock was set back ends in another stretch. A
    // record that may be of either hour has a span in both.
    struct Span {
        ClockMoment from, to;
        std::size_t record = 0;  // its place in the list
    };
    std::vector<Span> spans;
    // Nothing told the hours apart.
    bool isGuess = false;
};

// Of up to millions of records in any order, whatever their times.
RecordHours FindRecordHours(std::span<const TimedRecord> records);

// Recorders write the seconds before an event into its record, too, although the record before still holds
// them. Files of a camera may overlap by so many seconds; the one that ends doesn't count then.
constexpr std::uint32_t kMostOverlap = 60;
// This much both files of a change may hold at most. Once it is known that the clock was set back, what lies
// at the same time for longer is of another hour.
constexpr std::uint32_t kChange = 2;
inline bool IsNear(std::uint32_t a, std::uint32_t b) { return (a < b ? b - a : a - b) <= kChange; }
