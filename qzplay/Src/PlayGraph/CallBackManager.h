#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/Picture.h"
#include "infra/Records/Property.h"
#include "infra/Records/Sound.h"
#include "platform/window.h"
#include "qzplay/Src/PlayGraph/CallBacks.h"
#include "qzplay/Src/VideoRender/IKWVideoRender.h"

namespace qzplay {

// Shows over the pictures what video analysis has found in them.
class IOverlay {
public:
    virtual ~IOverlay() = default;
    // The data hold during the call. `frame` is the number of the picture that they belong to.
    virtual void Input(const void* data, int kind, int length, int frame) = 0;
    virtual void Draw(platform::WindowHandle window, platform::Surface& context) = 0;
};

namespace DecodeCallbackStream {
enum : int { Video = 1, Audio = 2, Both = 3 };
}

// Turns the events of a play graph into calls of the functions that the caller has set on its port.
//
// Functions run on the thread that reports the event, without any lock held, except for the end of a file.
// Where several of them hear of the same event, their order is always the same.
class CCallBackManager final : public Property, public IKWVideoRenderCallback {
public:
    explicit CCallBackManager(int port, IOverlay* overlay = nullptr) : port_(port), overlay_(overlay) {}

    int SetInt32(int id, int value) override;
    int SetCallBack(int id, AnyFunction function, std::intptr_t user) override;

    // The messages are posted with the port as both values; 0 is no window.
    void SetFileEndMsg(platform::WindowHandle window, unsigned message);
    void SetEncChangeMsg(platform::WindowHandle window, unsigned message);
    // Whether the extended draw function draws on this region.
    void SetDrawRegion(int region, bool draws);

    // For events that concern one function alone: calls it with the port, these arguments and its user value.
    // False when nobody has set it.
    template <class Function, class... Arguments>
    bool Call(CallBackId<Function> id, Arguments... arguments) const {
        const auto set = callBacks_.get(id);
        if (set) set.call(port_, arguments..., set.user);
        return static_cast<bool>(set);
    }

    // Whether a function wants frames only to check them.
    bool HasWaterMark() const;

    // A frame on its way to the decoder. The first two say whether it goes no further.
    bool OnWaterMark(const SP_FRAME_INFO& frame);
    bool OnDemux(const SP_FRAME_INFO& frame);
    void OnVideoFrame(const SP_FRAME_INFO& frame);
    void OnKeyFrame(const SP_FRAME_INFO& frame);
    void OnPrivateData(const SP_FRAME_INFO& frame);

    // `decoder` tells several decoders of one stream apart.
    void OnVideoDecoded(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame, int decoder = 0);
    void OnAudioDecoded(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame);
    // Before sound is played. True when the caller has put other sound into `target`, whose memory is ours.
    bool OnAudioProcess(const AudioDecodeOutput& sound, AudioDecodeOutput& target);
    void OnDecInfo(const VEXO_DECODER_INFO& info);

    // Before a picture is shown, then after it. `second` is the other view of a fisheye picture or null,
    // `delay` what of a pushed stream waits behind this picture, in µs.
    void OnBeforeShow(const SP_FRAME_INFO& frame);
    void OnVideoShown(const VideoDecodeOutput& picture, const VideoDecodeOutput* second,
                      const SP_FRAME_INFO& frame, int delay);
    void OnAudioPlayed(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame);
    // The size of what is made of a fisheye picture on the way to the screen.
    void OnFisheyeSize(int width, int height);
    // The size of the next picture counts as a change again.
    void ForgetPictureSize();

    // The function runs on a thread of its own while the port is locked, so that it may call any other for
    // its port, and not at all once the port has been stopped.
    void OnFileEnd();

    // The renderer has drawn a picture of this region.
    int Draw(platform::WindowHandle window, platform::Surface* context, std::intptr_t region) override;

private:
    class OnePiece;
    struct Message {
        platform::WindowHandle window = 0;
        unsigned number = 0;
    };

    struct Size {
        int width = -1;
        int height = -1;
        bool operator==(const Size&) const = default;
    };

    void post(const Message& message) const;
    void tellSize(Size& last, Size size);
    void analysed(const void* data, int kind, int length, std::intptr_t detail) const;
    void analysed(const void* data, int kind, int length) const { analysed(data, kind, length, kind); }
    void parseAnalysis(const SP_FRAME_INFO& frame, int kind);

    const int port_;
    IOverlay* const overlay_;
    CallBackTable callBacks_;
    std::atomic<int> decodeStream_ = DecodeCallbackStream::Both;
    std::atomic<int> lastFrame_ = -1;
    std::atomic<std::uint64_t> drawRegions_ = 0;

    mutable std::mutex mutex_;  // guards all below
    Message fileEnd_;
    Message encodeChange_;
    Size recorded_;
    Size fisheye_;
    std::vector<std::vector<std::uint8_t>> spareBytes_;  // for pictures in one piece
};

}  // namespace qzplay
