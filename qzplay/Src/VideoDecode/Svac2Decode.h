#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "codecs/video/Picture.h"
#include "qzplay/Src/VideoDecode/LentPicture.h"

namespace codecs {
class Svac2Decoder;
namespace svac2 {
class Frame;
}
}  // namespace codecs

namespace qzplay {

class CSvac2Scene;

// SVAC2 video. Pictures in 4:2:0 are lent, those in 4:2:2 come as 4:2:0. With two threads or more (property
// 1154) the loop filters have one of their own.
class CQZSvac2Decode final : public IVideoDecode, public IDecodeGetFrame, public IThrowFrame {
public:
    CQZSvac2Decode();
    ~CQZSvac2Decode() override;
    CQZSvac2Decode(const CQZSvac2Decode&) = delete;
    CQZSvac2Decode& operator=(const CQZSvac2Decode&) = delete;

    int SetInt32(int id, int value) override;
    int SetCallBack(int id, AnyFunction function, std::intptr_t user) override;
    int Open(const VideoDecodeParams& params) override;
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output) override;
    int Close() override;
    int GetInterface(int kind, void** out) override;

    int GetFrame(VideoDecodeOutput& output) override;
    int GetFrameEarly(VideoDecodeOutput& output) override;
    void ThrowFrames() override;

private:
    using Picture = std::shared_ptr<const codecs::svac2::Frame>;
    struct Waiting {
        int order;
        LentPicture picture;
    };

    int Feed(const VideoDecodeInput& input, Picture& picture);
    void File(RefFrame& frame, const Picture& picture);
    void Release(std::size_t keep, int order);
    int Take(VideoDecodeOutput& output);

    int threads_ = 1;
    IVideoDecodeListener* listener_ = nullptr;
    std::unique_ptr<CSvac2Scene> scene_;
    std::unique_ptr<codecs::Svac2Decoder> decoder_;
    codecs::PicturePool converted_;
    std::int64_t sent_ = 0;
    std::vector<Waiting> waiting_;   // others may be shown before them; by order
    std::deque<LentPicture> ready_;  // to be shown next
};

}  // namespace qzplay
