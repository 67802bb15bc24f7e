#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <set>

namespace Quzon::QZFS {

// Pages of a partition's tables that its disk couldn't read. Each try takes a failing disk seconds: who holds
// these makes none in vain. Disks lose whole pages.
class BadPages {
public:
    static constexpr std::uint64_t kSectors = 8;

    void Add(std::uint64_t sector) { pages_.insert(sector / kSectors); }
    bool Holds(std::uint64_t sector) const { return pages_.contains(sector / kSectors); }
    // How many of these sectors can be tried before the next one that is in a bad page.
    std::uint64_t CountBefore(std::uint64_t first, std::uint64_t sectors) const {
        const auto next = pages_.lower_bound(first / kSectors);
        if (next == pages_.end()) return sectors;
        return std::min(sectors, std::max(*next * kSectors, first) - first);
    }
    std::size_t Count() const { return pages_.size(); }

private:
    std::set<std::uint64_t> pages_;
};

// Sectors of a record that its disk couldn't read, for all who read it at the same time: any thread may call.
class BadSectors {
public:
    void Add(std::uint64_t sector) {
        const std::lock_guard lock(mutex_);
        sectors_.insert(sector);
    }
    // As BadPages has it.
    std::uint64_t CountBefore(std::uint64_t first, std::uint64_t sectors) const {
        const std::lock_guard lock(mutex_);
        const auto next = sectors_.lower_bound(first);
        return next == sectors_.end() ? sectors : std::min(sectors, *next - first);
    }

private:
    mutable std::mutex mutex_;
    std::set<std::uint64_t> sectors_;
};

}  // namespace Quzon::QZFS
