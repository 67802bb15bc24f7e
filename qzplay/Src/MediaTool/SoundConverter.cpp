/*
 * Brings pieces of sound into one format, which the first usable piece sets if nobody did before.
 * A piece that has it already passes through untouched. Others go through Mix, which fits the
 * channels and averages whole steps of samples, then through the resampler for the rest of the
 * rate. Incomplete steps are carried from piece to piece, so pieces have to come in order.
 */
#include "qzplay/Src/MediaTool/SoundConverter.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"

namespace qzplay {

void CSoundConverter::SetFormat(int sampleRate, int bits, int channels) {
    to_ = {sampleRate, bits, channels};
}

AudioDecodeOutput CSoundConverter::Convert(const AudioDecodeOutput& sound) {
    const Format format{sound.sampleRate, sound.bits, sound.channels};
    AudioDecodeOutput converted = sound;
    const auto isSound = [](const Format& one) {
        return one.sampleRate > 0 && (one.bits == 8 || one.bits == 16) && one.channels > 0;
    };
    if (!HasFormat() && isSound(format)) to_ = format;
    if (format == to_) {
        // The next piece that differs then starts with a new step and empty sums, not with
        // leftovers from before this one.
        from_ = {};
        return converted;
    }
    converted.length = 0;
    if (!isSound(format) || !isSound(to_) || to_.channels > CPcmResample::kChannels) return converted;
    if (format != from_) {
        from_ = format;
        // Without this, tones that the lower rate can't hold would come out as others.
        for (step_ = std::max(format.sampleRate / to_.sampleRate, 1); format.sampleRate % step_ != 0;)
            --step_;
        // From 44100 to 8000 the step is 5, as 5 divides 44100, and the resampler starts from
        // 8820. From 25000 to 8000 it falls from 3 to 2, so that the rate stays whole.
        resampler_.SetFormat(format.sampleRate / step_, to_.channels);
        sums_.assign(static_cast<std::size_t>(to_.channels), 0);
        summed_ = 0;
    }
    Mix(sound);
    const auto resampled = resampler_.Resample(samples_, to_.sampleRate);
    out_.assign(resampled.begin(), resampled.end());
    if (to_.bits == 8) {  // their high bytes
        // Samples are little-endian, so the high byte is the second. Reading runs ahead of
        // writing, which lets this work in place.
        for (std::size_t i = 0; i < out_.size() / 2; ++i) out_[i] = out_[2 * i + 1];
        out_.resize(out_.size() / 2);
    }
    converted.pcm = out_.data();
    converted.length = static_cast<int>(out_.size());
    converted.sampleRate = to_.sampleRate;
    converted.bits = to_.bits;
    converted.channels = to_.channels;
    return converted;
}

// One channel is heard on all; where there are more than the file has, all are heard on the one, or the first
// ones on those that it has.
void CSoundConverter::Mix(const AudioDecodeOutput& sound) {
    const auto from = static_cast<std::size_t>(sound.channels), to = static_cast<std::size_t>(to_.channels);
    const std::size_t width = sound.bits == 8 ? 1 : 2;
    // Bytes at the end that don't fill a frame of all channels are dropped.
    const std::size_t count = static_cast<std::size_t>(std::max(sound.length, 0)) / (width * from);
    const auto sample = [&](std::size_t frame, std::size_t channel) {
        const std::uint8_t* const at = sound.pcm + (frame * from + channel) * width;
        return sound.bits == 8 ? static_cast<std::int8_t>(*at) * 256
                               : static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(at));
    };
    samples_.clear();
    for (std::size_t frame = 0; frame < count; ++frame) {
        for (std::size_t channel = 0; channel < to; ++channel) {
            if (to > 1) {
                // From one channel to two, both take channel 0; from six to two, channels 0 and 1
                // are kept.
                sums_[channel] += sample(frame, std::min(channel, from - 1));
                continue;
            }
            int all = 0;
            for (std::size_t i = 0; i < from; ++i) all += sample(frame, i);
            sums_[0] += all / sound.channels;
        }
        // The count outlives the call: with a step of 5, a piece of 12 frames gives two samples
        // and leaves two frames for the next piece.
        if (++summed_ < step_) continue;
        for (std::int64_t& sum : sums_) {
            const auto mean = static_cast<std::uint16_t>(sum / summed_);
            samples_.push_back(static_cast<std::uint8_t>(mean));
            samples_.push_back(static_cast<std::uint8_t>(mean >> 8));
            sum = 0;
        }
        summed_ = 0;
    }
}

}  // namespace qzplay
