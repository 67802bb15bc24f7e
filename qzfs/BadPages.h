#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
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

}  // namespace Quzon::QZFS
