#pragma once

#include <memory>

#include "qzplay/Src/VideoDecode/FFmpegDecoder.h"

struct AVBufferPool;

namespace codecs {
class JpegDecoder;
}

namespace qzplay {

// MJPEG video. Each picture comes out with its own coded frame. What the JPEG decoder refuses goes to
// libavcodec, and so does all of a stream whose frames hold two pictures, one a field.
class MjpegDecode final : public IVideoDecode {
public:
    MjpegDecode();
    ~MjpegDecode() override;
    MjpegDecode(const MjpegDecode&) = delete;
    MjpegDecode& operator=(const MjpegDecode&) = delete;

    int Open(const VideoDecodeParams& params) override;
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output) override;
    int Close() override;
    // Only the other decoder ever holds pictures back.
    int GetInterface(int kind, void** out) override { return other_.GetInterface(kind, out); }

private:
    using Decoder = std::unique_ptr<codecs::JpegDecoder, void (*)(codecs::JpegDecoder*)>;

    bool ClaimsTooMuch(const VideoDecodeInput& input);
    bool DecodeHere(const VideoDecodeInput& input, VideoDecodeOutput& output);

    VideoDecodeParams params_;
    Decoder decoder_;
    Decoder headers_;                   // of frames for libavcodec
    AVBufferPool* pictures_ = nullptr;  // the memory of pictures that nobody needs any more
    int pitch_ = 0, rows_ = 0;          // the room of a picture
    bool hasPicture_ = false;           // one has come out of decoder_

    FFmpegDecoder other_;
    bool isOtherOpen_ = false;
};

}  // namespace qzplay
