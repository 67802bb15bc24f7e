/*
 * Strides away from the bad place in growing steps until a read succeeds or the end is reached,
 * then halves the last stride to find where reading resumes.
 */
#include "infra/Utils/BadPlace.h"

#include <algorithm>

namespace Quzon::Infra {

namespace {
constexpr std::int64_t kMebibyte = 1 << 20, kNear = 32 * kMebibyte;

// The next distance at which to try.
std::int64_t farther(std::int64_t distance, std::int64_t part) {
    if (distance < kMebibyte) return 2 * distance + part;
    return distance < kNear ? distance + kMebibyte : 2 * distance;
}
}  // namespace

std::int64_t findReadable(std::int64_t bad, std::int64_t end,
                          const std::function<bool(std::int64_t)>& canRead, std::int64_t part) {
    const std::int64_t length = end - bad;
    std::int64_t before = 0, good = std::min(part, length);  // both count from `bad`
    while (good < length && !canRead(bad + good)) {
        before = good;
        good = std::min(farther(good, part), length);
    }
    // It may begin earlier.
    while (good - before > part) {
        // Any gap above one part rounds up to at least two, so the middle lies strictly inside:
        // 4096 and 12288 give 8192.
        const std::int64_t middle = before + (good - before + part - 1) / part / 2 * part;
        (canRead(bad + middle) ? good : before) = middle;
    }
    return bad + good;
}

}  // namespace Quzon::Infra
