#pragma once

#include <cstdint>
#include <span>

#include "codecs/audio/AudioCodecBuffer.h"

// Blocks of ADPCM as WAV and AVI files hold them: each begins with its own state, so that any block can be
// decoded alone. One or two channels. False for a block without a whole header or with a wrong one: nothing
// is decoded then.
namespace codecs {

constexpr const char* kAdpcmVersion = "68019";

bool decodeImaBlock(std::span<const std::uint8_t> block, int channels, AudioCodecBuffer& out);
bool decodeMicrosoftBlock(std::span<const std::uint8_t> block, int channels, AudioCodecBuffer& out);

// The first bytes of a Microsoft block, one a channel, name one of this many predictors.
constexpr int kMicrosoftPredictors = 7;

}  // namespace codecs
