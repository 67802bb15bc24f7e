#pragma once

#include <array>
#include <cstdint>

#include "codecs/audio/AudioCodecBuffer.h"
#include "codecs/audio/mpeg/Layer3Frame.h"

namespace codecs {

// MPEG audio layer III with MPEG-2 and MPEG-2.5, cut anywhere: finds the frames in what comes, and steps over
// tags. Frames of the free format are none. One object decodes one stream.
class Mp3Decoder {
public:
    // 0; -2 for a null pointer, -3 for no bytes. Damaged frames are missing in the output, no more.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    static constexpr std::size_t kWindow = 10;     // bytes that tell what begins
    static constexpr std::size_t kLongest = 1441;  // frame

    // Of what begins in the window, itself included; 0 when nothing does.
    std::size_t measure();

    std::array<std::uint8_t, kLongest> gathered_{};
    std::size_t count_ = 0;
    std::size_t frameLength_ = 0;  // 0: looking for one
    std::size_t toSkip_ = 0;       // of a tag
    Layer3FrameDecoder frames_;
};

}  // namespace codecs
