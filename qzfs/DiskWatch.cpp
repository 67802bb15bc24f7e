/*
 * Tells whether a handle still reaches the disk whose marks were set, by reading a marked sector
 * again and comparing it. IsSameDisk repeats the last answer while that is younger than
 * exchangeTime, else it asks the device through IsSameDiskNow. A mark that reads differently sets
 * isOther_, and new marks don't clear it.
 */
#include "qzfs/DiskWatch.h"

#include <algorithm>

#include "platform/clock.h"

namespace Quzon::QZFS {
namespace {

std::atomic<std::int64_t> exchangeTime = 2000;  // ms

std::string_view IdentifierOf(const Sector& sector) {
    return sector.get(superblock::kMark) == kSoundMark ? sector.get(superblock::kIdentifier)
                                                       : std::string_view();
}

}  // namespace

// A superblock changes with each record, but for its identifier. Older ones have none: then all of it counts.
bool DiskMark::Fits(const Sector& now) const {
    const std::string_view identifier = IdentifierOf(sector);
    return identifier.empty() ? now == sector : IdentifierOf(now) == identifier;
}

// Only places marked in both count: marks at 1 and 9 against 9 and 20 are judged by 9 alone.
// Without a common place the answer is false.
bool AreOfOneDisk(const DiskMarks& a, const DiskMarks& b) {
    bool isAnyKnown = false;
    for (const DiskMark& mark : a) {
        const auto other = std::ranges::find(b, mark.at, &DiskMark::at);
        if (other == b.end()) continue;
        if (!mark.Fits(other->sector)) return false;
        isAnyKnown = true;
    }
    return isAnyKnown;
}

void CDiskWatch::SetMarks(DiskMarks marks) {
    const std::lock_guard lock(mutex_);
    marks_ = std::move(marks);
}

bool CDiskWatch::IsSameDisk(const platform::Drive& drive) {
    if (isOther_) return false;
    if (platform::milliseconds() - looked_ < exchangeTime) return wasThere_;
    return IsSameDiskNow(drive);
}

bool CDiskWatch::IsSameDiskNow(const platform::Drive& drive) {
    if (isOther_) return false;
    DiskMarks marks;
    {
        const std::lock_guard lock(mutex_);
        marks = marks_;
    }
    const std::int64_t now = platform::milliseconds();
    // Without marks, whatever disk is there passes. If no mark can be read the answer is false,
    // but isOther_ stays unset, so a later look may succeed.
    bool isThere = marks.empty();
    for (const DiskMark& mark : marks) {
        Sector sector;
        drive.forget(mark.at, 1);
        drive.forgetFailures(mark.at, 1);  // the disk may be back
        if (drive.read(mark.at, sector.Bytes()) != 1) continue;
        isThere = mark.Fits(sector);
        if (!isThere) isOther_ = true;
        const std::lock_guard lock(mutex_);
        // Looked up again, since marks_ may have changed during the read. If the second of 1, 2, 3
        // answered, the order becomes 2, 3, 1.
        const auto known = std::ranges::find(marks_, mark.at, &DiskMark::at);
        // A bad place of a dying disk takes seconds: it is tried once.
        if (known != marks_.end()) std::rotate(marks_.begin(), known, marks_.end());
        break;
    }
    wasThere_ = isThere;
    looked_ = now;
    return isThere;
}

// Sectors just written no longer match their marks, and would pass for another disk's.
void CDiskWatch::ForgetMarks(std::uint64_t first, std::uint64_t count) {
    const std::lock_guard lock(mutex_);
    std::erase_if(marks_, [=](const DiskMark& mark) { return mark.at >= first && mark.at - first < count; });
}

void CDiskWatch::SetExchangeTime(std::chrono::milliseconds time) { exchangeTime = time.count(); }

}  // namespace Quzon::QZFS
