/*
 * Reads the headers of the two kinds of AAC stream and writes the ADTS one. All readers reduce a
 * header to a Format, with the sampling rate as an index that is checked to be below kRates. An
 * ADTS header is checked for its sync bits first and for plausible lengths at the end; the ADIF
 * header takes its format from the program configurations in it.
 */
#include "codecs/audio/aac/Headers.h"

#include <algorithm>
#include <string_view>

#include "codecs/audio/aac/RawBlock.h"

namespace codecs::aac {
namespace {

constexpr int kScalableRate = 2;  // the profile that cannot be decoded as low complexity
constexpr int kReserved = 3;      // an object type of no program

}  // namespace

bool isAdtsSync(std::span<const std::uint8_t> data) {
    // The mask leaves out the bits for the MPEG version and for the CRC, which may be either; the
    // two layer bits must be 0.
    return data.size() >= 2 && data[0] == 0xFF && (data[1] & 0xF6) == 0xF0;
}

std::optional<AdtsHeader> readAdtsHeader(std::span<const std::uint8_t> data) {
    constexpr int kChannels[] = {0, 1, 2, 3, 4, 5, 6, 8};
    if (!isAdtsSync(data)) return std::nullopt;
    SoundBits bits(data);
    AdtsHeader header;
    bits.skip(12 + 3);
    header.hasCrc = !bits.takeBit();
    header.format.profile = static_cast<int>(bits.take(2));
    header.format.rateIndex = static_cast<int>(bits.take(4));
    bits.skip(1);
    const std::uint32_t configuration = bits.take(3);
    header.format.channels = kChannels[configuration];
    bits.skip(4);
    header.frameLength = bits.take(13);
    bits.skip(11);
    header.blocks = static_cast<int>(bits.take(2)) + 1;
    // With configuration 0 this is 0, so such a header is refused.
    const std::size_t most = 1024 * configuration * static_cast<std::size_t>(header.blocks);
    if (header.format.profile == kScalableRate || header.format.rateIndex >= kRates ||
        header.frameLength <= header.size() || header.frameLength > most)
        return std::nullopt;
    return header;
}

std::array<std::uint8_t, AdtsHeader::kSize> makeAdtsHeader(const Format& format, std::size_t blockSize) {
    const auto byte = [](auto value) { return static_cast<std::uint8_t>(value); };
    const std::size_t length = AdtsHeader::kSize + blockSize;
    constexpr int kVariableRate = 0x7FF;  // in place of what is left in the decoder's buffer
    // Profile 1, rate index 4, two channels and a block of 200 bytes make a length of 207 and the
    // bytes FF F1 50 80 19 FF FC. The length has 13 bits, spread over three bytes; the last two
    // bits, 0, stand for one block.
    return {0xFF,
            0xF1,
            byte(format.profile << 6 | format.rateIndex << 2 | format.channels >> 2),
            byte((format.channels & 3) << 6 | static_cast<int>(length >> 11)),
            byte(length >> 3),
            byte(static_cast<int>(length & 7) << 5 | kVariableRate >> 6),
            byte((kVariableRate & 63) << 2)};
}

bool isAdif(std::span<const std::uint8_t> data) {
    constexpr std::string_view kLetters = "ADIF";
    return data.size() >= kLetters.size() && std::equal(kLetters.begin(), kLetters.end(), data.begin());
}

std::optional<Format> readAdifHeader(SoundBits& bits) {
    bits.skip(32);
    if (bits.takeBit()) bits.skip(72);
    bits.skip(2);
    const bool hasConstantRate = !bits.takeBit();
    bits.skip(23);
    const int programs = static_cast<int>(bits.take(4)) + 1;
    if (hasConstantRate) bits.skip(20);
    Format format;
    for (int i = 0; i < programs; ++i) {
        const ProgramConfig program = readProgramConfig(bits);
        // The first program sets the format; the others need only share its sampling rate.
        if (i == 0) format = {program.rateIndex, program.channels, program.objectType};
        if (program.objectType == kReserved || program.isCoupled || program.rateIndex != format.rateIndex ||
            program.rateIndex >= kRates)
            return std::nullopt;
    }
    return format;
}

}  // namespace codecs::aac
