#pragma once

#include "qzplay/Src/AudioDecode/IAudioDecode.h"

namespace qzplay {

// Opus, by the companion library Lyrawave.
class COPUS final : public IKWAudioDecode {
public:
    ~COPUS() override;
    int Open() override;
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;

private:
    void* handle_ = nullptr;
    int sampleRate_ = 0;  // what the decoder was told last
    int channels_ = 0;
};

}  // namespace qzplay
