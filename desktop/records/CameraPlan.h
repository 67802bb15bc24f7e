#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "desktop/records/RecordRow.h"

// Times are seconds since 1970, and real: they go on where the recorder's clock was set back. See
// RecorderClock.

// Recorders write the seconds before an event into its record, too, although the record before still holds
// them. Records of a camera may overlap by so many seconds.
constexpr std::uint32_t kMostOverlap = 60;
// This much both records may hold at most where a camera changes files.
constexpr std::uint32_t kChange = 2;
inline bool IsNear(std::uint32_t a, std::uint32_t b) { return (a < b ? b - a : a - b) <= kChange; }
// No record is longer: its end is wrong. Nor is a clock set back by more.
constexpr std::uint32_t kDay = 86'400;

struct TimedRecord {
    std::size_t id = 0;  // whatever its owner knows it by, in the order of the list
    std::uint32_t start = 0, end = 0;
    bool isEndKnown = true;
    int type = -1;  // as the recorder wrote it; in a folder nobody knows
};
TimedRecord GetTimes(const RecordRow& row, std::size_t id);

// Which record of a camera plays at a moment, and which one follows.
//
// Events have records of their own beside the continuous ones, late footage may overlap others, and a folder
// can hold anything. Where there are several of a moment one plays: the one that the user chose, or else the
// one that goes on longest. So each minute is seen once.
class CameraPlan {
public:
    using Ids = std::set<std::size_t>;

    explicit CameraPlan(std::vector<TimedRecord> records);

    std::optional<std::size_t> GetRecord(std::uint32_t time, const Ids& leftOut = {},
                                         std::optional<std::size_t> chosen = {}) const;
    // What follows a record that was played to its end: one that isn't over by then. Of several with the same
    // times each has its turn.
    std::optional<std::size_t> GetNext(std::size_t record, const Ids& leftOut) const;

    // What was there in between, and is over for who comes to the last of these moments, or back to the
    // first: nobody wants to see its last second.
    Ids GetPassed(std::uint32_t first, std::uint32_t last, bool isBackward = false) const;
    // Where the next one begins, and where the last one ended.
    std::optional<std::uint32_t> GetNextStart(std::uint32_t time, const Ids& leftOut = {}) const;
    std::optional<std::uint32_t> GetLastEnd(std::uint32_t time, const Ids& leftOut = {}) const;
    // When this record begins and ends.
    std::pair<std::uint32_t, std::uint32_t> GetSpan(std::size_t record) const;

    // All that hold the moment, but for those that have just given way to another.
    Ids GetAll(std::uint32_t time) const;
    // Several hold it, and nothing tells why: each has something of its own, or they have the same times. An
    // event has nothing of its own beside files that follow each other.
    bool IsDoubtful(std::uint32_t time) const;

private:
    using Span = std::pair<std::uint32_t, std::uint32_t>;
    struct Entry {
        std::uint32_t from = 0, to = 0;
        std::uint32_t reach = 0;  // the latest end up to here
        std::size_t id = 0;
        int type = -1;
        bool hasEnd = true;  // or it may have ended long before
        std::size_t row = 0;
    };
    void FindRows();
    // Calls with those that hold the moment or end with it, the newest first, until it is told to stop.
    template <typename Use>
    void ForEachAt(std::uint32_t time, Use use) const;

    std::vector<Entry> entries_;  // by their beginnings
    std::vector<Span> rows_;      // of records of a type that follow each other
};
