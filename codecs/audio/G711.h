#pragma once

#include <cstdint>

#include "codecs/audio/AudioCodecBuffer.h"

// ITU-T G.711: telephone speech, one byte a sample, in the two laws of the standard.
//
// All return 1 when done, -1 for a null pointer and -2 for a length that makes no sense.
namespace codecs {

// Little-endian samples of 16 bits in, half as many bytes out. An odd length is refused by the first and
// rounded down by the second.
int encodeALaw(const std::uint8_t* pcm, std::uint8_t* codes, int length, int* produced);
int encodeMuLaw(const std::uint8_t* pcm, std::uint8_t* codes, int length, int* produced);

int decodeALaw(const std::uint8_t* codes, int count, AudioCodecBuffer& out);
int decodeMuLaw(const std::uint8_t* codes, int count, AudioCodecBuffer& out);

}  // namespace codecs
