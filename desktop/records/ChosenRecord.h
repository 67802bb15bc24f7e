#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "desktop/records/RecordRow.h"

// A record as it was when somebody pointed at it. Whoever waits for a person, a disk or a player keeps the
// record in one of these, never its row: searches and filters replace the rows of the browser meanwhile.
struct ChosenRecord {
    int row = -1;  // where the browser had it
    RecordRow record{};
    std::wstring path;          // empty: no record
    std::uint32_t startAt = 0;  // where to play from; 0: from its beginning
    std::uint32_t moment = 0;   // of interest alone: without a picture of then, nothing is to be shown
};

// The records in these rows. A row that isn't there gives no record.
ChosenRecord ChooseRecord(std::span<const RecordRow> rows, int row);
std::vector<ChosenRecord> ChooseRecords(std::span<const RecordRow> rows, const std::vector<int>& places);

// For people: "Channel 2, 2024-03-15 09:00:00" on a recorder disk, whose files have numbers for names; else
// the name of its file.
std::wstring NameRecord(const ChosenRecord& chosen);

// The row in which the record still is; -1 when there is something else now.
int FindRow(std::span<const RecordRow> rows, const ChosenRecord& chosen);
