#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "codecs/video/Picture.h"
#include "qzplay/Src/VideoDecode/LentPicture.h"

namespace codecs {
class SvacDecoder;
namespace svac {
class Frame;
}
}  // namespace codecs

namespace qzplay {

class CSvacScene;

// SVAC video. Of two layers the larger picture is shown, where there is one. Pictures of 8 bits in 4:2:0 are
// lent, all others come as such.
class CQZSvacDecode final : public IVideoDecode, public IDecodeGetFrame, public IThrowFrame {
public:
    CQZSvacDecode();
    ~CQZSvacDecode() override;
    CQZSvacDecode(const CQZSvacDecode&) = delete;
    CQZSvacDecode& operator=(const CQZSvacDecode&) = delete;

    int SetData(int id, const void* data, int length) override;
    int SetCallBack(int id, AnyFunction function, std::intptr_t user) override;
    int Open(const VideoDecodeParams& params) override;
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output) override;
    int Close() override;
    int GetInterface(int kind, void** out) override;

    int GetFrame(VideoDecodeOutput& output) override;
    int GetFrameEarly(VideoDecodeOutput& output) override;
    void ThrowFrames() override;

private:
    struct Held {
        std::int64_t mark;
        RefFrame* frame;
    };

    void OpenDecoder();
    void ChooseLayer(std::span<const std::uint8_t> keyFrame);
    bool HasLargerPicture(std::span<const std::uint8_t> packet);
    int Feed(std::span<const std::uint8_t> packet);
    void File(const std::shared_ptr<const codecs::svac::Frame>& picture);
    void CollectLast();
    void Forget();
    void TakeLast();
    void GiveUp(std::size_t keep);
    int Take(VideoDecodeOutput& output);

    VideoDecodeParams params_;
    std::vector<std::uint8_t> key_;
    IVideoDecodeListener* listener_ = nullptr;
    std::unique_ptr<CSvacScene> scene_;
    std::unique_ptr<codecs::SvacDecoder> decoder_;
    codecs::PicturePool converted_;
    int layer_ = 0;        // that is shown
    int largerInRow_ = 0;  // packets with a larger picture; from 3 on, each is to have one
    std::int64_t sent_ = 0;
    int references_ = 0;             // decoded since it last began anew
    std::deque<Held> held_;          // coded frames whose pictures are still to come, oldest first
    std::deque<LentPicture> ready_;  // pictures that came out together with another one
};

}  // namespace qzplay
