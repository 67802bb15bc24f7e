/*
 * Takes pictures and sound from the play method when they are due and brings them to the windows,
 * the sound output and the caller's functions. A picture goes through the effects, is drawn and is
 * then told to the caller; sound may be changed by the caller's function first, and is told even
 * if it isn't played. After each picture shown, the speed of a real-time stream is adapted to what
 * still waits. Connect must have set the partners before any of this runs.
 */
#include "qzplay/Src/PlayGraph/Presentation.h"

#include <memory>
#include <utility>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "platform/clock.h"
#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"
#include "qzplay/Src/PlayGraph/PictureEffects.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

constexpr std::size_t kProcessedSound = 128 * 1024;
// Sound of 8 bits takes as long at every speed, and so longer than the pictures: so much may wait, in ms.
constexpr int kMostBehind = 400;

}  // namespace

CPresentation::CPresentation(const Stages& stages)
    : state_(stages.state),
      callBacks_(stages.callBacks),
      effects_(stages.effects),
      videoRender_(stages.videoRender),
      audioRender_(stages.audioRender),
      dropping_(stages.dropping),
      pace_(stages.pace) {}

void CPresentation::ReleaseVideoBuffer(VideoDecodeOutput* picture, int shown) {
    // The decoder gets back only the buffers that TakeBack doesn't claim.
    if (!TakeBack(*picture)) partners_.decoder->ReleaseBuffer(*picture, shown != 0);
}

int CPresentation::GetDelay() const {
    return partners_.netSource->GetDelayTime() + partners_.playMethod->GetQueuedVideoDuration();
}

void CPresentation::OnPlayVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame, int thrown) {
    QZ_LOG(kLog, LogLevel::Trace, "OnPlayVideo port:%d, bThrow:%d, nFrameID:%d, \n", state_.port, thrown,
           frame->number);
    if (thrown) return;
    const std::int64_t now = platform::microseconds();
    // The first picture finds 0 here and has no interval. Thrown ones return above, so an interval
    // runs from one shown picture to the next. It is reported in µs and logged in ms.
    if (const std::int64_t last = lastShown_.exchange(now)) {
        MessageDispatcher::GetInstance().Report(state_.port, StatisticKind::ShowInterval,
                                                static_cast<int>(now - last));
        QZ_LOG(kLog, LogLevel::Debug,
               "[VexoSDK statistic] OnPlayVideo, port: %d, frame id: %d, interval: %d\n", state_.port,
               frame->number, static_cast<int>((now - last) / 1000));
    }
    partners_.onShowing();
    callBacks_.OnBeforeShow(*frame);
    Show(*picture, *frame);
    ChangeRealStreamPlaySpeed();
    partners_.onShown();
}

void CPresentation::Show(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame) {
    // The effects may hand back another picture than the one that came in: from here on, its sizes
    // and contents count.
    const VideoDecodeOutput& shown = effects_.Process(picture, frame);
    if (effects_.Algorithms().IsStart(AlgorithmType::Fisheye))
        callBacks_.OnFisheyeSize(shown.widths[0], shown.heights[0]);
    Render(shown);
    callBacks_.OnVideoShown(shown, effects_.Second(), frame, state_.isFile() ? 0 : GetDelay());
}

void CPresentation::Render(const VideoDecodeOutput& shown) {
    videoRender_.Render(shown, 0);
    if (const VideoDecodeOutput* const second = effects_.Second())
        videoRender_.Render(*second, CVideoRender::kSecondRegion);
}

// What has changed is news for the caller's functions, too.
void CPresentation::OnRefreshVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame) {
    // Without a change, the last result of the effects is drawn again, which spares the processing
    // and tells the caller nothing new.
    const VideoDecodeOutput* const last = effects_.Last(*picture, *frame);
    if (!last || effects_.HaveChanged(*frame))
        Show(*picture, *frame);
    else
        Render(*last);
}

void CPresentation::ChangeRealStreamPlaySpeed() {
    if (!partners_.playMethod->IsRealTimeDefaultSync()) return;
    const int streamDelay = partners_.netSource->GetDelayTime();
    const int playDelay = partners_.playMethod->GetQueuedVideoDuration();
    QZ_LOG(kLog, LogLevel::Debug,
           "[VexoSDK statistic] port: %d, stream delay time: %d, play delay time: %d, total: %d\n",
           state_.port, streamDelay, playDelay, streamDelay + playDelay);
    // Time spent waiting for sound is no backlog. With 300,000 µs in the stream, 200,000 in the
    // queue and 100,000 of waiting for sound, 400,000 count. If the pace has no answer, the speed
    // stays as it is.
    const int waiting = streamDelay + playDelay - partners_.playMethod->GetWaitForSound();
    if (const auto speed = pace_.SpeedFor(waiting, state_.frameInterval()))
        partners_.playMethod->SetPlaySpeed(*speed);
}

void CPresentation::OnPlayAudio(AudioDecodeOutput* sound, SP_FRAME_INFO* frame, int silent) {
    if (silent) return;
    partners_.onShowing();
    AudioDecodeOutput heard = *sound;
    // Must live until Render at the end: once the function has changed the sound, heard points
    // into this buffer.
    std::vector<std::uint8_t> processed;
    if (processesSound_) {
        processed.resize(kProcessedSound);
        AudioDecodeOutput changed;
        changed.pcm = processed.data();
        changed.capacity = static_cast<int>(processed.size());
        if (callBacks_.OnAudioProcess(heard, changed)) heard = changed;
    }
    // Told before IsHeard decides, so the caller also gets sound that is left out because of the
    // speed.
    callBacks_.OnAudioPlayed(heard, *frame);
    if (!IsHeard(heard)) return;
    // A real-time stream that is behind catches up with shorter sound.
    CPlayMethod& playMethod = *partners_.playMethod;
    heard.trim = playMethod.IsRealTimeDefaultSync();
    if (state_.openMode == OpenMode::RealTimeStream &&
        playMethod.IsStreamAudioBacklogged(heard, partners_.netSource->GetAudioFrameCount())) {
        // The factor here and the one given to the play method belong together: sound played in
        // half the time also shortens its lead.
        heard.speedUp = 2;
        playMethod.ReduceAudioLead(2);
    }
    audioRender_.Render(heard);
}

// Outside real-time streams, sound is played from 0.8 to 1.5 times the speed. At 1.25, sound of 16
// bits is heard, while sound of 8 bits is heard only as long as less than 400 ms are buffered; at
// 2 both are left out.
bool CPresentation::IsHeard(const AudioDecodeOutput& sound) {
    if (state_.openMode == OpenMode::RealTimeStream) return true;
    // Read once, since other threads may change it between the comparisons.
    const float speed = state_.speed;
    if (speed == 1) return true;
    const bool mayFallBehind = sound.bits == 8;
    return speed >= 0.8F && speed <= 1.5F &&
           (!mayFallBehind || audioRender_.GetBufferedTime(sound) < kMostBehind);
}

void CPresentation::OnPlayEnd() {
    // The end is framed by the same two notices as a picture, so whoever waits for one to be shown
    // hears of the end as well.
    partners_.onShowing();
    callBacks_.OnFileEnd();
    partners_.onShown();
}

int CPresentation::ThrowDeepAdaption(SP_FRAME_INFO* frame, int* thrown) {
    return dropping_.ThrowDeepAdaption(*frame, platform::microseconds(), *thrown);
}

}  // namespace qzplay
