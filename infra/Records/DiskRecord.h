#pragma once

#include <cstddef>
#include <cstdint>

// Local date and time in 32 bits, as QZAV frames and recorder disks store them: seconds in bits 0-5,
// minutes 6-11, hours 12-16, day 17-21, month 22-25, year minus 2000 in 26-31. Two of them compare as
// numbers. infra/Utils/PackedTime.h converts.
using _QZTIME = std::uint32_t;

// One record on a recorder disk, as queries return it and as it is opened again. Callers outside the
// library read it by offset, so its shape never changes.
struct _FILE_INFO {
    std::int32_t channel;
    std::uint8_t type;  // 5 is a snapshot
    std::uint8_t isProtected;
    std::uint8_t bits;
    std::uint8_t flags;  // mask 0x87
    _QZTIME startTime;
    _QZTIME endTime;
    std::uint32_t kibibytes;
    std::uint32_t firstCluster;
    std::uint32_t indexValue;
    char devicePath[32];       // always ends in a NUL
    char partitionName[28];    // always ends in a NUL
    std::uint8_t unused[104];  // left as the caller had it
};
static_assert(sizeof(_FILE_INFO) == 192);
static_assert(offsetof(_FILE_INFO, channel) == 0 && offsetof(_FILE_INFO, type) == 4);
static_assert(offsetof(_FILE_INFO, startTime) == 8 && offsetof(_FILE_INFO, endTime) == 12);
static_assert(offsetof(_FILE_INFO, kibibytes) == 16 && offsetof(_FILE_INFO, firstCluster) == 20);
static_assert(offsetof(_FILE_INFO, devicePath) == 28 && offsetof(_FILE_INFO, partitionName) == 60);
static_assert(offsetof(_FILE_INFO, unused) == 88);

namespace RecordType {
enum : int { All = -1, Snapshot = 5 };
}
