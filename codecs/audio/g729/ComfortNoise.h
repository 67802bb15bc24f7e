#pragma once

#include "codecs/audio/Acelp.h"

namespace codecs::g729 {

// The excitation of pauses, in which hardly anything is transmitted: noise as loud as the background was.
class ComfortNoise {
public:
    // After every frame of speech.
    void reset();
    // The loudness that a frame of silence tells. A pause that begins without one is as loud as the last
    // frame.
    void setLevel(unsigned index);
    // Writes a frame. Reads the excitation before it.
    void fill(acelp::Word16* excitation);

private:
    static constexpr acelp::Word16 kSeed = 11111;

    void fillSubframe(acelp::Word16* excitation);
    acelp::Word16 random();
    acelp::Word16 gaussian();

    acelp::Word16 seed_ = kSeed;
    acelp::Word16 gain_ = 0;    // 8 times that of a sample
    acelp::Word16 target_ = 0;  // where the gain goes
    bool hasLevel_ = false;
    bool begins_ = true;
};

}  // namespace codecs::g729
