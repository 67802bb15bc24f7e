#include "qzplay/Src/MediaTool/AVIRecorder.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Records/FrameTime.h"

namespace qzplay {

using Quzon::StreamPackage::PictureTimes;

namespace {

constexpr double kHole = 500;      // more than stamps jitter
constexpr double kSmoothing = 16;  // frames
constexpr double kLeastLag = 100;  // nobody sees less
constexpr double kSideBySide = 1000;
constexpr double kJitter = 150;  // of the stamps of pictures
constexpr double kDrift = 0.02;  // of a recorder's clock, and of rates that it rounds
constexpr double kMostStretched = 40;
constexpr double kMostFilled = 60'000;  // at once: stamps can be damaged

}  // namespace

void CAVIRecorder::Track::Add(double time) {
    const double now = time - length;
    const bool isJump = length == 0 || std::abs(now - lag) > kHole;
    lag = isJump ? now : lag + (now - lag) / kSmoothing;
    last = time;
    hasBegun = true;
}

double CAVIRecorder::TimeOf(const SP_FRAME_INFO& frame) {
    time_ += StampDifference(frame.timeStamp, stamp_.value_or(Start()));
    stamp_ = frame.timeStamp;
    return time_;
}

// Only frames that come side by side tell: where a stream pauses, both tracks do.
double CAVIRecorder::MissingOf(const Track& track, const Track& other) const {
    if (!other.hasBegun || std::abs(track.last - other.last) > kSideBySide) return 0;
    const double missing = track.lag - other.lag;
    const double least = track.length > 0 ? std::max(kLeastLag, interval_) : 0;
    return missing < least ? 0 : std::min(missing, kMostFilled);
}

double CAVIRecorder::StayOf(const PictureTimes& picture) {
    const double due = static_cast<double>(picture.decoding) / 1000;
    if (!due_) {
        const auto [rate, per] = clock_.Rate();
        interval_ = std::clamp(1000 * static_cast<double>(per) / static_cast<double>(rate), 1.0, kMostFilled);
    }
    const double late = due_ ? due - *due_ - interval_ : 0;
    due_ = due;
    late_ = std::min(late_ + late, kMostFilled);
    if (std::abs(late) < interval_ / 2) late_ -= std::clamp(late_, -kDrift * interval_, kDrift * interval_);
    return late_ < std::max(kJitter, interval_) ? 0 : late_;
}

IDataRecorder::Result CAVIRecorder::WritePicture(const SP_FRAME_INFO& frame, const SGFrameInfo& picture) {
    const PictureTimes times = clock_.NextPicture(picture);
    if (FillPictures(picture, StayOf(times)) == Lost) return Lost;
    // Where pictures come in another order than they are shown, players show them later than they stand
    // there.
    pictures_.Add(TimeOf(frame) - static_cast<double>(times.display - times.decoding) / 1000);
    const double before = pictures_.length;
    if (FillPictures(picture, MissingOf(pictures_, sound_)) == Lost) return Lost;
    pictures_.lag -= pictures_.length - before;
    pictures_.length += interval_;
    return Put(picture);
}

IDataRecorder::Result CAVIRecorder::FillPictures(SGFrameInfo picture, double time) {
    picture.payload = nullptr;
    picture.payloadLength = 0;
    for (auto left = std::lround(time / interval_); left > 0; --left) {
        if (Put(picture) == Lost) return Lost;
        pictures_.length += interval_;
        late_ -= interval_;
    }
    return Written;
}

IDataRecorder::Result CAVIRecorder::WriteSamples(const SP_FRAME_INFO& frame, const SGFrameInfo& samples) {
    sound_.Add(TimeOf(frame));
    if (FillSound(samples, MissingOf(sound_, pictures_)) == Lost) return Lost;
    const double late = sound_.last - sound_.length - stretch_ - pictures_.lag;
    const auto missing =
        static_cast<double>(soundLag_.Next(std::llround(sound_.last * 1000), std::llround(late * 1000))) /
        1000;
    const bool canStretch = samples.bitsPerSample == 16 && missing <= kMostStretched;
    if (canStretch)
        stretch_ += missing;
    else if (FillSound(samples, missing) == Lost)
        return Lost;
    SGFrameInfo heard = samples;
    if (samples.bitsPerSample == 16) Stretch(heard);
    sound_.length += heard.payloadLength / bytesPerMillisecond(heard);
    return Put(heard);
}

// Where the clock of the sound is slower than that of the pictures, a little is missing in every second:
// silence would tick, and nobody hears that sound is two per cent slower for a second.
void CAVIRecorder::Stretch(SGFrameInfo& samples) {
    constexpr int kSlower = 50;
    if (!std::exchange(isStretching_, true)) stretcher_.SetFormat(samples.sampleRate, samples.channels);
    const int rate = samples.sampleRate + (stretch_ > 0 ? samples.sampleRate / kSlower : 0);
    const auto stretched = stretcher_.Resample(payloadOf(samples), rate);
    const auto added = static_cast<double>(std::ssize(stretched) - samples.payloadLength);
    stretch_ = std::max(stretch_ - added / bytesPerMillisecond(samples), 0.0);
    samples.payload = stretched.data();
    samples.payloadLength = static_cast<int>(stretched.size());
}

IDataRecorder::Result CAVIRecorder::FillSound(SGFrameInfo sound, double time) {
    const int block = blockOf(sound);
    int left = static_cast<int>(time * bytesPerMillisecond(sound)) / block * block;
    if (left == 0) return Written;
    const int piece = std::min(left, sound.sampleRate * block);
    silence_.assign(static_cast<std::size_t>(piece), sound.bitsPerSample == 8 ? 0x80 : 0);
    sound.payload = silence_.data();
    for (; left > 0; left -= sound.payloadLength) {
        sound.payloadLength = std::min(left, piece);
        if (Put(sound) == Lost) return Lost;
        const double filled = sound.payloadLength / bytesPerMillisecond(sound);
        sound_.length += filled;
        sound_.lag -= filled;
    }
    return Written;
}

}  // namespace qzplay
