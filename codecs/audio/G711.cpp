/*
 * Turns samples of 16 bits into codes of one byte and back, in A-law and mu-law. Decoding looks
 * each code up in a table filled at compile time; encoding computes each code from its sample. One
 * shared loop for each direction takes the law as an argument, and nothing is kept between calls.
 */
#include "codecs/audio/G711.h"

#include <algorithm>
#include <array>
#include <bit>

namespace codecs {
namespace {

// Each code is a sign, a segment of 3 bits and a step of 4 bits within it; segments double in size.
constexpr std::int16_t fromALaw(int code) {
    // Code 0 becomes 0x55: segment 5, step 88, (88 + 256) << 4 = 5504, and the clear sign bit
    // makes it negative.
    code ^= 0x55;
    const int segment = (code >> 4) & 7;
    const int step = (code & 15) * 16 + 8;
    const int value = segment == 0 ? step : (step + 256) << (segment - 1);
    return static_cast<std::int16_t>((code & 0x80) ? value : -value);
}

constexpr std::int16_t fromMuLaw(int code) {
    code ^= 0xFF;
    // The 132 added before the shift comes off after it, so that segments join: code 0 gives (120
    // + 132) << 7 = 32256, less 132 is 32124.
    const int value = (((code & 15) * 8 + 132) << ((code >> 4) & 7)) - 132;
    return static_cast<std::int16_t>((code & 0x80) ? -value : value);
}

template <typename Law>
constexpr std::array<std::int16_t, 256> table(Law law) {
    std::array<std::int16_t, 256> values{};
    for (int code = 0; code < 256; ++code) values[static_cast<std::size_t>(code)] = law(code);
    return values;
}
constexpr auto kALaw = table(fromALaw);
constexpr auto kMuLaw = table(fromMuLaw);
static_assert(kALaw[0] == -5504 && kALaw[3] == -5760 && kMuLaw[0] == -32124 && kMuLaw[3] == -29052);

std::uint8_t toALaw(std::int16_t sample) {
    int value = sample >> 4;
    // -1 lands on the same step as 0, and -32768 on 2047 like 32767, so no magnitude outgrows
    // segment 7.
    if (value < 0) value = ~value;
    if (value >= 16) {
        int segment = 1;
        for (; value >= 32; value >>= 1) ++segment;
        value += segment * 16 - 16;
    }
    return static_cast<std::uint8_t>((sample >= 0 ? value | 0x80 : value) ^ 0x55);
}

std::uint8_t toMuLaw(std::int16_t sample) {
    const int quarter = sample >> 2;
    // Without the cap, 8191 + 33 would give segment 9 and spill out of the byte.
    const int magnitude = std::min(sample >= 0 ? quarter + 33 : 32 - quarter, 8191);
    const int segment = 1 + static_cast<int>(std::bit_width(static_cast<unsigned>(magnitude >> 6)));
    const int code = ~(((magnitude >> segment) & 15) + 16 * segment + 112);
    return static_cast<std::uint8_t>(sample >= 0 ? code | 0x80 : code);
}

template <typename Law>
int encode(const std::uint8_t* pcm, std::uint8_t* codes, int length, int* produced, Law law) {
    // Each code is written no further on than its sample was read, so codes may be the same memory
    // as pcm.
    for (int i = 0; i < length / 2; ++i)
        codes[i] = law(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(pcm + 2 * i)));
    *produced = length / 2;
    return 1;
}

int decode(const std::uint8_t* codes, int count, AudioCodecBuffer& out,
           const std::array<std::int16_t, 256>& law) {
    if (!codes || !out.data) return -1;
    if (count <= 0) return -2;
    // Codes that don't fit are dropped, and output starts at out.data whatever out.length was.
    count = std::min(count, out.capacity / 2);
    for (int i = 0; i < count; ++i)
        Quzon::Infra::putLe(out.data + 2 * i, static_cast<std::uint16_t>(law[codes[i]]));
    out.length = 2 * count;
    return 1;
}

}  // namespace

int encodeALaw(const std::uint8_t* pcm, std::uint8_t* codes, int length, int* produced) {
    if (!pcm || !codes || !produced) return -1;
    return length <= 0 || length % 2 ? -2 : encode(pcm, codes, length, produced, toALaw);
}

int encodeMuLaw(const std::uint8_t* pcm, std::uint8_t* codes, int length, int* produced) {
    if (!pcm || !codes || !produced) return -1;
    return length <= 0 ? -2 : encode(pcm, codes, length, produced, toMuLaw);
}

int decodeALaw(const std::uint8_t* codes, int count, AudioCodecBuffer& out) {
    return decode(codes, count, out, kALaw);
}

int decodeMuLaw(const std::uint8_t* codes, int count, AudioCodecBuffer& out) {
    return decode(codes, count, out, kMuLaw);
}

}  // namespace codecs
