/*
 * Splits an MPEG-4 stream for the tests and the fuzzer at the first start code (0, 0, 1) after
 * each picture, whose own code ends in 0xB6.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace codecs::test {

// The frames of an MPEG-4 stream, each with the headers before it.
inline std::vector<std::vector<std::uint8_t>> framesOf(const std::vector<std::uint8_t>& stream) {
    std::vector<std::vector<std::uint8_t>> frames;
    std::size_t begin = 0;
    bool hasPicture = false;
    for (std::size_t i = 0; i + 4 <= stream.size(); ++i) {
        if (stream[i] != 0 || stream[i + 1] != 0 || stream[i + 2] != 1) continue;
        if (hasPicture) {
            frames.emplace_back(&stream[begin], &stream[i]);
            begin = i;
        }
        hasPicture = stream[i + 3] == 0xB6;
    }
    // The rest is added unconditionally, so an empty stream gives one empty frame.
    frames.emplace_back(stream.begin() + static_cast<std::ptrdiff_t>(begin), stream.end());
    return frames;
}

}  // namespace codecs::test
