#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

#include "qzplay/Src/AudioRender/AudioRender.h"
#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayGraph/FrameDropping.h"
#include "qzplay/Src/PlayGraph/PictureCache.h"
#include "qzplay/Src/PlayGraph/PlayState.h"
#include "qzplay/Src/PlayGraph/StreamPace.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"
#include "qzplay/Src/VideoRender/VideoRender.h"

namespace qzplay {

class CNetStreamSource;
class CPictureEffects;

// What the play method says is due becomes seen and heard here: drawn into the port's windows, played by its
// sound output, told to the caller's functions. Runs on the play timer's threads.
class CPresentation final : public IPlayMethod {
public:
    struct Stages {
        PlayState& state;
        CCallBackManager& callBacks;
        CPictureEffects& effects;
        CVideoRender& videoRender;
        CAudioRender& audioRender;
        CFrameDropping& dropping;
        CStreamPace& pace;
    };
    explicit CPresentation(const Stages& stages);

    // Stages that are made after this one. They are connected before anything runs.
    struct Partners {
        CPlayMethod* playMethod = nullptr;
        CVideoDecode* decoder = nullptr;
        const CNetStreamSource* netSource = nullptr;
        std::function<void()> onShowing;  // before the caller's functions get a picture, sound, or the end
        std::function<void()> onShown;    // after each picture that was due, and at the end
    };
    void Connect(const Partners& partners) { partners_ = partners; }

    // All that has come and isn't shown, in µs.
    int GetDelay() const;
    // Whether the caller's function changes sound before it is heard.
    void SetProcessesSound(bool on) { processesSound_ = on; }

    void OnPlayVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame, int thrown) override;
    void OnRefreshVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame) override;
    void OnPlayAudio(AudioDecodeOutput* sound, SP_FRAME_INFO* frame, int silent) override;
    void OnPlayNothing() override { partners_.onShown(); }
    void OnPlayEnd() override;
    int GetAudioRenderDelay(AudioDecodeOutput* sound) override {
        return audioRender_.GetBufferedTime(*sound);
    }
    void ReleaseVideoBuffer(VideoDecodeOutput* picture, int shown) override;
    int ThrowDeepAdaption(SP_FRAME_INFO* frame, int* thrown) override;
    int GetDecoderType() override { return partners_.decoder->DecoderTypeInUse(); }
    int GetVideoKind() override { return state_.encodeType; }

private:
    void Show(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame);
    void Render(const VideoDecodeOutput& shown);
    void ChangeRealStreamPlaySpeed();
    bool IsHeard(const AudioDecodeOutput& sound);

    PlayState& state_;
    CCallBackManager& callBacks_;
    CPictureEffects& effects_;
    CVideoRender& videoRender_;
    CAudioRender& audioRender_;
    CFrameDropping& dropping_;
    CStreamPace& pace_;
    Partners partners_;
    std::atomic<bool> processesSound_ = false;
    std::atomic<std::int64_t> lastShown_ = 0;
};

}  // namespace qzplay
