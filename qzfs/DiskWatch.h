#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <vector>

#include "platform/drive.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// Sectors by which a disk is known again: when it was formatted, and what its partitions are called. None of
// them changes with the records. One that can't be read says nothing.
struct DiskMark {
    std::uint64_t at;
    Sector sector;

    bool Fits(const Sector& now) const;
};
using DiskMarks = std::vector<DiskMark>;
// Whether one disk can have both: something is the same, and nothing else.
bool AreOfOneDisk(const DiskMarks& a, const DiskMarks& b);

// Sees to it that what is read of a disk comes from that disk. A dock can keep its connection while somebody
// exchanges the disk in it: the system then gives the one for the other, and everybody who reads goes on. So
// this looks at the disk itself whenever it may have been exchanged since the last time, which takes people a
// few seconds. One for all who use the disk; any thread may call, and none waits for another.
class CDiskWatch {
public:
    // Until then there is nothing to compare.
    void SetMarks(DiskMarks marks);

    // Behind each read, before anybody gets to see what it gave. False for ever once it is another disk.
    bool IsSameDisk(const platform::Drive& drive);
    // What the last look has found.
    bool IsOtherDisk() const { return isOther_; }
    // Before something that can't be undone: looks in any case.
    bool IsSameDiskNow(const platform::Drive& drive);
    // The program itself has written there.
    void ForgetMarks(std::uint64_t first, std::uint64_t count);

    // How long nobody can exchange a disk. Tests do it faster.
    static void SetExchangeTime(std::chrono::milliseconds time);

private:
    std::mutex mutex_;
    DiskMarks marks_;  // the last one that could be read comes first
    std::atomic<std::int64_t> looked_ = 0;
    std::atomic<bool> wasThere_ = true, isOther_ = false;
};

}  // namespace Quzon::QZFS
