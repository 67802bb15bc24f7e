/*
 * Walks the input frame by frame and puts out as many curve points as fall between the newest
 * known frame and the next, so changed sound runs one frame behind its input. The place in that
 * gap and the last two frames outlive a call, and so one piece joins the next. SetFormat comes
 * first: the rate and channel count it stores measure all later data.
 */
#include "qzplay/Src/AudioRender/PcmResample.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"

namespace qzplay {
namespace {

void putSample(std::uint8_t* at, int sample) { Quzon::Infra::putLe(at, static_cast<std::uint16_t>(sample)); }

// Between x1 and the newer x2, fraction / 32768 of the way.
int between(int x0, int x1, int x2, int fraction) {
    // A parabola through the three samples: fraction 0 gives x1, and 32768 would give x2. For 0,
    // 100, 100 and fraction 16384, square is 8192, curve 409600 and the result 112. It can
    // overshoot its points like this, hence the clamp.
    const int square = fraction * fraction >> 15;
    const int curve = (((square - fraction) * x0 + (fraction + square) * x2) >> 1) - square * x1;
    return std::clamp(x1 + (curve >> 15), -32768, 32767);
}

}  // namespace

void CPcmResample::SetFormat(int sampleRate, int channels) {
    sampleRate_ = targetRate_ = sampleRate;
    // The lower bound keeps the frame size above 0 for the divisions, the upper one keeps indexes
    // within a Frame.
    channels_ = static_cast<std::size_t>(std::clamp(channels, 1, kChannels));
    phase_ = 0;
    newest_ = before_ = {};
}

CPcmResample::Frame CPcmResample::frameAt(std::span<const std::uint8_t> data, std::size_t index) const {
    Frame frame{};
    const std::uint8_t* const at = &data[index * 2 * channels_];
    for (std::size_t i = 0; i < channels_; ++i)
        frame[i] = static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(at + 2 * i));
    return frame;
}

std::span<const std::uint8_t> CPcmResample::Resample(std::span<const std::uint8_t> data, int targetRate) {
    if (targetRate == sampleRate_) return keepLength(data);
    if (targetRate < 1 || sampleRate_ < 1) return {};

    targetRate_ = targetRate;
    const std::size_t frames = data.size() / (2 * channels_);
    const auto most =
        frames * static_cast<std::size_t>(targetRate) / static_cast<std::size_t>(sampleRate_) + 2;
    // Samples are written through a bare pointer, so the room must be there beforehand. The buffer
    // only grows; the result is cut to what was written.
    out_.resize(std::max(out_.size(), most * 2 * channels_));
    std::uint8_t* to = out_.data();
    for (std::size_t index = 0; index < frames; ++index) {
        const Frame next = frameAt(data, index);
        // From 8000 to 7200, phase_ starts at 0 and is 800 more at each frame. At the tenth it is
        // 7200, so that frame puts out nothing: ten frames become nine.
        for (; phase_ < targetRate; phase_ += sampleRate_) {
            const int fraction = static_cast<int>(phase_ * 32768 / targetRate);
            for (std::size_t i = 0; i < channels_; ++i, to += 2)
                putSample(to, between(before_[i], newest_[i], next[i], fraction));
        }
        phase_ -= targetRate;
        before_ = newest_;
        newest_ = next;
    }
    return std::span(out_).first(static_cast<std::size_t>(to - out_.data()));
}

// After a piece of another length the sound goes on between two samples. It glides onto them: a step, even of
// less than one sample, would tick.
std::span<const std::uint8_t> CPcmResample::keepLength(std::span<const std::uint8_t> data) {
    const std::size_t frames = data.size() / (2 * channels_);
    std::span<const std::uint8_t> result = data;
    if (targetRate_ != sampleRate_ && phase_ < targetRate_) {
        out_.assign(data.begin(), data.end());
        const int fraction = static_cast<int>(phase_ * 32768 / targetRate_);
        const int way = static_cast<int>(std::min<std::size_t>(frames, 64));
        for (int index = 0; index < way; ++index) {
            const Frame next = frameAt(data, static_cast<std::size_t>(index));
            for (std::size_t i = 0; i < channels_; ++i) {
                // The shifted sound has the whole weight at index 0 and half of it at 32 of 64.
                const int shifted = between(before_[i], newest_[i], next[i], fraction);
                putSample(&out_[(static_cast<std::size_t>(index) * channels_ + i) * 2],
                          (shifted * (way - index) + next[i] * index) / way);
            }
            before_ = newest_;
            newest_ = next;
        }
        result = out_;
    }
    // The curve needs no more than the last two frames. An empty piece leaves them as they were.
    for (std::size_t index = frames > 2 ? frames - 2 : 0; index < frames; ++index) {
        before_ = newest_;
        newest_ = frameAt(data, index);
    }
    targetRate_ = sampleRate_;
    phase_ = sampleRate_;  // the newest frame was heard: the next one goes a whole step behind it
    return result;
}

}  // namespace qzplay
