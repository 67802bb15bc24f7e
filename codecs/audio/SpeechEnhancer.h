#pragma once

#include <cstdint>
#include <memory>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

// Takes steady noise (fans, hum, rain) out of speech. One object hears one channel from its start on: it
// learns what the noise is like.
class SpeechEnhancer {
public:
    static constexpr const char* kVersion = "40044";

    SpeechEnhancer();
    ~SpeechEnhancer();
    SpeechEnhancer(const SpeechEnhancer&) = delete;
    SpeechEnhancer& operator=(const SpeechEnhancer&) = delete;

    // Level 0 is the gentlest, 3 and 4 are the strongest. 0; -7 for a rate other than 8000, 16000, 32000 and
    // 48000, -9 for another level, -1 when the suppressor does not start.
    int setFormat(int sampleRate, int level);

    // Gives whole blocks of 10 ms and keeps the rest for the next call: out can be longer or shorter than in.
    // 0; -3 for a null pointer, -4 for no samples, -5 for more than one channel, -6 for other than 16 bits,
    // -7 for another rate, -8 without a format.
    int process(const AudioCodecBuffer& in, AudioCodecBuffer& out);

    // The most that one call gives beyond what it gets, in bytes.
    static constexpr int kLargestBlock = 960;

private:
    class Noise;
    struct Suppressor;
    std::unique_ptr<Suppressor> suppressor_;
};

}  // namespace codecs
