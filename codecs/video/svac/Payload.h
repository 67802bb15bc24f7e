#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace codecs::svac {

// Units of both SVAC formats: behind a start code there is a header, then the payload.

// Copies what stands in front of the next start code, without the 3 that keeps data from looking like one,
// and tells how long it was.
inline std::size_t copyPayload(std::span<const std::uint8_t> from, std::vector<std::uint8_t>& to) {
    to.clear();
    const auto copy = [&](std::size_t begin, std::size_t end) {
        to.insert(to.end(), from.begin() + static_cast<std::ptrdiff_t>(begin),
                  from.begin() + static_cast<std::ptrdiff_t>(end));
    };
    std::size_t begin = 0, at = 0;
    while (at + 2 < from.size()) {
        if (from[at + 2] > 3) {
            at += 3;
        } else if (from[at] != 0 || from[at + 1] != 0) {
            ++at;
        } else if (from[at + 2] == 3) {
            copy(begin, at + 2);
            begin = at += 3;
        } else {
            copy(begin, at);
            return at;
        }
    }
    copy(begin, from.size());
    return from.size();
}

// Without the stop bit and the zeros behind it. There must be a byte.
inline std::size_t payloadBits(std::span<const std::uint8_t> payload) {
    std::size_t bytes = payload.size();
    while (bytes > 1 && payload[bytes - 1] == 0) --bytes;
    const std::uint8_t last = payload[bytes - 1];
    return 8 * bytes - (last ? static_cast<std::size_t>(std::countr_zero(last)) + 1 : 0);
}

}  // namespace codecs::svac
