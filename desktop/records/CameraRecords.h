#pragma once

#include <span>
#include <vector>

#include "desktop/records/RecordHours.h"
#include "desktop/records/RecordRow.h"

// The rows of a list as what cameras recorded: each record once, and in its hour.

// A folder may hold a record in several files: copies, and the same as ZAV and as AVI. For each row this is
// the one that stands for the record: the row itself where there is no other file, and the chosen one where
// that is among them.
std::vector<int> FindOriginals(std::span<const RecordRow> rows, int chosen = -1);

// Times and places of the rows, for FindRecordHours. Cameras count from 0.
std::vector<TimedRecord> GetTimedRecords(std::span<const RecordRow> rows);

// The hours of all originals whose start is known.
struct ListedHours {
    std::vector<int> rows;
    std::vector<TimedRecord> records;
    RecordHours hours;
};
ListedHours FindListedHours(std::span<const RecordRow> rows, const std::vector<int>& originals);
// Notes in the rows of a disk what it tells. A filtered list may lack the records that show it.
void CountClockChanges(std::vector<RecordRow>& rows);
