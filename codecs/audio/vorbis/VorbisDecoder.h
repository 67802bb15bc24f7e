#pragma once

#include <cstdint>
#include <memory>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

// Vorbis in Ogg pages, or as packets that each have their length in front (16 bits, low byte first). The
// first bytes tell which. Cut anywhere; one object decodes one stream.
class VorbisDecoder {
public:
    VorbisDecoder();
    ~VorbisDecoder();

    // 0; -2 for a null pointer, -3 for no bytes, -7 for another codec, -8 for headers that are damaged:
    // nothing can be heard then. Damaged packets behind them are missing in the output, no more.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    class Stream;
    std::unique_ptr<Stream> stream_;
};

}  // namespace codecs
