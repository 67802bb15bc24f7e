#pragma once

#include <span>
#include <string>
#include <vector>

#include "desktop/records/RecordRow.h"

struct _FILE_INFO;

// What a folder tells besides its records.
struct FolderFinding {
    // Why it, or the rest of it, couldn't be read: an errno value. 0 when all of it was.
    int error = 0;
    // There are folders in it, which aren't searched. Asked only where there is no record.
    bool hasFolders = false;
};

// Makes the rows of the record browser out of what a search found: the records of a recorder disk, or the
// files of a folder. One thread at a time uses it: folders are listed beside the GUI thread.
class CDiskRecordList {
public:
    // These replace what was held before.
    void SetDiskRecords(std::span<const _FILE_INFO> records);
    // What was held stays when there is no such folder or nothing of it can be read. Files whose names tell
    // no times come last. The program may end meanwhile.
    FolderFinding ScanLocalFolder(const std::wstring& folder);
    void Clear() { records_.clear(); }

    std::size_t GetRecordCount() const { return records_.size(); }

    // By start time. A row that begins more than two seconds after the one before begins a new group; inside
    // a group channels come in their order.
    std::vector<RecordRow> BuildRows() const;

private:
    std::vector<RecordRow> records_;  // as they were found
};
