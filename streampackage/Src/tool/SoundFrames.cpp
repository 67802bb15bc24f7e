/*
 * Finds out what containers need to know about sound: the sample rate and AAC configuration of a
 * piece, the samples in a frame, and its bytes without an ADTS header. SamplesIn needs the frame
 * with its header, since MP2 tells the number only there.
 */
#include "streampackage/Src/tool/SoundFrames.h"

#include <algorithm>

#include "streampackage/Src/tool/AudioTool.h"

namespace Quzon::StreamPackage {

std::optional<SoundFormat> ReadSoundFormat(const SGFrameInfo& sound) {
    std::span<const std::uint8_t> rest = payloadOf(sound), first;
    if (!StreamParser::TakeAudioFrame(rest, sound.encodeType, first)) return std::nullopt;
    const bool isAac = sound.encodeType == AudioCodec::AAC;
    const SoundFormat format{isAac ? SampleRateOf(first) : sound.sampleRate,
                             isAac ? AacConfigOf(first) : std::uint16_t{0}};
    return format.sampleRate > 0 ? std::optional(format) : std::nullopt;
}

std::int64_t SamplesIn(const SGFrameInfo& sound, std::span<const std::uint8_t> frame) {
    if (sound.encodeType == AudioCodec::AAC) return 1024;
    if (sound.encodeType == AudioCodec::MP2) {
        const auto header = StreamParser::ReadMpegAudioHeader(frame);
        return header ? header->samples : 0;
    }
    const int bytes = sound.encodeType == AudioCodec::PCM16Other ? 2 : 1;
    // 320 bytes of one channel are 320 samples, or 160 where each takes two bytes. No channels
    // count as one, which avoids a division by 0.
    return std::ssize(frame) / (bytes * std::max(sound.channels, 1));
}

std::span<const std::uint8_t> WithoutHeader(int encodeType, std::span<const std::uint8_t> frame) {
    return encodeType == AudioCodec::AAC ? WithoutAdtsHeader(frame) : frame;
}

}  // namespace Quzon::StreamPackage
