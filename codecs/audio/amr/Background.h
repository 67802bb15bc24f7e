#pragma once

#include "codecs/audio/amr/Gains.h"
#include "codecs/audio/amr/Spectrum.h"

namespace codecs::amr {

// Whether there is but noise, by the loudness of the last 60 frames and by how much repeats itself in them.
// Errors are hidden in another way then.
class Background {
public:
    void hear(std::span<const Word16> frame);
    void addPitchGain(Word16 gain);  // of good subframes

    bool isNoise() const { return noisyFrames_ > 1; }
    int sinceVoice() const { return sinceVoice_; }  // in frames, up to 10

private:
    std::array<Word16, 60> energies_{};   // newest last
    std::array<Word16, 9> pitchGains_{};  // newest last
    int noisyFrames_ = 0;
    int sinceVoice_ = 0;
};

// Evens out the gain of the pulses while the spectrum stays the same: noise would bubble.
class GainSmoother {
public:
    // `hidesErrors`: in noise, near lost frames.
    Word16 smooth(Mode mode, Word16 gain, const Frequencies& now, const Frequencies& average,
                  bool hidesErrors, int sinceVoice);
    void startAfterPause() {
        *this = {};
        changing_ = 20;
    }

private:
    static constexpr int kLongChange = 10;

    std::array<Word16, 7> gains_{};  // newest last
    int changing_ = 0;               // subframes with another spectrum than usual, one after the other
    int steady_ = 0;                 // subframes since there were many of them
};

// Keeps the excitation of noise as loud as it was, where errors would leave a hole.
class Loudness {
public:
    void fill(Word16* excitation, Word16 loudness, int sinceVoice, bool wasLost) const;
    void remember(Word16 loudness);

private:
    std::array<Word16, 9> last_{};  // newest last
};

// The root of the mean energy, in a way.
Word16 loudnessOf(const Word16* excitation);

}  // namespace codecs::amr
