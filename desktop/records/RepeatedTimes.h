#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "desktop/records/RecordHours.h"

// Finds out how often a recorder's clock showed a time. For FindRecordHours alone.

// Seconds. By more than this no clock is set back: the end of such a record is wrong.
constexpr std::uint32_t kMostSetBack = 86'400;

// A record among the others.
struct TimedEntry {
    std::size_t record = 0;  // its place in the list
    std::size_t rank = 0;    // in the order in which they lie on the disk
    int partition = -1;
    int camera = 0;
    std::uint32_t start = 0, end = 0;
    bool isEndKnown = true;
    // By times alone: how many of its camera had the same time before.
    std::size_t round = 0;
};

// A time that the clock showed more than once.
struct RepeatedTime {
    std::uint32_t begin = 0, end = 0;
    std::size_t rounds = 2;
    bool isEndKnown = true;  // or it goes on until a record ends that was recorded all the time
    // On a disk: the ranks of the first records after each change of the clock.
    struct Change {
        std::size_t rank = 0;
        int partition = 0;
    };
    std::vector<Change> changes = {};
    std::size_t firstStretch = 0;

    // How often the clock had been set back when this record of a disk began.
    std::size_t CountChanges(const TimedEntry& entry) const;
};

struct Repetitions {
    std::vector<RepeatedTime> times;  // in their order; none touches another
    bool isOrder = false;             // the disk told the hours apart
};
// Entries come by cameras, those of each by their starts and ends. Their ranks tell something on a disk
// alone.
Repetitions FindRepeatedTimes(std::span<TimedEntry> entries, bool hasOrder);
