#pragma once

#include "codecs/audio/Acelp.h"
#include "codecs/audio/amr/Frame.h"

namespace codecs::amr {

// Few pulses sound harsh where nothing repeats itself. This spreads them, the more, the less pitch there is.
class PhaseDispersion {
public:
    void spread(Mode mode, acelp::Code& code, Word16 codeGain, Word16 pitchGain, bool atMost);

private:
    enum Strength { kMuch, kSome, kNone };
    int strengthFor(Word16 codeGain, Word16 pitchGain);

    std::array<Word16, 5> pitchGains_{};  // newest first
    Word16 codeGain_ = 0;
    int strength_ = kMuch;
    int onset_ = 0;  // subframes that still count as the begin of a sound
};

}  // namespace codecs::amr
