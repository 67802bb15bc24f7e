#pragma once

#include <array>
#include <optional>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/BitReader.h"

// Frames of compressed sound: AAC behind ADTS headers and MPEG audio.

namespace Quzon::StreamParser {

inline constexpr std::size_t kAdtsHeaderSize = 7;

// Sample rate by the index that AAC headers carry; 0 for an index without one.
int AacSampleRate(std::uint32_t index);

// The length that an ADTS header tells, itself included; 0 when the data is too short for one.
std::size_t AdtsFrameLength(Bytes data);

// Whether the data begins with such a header, as far as that can be told: sound can look like one.
bool IsAdtsHeader(Bytes data);

// Fills sample rate and channels from the header at the start of the data. 0, or 6 when it is not whole.
int ParseAdtsHeader(Bytes data, SP_FRAME_INFO& frame);

// Makes the ADTS header for a payload whose AudioSpecificConfig stands in its container. 0, or -1 when the
// configuration is not whole or the payload is too long for such a header.
int BuildAdtsHeader(Bytes config, std::size_t payloadLength,
                    std::array<std::uint8_t, kAdtsHeaderSize>& header);
// The payload behind that header; nothing where it can't be made.
std::vector<std::uint8_t> WithAdtsHeader(Bytes config, Bytes payload);

// What an AudioSpecificConfig says, as far as ADTS headers can tell it: sound of the later profiles has one
// of the first ones within. Nothing where such a header can't be made.
struct AacConfig {
    int sampleRate = 0;
    int channels = 0;
    std::array<std::uint8_t, 2> plain;  // the configuration of that sound, for BuildAdtsHeader
};
std::optional<AacConfig> ReadAacConfig(Bytes config);
// The configuration of plain sound, where nothing but its format is known.
std::uint16_t PlainAacConfig(int sampleRate, int channels);

// Version and layer are the two bits each that a header carries: version 3 MPEG-1, 2 MPEG-2, 0 MPEG-2.5;
// layer 3 Layer I, 2 Layer II, 1 Layer III. 0 for reserved values.
int MpegAudioSamplesPerFrame(int version, int layer);
// kbit/s; 0 for other layers and for indexes without a rate.
int MpegLayer2Bitrate(int version, int layer, int index);

// What the header at the start of the data tells; nothing where none begins.
struct MpegAudioHeader {
    std::size_t length = 0;  // of the frame; 0 for the free format, where no header tells it
    int samples = 0;
    int sampleRate = 0;
    int bitRate = 0;  // bit/s
    int channels = 0;
};
std::optional<MpegAudioHeader> ReadMpegAudioHeader(Bytes data);

struct MpegAudioInfo {
    Bytes frame;
    int sampleRate = 0;
    int bitRate = 0;  // bit/s
    int channels = 0;
    int bitsPerSample = 16;
    double durationMs = 0;
    int error = 0;  // -1: no whole frame
};
// Finds the first frame in the data. Returns the offset behind it, or the length of the data when there is
// no whole frame; what the header of a cut frame tells is filled in all the same.
std::size_t ParseMpegAudioHeader(Bytes data, MpegAudioInfo& info);

// Takes one frame off the start of a payload that may hold several, as containers keep them: AAC and MP2 by
// their headers, other sound as a whole. False when there is none left.
bool TakeAudioFrame(Bytes& rest, int encodeType, Bytes& frame);

// How many frames follow one another from the start of the data. MPEG audio is counted for Layer II only:
// of other layers the first one counts.
int CountMpegAudioFrames(Bytes data, int sampleRate);
int CountAdtsFrames(Bytes data);

// Play time of a sound frame's payload in ms; 0 when its encode type or sample rate does not tell.
double AudioFrameDurationMs(const SP_FRAME_INFO& frame);

}  // namespace Quzon::StreamParser
