#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"

// For tests that need a record which no recorder made: its frames, in place.
//
//   for (const auto frame : testkit::framesOf(record)) testkit::setDate(frame, {2024, 3, 15, 9, 0, 0, 0});

namespace testkit {

// Those of a whole record in the recorders' own format, one behind the other.
template <typename Bytes>
auto framesOf(Bytes& record) {
    std::span rest(record);
    std::vector<decltype(rest)> frames;
    while (!rest.empty()) {
        frames.push_back(rest.first(Quzon::Infra::getLe<std::uint32_t>(&rest[Quzon::Qzav::At::TotalLength])));
        rest = rest.subspan(frames.back().size());
    }
    return frames;
}

inline bool isPicture(std::span<const std::uint8_t> frame) {
    return frame[Quzon::Qzav::At::Kind] >= Quzon::Qzav::Kind::Picture;
}

// What a recorder writes of a microphone alone.
inline std::vector<std::uint8_t> soundOf(const std::vector<std::uint8_t>& record) {
    std::vector<std::uint8_t> sound;
    for (const auto frame : framesOf(record))
        if (!isPicture(frame)) sound.insert(sound.end(), frame.begin(), frame.end());
    return sound;
}

// After changes to its header.
inline void sign(std::span<std::uint8_t> frame) {
    frame[Quzon::Qzav::At::HeaderSum] = Quzon::Qzav::headerSum(frame.data());
}

inline void setDate(std::span<std::uint8_t> frame, const SP_TIME& date) {
    Quzon::Infra::putLe(&frame[Quzon::Qzav::At::DateTime], Quzon::Infra::packTime(date));
    sign(frame);
}

}  // namespace testkit
