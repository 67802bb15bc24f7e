/*
 * Passes a piece through the enhancer and makes it point to the result in enhanced_. The enhancer
 * is set up when the first piece arrives and again after a change of format or mode. Where the
 * mode is off or a step fails, the piece keeps its own data and length.
 */
#include "qzplay/Src/AudioRender/Speechenhance.h"

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioRender\\Speechenhance"};

}  // namespace

void CSpeechEnhance::SetMode(int mode) {
    if (mode == mode_) return;
    mode_ = mode;
    // Matches no real piece, so the next one sets the enhancer up with the new mode.
    bits_ = 0;
}

bool CSpeechEnhance::open(const AudioDecodeOutput& piece) {
    if (piece.bits == bits_ && piece.channels == channels_ && piece.sampleRate == sampleRate_) return true;
    // A static is initialized once, so the version is logged a single time, not for each opening.
    static const int told =
        QZ_LOG(kLog, LogLevel::Trace, "SpeechEnhanceGetVersion:%s\n", codecs::SpeechEnhancer::kVersion);
    static_cast<void>(told);
    // Stays 0 if setFormat fails, and the next piece tries again.
    bits_ = 0;
    const int result = enhancer_.setFormat(piece.sampleRate, mode_);
    if (result != 0) {
        QZ_LOG(kLog, LogLevel::Error, "Speech_enhance_setFormat Failed. %d\n\n", result);
        return false;
    }
    bits_ = piece.bits;
    channels_ = piece.channels;
    sampleRate_ = piece.sampleRate;
    return true;
}

bool CSpeechEnhance::Enhance(AudioDecodeOutput& piece) {
    if (mode_ < 0 || !open(piece)) return false;
    const codecs::AudioCodecBuffer in{.data = piece.pcm,
                                      .capacity = piece.capacity,
                                      .length = piece.length,
                                      .sampleRate = piece.sampleRate,
                                      .bits = piece.bits,
                                      .channels = piece.channels};
    // The result can be longer than the input, so there is room for one more block.
    const auto most =
        static_cast<std::size_t>(std::max(piece.length, 0) + codecs::SpeechEnhancer::kLargestBlock);
    if (enhanced_.size() < most) enhanced_.resize(most);
    codecs::AudioCodecBuffer out{.data = enhanced_.data(), .capacity = static_cast<int>(enhanced_.size())};
    const int result = enhancer_.process(in, out);
    if (result != 0) {
        QZ_LOG(kLog, LogLevel::Error, "Speech_enhance Failed.%d\n", result);
        return false;
    }
    piece.pcm = out.data;
    piece.length = out.length;
    return true;
}

}  // namespace qzplay
