/*
 * Derives the sound description of RIFF headers from a frame and writes it as little-endian
 * numbers. The constructor computes all fields, and Write only puts them in their fixed order.
 */
#include "streampackage/Src/tool/WaveFormat.h"

#include "streampackage/Src/tool/ByteWriter.h"
#include "streampackage/Src/tool/MuxServices.h"

namespace Quzon::StreamPackage {

namespace {

constexpr std::uint32_t kLongestAacFrame = 768;  // a channel

std::uint16_t BitsOf(const SGFrameInfo& format) {
    switch (format.encodeType) {
        case AudioCodec::PCM8:
        case AudioCodec::G711u:
        case AudioCodec::G711a:
        case AudioCodec::G711uOther:
            return 8;
        case AudioCodec::AAC:
            return static_cast<std::uint16_t>(format.bitsPerSample);
        default:
            // Anything but 8, also 0, counts as 16.
            return format.bitsPerSample == 8 ? 8 : 16;
    }
}

}  // namespace

WaveFormat::WaveFormat(const SGFrameInfo& frame)
    : tag(static_cast<std::uint16_t>(WaveFormatTag(frame.encodeType))),
      channels(static_cast<std::uint16_t>(frame.channels)),
      sampleRate(frame.sampleRate),
      bitsPerSample(BitsOf(frame)) {
    // 16 bits in two channels make 4 bytes, at 8000 Hz 32'000 a second. For AAC this describes the
    // sound once it is decoded.
    const std::uint32_t sample = frame.channels * bitsPerSample / 8;
    const bool isAac = frame.encodeType == AudioCodec::AAC;
    bytesPerSecond = sampleRate * sample;
    // Two channels of AAC give 2 * 768 = 1536.
    blockAlign = static_cast<std::uint16_t>(isAac ? frame.channels * kLongestAacFrame : sample);
}

// `at` needs room for kSize bytes: 2 + 2 + 4 + 4 + 2 + 2 = 16.
std::size_t WaveFormat::Write(std::uint8_t* at) const {
    std::size_t length = WriteLe(at, tag);
    length += WriteLe(at + length, channels);
    length += WriteLe(at + length, sampleRate);
    length += WriteLe(at + length, bytesPerSecond);
    length += WriteLe(at + length, blockAlign);
    return length + WriteLe(at + length, bitsPerSample);
}

}  // namespace Quzon::StreamPackage
