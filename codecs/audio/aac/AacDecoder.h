#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

// AAC as recorders write it: low complexity, one or two channels, in ADTS frames or as an ADIF stream. Of
// HE-AAC the core is heard. One object decodes one stream, which may come in pieces of any size; the first
// bytes tell which kind it is.
class AacDecoder {
public:
    AacDecoder();
    ~AacDecoder();

    // Decodes all frames that are whole by now; only out.length tells whether there were any. When the next
    // one doesn't fit, the rest of the bytes is dropped.
    //
    // What became of the last frame: 0 when it was decoded, 2 for a damaged one, 5 for more channels or a
    // full buffer, 6 when more bytes are needed. 1 for a null pointer, 2 also for no bytes.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    struct State;
    enum Result { Decoded = 0, NullPointer = 1, Damaged = 2, Refused = 5, NeedsMore = 6 };
    // What to do after a try: so many bytes are done with.
    struct Step {
        Result result;
        std::size_t used;
    };
    using Bytes = std::span<const std::uint8_t>;

    std::size_t decodeHeld(Bytes data, AudioCodecBuffer& out, Result& result);
    Step decodeAdts(Bytes data, AudioCodecBuffer& out);
    Step decodeAdif(Bytes data, AudioCodecBuffer& out);

    std::unique_ptr<State> state_;
    std::array<std::uint8_t, 12288> buffer_;  // more than the longest frame
    std::size_t held_ = 0;
};

}  // namespace codecs
