#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "codecs/audio/AudioCodecBuffer.h"
#include "codecs/audio/mpeg/MpegHeader.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace codecs {

// MPEG audio layer II, cut anywhere, frames of the free format included: their length is the distance to the
// next header of the same kind. libavcodec decodes the frames. One object decodes one stream.
class Mp2Decoder {
public:
    Mp2Decoder();
    ~Mp2Decoder();

    // 0; -2 for a null pointer, -10 for no bytes. Damaged frames are missing in the output, no more.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    static constexpr std::size_t kLongest = 1792;

    // Of the frame that begins in what was gathered: 0 when nothing does, more than was gathered when it
    // takes more to tell.
    std::size_t measure();
    void decodeFrame(std::size_t length, AudioCodecBuffer& out);

    // The frame, and what tells that it ends.
    std::array<std::uint8_t, kLongest + 4> gathered_{};
    std::size_t count_ = 0;
    std::size_t freeLength_ = 0;  // of frames of the free format, once it is known, without padding

    AVCodecContext* context_ = nullptr;
    AVPacket* packet_ = nullptr;
    AVFrame* frame_ = nullptr;
};

}  // namespace codecs
