#pragma once

#include <cstdint>
#include <span>
#include <vector>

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

// How a block of one channel is laid out. Those that say "goes on" begin where the block before ended.
namespace AdpcmLayout {
enum : int {
    Ima = 0,           // as decodeImaBlock
    ImaHighFirst = 1,  // the upper half of each byte comes first, and the header's sample isn't heard
    ImaProducts = 2,   // steps are multiplied, not added up: other roundings
    ImaGoesOn = 3,     // two bytes that say nothing, then samples
    QuickTime = 4,
    Microsoft = 5,  // as decodeMicrosoftBlock
    Yamaha = 6,     // no header, goes on
};
}

// Blocks that come in pieces. One object decodes one stream.
class AdpcmDecoder {
public:
    // Appends the samples of each block that is whole. 0; 2 for a null pointer or no size, 5 for no bytes, 6
    // for an unknown layout. A new size counts from the next block on.
    int decode(const std::uint8_t* bytes, int count, int blockSize, int layout, AudioCodecBuffer& out);

private:
    void decodeBlock(int layout, AudioCodecBuffer& out);

    std::vector<std::uint8_t> block_;
    std::size_t blockSize_ = 0;
    int sample_ = 0;
    int index_ = 0;  // of the IMA step
    int step_ = 0;   // Yamaha's; 0 before the first sample
};

}  // namespace codecs
