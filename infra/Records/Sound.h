#pragma once

#include <cstdint>

namespace qzplay {

// One piece of decoded sound. The samples belong to whoever filled the record; a receiver that keeps them
// copies them during the call.
struct AudioDecodeOutput {
    std::uint8_t* pcm = nullptr;  // interleaved, little-endian signed 16 bits or signed 8 bits
    int capacity = 0;             // no codec writes beyond it
    int length = 0;
    int sampleRate = 0;
    int bits = 0;
    int channels = 0;
    std::uint16_t channelIndex = 0;  // which of the port's ten outputs plays it
    std::uint16_t trackValue = 0;
    int trim = 0;     // nonzero: the output may shorten this piece by what is already queued
    int speedUp = 0;  // 2: play 90 % of the samples; other nonzero values: 99 %
    float tempo = 1;  // how many times faster it is played, at the same pitch
};

}  // namespace qzplay
