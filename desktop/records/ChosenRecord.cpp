#include "desktop/records/ChosenRecord.h"

#include "desktop/base/LangText.h"

ChosenRecord ChooseRecord(std::span<const RecordRow> rows, int row) {
    if (row < 0 || row >= std::ssize(rows)) return {};
    const RecordRow& record = rows[static_cast<std::size_t>(row)];
    return {row, record, record.GetPath()};
}

std::vector<ChosenRecord> ChooseRecords(std::span<const RecordRow> rows, const std::vector<int>& places) {
    std::vector<ChosenRecord> records;
    for (const int row : places) records.push_back(ChooseRecord(rows, row));
    return records;
}

std::wstring NameRecord(const ChosenRecord& chosen) {
    const RecordRow& record = chosen.record;
    if (!record.IsOnRecorderDisk()) return chosen.path.substr(chosen.path.rfind(L'/') + 1);
    return GetLangText(L"Channel") + (L' ' + DescribeChannel(record.channel)) + L", " +
           DescribeTime(record.GetNotedStart());
}

int FindRow(std::span<const RecordRow> rows, const ChosenRecord& chosen) {
    const bool isThere = chosen.row >= 0 && chosen.row < std::ssize(rows) &&
                         rows[static_cast<std::size_t>(chosen.row)].GetPath() == chosen.path;
    return isThere ? chosen.row : -1;
}
