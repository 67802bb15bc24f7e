#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace codecs {

// Eight samples side by side, of up to 14 bits, for work that the compiler doesn't find wide instructions for
// by itself. Comparisons give all bits or none.
using Lanes __attribute__((vector_size(16))) = std::int16_t;

// The first halves of two vectors in turn: a lane of one, a lane of the other.
template <typename Vector>
Vector firstInTurn(Vector one, Vector other) {
    if constexpr (sizeof one[0] == 1)
        return __builtin_shufflevector(one, other, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
    else
        return __builtin_shufflevector(one, other, 0, 8, 1, 9, 2, 10, 3, 11);
}
template <typename Vector>
Vector secondInTurn(Vector one, Vector other) {
    if constexpr (sizeof one[0] == 1)
        return __builtin_shufflevector(one, other, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15,
                                       31);
    else
        return __builtin_shufflevector(one, other, 4, 12, 5, 13, 6, 14, 7, 15);
}

// Eight rows become columns: three times their two halves are dealt into each other. Where rows have sixteen
// samples, two columns stand beside each other in the end.
template <typename Vector>
void transpose(Vector* rows) {
    for (int pass = 0; pass < 3; ++pass) {
        Vector dealt[8];
        for (int i = 0; i < 4; ++i) {
            dealt[2 * i] = firstInTurn(rows[i], rows[i + 4]);
            dealt[2 * i + 1] = secondInTurn(rows[i], rows[i + 4]);
        }
        std::copy_n(dealt, 8, rows);
    }
}

// Four, eight or sixteen bytes at the start of a vector; the others are 0.
template <typename Vector, int kBytes = 8>
Vector loadStart(const void* from) {
    if constexpr (kBytes == 16) {
        Vector vector;
        std::memcpy(&vector, from, kBytes);
        return vector;
    } else {
        using Word = std::conditional_t<kBytes == 8, std::uint64_t, std::uint32_t>;
        using Words __attribute__((vector_size(16))) = Word;
        Word word;
        std::memcpy(&word, from, kBytes);
        return reinterpret_cast<Vector>(Words{word});
    }
}

// For work in 32 bits on half as many.
using WideLanes __attribute__((vector_size(16))) = std::int32_t;

// Each one adds up two lanes beside each other, times those of the factors.
inline WideLanes addPairs(Lanes lanes, Lanes factors) {
#ifdef __SSE2__
    return reinterpret_cast<WideLanes>(
        _mm_madd_epi16(reinterpret_cast<__m128i>(lanes), reinterpret_cast<__m128i>(factors)));
#else
    WideLanes sums;
    for (int i = 0; i < 4; ++i)
        sums[i] = lanes[2 * i] * factors[2 * i] + lanes[2 * i + 1] * factors[2 * i + 1];
    return sums;
#endif
}

// Keeps what fits 16 bits, else the lowest or the highest number that does.
inline Lanes narrowed(WideLanes first, WideLanes second) {
#ifdef __SSE2__
    return reinterpret_cast<Lanes>(
        _mm_packs_epi32(reinterpret_cast<__m128i>(first), reinterpret_cast<__m128i>(second)));
#else
    Lanes lanes;
    for (int i = 0; i < 8; ++i)
        lanes[i] = static_cast<std::int16_t>(std::clamp((i < 4 ? first : second)[i % 4], -32768, 32767));
    return lanes;
#endif
}

inline Lanes allLanes(int value) { return Lanes{} + static_cast<std::int16_t>(value); }
inline Lanes clampLanes(Lanes value, Lanes low, Lanes high) {
    value = value < low ? low : value;
    return value > high ? high : value;
}
// Beyond 32767 only right as an unsigned number.
inline Lanes distance(Lanes a, Lanes b) {
    using Unsigned __attribute__((vector_size(16))) = std::uint16_t;
    const Lanes higher = a > b ? a : b, lower = a < b ? a : b;
    return reinterpret_cast<Lanes>(reinterpret_cast<Unsigned>(higher) - reinterpret_cast<Unsigned>(lower));
}

// The lowest bit for the first lane of a mask.
inline unsigned bitsOf(Lanes mask) {
    using Bytes __attribute__((vector_size(8))) = std::int8_t;
    const Bytes bytes = __builtin_convertvector(mask, Bytes) & Bytes{1, 2, 4, 8, 16, 32, 64, -128};
    std::uint64_t bits;
    std::memcpy(&bits, &bytes, sizeof bits);
    return static_cast<unsigned>(bits * 0x0101010101010101 >> 56);  // the sum of all bytes
}

inline bool isAny(Lanes mask) {
    std::uint64_t halves[2];
    std::memcpy(halves, &mask, sizeof halves);
    return (halves[0] | halves[1]) != 0;
}

// Sixteen samples of 8 bits side by side, or what is added to them.
using Samples __attribute__((vector_size(16))) = std::uint8_t;
using Changes __attribute__((vector_size(16))) = std::int8_t;

// What doesn't fit becomes the nearest value that does.
inline Samples narrowed(Lanes first, Lanes second) {
#ifdef __SSE2__
    return reinterpret_cast<Samples>(
        _mm_packus_epi16(reinterpret_cast<__m128i>(first), reinterpret_cast<__m128i>(second)));
#else
    Samples samples;
    for (int i = 0; i < 16; ++i)
        samples[i] = static_cast<std::uint8_t>(std::clamp<int>((i < 8 ? first : second)[i % 8], 0, 255));
    return samples;
#endif
}
inline Samples added(Samples a, Samples b) {
#ifdef __SSE2__
    return reinterpret_cast<Samples>(
        _mm_adds_epu8(reinterpret_cast<__m128i>(a), reinterpret_cast<__m128i>(b)));
#else
    return a > 255 - b ? Samples{} - 1 : a + b;
#endif
}
inline Changes added(Changes a, Changes b) {
#ifdef __SSE2__
    return reinterpret_cast<Changes>(
        _mm_adds_epi8(reinterpret_cast<__m128i>(a), reinterpret_cast<__m128i>(b)));
#else
    for (int i = 0; i < 16; ++i) a[i] = static_cast<std::int8_t>(std::clamp(a[i] + b[i], -128, 127));
    return a;
#endif
}
inline Changes subtracted(Changes a, Changes b) {
#ifdef __SSE2__
    return reinterpret_cast<Changes>(
        _mm_subs_epi8(reinterpret_cast<__m128i>(a), reinterpret_cast<__m128i>(b)));
#else
    for (int i = 0; i < 16; ++i) a[i] = static_cast<std::int8_t>(std::clamp(a[i] - b[i], -128, 127));
    return a;
#endif
}

// Rounded up.
inline Lanes mean(Lanes a, Lanes b) { return (a + b + 1) >> 1; }
inline Samples mean(Samples a, Samples b) {
#ifdef __SSE2__
    return reinterpret_cast<Samples>(
        _mm_avg_epu8(reinterpret_cast<__m128i>(a), reinterpret_cast<__m128i>(b)));
#else
    return (a | b) - ((a ^ b) >> 1);
#endif
}

// The first eight or the last eight.
inline Lanes widened(Samples samples, bool areLast) {
    constexpr Samples kZero{};
    return reinterpret_cast<Lanes>(areLast ? secondInTurn(samples, kZero) : firstInTurn(samples, kZero));
}

// The first ones. Keeps what fits a byte, else 0 or 255.
template <int kCount = 8>
void storeClamped(Lanes lanes, std::uint8_t* to) {
    const Samples samples = narrowed(lanes, lanes);
    std::memcpy(to, &samples, kCount);
}

template <typename Sample>
Lanes loadLanes(const Sample* from) {
    if constexpr (sizeof(Sample) == 1) {
        return widened(loadStart<Samples>(from), false);
    } else {
        Lanes lanes;
        std::memcpy(&lanes, from, sizeof lanes);
        return lanes;
    }
}

// They must fit.
template <typename Sample>
void storeLanes(Lanes lanes, Sample* to) {
    if constexpr (sizeof(Sample) == 1) {
        storeClamped(lanes, to);
    } else {
        std::memcpy(to, &lanes, sizeof lanes);
    }
}

}  // namespace codecs
