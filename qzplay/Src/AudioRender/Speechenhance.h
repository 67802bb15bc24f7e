#pragma once

#include <vector>

#include "codecs/audio/SpeechEnhancer.h"
#include "infra/Records/Sound.h"

namespace qzplay {

// Takes the noise out of one channel's speech, where it is wanted. The channel's mutex guards it.
class CSpeechEnhance {
public:
    // -1 off, 0 to 4 ever stronger.
    void SetMode(int mode);
    // True when the piece now leads to the enhanced sound, which is valid until the next call and can be
    // longer or shorter. Sound that is not 16-bit mono stays as it is.
    bool Enhance(AudioDecodeOutput& piece);

private:
    bool open(const AudioDecodeOutput& piece);

    codecs::SpeechEnhancer enhancer_;
    std::vector<std::uint8_t> enhanced_;
    int mode_ = -1;
    int bits_ = 0;  // what the enhancer was opened for; 0 when it is not
    int channels_ = 0;
    int sampleRate_ = 0;
};

}  // namespace qzplay
