#pragma once

#include "codecs/audio/amr/Background.h"
#include "codecs/audio/amr/ComfortNoise.h"
#include "codecs/audio/amr/PhaseDispersion.h"
#include "codecs/audio/amr/PostFilter.h"

namespace codecs::amr {

constexpr int kFrameSamples = kSubframes * acelp::kSubframe;

// From the fields of frames to samples, lost frames and pauses included.
class SpeechDecoder {
public:
    void decode(Frame frame, std::span<Word16, kFrameSamples> samples);

    struct Lag {
        int whole;
        int sixths;  // of a sample, -2 to 3
    };

private:
    // What a pause resets.
    struct Speech {
        std::array<Word16, acelp::kPastExcitation + acelp::kSubframe> excitation{};
        int lag = 40;
        Word16 sharpness = 0;
        int errors = 0;  // up to 6: how long frames have been lost, or how few came since
        bool wasLost = false;
        FadingGain pitchGain{kPitchFading};
        FadingGain codeGain{kCodeFading};
        GainSmoother smoother;
        Background background;
        PhaseDispersion dispersion;
        Word16 seed = 21845;  // for the fields of frames that never came
        int gainIndex = 0;    // two subframes may share one
    };

    struct SubframeFields {
        int lag;
        acelp::Code code;
        GainFields gains;
    };

    struct Gains {
        Word16 pitch;
        Word16 code;
    };
    // Around lost frames.
    struct Trouble {
        bool isLost;
        bool isInNoise;  // and not in speech
        bool isHidden;   // in noise, in those modes that take particular care of it
        int sinceVoice;
    };

    void decodeSpeech(Frame& frame);
    void countErrors(bool isLost);
    SubframeFields readSubframe(Mode mode, int subframe, const Word16*& fields);
    void decodeSubframe(Mode mode, int subframe, SubframeFields& fields, bool isLost);
    Lag findLag(Mode mode, int subframe, int index, const Trouble& trouble);
    // Also repeats the pulses with the pitch.
    Gains decodeGains(Mode mode, int lag, SubframeFields& fields, bool isLost);
    acelp::Code excite(Mode mode, int subframe, acelp::Code& code, const Gains& gains,
                       const Trouble& trouble);
    // `stress` goes on top of the excitation where the pitch is strong.
    void synthesize(int subframe, acelp::Code& excitation, const std::optional<acelp::Code>& stress);

    Speech speech_;
    Spectrum spectrum_;
    CodeGains codeGains_;
    Loudness loudness_;
    ComfortNoise noise_;
    Filters filters_{};
    // The last samples of the frame before, then this one.
    std::array<Word16, acelp::kOrder + kFrameSamples> samples_{};
    PostFilter postFilter_;
    acelp::HighPass highPass_;
};

}  // namespace codecs::amr
