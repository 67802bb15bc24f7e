#pragma once

#include <cstdint>
#include <span>

#include "streampackage/Src/StreamPackageAPI.h"

// How long the sound in a frame lasts: muxers advance their clock by it where frames carry no time stamp.

namespace Quzon::StreamPackage {

// In ms; 0 for encode types that don't tell it by their length or headers, and without a sample rate.
double GetAudioFrameDuration(const SGFrameInfo& frame);

// Frames with an ADTS header, also behind bytes that belong to none.
int CountAdtsFrames(std::span<const std::uint8_t> data);

// What the header of such a frame tells as an AudioSpecificConfig, as containers keep it. The frame has whole
// headers.
std::uint16_t AacConfigOf(std::span<const std::uint8_t> adtsFrame);

// What such a header tells; 0 for none. Recorders can name the rate at which the sound is heard beside it,
// which can be twice as much.
int SampleRateOf(std::span<const std::uint8_t> adtsFrame);

// And what is behind that header.
std::span<const std::uint8_t> WithoutAdtsHeader(std::span<const std::uint8_t> adtsFrame);

struct MpegAudioCount {
    int frames = 0;   // of Layer II
    int version = 0;  // the bits of the last header seen, see MpegAudioSamplesPerFrame
    int layer = 0;
};
MpegAudioCount CountMpegAudioFrames(std::span<const std::uint8_t> data, int sampleRate);

}  // namespace Quzon::StreamPackage
