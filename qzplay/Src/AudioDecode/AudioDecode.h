#pragma once

#include <memory>
#include <vector>

#include "qzplay/Src/AudioDecode/IAudioDecode.h"

namespace qzplay {

// Turns the sound frames of a port into samples. It picks the codec by the frame and keeps it until the
// stream changes; a second track has a codec of its own. One thread at a time.
class CAudioDecode {
public:
    // 0 when there is sound: out leads to it until the next call. -1 when nothing here decodes the frame, -2
    // when its codec made nothing of it. The codec may correct the frame's bits per sample.
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out);
    // The next frame gets a new codec. 0.
    int Close();

private:
    struct Slot {
        int type = -1;  // of the open codec
        std::unique_ptr<IKWAudioDecode> codec;
    };

    int CreateDecode(int nType, Slot& slot);

    Slot main_;
    Slot second_;
    std::vector<std::uint8_t> buffer_;  // every codec writes here
};

}  // namespace qzplay
