#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

// Whole numbers with a binary point, which saturate where others wrap.
namespace codecs::aac {

// Binary places of spectra and of windowed samples. Spectra have room for six times the loudest tone.
constexpr int kPlaces = 3;
// Of sines, windows and other factors up to 1.
constexpr int kFactorPlaces = 30;

inline std::int32_t saturate(std::int64_t value) {
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, std::numeric_limits<std::int32_t>::min(),
                                                              std::numeric_limits<std::int32_t>::max()));
}

// value / 2^places, rounded; |value| is at most 2^62.
inline std::int32_t scaled(std::int64_t value, int places) {
    if (places > 62) return 0;
    if (places > 0) return saturate((value + (std::int64_t{1} << (places - 1))) >> places);
    return saturate(saturate(value) * (std::int64_t{1} << std::min(-places, 31)));
}

}  // namespace codecs::aac
