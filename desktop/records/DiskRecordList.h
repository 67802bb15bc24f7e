#pragma once

#include <span>
#include <string>
#include <vector>

#include "desktop/records/RecordRow.h"

struct _FILE_INFO;

// Makes the rows of the record browser out of what a search found: the records of a recorder disk, or the
// files of a folder. Belongs to the GUI thread.
class CDiskRecordList {
public:
    // These replace what was held before.
    void SetDiskRecords(std::span<const _FILE_INFO> records);
    // False when there is no such folder or it can't be read; what was held then stays. Files whose names
    // tell no times come last.
    bool ScanLocalFolder(const std::wstring& folder);
    void Clear() { records_.clear(); }

    std::size_t GetRecordCount() const { return records_.size(); }

    // By start time. A row that begins more than two seconds after the one before begins a new group; inside
    // a group channels come in their order.
    std::vector<RecordRow> BuildRows() const;

private:
    std::vector<RecordRow> records_;  // as they were found
};
