#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"

namespace Quzon::StreamParser {

// A port has decoders for so many tracks of sound.
inline constexpr int kMostSoundTracks = 2;

// Says to which of a container's tracks of sound a frame belongs, from 0 on, and how many there are. A second
// one gets a decoder of its own.
inline void TellSoundTrack(SP_FRAME_INFO& sound, int track, int tracks) {
    sound.channelIndex = static_cast<std::uint16_t>(track);
    sound.channelCount = static_cast<std::uint16_t>(tracks);
    if (tracks > 1) sound.bytes96 = {static_cast<std::uint8_t>(tracks), static_cast<std::uint8_t>(track + 1)};
}

// Many formats describe the picture in key frames alone: this carries it on to the video frames behind them.
// One belongs to one video stream.
class CFrameHelper {
public:
    void FillFrameInfo(SP_FRAME_INFO& frame) {
        if (frame.type != FrameType::Video) return;
        if (frame.subType == VideoSubType::Key) {
            if (frame.frameRate == 0) frame.frameRate = 25;
            key_ = {frame.encodeType, frame.frameRate, frame.width, frame.height, frame.interlace, true};
        } else if (key_.seen) {
            frame.encodeType = key_.encodeType;
            frame.frameRate = key_.frameRate;
            frame.width = key_.width;
            frame.height = key_.height;
            frame.interlace = key_.interlace;
        }
    }
    void Reset() { key_ = {}; }

private:
    struct {
        int encodeType, frameRate, width, height, interlace;
        bool seen;
    } key_{};
};

}  // namespace Quzon::StreamParser
