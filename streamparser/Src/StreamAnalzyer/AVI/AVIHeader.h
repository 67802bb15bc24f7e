#pragma once

#include <cstdint>
#include <vector>

#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// Names of chunks as they stand in the file, the first letter on top.
constexpr std::uint32_t RiffName(const char (&name)[5]) {
    std::uint32_t code = 0;
    for (int i = 0; i < 4; ++i) code = code << 8 | static_cast<std::uint8_t>(name[i]);
    return code;
}

// How pictures or sound are coded, as AVI and ASF files keep it.
struct RiffFormat {
    int type = 0;  // FrameType; None for what isn't played
    int encodeType = 0;
    std::uint32_t codecName = 0;  // of pictures, as RiffName, in upper case
    std::vector<std::uint8_t> codecData;
    bool hasLengths = false;  // pictures came as they stand in MP4 files: WithStartCodes makes them usual

    int width = 0;
    int height = 0;

    int sampleRate = 0;
    int channels = 0;
    int bitsPerSample = 0;
    int bitRate = 0;
    std::uint32_t blockBytes = 0;

    // Decoders take ADPCM one block at a time, and others all that lies together: so much of these bytes.
    std::size_t DecodedTogether(std::size_t bytes) const;
};
// A BITMAPINFOHEADER and a WAVEFORMATEX with what is behind them.
void ReadVideoFormat(Bytes format, RiffFormat& stream);
void ReadAudioFormat(Bytes format, RiffFormat& stream);

// What the header list of an AVI file says about one of its streams. The streams' numbers are their places.
struct AviTrack : RiffFormat {
    // Time goes by what the chunks hold, at rate/scale units a second.
    std::uint32_t rate = 25, scale = 1;
    std::uint32_t unitBytes = 0;   // 0: however long a unit is,
    std::uint32_t chunkBytes = 0;  // a chunk holds one for each of these begun; 0: just one

    int channelIndex = 0;  // among the streams of sound

    std::uint32_t TimeOf(std::uint64_t units) const;  // ms
    std::uint64_t UnitsIn(std::uint64_t bytes) const;
};

struct AviHeader {
    std::vector<AviTrack> tracks;
    bool hasIndexes = false;  // of OpenDML: the file can have more than one segment
};

// `list` begins behind its "hdrl". Of several video streams the first one is played.
AviHeader ReadAviHeader(Bytes list);

}  // namespace Quzon::StreamParser
