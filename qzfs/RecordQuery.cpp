/*
 * Answers queries from the indexes that mounted partitions keep in memory. For a list, one cursor
 * per partition stands on its next wanted record; the one that starts earliest is written out and
 * moved on, until the room or the records run out. The search for a channel's previous record
 * walks backwards through the indexes of one disk instead. Both fill the caller's structure
 * through the same function and hold the partitions by shared pointers while they use their
 * records.
 */
#include "qzfs/RecordQuery.h"

#include <algorithm>
#include <cstring>

#include "qzfs/DeviceManager.h"

namespace Quzon::QZFS {
namespace {

// Text that is too long is cut: a field of 4 bytes takes "abc" from "abcdef".
template <std::size_t size>
void Copy(char (&field)[size], const std::string& text) {
    std::strncpy(field, text.c_str(), size - 1);  // fills up with zeros
    field[size - 1] = 0;
}

void Describe(const CDriverParam& partition, const RecordEntry& record, _FILE_INFO& info) {
    info.channel = record.channel;
    info.type = record.type;
    info.isProtected = record.flags & IndexEntry::kProtected;
    // Bits 3 and 4 as a number from 0 to 3, since the shift binds before the mask: flags of 0x10
    // give 2.
    info.bits = record.flags >> 3 & 3;
    info.flags = record.flags & IndexEntry::kFlagMask;
    info.startTime = record.start;
    info.endTime = record.end;
    info.kibibytes = record.kibibytes;
    info.firstCluster = record.firstCluster;
    info.indexValue = record.indexNumber;
    Copy(info.devicePath, partition.Device());
    Copy(info.partitionName, partition.Name());
}

// Goes through the records of one partition that a condition asks for.
class Cursor {
public:
    // The condition is only referred to, so it has to outlive the cursor. partition_ must stay
    // declared before records_ and at_, which read the index through it.
    Cursor(std::shared_ptr<const CDriverParam> partition, const QueryCondition& condition)
        : partition_(std::move(partition)),
          condition_(condition),
          records_(partition_->GetIndex().Records()),
          at_(partition_->GetIndex().FirstUntil(condition.start)) {
        SkipOthers();
    }

    const RecordEntry* Current() const { return at_ < records_.size() ? &records_[at_] : nullptr; }
    void Next() {
        ++at_;
        SkipOthers();
    }
    void Describe(_FILE_INFO& info) const { QZFS::Describe(*partition_, records_[at_], info); }

private:
    bool IsWanted(const RecordEntry& record) const {
        const auto excludes = [&](const QueryCondition::Range& range) {
            // Subtracting after the first comparison can't wrap, as first + count might. A range
            // of 10 and 3 excludes the types 10 to 12, a count of 0 none.
            return record.type >= range.first && record.type - range.first < range.count;
        };
        // The end is checked again here, as behind the place where the cursor began some records
        // may end too early.
        return record.LatestTime() >= condition_.start && condition_.channels[record.channel] &&
               (condition_.recordType == RecordType::All || condition_.recordType == record.type) &&
               std::ranges::none_of(condition_.excludedTypes, excludes);
    }
    void SkipOthers() {
        while (at_ < records_.size() && records_[at_].start < condition_.end && !IsWanted(records_[at_]))
            ++at_;
        // Records are sorted by start, so the first that begins at `end` or later finishes the
        // partition: from then on Current gives null.
        if (at_ < records_.size() && records_[at_].start >= condition_.end) at_ = records_.size();
    }

    const std::shared_ptr<const CDriverParam> partition_;
    const QueryCondition& condition_;
    const std::span<const RecordEntry> records_;
    std::size_t at_;
};

}  // namespace

int QueryRecords(const QueryCondition& condition, std::uint32_t& count, _FILE_INFO* records) {
    // Without a buffer there is no room: the count becomes 0 and the result is 5.
    const std::uint32_t room = records ? count : 0;
    count = 0;
    std::vector<std::unique_ptr<Cursor>> cursors;
    for (const auto& partition : CQZFSDeviceManager::Instance().MountedPartitions(condition.partitions))
        cursors.push_back(std::make_unique<Cursor>(partition, condition));
    while (count < room) {
        Cursor* first = nullptr;
        // Only an earlier start takes the lead, so of records that start together the one from the
        // partition listed first is written first.
        for (const auto& cursor : cursors)
            if (cursor->Current() && (!first || cursor->Current()->start < first->Current()->start))
                first = cursor.get();
        if (!first) break;
        first->Describe(records[count++]);
        first->Next();
    }
    return count > 0 ? 0 : 5;
}

bool FindRecordBefore(const _FILE_INFO& record, _FILE_INFO& before) {
    const auto own = CQZFSDeviceManager::Instance().MountedPartitions({record.partitionName});
    if (own.empty()) return false;
    const std::span<const RecordEntry> others = own[0]->GetIndex().Records();
    const auto self = std::ranges::find(others, record.firstCluster, &RecordEntry::firstCluster);
    if (self == others.end()) return false;

    const RecordEntry* last = nullptr;
    for (const auto& partition : CQZFSDeviceManager::Instance().MountedPartitions()) {
        if (partition->Device() != own[0]->Device()) continue;
        std::span<const RecordEntry> earlier = partition->GetIndex().Records();
        // In its own partition everything before its place counts, even with the same start;
        // elsewhere only what starts earlier. For a start of 100, another partition's record that
        // starts at 100 is left out.
        const auto end = partition == own[0]
                             ? self
                             : std::ranges::lower_bound(earlier, self->start, {}, &RecordEntry::start);
        earlier = earlier.first(static_cast<std::size_t>(end - earlier.begin()));
        const auto found = std::ranges::find_if(earlier.rbegin(), earlier.rend(), [&](const auto& entry) {
            return entry.channel == self->channel && entry.type != RecordType::Snapshot;
        });
        // With equal starts the one found first stays. `before` is overwritten by each later find
        // and left untouched when there is none.
        if (found == earlier.rend() || (last && found->start <= last->start)) continue;
        last = &*found;
        Describe(*partition, *found, before);
    }
    return last != nullptr;
}

}  // namespace Quzon::QZFS
