#pragma once

#include <memory>

#include "infra/Records/Sound.h"

namespace qzplay {

// Plays the sound of one channel. Its owner calls from one thread at a time.
class IKWAudioRender {
public:
    virtual ~IKWAudioRender() = default;
    // 0 when the piece is queued, -1 when it cannot be played.
    virtual int Render(const AudioDecodeOutput& piece) = 0;
    // Silence at once. 1.
    virtual int ClearBuffer() = 0;
    // With 1 does the same as ClearBuffer; nothing else has an effect.
    int Reset(int flag) { return flag == 1 ? ClearBuffer() : 1; }
    // Holds the sound where it is, and goes on from there.
    virtual void Pause(bool on) = 0;
    // From 0 to 65535.
    virtual int GetVolume() = 0;
    virtual int SetAudioVolume(int volume) = 0;
    // Milliseconds that wait to be heard.
    virtual int GetBufferedTime() = 0;
    // 1 when there is no device for the last piece's format.
    virtual int GetRenderError() = 0;
    virtual void SetAudioClearTime(int /*time*/, int /*value*/) {}
};

// Type 1 plays through the system's sound device. Null for every other one.
std::unique_ptr<IKWAudioRender> CreateAudioRender(int type);

}  // namespace qzplay
