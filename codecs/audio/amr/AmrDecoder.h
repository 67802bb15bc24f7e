#pragma once

#include "codecs/audio/AudioCodecBuffer.h"
#include "codecs/audio/amr/SpeechDecoder.h"

namespace codecs {

// AMR-NB: speech at 4.75 to 12.2 kbit/s with its pauses, as in the files that begin with "#!AMR". Gives the
// same samples as the standard's own decoder. One object decodes one stream.
class AmrDecoder {
public:
    // Frames may be cut anywhere: the rest comes with the next call. Each is 160 samples.
    // 0; -1 for a null pointer, -4 for no bytes, -5 as long as fewer than 6 came since the start: they can
    // still be those of a file.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    void decodeFrame(AudioCodecBuffer& out);

    amr::SpeechDecoder speech_;
    amr::Mode mode_ = amr::Mode::k475;  // of the last frame
    bool isHome_ = true;                // that frame set the decoder back

    std::array<std::uint8_t, 32> frame_{};  // as far as it came
    int length_ = 0;
    bool isBegun_ = false;
};

}  // namespace codecs
