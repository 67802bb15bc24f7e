/*
 * Remembers how late the frames of the last second came and returns the least of it as missing,
 * once that is more than 20 ms.
 */
#include "qzplay/Src/MediaTool/StampLag.h"

#include <algorithm>
#include <utility>

namespace qzplay {

std::int64_t CStampLag::Next(std::int64_t now, std::int64_t late) {
    constexpr std::int64_t kSecond = 1'000'000;
    constexpr std::int64_t kNoticed = kSecond / 50;  // nobody hears less
    constexpr std::int64_t kExact = kSecond / 100;
    constexpr std::ptrdiff_t kInARow = 3;

    // Times that go back or jump by over a second make the older frames useless for comparison.
    if (!seen_.empty() && (now < seen_.back().time || now > seen_.back().time + kSecond)) seen_.clear();
    seen_.push_back({now, late});
    while (seen_.size() > 1 && now - seen_[1].time >= kSecond) seen_.pop_front();
    if (late <= kNoticed || now - seen_.front().time < kSecond) return 0;

    const auto range = [](auto first, auto last) {
        const auto isLess = [](const Seen& a, const Seen& b) { return a.late < b.late; };
        const auto [least, most] = std::minmax_element(first, last, isLess);
        return std::pair(least->late, most->late);
    };
    std::int64_t missing = range(seen_.begin(), seen_.end()).first;
    // With seven frames or more, if all but the last three lie within 10 ms, those three alone
    // decide.
    if (std::ssize(seen_) > 2 * kInARow) {
        const auto row = seen_.end() - kInARow;
        const auto [least, most] = range(seen_.begin(), row);
        if (most - least <= kExact) missing = range(row, seen_.end()).first;
    }
    if (missing <= kNoticed) return 0;
    // What is returned counts as added, so the next call doesn't report it again.
    for (Seen& seen : seen_) seen.late -= missing;
    return missing;
}

}  // namespace qzplay
