/*
 * Gathers bytes into whole AMR frames across calls, with the unfinished one kept in frame_ and
 * length_, and has decodeFrame put out the samples of each as soon as it is complete.
 */
#include "codecs/audio/amr/AmrDecoder.h"

#include <algorithm>
#include <string_view>

namespace codecs {

int AmrDecoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    constexpr std::string_view kFileBegin = "#!AMR\n";
    constexpr int kFrameBytes = 2 * amr::kFrameSamples;
    if (!bytes || !out.data) return -1;
    if (count <= 0) return -4;
    out.length = 0;
    out.sampleRate = 8000;
    out.bits = 16;
    out.channels = 1;
    const std::uint8_t* const end = bytes + count;
    while (true) {
        // While length_ is 0, frame_[0] is left over from before, so a byte is read before this
        // number counts.
        const int needed = isBegun_ ? 1 + amr::bytesBehind(frame_[0]) : static_cast<int>(kFileBegin.size());
        if (length_ == 0 || length_ < needed) {
            if (bytes == end) break;
            frame_[length_++] = *bytes++;
        } else if (!isBegun_) {
            isBegun_ = true;
            // Without the file's beginning the six bytes stay and are decoded as frames.
            if (std::equal(kFileBegin.begin(), kFileBegin.end(), frame_.begin())) length_ = 0;
        } else if (out.capacity - out.length < kFrameBytes) {
            length_ = 0;
            break;
        } else {
            decodeFrame(out);
            std::copy(frame_.begin() + needed, frame_.begin() + length_, frame_.begin());
            length_ -= needed;
        }
    }
    return isBegun_ ? 0 : -5;
}

void AmrDecoder::decodeFrame(AudioCodecBuffer& out) {
    const amr::Frame frame = amr::unpack(frame_[0], &frame_[1], mode_);
    mode_ = frame.mode;
    const bool wasHome = isHome_;
    isHome_ = amr::isHoming(frame, wasHome);
    std::array<amr::Word16, amr::kFrameSamples> samples;
    if (wasHome && isHome_)
        samples.fill(8);
    else
        speech_.decode(frame, samples);
    for (const auto sample : samples) out.put(sample);
    if (!isHome_) return;
    // A homing frame resets the decoder only after its own samples; the next one in a row skips
    // speech_ and gives the constant 8.
    speech_ = {};
    mode_ = amr::Mode::k475;
}

}  // namespace codecs
