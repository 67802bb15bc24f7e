#pragma once

#include <cstdint>

#include "codecs/audio/AudioCodecBuffer.h"

// The companion library that decodes Opus. Whoever wants it loads it at run time and finds these functions by
// name. All take the place where the caller keeps its handle; one thread at a time uses a handle. 0 is
// success.
extern "C" {

struct OpusFormat {
    int sampleRate;  // 8000, 12000, 16000, 24000 or 48000
    int channels;    // 1 or 2
    int reserved;    // 0
};

int OPUS_Dec_Init(void** handle);
// Forgets what was decoded so far. A format that Opus doesn't have changes nothing.
int OPUS_Dec_SetFormat(void** handle, const OpusFormat* format);
// One packet; out->data must be aligned for samples of 16 bits.
int OPUS_Dec_Decode(void** handle, const std::uint8_t* packet, int length, codecs::AudioCodecBuffer* out);
// Also sets the handle to null.
int OPUS_Dec_DeInit(void** handle);
}
