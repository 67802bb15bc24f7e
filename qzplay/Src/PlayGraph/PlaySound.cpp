/*
 * Switches a port's sound on and off and keeps the play method's audio clock in step with the
 * output: the clock is turned on only after the output has opened, and off before it closes.
 * Negative results of the output become 0 and a last error.
 */
#include "qzplay/Src/PlayGraph/PlaySound.h"

#include "qzplay/Src/Common/LastError.h"

namespace qzplay {

CPlaySound::CPlaySound(const Stages& stages)
    : state_(stages.state),
      callBacks_(stages.callBacks),
      playMethod_(stages.playMethod),
      audioRender_(stages.audioRender),
      presentation_(stages.presentation) {}

int CPlaySound::PlaySound() {
    if (audioRender_.Open() < 0) return failWith(VEXO_ERROR_FAILED);
    // A port can be paused when its sound is switched on: the new output has to take that over.
    audioRender_.Pause(state_.paused);
    playMethod_.SetAudioClockOff(0);
    return 1;
}

int CPlaySound::StopSound() {
    playMethod_.SetAudioClockOff(1);
    return audioRender_.Close() >= 0 || failWith(VEXO_ERROR_FAILED);
}

int CPlaySound::SetVolume(int volume) {
    return audioRender_.SetAudioVolume(volume) >= 0 || failWith(VEXO_ERROR_STATE);
}

int CPlaySound::GetAudioChannels(int* count) const {
    if (!count) return failWith(VEXO_ERROR_ARGUMENT);
    *count = state_.audioChannels;
    return 1;
}

int CPlaySound::SetProcessFunction(int type, VEXO_DecodeDataProcessCallBack function, std::intptr_t user) {
    // Another type or a null function switches processing off, but is registered all the same.
    presentation_.SetProcessesSound(type == 1 && function);
    return callBacks_.SetCallBack(CallBack::DecodeDataProcess.number, reinterpret_cast<AnyFunction>(function),
                                  user);
}

}  // namespace qzplay
