#pragma once

#include <memory>

#include "qzplay/Src/VideoDecode/LentPicture.h"

namespace codecs {
class H26LDecoder;
}

namespace qzplay {

// H.26L video. A picture that others refer to comes out with the next one of its kind, so that the B pictures
// between the two stand in their order.
class H26LDecoder final : public IVideoDecode, public IDecodeGetFrame, public IThrowFrame {
public:
    H26LDecoder();
    ~H26LDecoder() override;
    H26LDecoder(const H26LDecoder&) = delete;
    H26LDecoder& operator=(const H26LDecoder&) = delete;

    int Open(const VideoDecodeParams& params) override;
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output) override;
    int Close() override;
    int GetInterface(int kind, void** out) override;

    int GetFrame(VideoDecodeOutput& output) override;
    int GetFrameEarly(VideoDecodeOutput& output) override { return held_.HandOut(output); }
    void ThrowFrames() override;

private:
    void Forget();

    VideoDecodeParams params_;
    std::unique_ptr<codecs::H26LDecoder> decoder_;
    LentPicture held_;
    int references_ = 0;  // decoded since it last began anew
};

}  // namespace qzplay
