#include "streamparser/Src/Tools/ParseTools.h"

#include <algorithm>
#include <cmath>

#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"

namespace Quzon::StreamParser {

void StrToUpper(std::span<std::uint8_t> text) {
    for (std::uint8_t& byte : text)
        if (byte >= 'a' && byte <= 'z') byte = static_cast<std::uint8_t>(byte - 'a' + 'A');
}

SP_TIME Mp4TimeToDateTime(std::uint64_t seconds) {
    constexpr std::uint64_t kFrom1904To1970 = 2082844800;
    return Infra::fromSystemSeconds(
               static_cast<std::int64_t>(seconds < kFrom1904To1970 ? seconds : seconds - kFrom1904To1970))
        .value_or(SP_TIME{});
}

int WaveFormatTagToAudioEncodeType(std::uint16_t tag) {
    switch (tag) {
        case 1:
            return AudioCodec::PCM16Other;
        case 2:
            return AudioCodec::MsAdpcm;
        case 6:
            return AudioCodec::G711a;
        case 7:
            return AudioCodec::G711u;
        case 17:
            return AudioCodec::ImaAdpcm;
        case 20:
            return AudioCodec::G723_1;
        case 64:
            return 11;  // G.721, which nothing decodes
        case 68:
            return AudioCodec::G729;
        case 80:
            return AudioCodec::MP2;
        case 85:
            return AudioCodec::MP3;
        case 101:
            return AudioCodec::G722_1;
        case 255:
            return AudioCodec::AAC;
        case 0x4201:
            return AudioCodec::AMR;
        default:
            return 0;
    }
}

std::optional<std::size_t> FindBoxType(std::span<const std::uint8_t> data, std::string_view type) {
    if (data.size() < 4) return std::nullopt;
    const auto found =
        std::search(data.begin() + 4, data.end(), type.begin(), type.end(),
                    [](std::uint8_t byte, char letter) { return byte == static_cast<std::uint8_t>(letter); });
    if (found == data.end()) return std::nullopt;
    return static_cast<std::size_t>(found - data.begin()) - 4;
}

void AvccToAnnexB(std::span<std::uint8_t> sample) {
    while (sample.size() >= 4) {
        const std::size_t length = Infra::getBe<std::uint32_t>(sample.data());
        if (length == 0 || length > sample.size() - 4) return;
        Infra::putBe<std::uint32_t>(sample.data(), 1);
        sample = sample.subspan(4 + length);
    }
}

// The convergents of the continued fraction, and at last what lies between two of them.
std::pair<std::uint16_t, std::uint16_t> FitFraction(std::uint64_t rate, std::uint64_t scale) {
    constexpr std::uint64_t kMost = UINT16_MAX;
    const double exact = static_cast<double>(rate) / static_cast<double>(scale);
    std::uint64_t p0 = 0, q0 = 1, p1 = 1, q1 = 0;
    for (std::uint64_t a = rate, b = scale; b > 0;) {
        const std::uint64_t whole = a / b;
        const std::uint64_t fits =
            std::min(p1 > 0 ? (kMost - p0) / p1 : whole, q1 > 0 ? (kMost - q0) / q1 : whole);
        const std::uint64_t step = std::min(whole, fits);
        const std::uint64_t p = step * p1 + p0, q = step * q1 + q0;
        const auto distance = [&](std::uint64_t n, std::uint64_t d) {
            return d > 0 ? std::abs(static_cast<double>(n) / static_cast<double>(d) - exact) : HUGE_VAL;
        };
        if (step < whole && distance(p, q) >= distance(p1, q1)) break;
        p0 = std::exchange(p1, p);
        q0 = std::exchange(q1, q);
        if (step < whole) break;
        a = std::exchange(b, a % b);
    }
    return {static_cast<std::uint16_t>(p1), static_cast<std::uint16_t>(q1)};
}

}  // namespace Quzon::StreamParser
