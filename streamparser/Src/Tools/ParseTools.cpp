#include "streamparser/Src/Tools/ParseTools.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"

namespace Quzon::StreamParser {

void StrToUpper(std::span<std::uint8_t> text) {
    for (std::uint8_t& byte : text)
        if (byte >= 'a' && byte <= 'z') byte = static_cast<std::uint8_t>(byte - 'a' + 'A');
}

SP_TIME Mp4TimeToDateTime(std::uint32_t seconds) {
    constexpr std::uint32_t kFrom1904To1970 = 2082844800;
    return Infra::toLocalTime(seconds < kFrom1904To1970 ? seconds : seconds - kFrom1904To1970)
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

}  // namespace Quzon::StreamParser
