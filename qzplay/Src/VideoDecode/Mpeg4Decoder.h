#pragma once

#include <memory>

#include "qzplay/Src/VideoDecode/FFmpegDecoder.h"
#include "qzplay/Src/VideoDecode/LentPicture.h"

namespace codecs {
class Mpeg4Decoder;
}

namespace qzplay {

// MPEG-4 video. Large pictures, which several threads decode sooner, and tools that few recorders use are
// left to libavcodec, from the key frame on that shows them.
//
// A picture that others refer to comes out with the next one of its kind, so that those between the two stand
// in their order, unless the stream says that there are none.
class Mpeg4Decoder final : public IVideoDecode, public IDecodeGetFrame, public IThrowFrame {
public:
    Mpeg4Decoder();
    ~Mpeg4Decoder() override;
    Mpeg4Decoder(const Mpeg4Decoder&) = delete;
    Mpeg4Decoder& operator=(const Mpeg4Decoder&) = delete;

    int SetInt32(int id, int value) override;
    int Open(const VideoDecodeParams& params) override;
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output) override;
    int Close() override;
    int GetInterface(int kind, void** out) override;

    int GetFrame(VideoDecodeOutput& output) override;
    int GetFrameEarly(VideoDecodeOutput& output) override;
    void ThrowFrames() override;

private:
    int LeaveToOther();

    VideoDecodeParams params_;
    int threads_ = 1;
    std::unique_ptr<codecs::Mpeg4Decoder> decoder_;
    std::unique_ptr<FFmpegDecoder> other_;  // decodes where it exists
    LentPicture held_;
    bool hasBPictures_ = false;             // so far; then pictures change their order
    int pixelWidth_ = 1, pixelHeight_ = 1;  // the shape of a pixel
};

}  // namespace qzplay
