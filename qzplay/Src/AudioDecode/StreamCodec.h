#pragma once

#include "codecs/audio/AudioCodecBuffer.h"
#include "qzplay/Src/AudioDecode/IAudioDecode.h"

namespace qzplay {

// A codec of codecs/audio that takes whole payloads and knows its own format: sound is played at the rate and
// with the channels that it was decoded with, whatever the record around it says.
//
// Decoder has `int decode(const std::uint8_t* bytes, int count, codecs::AudioCodecBuffer& out)` and fills in
// rate, bits and channels. What it returns doesn't count, only whether there are samples: good frames can
// stand beside a damaged one.
template <class Decoder>
class CStreamCodec final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override {
        codecs::AudioCodecBuffer samples{.data = out.pcm, .capacity = out.capacity};
        decoder_.decode(frame.payload, frame.payloadLength, samples);
        if (samples.length <= 0) return 0;
        out.length = samples.length;
        out.sampleRate = samples.sampleRate;
        out.bits = samples.bits;
        out.channels = samples.channels;
        return out.length;
    }

private:
    Decoder decoder_;
};

}  // namespace qzplay
