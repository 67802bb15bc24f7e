/*
 * Reads the bytes in front of a frame and works out its rates and length. readMpegHeader turns
 * down the two indexes for which the tables have no entry, 3 for the sampling rate and 15 for the
 * bit rate, so the other methods look them up without a test. Whoever changes a header afterwards
 * must keep to these ranges.
 */
#include "codecs/audio/mpeg/MpegHeader.h"

#include <array>

namespace codecs {

int MpegHeader::sampleRate() const {
    static constexpr std::array<int, 3> kRates{44100, 48000, 32000};
    // The number of the version is how often the rate is halved: 44,100 >> 2 is 11,025 for
    // MPEG-2.5.
    return kRates[static_cast<std::size_t>(rateIndex)] >> static_cast<int>(version);
}

int MpegHeader::bitRate() const {
    // In 1000 bit/s: layer I, II and III of MPEG-1, layer I of the others, layers II and III of the others.
    static constexpr std::array<std::array<int, 15>, 5> kRates{{
        {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
        {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
        {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
    }};
    const int row = version == Version::Mpeg1 ? layer - 1 : layer == 1 ? 3 : 4;
    return kRates[static_cast<std::size_t>(row)][static_cast<std::size_t>(bitRateIndex)] * 1000;
}

std::size_t MpegHeader::frameLength() const {
    if (bitRateIndex == 0) return 0;
    // Layer I counts in slots of four bytes.
    const int slots = layer == 1 ? 12 : layer == 3 && version != Version::Mpeg1 ? 72 : 144;
    // The division rounds down before the padding is added: 144 * 128,000 / 44,100 gives 417, with
    // padding 418.
    return static_cast<std::size_t>((slots * bitRate() / sampleRate() + isPadded) * (layer == 1 ? 4 : 1));
}

std::optional<MpegHeader> readMpegHeader(const std::uint8_t* bytes) {
    if (bytes[0] != 0xFF || bytes[1] < 0xE0) return std::nullopt;
    MpegHeader header;
    // The bits 3, 2 and 1 stand for layers 1, 2 and 3. 0 becomes 4, which is no layer but is let
    // through, so callers have to deal with it.
    header.layer = 4 - (bytes[1] >> 1 & 3);
    header.hasChecksum = !(bytes[1] & 1);
    header.bitRateIndex = bytes[2] >> 4;
    header.rateIndex = bytes[2] >> 2 & 3;
    header.isPadded = bytes[2] >> 1 & 1;
    header.mode = static_cast<MpegHeader::Mode>(bytes[3] >> 6);
    header.modeExtension = bytes[3] >> 4 & 3;
    switch (bytes[1] >> 3 & 3) {
        case 0:
            header.version = MpegHeader::Version::Mpeg25;
            break;
        case 1:
            return std::nullopt;
        case 2:
            header.version = MpegHeader::Version::Mpeg2;
            break;
        default:
            break;
    }
    if (header.bitRateIndex == 15 || header.rateIndex == 3) return std::nullopt;
    return header;
}

}  // namespace codecs
