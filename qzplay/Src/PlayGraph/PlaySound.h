#pragma once

#include <cstdint>

#include "qzplay/Src/PlayGraph/Presentation.h"

namespace qzplay {

// Whether a port is heard, how loud, and through which function of the caller's. Results are those of the
// exported functions. What concerns the output alone is asked of CAudioRender.
class CPlaySound {
public:
    struct Stages {
        const PlayState& state;
        CCallBackManager& callBacks;
        CPlayMethod& playMethod;
        CAudioRender& audioRender;
        CPresentation& presentation;
    };
    explicit CPlaySound(const Stages& stages);

    int PlaySound();
    int StopSound();
    int SetVolume(int volume);
    int GetAudioChannels(int* count) const;
    // `type` 1: the function changes sound before it is heard, until play stops.
    int SetProcessFunction(int type, VEXO_DecodeDataProcessCallBack function, std::intptr_t user);

private:
    const PlayState& state_;
    CCallBackManager& callBacks_;
    CPlayMethod& playMethod_;
    CAudioRender& audioRender_;
    CPresentation& presentation_;
};

}  // namespace qzplay
