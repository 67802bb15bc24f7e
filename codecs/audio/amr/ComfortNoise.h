#pragma once

#include "codecs/audio/amr/Gains.h"
#include "codecs/audio/amr/Spectrum.h"

namespace codecs::amr {

// The sound of pauses. Now and then a frame tells how the background sounds; where a pause begins after long
// speech, the last frames of speech tell it.
class ComfortNoise {
public:
    enum class State : std::uint8_t { Speech, Pause, Fading };  // it fades when nothing was told for a second

    // Before every frame: what it is. `before` is what the last one was.
    State begin(const Frame& frame);
    State before() const { return before_; }

    // After every frame of speech.
    void hear(const Frequencies& frequencies, std::span<const Word16> speech);
    // Makes a frame of a pause. Reads the 10 samples before it. Gives the filter behind it.
    acelp::Filter fill(const Frame& frame, Spectrum& spectrum, CodeGains& gains, std::span<Word16> speech);

private:
    // Loudness as a logarithm of the base 2; 2048 stands for 1.
    struct Sound {
        acelp::Lsp pairs = acelp::kStartPairs;
        Word16 loudness = kQuiet;
    };

    void learnFromSpeech(Mode mode);
    void learnFromFrame(const Frame& frame);
    acelp::Lsp presentPairs(Word16 way) const;
    Frequencies varied(const Frequencies& frequencies);
    Word16 levelFor(Word16 way, const acelp::Filter& filter);
    void makeNoise(Word16 level, const acelp::Filter& filter, std::span<Word16> speech);
    int randomBits(int count);

    static constexpr Word16 kQuiet = 3500;
    static constexpr int kHistory = 8;
    static constexpr int kHangover = 7;  // frames that encoders still send as speech in a pause

    State before_ = State::Pause;
    State now_ = State::Pause;
    int sinceUpdate_ = 0;  // frames
    int hangover_ = kHangover;
    int sincePause_ = INT16_MAX;  // frames, as the encoder counts them
    bool followsSpeech_ = false;  // the last frames of speech were such of a pause already
    bool hasUpdate_ = false;      // since the start

    Sound told_;  // by the last frame that did so, and by the one before
    Sound toldBefore_;
    Word16 perFrame_ = 8192;  // of the way from the one to the other; 32768 is all of it

    struct Heard {
        Frequencies frequencies = kMeanFrequencies;
        Word16 loudness = kQuiet;
    };
    std::array<Heard, kHistory> heard_;  // the last frames of speech
    int newest_ = 0;
    std::array<Frequencies, kHistory> variations_{};  // of each of them from their mean

    Word16 modeOffset_ = 0;  // how much quieter speech of the mode is
    Word16 filterGain_ = 0;  // mean of its logarithm
    std::int32_t noise_ = 0x70816958;
};

}  // namespace codecs::amr
