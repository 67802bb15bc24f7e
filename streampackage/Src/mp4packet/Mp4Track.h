#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "streampackage/Src/mp4packet/Box.h"

namespace Quzon::StreamPackage {

// Times of a sample in units of its track. It is shown or heard at `display`; the one decoded after it begins
// `duration` later, unless that says otherwise itself.
struct SampleTime {
    std::int64_t decoding = 0;
    std::int64_t display = 0;
    std::int64_t duration = 0;
};

// What never changes in a track.
struct TrackFormat {
    std::uint32_t id = 0;
    bool isVideo = false;
    std::uint32_t timeScale = 1000;  // units a second
    std::uint32_t width = 0;         // of the picture as it is shown, in 1/65536
    std::uint32_t height = 0;
    int rotation = 0;  // right angles, clockwise
};

// One track of an MP4 file: collects where its samples lie and when they are shown, and writes the "trak" box
// of it. Each sample is a chunk of its own.
class CMp4Track {
public:
    explicit CMp4Track(const TrackFormat& format) : format_(format) {}

    // The box in "stsd" that describes the format.
    void SetEntry(std::vector<std::uint8_t> entry) { entry_ = std::move(entry); }
    // The first sample, which is still to come, isn't heard: it lasts so many units.
    void SetUnheard(std::int64_t units) { unheard_ = units; }
    void AddSample(std::int64_t position, std::uint32_t length, const SampleTime& time, bool isKey);

    bool IsEmpty() const { return positions_.empty(); }
    std::uint32_t Id() const { return format_.id; }
    std::uint32_t TimeScale() const { return format_.timeScale; }
    std::int64_t Units(std::int64_t microseconds) const;
    std::int64_t Duration() const;  // ms, from the beginning of the film
    // Not of an empty track. `created`: seconds since 1904. `isWide`: all positions are written with 64 bits.
    void Write(BeWriter& out, std::int64_t created, bool isWide) const;

private:
    struct Run {
        std::uint32_t count, value;
    };
    static void AddTo(std::vector<Run>& runs, std::int64_t value);
    static void PutRuns(BeWriter& out, const std::vector<Run>& runs);

    std::int64_t Milliseconds(std::int64_t units) const { return units * 1000 / format_.timeScale; }
    // The last picture that is decoded needn't be the last one that is shown.
    std::int64_t LastDuration() const {
        return std::max(last_.duration, shownUpTo_ - (last_.decoding - start_));
    }
    std::int64_t Length() const { return last_.decoding - start_ + LastDuration(); }
    void PutHeader(BeWriter& out, std::int64_t created) const;
    void PutDelay(BeWriter& out) const;
    void PutMedia(BeWriter& out, std::int64_t created, bool isWide) const;
    void PutSamples(BeWriter& out, bool isWide) const;

    TrackFormat format_;
    std::vector<std::uint8_t> entry_;

    std::vector<std::int64_t> positions_;
    std::vector<std::uint32_t> lengths_;
    std::vector<std::uint32_t> keys_;  // numbers from 1 on
    std::vector<Run> durations_;       // of all samples but the last one
    std::vector<Run> shifts_;          // from decoding to display
    std::int64_t start_ = 0;           // of decoding
    std::int64_t unheard_ = 0;
    std::int64_t delay_ = 0;      // of what is heard or shown first behind the beginning of the film
    std::int64_t shownUpTo_ = 0;  // of pictures
    SampleTime last_;
};

}  // namespace Quzon::StreamPackage
