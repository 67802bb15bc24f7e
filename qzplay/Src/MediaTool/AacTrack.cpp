/*
 * Encodes decoded PCM to AAC and gives the frames the stamps of the sound they came from. Write
 * notes where a piece begins in the count of samples, Encode moves taken_ on by what goes in and
 * given_ by what comes out, and the piece that covers given_ lends its stamp. Finish pushes out
 * the rest with silence, and has to run before a new format begins.
 */
#include "qzplay/Src/MediaTool/AacTrack.h"

#include <span>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/AudioFrame.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
using codecs::AacEncoder;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\MediaTool"};

}  // namespace

// Counts and pieces start anew here, so what belongs to the old ones must have gone out through
// Finish.
bool CAacTrack::Begin(const AudioDecodeOutput& sound) {
    QZ_LOG(kLog, LogLevel::Trace, "AACEncGetVersion:%s\n", AacEncoder::kVersion);
    sampleRate_ = sound.sampleRate;
    bits_ = sound.bits;
    channels_ = sound.channels;
    pieces_.clear();
    taken_ = 0;
    given_ = -AacEncoder::kDelay;
    // What the frames say of themselves must be true: players refuse the main profile.
    constexpr int kLowComplexity = 1 << 4;
    return encoder_.setConfig({sampleRate_, channels_, 2 * sampleRate_, kLowComplexity}) == 0;
}

bool CAacTrack::Write(const SGFrameInfo& frame, const AudioDecodeOutput& sound) {
    const bool isOther =
        sound.sampleRate != sampleRate_ || sound.bits != bits_ || sound.channels != channels_;
    if (isOther && (!Finish() || !Begin(sound))) return false;
    // Noted before Encode runs, since frames that come out in the same call may already need this
    // piece.
    pieces_.push_back({taken_, frame, headOf(frame)});
    forgetInput(pieces_.back().frame);
    const auto length = static_cast<std::size_t>(sound.length);
    if (bits_ != 8) return Encode(sound.pcm, length);
    samples_.assign(2 * length, 0);
    // An 8 bit sample becomes the high byte of a little-endian 16 bit one: 0x12 turns into 0x1200.
    for (std::size_t i = 0; i < length; ++i) samples_[2 * i + 1] = sound.pcm[i];
    return Encode(samples_.data(), samples_.size());
}

bool CAacTrack::Finish() {
    constexpr int kFrame = AacEncoder::kFrameSamples;
    if (!HasBegun()) return true;
    // With frames of 1024 samples, 2500 taken ones round up to 3072; the silence is the missing
    // 572 and kDelay more, which brings out the last sound.
    const std::int64_t whole = (taken_ + kFrame - 1) / kFrame * kFrame + AacEncoder::kDelay;
    samples_.assign(static_cast<std::size_t>((whole - taken_) * 2 * channels_), 0);
    const bool isWritten = taken_ == 0 || Encode(samples_.data(), samples_.size());
    sampleRate_ = 0;
    return isWritten;
}

bool CAacTrack::Encode(std::uint8_t* pcm, std::size_t length) {
    frames_.clear();
    const codecs::AudioCodecBuffer in{
        .data = pcm, .length = static_cast<int>(length), .bits = 16, .channels = channels_};
    if (encoder_.encode(in, frames_) != 0) return false;
    taken_ += static_cast<std::int64_t>(length) / (2 * channels_);
    bool isWritten = true;
    for (std::span<const std::uint8_t> rest = frames_, one;
         Quzon::StreamParser::TakeAudioFrame(rest, AudioCodec::AAC, one);
         given_ += AacEncoder::kFrameSamples) {
        // given_ still moves on, as that is the loop's own step.
        if (given_ < -AacEncoder::kFrameSamples) continue;  // the silence before the sound
        while (pieces_.size() > 1 && pieces_[1].first <= given_) pieces_.pop_front();
        const auto& [first, source, head] = pieces_.front();
        SGFrameInfo frame = source;
        setHead(frame, head);
        // Can go back: at 8000 Hz, -1024 samples from the first piece are -128 ms, and the
        // unsigned sum wraps to the earlier stamp.
        frame.timeStamp += static_cast<std::uint32_t>((given_ - first) * 1000 / sampleRate_);
        // Points into frames_, which the next Encode clears: put_ has to copy what it keeps.
        frame.payload = one.data();
        frame.payloadLength = static_cast<int>(one.size());
        frame.encodeType = AudioCodec::AAC;
        frame.isUnheard = given_ < 0;
        frame.number = 0;  // there are more or fewer than in the stream
        frame.audioBitRate = 0;
        frame.sampleRate = sampleRate_;
        frame.bitsPerSample = 16;
        frame.channels = channels_;
        isWritten = put_(frame) && isWritten;
    }
    return isWritten;
}

}  // namespace qzplay
