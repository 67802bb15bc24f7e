#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "infra/Records/DiskRecord.h"
#include "qzfs/DiskDriver.h"
#include "qzfs/DriverParam.h"
#include "qzfs/RecordQuery.h"

// What the rest of the library uses of recorder disks:
//
//   QzfsInit();                                          // as often as wanted
//   ide_init(); ide_getinfo64(info);                     // finds disks, mounts their partitions
//   QueryRecords(condition, count, records);             // lists records
//   QzfsOpenRecord(records[0], reader);                  // reads one
//   QzfsReadRecord(reader, size, buffer, read);
//
// All functions return one of these codes, and any thread may call them; one reader belongs to one thread at
// a time. A record that is open stays readable whatever is scanned, and its disk can't be erased meanwhile.
namespace Quzon::QZFS {

namespace QzfsCode {
enum : int {
    Ok = 0,
    NoHandle = 1,  // too many are in use
    UnknownHandle = 2,
    Failed = 3,  // the disk can't give it
    NotFound = 5,
    EndOfRecord = 10,
    RecordCutShort = 11,  // the end of what was found of a damaged record
};
}

struct QzfsInitRecord {
    std::uint32_t recordHandles = 1024;
    std::uint32_t queryHandles = 256;  // queries need none: any number may run
    std::uint32_t cacheMebibytes = 4;
    std::uint32_t areaHandles = 1024;
};
int QzfsInit(const QzfsInitRecord& record = {});

// Names of a disk's partitions, and everything that isn't sound on one of them.
int QzfsGetPartitionInfo(const std::string& device, std::set<std::string>& names);
int QzfsGetDamage(const std::string& partition, std::vector<Damage>& damage);

// How much of a disk's records its lists give.
enum class ListedRecords {
    None = 0,  // lists of unknown make, or none that can be read
    Some = 1,  // something isn't sound: there may be more
    All = 2,
    AllWithoutEnd = 3,  // but what the last ones hold may lie behind the end of what the disk gives
};
ListedRecords QzfsGetListedRecords(const std::string& device);

class RecordReader;
struct QzfsRecordInfo {
    std::uint64_t length;
    bool isWhole;
};

// Of the record's description only the two names and the first cluster are read.
int QzfsOpenRecord(const _FILE_INFO& record, RecordReader*& reader);
int QzfsCloseRecord(RecordReader* reader);
int QzfsGetRecordInfo(RecordReader* reader, QzfsRecordInfo& info);
// Reads less than asked for at the end of the record and before a place that the disk can't read. The next
// read then tells which of the two it was; a seek beyond a bad place reads on.
int QzfsReadRecord(RecordReader* reader, std::uint32_t size, void* buffer, std::uint32_t& read);
// Seeking beyond the end is fine; reading there is not.
int QzfsSeekRecord(RecordReader* reader, std::uint64_t position);
int QzfsTellRecord(RecordReader* reader, std::uint64_t& position);

// Areas in which recorders keep tables of their own, such as "chinfo" and "Tagex".
class RevArea;
int QzfsListRevAreas(const std::string& partition, std::vector<NamedArea>& areas);
int QzfsOpenRevArea(const std::string& partition, const std::string& area, RevArea*& handle);
int QzfsCloseRevArea(RevArea* handle);
// `start` and `sectors` as the list gives them, or a part of that. Fills whole sectors, as many as fit.
int QzfsReadRevArea(RevArea* handle, std::uint64_t start, std::uint64_t sectors,
                    std::span<std::uint8_t> buffer);

}  // namespace Quzon::QZFS
