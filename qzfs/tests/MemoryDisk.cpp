/*
 * Serves reads and writes from a sparse map of sectors in shared state: a write creates the
 * sectors it touches, and a read gives zeros for those never written.
 */
#include "qzfs/tests/MemoryDisk.h"

#include <algorithm>
#include <utility>

namespace Quzon::QZFS {

std::size_t MemoryDisk::DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) {
    const std::size_t count = buffer.size() / kSectorSize;
    // The sector that stops the read: on a large enough disk, with first 8, count 4 and sector 10
    // unreadable, two sectors are done and one failure is counted.
    const std::uint64_t bad = [&] {
        const auto next = state_->unreadable.lower_bound(first);
        return std::min(next == state_->unreadable.end() ? state_->size : *next, state_->size);
    }();
    const std::size_t done = first < bad ? std::min<std::uint64_t>(count, bad - first) : 0;
    if (done < count && state_->unreadable.contains(first + done)) ++state_->failures;
    std::ranges::fill(buffer.first(done * kSectorSize), std::uint8_t{0});
    for (auto at = state_->sectors.lower_bound(first);
         at != state_->sectors.end() && at->first < first + done; ++at)
        std::ranges::copy(std::as_const(at->second).Bytes(),
                          buffer.begin() + static_cast<std::ptrdiff_t>((at->first - first) * kSectorSize));
    return done;
}

std::size_t MemoryDisk::DoWrite(std::uint64_t first, Data data) {
    if (state_->isProtected) return 0;
    for (std::size_t i = 0; i < data.size() / kSectorSize; ++i)
        std::copy_n(data.data() + i * kSectorSize, kSectorSize, state_->sectors[first + i].data());
    // Counts calls, not sectors; a refused write adds nothing.
    ++state_->writes;
    return data.size() / kSectorSize;
}

}  // namespace Quzon::QZFS
