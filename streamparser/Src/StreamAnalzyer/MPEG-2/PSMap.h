#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/BitReader.h"

// What the map of a program stream tells, and the descriptors that recorders put into it.

namespace Quzon::StreamParser {

// 0 for a stream type that isn't of that kind.
int VideoCodecOf(int streamType);
int AudioCodecOf(int streamType);

struct HikVideo {
    int width = 0;
    int height = 0;
    bool isInterlaced = false;
    int bPictures = 0;      // between two others
    int frameInterval = 0;  // 90 kHz; 0: not told
};
struct HikAudio {
    int sampleRate = 0;
    int bitRate = 0;
};

// The sound, as the file header of the same maker tells it. 0: not told.
struct HikMedia {
    int channels = 0;
    int bits = 0;
    int sampleRate = 0;
    int bitRate = 0;
};

struct ProgramMap {
    std::map<int, int> streams;   // stream types by id
    int flavour = 0;              // StreamType that its descriptors show; 0: none
    std::optional<SP_TIME> time;  // when the key frame behind it was made
    std::optional<HikVideo> video;
    std::optional<HikAudio> audio;
};

// `packet` begins with the map's start code. What is damaged is left out.
ProgramMap ReadProgramMap(Bytes packet);

}  // namespace Quzon::StreamParser
