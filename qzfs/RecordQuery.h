#pragma once

#include <bitset>
#include <cstdint>
#include <string>
#include <vector>

#include "infra/Records/DiskRecord.h"

namespace Quzon::QZFS {

struct QueryCondition {
    std::int32_t recordType = RecordType::All;
    // Records that end at `start` or later and begin before `end`.
    _QZTIME start = 0, end = 0;
    std::bitset<256> channels = std::bitset<256>().set();
    std::vector<std::string> partitions{};  // by name; all that are mounted when empty
    struct Range {
        std::uint32_t first, count;
    };
    std::vector<Range> excludedTypes{};
};

// Lists records of the mounted partitions, by start time; those that start together stay in the order of the
// partitions' names, and within one in the order in which they were recorded.
//
// `count` holds the room in `records` and becomes the number written; the rest of the buffer stays untouched,
// as do the last 104 bytes of each record. 0 when there is at least one record, 5 when there is none.
int QueryRecords(const QueryCondition& condition, std::uint32_t& count, _FILE_INFO* records);

// The record that the same channel began last before this one, on any partition of its disk; no snapshots. Of
// `record` the two names and the first cluster count. False when there is none.
bool FindRecordBefore(const _FILE_INFO& record, _FILE_INFO& before);

}  // namespace Quzon::QZFS
