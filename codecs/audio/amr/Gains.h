#pragma once

#include <span>

#include "codecs/audio/Acelp.h"
#include "codecs/audio/amr/Frame.h"

namespace codecs::amr {

// What a frame says of the gains of a subframe.
struct GainFields {
    Word16 pitch = 0;    // 16384 stands for 1
    Word16 code = 0;     // a factor to what was foretold,
    Word16 octaves = 0;  // and its logarithms: of the base 2
    Word16 decibels = 0;
};
// From one index for both, where the mode has but one. At 4.75 kbit/s two subframes share it.
GainFields lookUpGains(Mode mode, int subframe, int pitchIndex, int codeIndex);

// The gains of the pulses, foretold from the last four.
class CodeGains {
public:
    Word16 decode(Mode mode, const acelp::Code& code, const GainFields& fields);
    // The subframe is lost.
    void skip();
    // A pause has this loudness.
    void follow(Word16 loudness);

private:
    void remember(Word16 octaves, Word16 decibels);

    acelp::EnergyHistory octaves_{-2381, -2381, -2381, -2381};
    acelp::EnergyHistory decibels_{-14336, -14336, -14336, -14336};
};

// How a gain fades while frames are lost, by how many they are, and how it begins.
struct Fading {
    std::array<Word16, 7> factors;
    Word16 most;
    Word16 usual;
    Word16 good;
};
constexpr Fading kPitchFading{{32767, 32112, 32112, 26214, 9830, 6553, 6553}, 16384, 1640, 16384};
constexpr Fading kCodeFading{{32767, 32112, 32112, 32112, 32112, 32112, 22937}, 32767, 1, 1};

// One of the two gains. After lost frames it comes back no louder than it went.
class FadingGain {
public:
    explicit FadingGain(const Fading& fading) : fading_(&fading), good_(fading.good) {
        last_.fill(fading.usual);
    }

    Word16 guess(int lostFrames) const;
    // Remembers the gain that was decoded or guessed, and gives what becomes of it.
    Word16 follow(Word16 gain, bool isLost, bool wasLost);

private:
    const Fading* fading_;
    std::array<Word16, 5> last_;  // newest last
    Word16 newest_ = 0;
    Word16 good_;
};

Word16 median(std::span<const Word16> values);  // up to 9 of them, an odd number

}  // namespace codecs::amr
