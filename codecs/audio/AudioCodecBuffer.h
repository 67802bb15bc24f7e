#pragma once

#include <cstdint>

#include "infra/Utils/ByteReader.h"

namespace codecs {

// Sound on its way into a codec or out of it. For output the caller gives data and capacity, and nothing is
// ever written beyond them: a decoder stops before the first sample or frame that does not fit.
struct AudioCodecBuffer {
    std::uint8_t* data = nullptr;
    int capacity = 0;  // in bytes
    int length = 0;    // in bytes
    int sampleRate = 0;
    int bits = 0;
    int channels = 0;

    // Appends a sample of 16 bits; false when it does not fit.
    bool put(int sample) {
        if (capacity - length < 2) return false;
        Quzon::Infra::putLe(data + length, static_cast<std::uint16_t>(sample));
        length += 2;
        return true;
    }
};

}  // namespace codecs
