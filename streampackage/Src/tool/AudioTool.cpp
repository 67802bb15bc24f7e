#include "streampackage/Src/tool/AudioTool.h"

#include <algorithm>

#include "streamparser/Src/ESParse/AudioFrame.h"

namespace Quzon::StreamPackage {

int CountAdtsFrames(std::span<const std::uint8_t> data) {
    int count = 0;
    for (std::size_t at = 0; at + 5 < data.size();) {
        if (data[at] != 0xFF || (data[at + 1] & 0xF6) != 0xF0) {
            ++at;
            continue;
        }
        const std::size_t length = StreamParser::AdtsFrameLength(data.subspan(at));
        if (length > 0) ++count;
        at += length > 0 ? length : 2;
    }
    return count;
}

std::uint16_t AacConfigOf(std::span<const std::uint8_t> adtsFrame) {
    const int objectType = (adtsFrame[2] >> 6) + 1, sampleRate = adtsFrame[2] >> 2 & 15;
    const int channels = (adtsFrame[2] & 1) << 2 | adtsFrame[3] >> 6;
    return static_cast<std::uint16_t>(objectType << 11 | sampleRate << 7 | channels << 3);
}

int SampleRateOf(std::span<const std::uint8_t> adtsFrame) {
    return StreamParser::AacSampleRate(adtsFrame[2] >> 2 & 15);
}

std::span<const std::uint8_t> WithoutAdtsHeader(std::span<const std::uint8_t> adtsFrame) {
    const bool hasChecksum = (adtsFrame[1] & 1) == 0;
    return adtsFrame.subspan(
        std::min(adtsFrame.size(), StreamParser::kAdtsHeaderSize + (hasChecksum ? 2 : 0)));
}

MpegAudioCount CountMpegAudioFrames(std::span<const std::uint8_t> data, int sampleRate) {
    enum : int { Mpeg25 = 0, Reserved = 1 };
    MpegAudioCount count;
    for (std::size_t at = 0; sampleRate > 0 && at + 2 < data.size();) {
        const std::size_t header = at++;
        if (data[header] != 0xFF || data[header + 1] < 0xE0) continue;
        const int version = data[header + 1] >> 3 & 3;
        if (version != Reserved)
            count.version = version;
        else if (count.version == Mpeg25)
            continue;  // no sound header before that could lend its version
        count.layer = data[header + 1] >> 1 & 3;
        if (count.version == Mpeg25) continue;
        const std::uint64_t kbits =
            StreamParser::MpegLayer2Bitrate(count.version, count.layer, data[header + 2] >> 4);
        if (kbits == 0) continue;
        ++count.frames;
        at = header + std::max<std::uint64_t>(1, 144 * kbits * 1000 / static_cast<std::uint64_t>(sampleRate));
    }
    return count;
}

double GetAudioFrameDuration(const SGFrameInfo& frame) {
    if (frame.sampleRate <= 0 || !frame.payload) return 0;
    const std::span payload = payloadOf(frame);
    const double rate = frame.sampleRate;
    switch (frame.encodeType) {
        case AudioCodec::PCM8:
        case AudioCodec::PCM16Other: {
            const double bytesPerSecond = rate * frame.channels * frame.bitsPerSample / 8;
            return bytesPerSecond > 0 ? frame.payloadLength * 1000.0 / bytesPerSecond : 0;
        }
        case AudioCodec::G711a:
        case AudioCodec::G711uOther:
            return frame.channels > 0 ? frame.payloadLength * 1000.0 / (rate * frame.channels) : 0;
        case AudioCodec::AAC:
            return CountAdtsFrames(payload) * 1024000.0 / rate;
        case AudioCodec::MP2: {
            const MpegAudioCount count = CountMpegAudioFrames(payload, frame.sampleRate);
            return count.frames * 1000.0 *
                   StreamParser::MpegAudioSamplesPerFrame(count.version, count.layer) / rate;
        }
        default:
            return 0;
    }
}

}  // namespace Quzon::StreamPackage
