#include "qzplay/Src/MediaTool/SoundLine.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qzplay {

namespace {

constexpr double kNoticed = 20;         // ms: nobody hears less
constexpr double kHole = 30;            // more than clocks are put right by at a time
constexpr double kMostStretched = 120;  // what would take longer than some seconds
constexpr double kBeginning = 500;
constexpr double kMostSilence = 60'000;  // before a piece: stamps can be damaged

}  // namespace

std::span<const std::uint8_t> CSoundLine::Add(const SGFrameInfo& samples, double due, double moved) {
    const int block = blockOf(samples);
    if (block <= 0 || samples.sampleRate <= 0) return payloadOf(samples);
    const double late = due + moved - length_;
    // The first pictures tell how much later players show them.
    const double most = length_ < kBeginning ? kNoticed : kMostStretched;
    if (due - end_ > kHole || (isFollowed_ && late > most)) missing_ = std::max(late, 0.0);
    const double missing = std::min(missing_, kMostSilence);
    const bool isSilent = missing > 0;
    missing_ -= missing;
    const auto silence = static_cast<std::size_t>(std::llround(missing * samples.sampleRate / 1000)) *
                         static_cast<std::size_t>(block);
    const auto heard = isFollowed_ && samples.bitsPerSample == 16 ? Stretch(samples, isSilent ? 0 : late)
                                                                  : payloadOf(samples);
    end_ = due + samples.payloadLength / bytesPerMillisecond(samples);
    length_ += static_cast<double>(silence + heard.size()) / bytesPerMillisecond(samples);
    if (silence == 0) return heard;
    out_.assign(silence, samples.encodeType == AudioCodec::PCM8 ? 0x80 : 0);  // unsigned in files
    out_.insert(out_.end(), heard.begin(), heard.end());
    return out_;
}

// Nobody hears that sound is two per cent slower or faster for a second.
std::span<const std::uint8_t> CSoundLine::Stretch(const SGFrameInfo& samples, double late) {
    constexpr int kSlower = 50;
    constexpr double kInTime = 1;
    if (!std::exchange(hasStretcher_, true)) stretcher_.SetFormat(samples.sampleRate, samples.channels);
    isOff_ = std::abs(late) > (isOff_ ? kInTime : kNoticed);
    const int change = isOff_ ? samples.sampleRate / kSlower : 0;
    return stretcher_.Resample(payloadOf(samples), samples.sampleRate + (late < 0 ? -change : change));
}

}  // namespace qzplay
