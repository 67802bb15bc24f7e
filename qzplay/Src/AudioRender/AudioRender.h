#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "infra/Records/Property.h"
#include "qzplay/Src/AudioRender/IAudioRender.h"
#include "qzplay/Src/AudioRender/SoundLevel.h"
#include "qzplay/Src/AudioRender/Speechenhance.h"

namespace qzplay {

constexpr int MAX_AUDIO_RENDER = 10;
constexpr int MAIN_AUDIO_RENDER = 0;

// Plays the sound of a port on up to ten channels, each with a device of its own from its first piece on.
//
// The play method's threads call Render and GetBufferedTime, exported calls all others. One mutex a channel
// keeps them apart: no channel waits for another one.
class CAudioRender final : public Property {
public:
    using CreateRender = std::function<std::unique_ptr<IKWAudioRender>(int type)>;
    explicit CAudioRender(CreateRender create = CreateAudioRender) : create_(std::move(create)) {}

    // 0 also when it was open already; -1 when nothing can play.
    int Open();
    int Close();
    // Whether somebody may hear what comes.
    bool IsOpen() const { return opened_; }

    // 0 when the piece is queued, -1 when it is refused, -2 when the channel cannot play it. Changes the
    // samples in place: sides, noise, loudness, then silence when the channel is not chosen.
    int Render(const AudioDecodeOutput& piece);
    // Silence at once, on all channels.
    int ClearBuffer();
    int Reset(int flag);
    // Holds the sound of all channels where it is. Pieces that come meanwhile queue up behind it.
    int Pause(bool on);
    // Milliseconds that wait on the piece's channel; -1 when it is refused.
    int GetBufferedTime(const AudioDecodeOutput& piece);
    int GetRenderError(const AudioDecodeOutput& piece);

    // From 0 to 65535, for the whole process.
    int GetAudioVolume();
    int SetAudioVolume(int volume);
    // 1, or 0 and a last error for a channel or side that does not exist.
    int GetAudioChooseState(unsigned channel, int* chosen);
    int ChooseAudio(unsigned channel, int chosen);
    int EnableAudioChannel(unsigned side, int enabled);
    // -1 off, 0 to 4 ever stronger; any other mode is refused like that.
    int SetSEnhanceMode(int mode);
    void SetAudioClearTime(int time, int value);

    // PropertyId::AudioScaling: what every sample is multiplied with.
    int SetDouble(int id, double value) override;
    int GetDouble(int id, double* value) override;

private:
    struct Channel {
        std::mutex mutex;  // guards the others
        std::unique_ptr<IKWAudioRender> render;
        CSpeechEnhance enhance;
        CSoundLevel level;
        bool chosen = true;
    };

    template <typename Call>
    void forEachRender(Call call);
    bool hasMainRender();
    bool exists(unsigned channel) const;
    std::unique_ptr<IKWAudioRender> create() const;

    const CreateRender create_;
    std::array<Channel, MAX_AUDIO_RENDER> channels_;
    std::atomic<bool> opened_ = false;
    std::atomic<bool> paused_ = false;
    std::array<std::atomic<bool>, 2> sides_{true, true};  // left and right of stereo sound
    std::atomic<double> scaling_ = 1.0;
};

}  // namespace qzplay
