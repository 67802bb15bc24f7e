/*
 * Wraps libopus in a C interface whose handle points to a heap object holding the decoder and its
 * channel count. OPUS_Dec_Init has to come first, then OPUS_Dec_SetFormat, because decoding
 * answers -2 until a format has made an Opus decoder. OPUS_Dec_DeInit frees both.
 */
#include "codecs/audio/lyrawave/Lyrawave.h"

#include <opus.h>

#include <memory>
#include <new>

#define EXPORTED __attribute__((visibility("default")))

namespace {

struct Destroy {
    void operator()(OpusDecoder* decoder) const { opus_decoder_destroy(decoder); }
};
struct Decoder {
    std::unique_ptr<OpusDecoder, Destroy> opus;
    int channels = 0;
};

Decoder* of(void** handle) { return handle ? static_cast<Decoder*>(*handle) : nullptr; }

}  // namespace

extern "C" {

EXPORTED int OPUS_Dec_Init(void** handle) {
    if (!handle) return -2;
    *handle = new (std::nothrow) Decoder;
    return *handle ? 0 : -1;
}

EXPORTED int OPUS_Dec_SetFormat(void** handle, const OpusFormat* format) {
    Decoder* const decoder = of(handle);
    if (!decoder || !format) return -2;
    int error = OPUS_OK;
    // The new decoder is made before the old one is dropped, so a refused format leaves the old
    // decoder and its channel count in use.
    OpusDecoder* const made = opus_decoder_create(format->sampleRate, format->channels, &error);
    if (!made) return error;
    decoder->opus.reset(made);
    decoder->channels = format->channels;
    return 0;
}

EXPORTED int OPUS_Dec_Decode(void** handle, const std::uint8_t* packet, int length,
                             codecs::AudioCodecBuffer* out) {
    Decoder* const decoder = of(handle);
    if (!decoder || !decoder->opus || !packet || !out || !out->data) return -2;
    out->length = 0;
    if (length < 1) return -3;
    // Opus counts room in samples per channel: 4096 bytes of stereo, at 4 bytes for each such
    // sample, are room for 1024.
    const int frameBytes = 2 * decoder->channels;
    const int samples = opus_decode(decoder->opus.get(), packet, length,
                                    reinterpret_cast<opus_int16*>(out->data), out->capacity / frameBytes, 0);
    if (samples < 0) return samples;
    out->length = samples * frameBytes;
    return 0;
}

EXPORTED int OPUS_Dec_DeInit(void** handle) {
    Decoder* const decoder = of(handle);
    if (!decoder) return -2;
    delete decoder;
    *handle = nullptr;
    return 0;
}
}
