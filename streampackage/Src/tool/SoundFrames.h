#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "streampackage/Src/StreamPackageAPI.h"
#include "streamparser/Src/ESParse/AudioFrame.h"

// Sound as containers hold it: each frame for itself, and those of AAC without their headers.

namespace Quzon::StreamPackage {

// What the first frame in a piece of sound tells of all of them. Nothing where no whole one is in it.
struct SoundFormat {
    int sampleRate = 0;           // of AAC the one of its headers: recorders can name twice as much
    std::uint16_t aacConfig = 0;  // the AudioSpecificConfig
};
std::optional<SoundFormat> ReadSoundFormat(const SGFrameInfo& sound);

struct SoundFrame {
    std::span<const std::uint8_t> data;
    std::int64_t samples = 0;
    std::int64_t offset = 0;  // µs from the beginning of the piece
};

std::int64_t SamplesIn(const SGFrameInfo& sound, std::span<const std::uint8_t> frame);
std::span<const std::uint8_t> WithoutHeader(int encodeType, std::span<const std::uint8_t> frame);

// Calls put(frame) for each frame in a piece of sound. The first result other than Ok ends that and is the
// result. The record tells the true sample rate.
template <typename Put>
int PutSoundFrames(const SGFrameInfo& sound, Put put) {
    std::span<const std::uint8_t> rest = payloadOf(sound), data;
    for (std::int64_t passed = 0; StreamParser::TakeAudioFrame(rest, sound.encodeType, data);) {
        const SoundFrame frame{WithoutHeader(sound.encodeType, data), SamplesIn(sound, data),
                               passed * 1'000'000 / sound.sampleRate};
        if (const int failed = put(frame)) return failed;
        passed += frame.samples;
    }
    return SGResult::Ok;
}

// Of a recorder with two tracks of sound the one that comes first.
class CFirstTrack {
public:
    bool Holds(const SGFrameInfo& sound) {
        if (!track_) track_ = sound.bytes96[1];
        return *track_ == sound.bytes96[1];
    }

private:
    std::optional<std::uint8_t> track_;
};

}  // namespace Quzon::StreamPackage
