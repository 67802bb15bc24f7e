#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Samples.h"

namespace Quzon::StreamParser {

// What the "moov" box of a file says about one of its tracks.
struct Mp4Track {
    int type = 0;  // FrameType; None for what isn't played
    int encodeType = 0;
    // What a decoder needs before the first frame: parameter sets behind start codes, other headers as they
    // are, or the AudioSpecificConfig of AAC.
    std::vector<std::uint8_t> codecData;
    std::size_t unitLengthSize = 4;  // in which samples tell how long their units are

    std::uint32_t timeScale = 0;  // units a second
    std::uint64_t from = 0;       // with which of them the edit list begins
    std::int64_t delay = 0;       // ms before the first frame; below 0 for sound that isn't heard

    int width = 0;
    int height = 0;
    int rotation = 0;  // right angles, clockwise

    int sampleRate = 0;
    int channels = 0;
    std::uint16_t channelIndex = 0;  // among the tracks of sound
    std::uint16_t channelCount = 0;
    int bitsPerSample = 0;
    Mp4SoundBlock block;

    // Pictures can change in the middle: what the other entries of "stsd" say of codec, size and headers. The
    // samples tell which one holds.
    std::vector<Mp4Track> others;

    Bytes tables;  // for CMp4Samples, within the box

    std::uint64_t Milliseconds(std::uint64_t units) const;
};

struct Mp4Movie {
    std::uint64_t created = 0;     // as Mp4TimeToDateTime takes it; 0: unknown
    std::uint64_t duration = 0;    // ms
    std::vector<Mp4Track> tracks;  // that of the pictures first
};

// `movie`: what the box holds.
Mp4Movie ReadMp4Movie(Bytes movie);

// Whether samples have lengths in place of start codes.
constexpr bool IsInMp4Units(int encodeType) { return isH264(encodeType) || encodeType == VideoCodec::H265; }

// What a decoder takes of a sample with units, or of its beginning: start codes in place of the lengths.
void PutStartCodes(std::vector<std::uint8_t>& sample, std::size_t lengthSize);

// Fills in codec, format and headers from an entry of "stsd"; `content` begins behind its name.
void ReadMp4SampleEntry(std::string_view name, Bytes content, Mp4Track& track);

}  // namespace Quzon::StreamParser
