#pragma once

#include <span>
#include <vector>

#include "desktop/records/RecordRow.h"

// A folder may hold a record in several files: copies, and the same as ZAV and as AVI. For each row this is
// the one that stands for the record: the row itself where there is no other file, and the chosen one where
// that is among them.
std::vector<int> FindOriginals(std::span<const RecordRow> rows, int chosen = -1);

// The places of the rows that cover a moment: the first 16, as many as are played at once. A record counts
// once, and where a camera has just changed files, only the new one does.
std::vector<int> GetRecordsAtTime(std::span<const RecordRow> rows, const KW_SOFT_BASE::CKWDateTime& time);
