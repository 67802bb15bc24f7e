#include <alsa/asoundlib.h>

#include <algorithm>

#include "platform/alsapcm.h"
#include "platform/soundcard.h"

namespace platform {
namespace {

constexpr unsigned kBufferedMicroseconds = 100'000;

struct Close {
    void operator()(snd_pcm_t* pcm) const { snd_pcm_close(pcm); }
};
using Pcm = std::unique_ptr<snd_pcm_t, Close>;

class AlsaCard final : public SoundCard {
public:
    explicit AlsaCard(Pcm pcm) : pcm_(std::move(pcm)) {}

    int write(const std::int16_t* samples, int frames) override {
        const auto count = static_cast<snd_pcm_uframes_t>(frames);
        snd_pcm_sframes_t taken = snd_pcm_writei(pcm_.get(), samples, count);
        // It ran dry, or the computer slept.
        if ((taken == -EPIPE || taken == -ESTRPIPE) && snd_pcm_prepare(pcm_.get()) == 0)
            taken = snd_pcm_writei(pcm_.get(), samples, count);
        if (taken == -EAGAIN) return 0;
        // Left alone, it would wait until its buffer is full: a short sound would never be heard.
        if (taken > 0 && snd_pcm_state(pcm_.get()) == SND_PCM_STATE_PREPARED) snd_pcm_start(pcm_.get());
        return static_cast<int>(taken);
    }

    int delay() override {
        snd_pcm_sframes_t frames = 0;
        if (snd_pcm_state(pcm_.get()) != SND_PCM_STATE_RUNNING || snd_pcm_delay(pcm_.get(), &frames) != 0)
            return 0;
        return static_cast<int>(std::max<snd_pcm_sframes_t>(frames, 0));
    }

    int drop() override {
        const int left = delay();
        snd_pcm_drop(pcm_.get());
        snd_pcm_prepare(pcm_.get());
        return left;
    }

private:
    Pcm pcm_;
};

void keepQuiet(const char*, int, const char*, int, const char*, ...) {}

}  // namespace

std::unique_ptr<SoundCard> openAlsaCard(const std::string& device, int rate, int channels) {
    // On a computer without sound it would write to standard error at every attempt.
    static const int quiet = snd_lib_error_set_handler(keepQuiet);
    static_cast<void>(quiet);

    snd_pcm_t* opened = nullptr;
    if (openPcm(&opened, device.c_str(), SND_PCM_STREAM_PLAYBACK) != 0) return nullptr;
    Pcm pcm(opened);
    constexpr int kMayResample = 1;
    if (snd_pcm_set_params(opened, SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED,
                           static_cast<unsigned>(channels), static_cast<unsigned>(rate), kMayResample,
                           kBufferedMicroseconds) != 0)
        return nullptr;
    return std::make_unique<AlsaCard>(std::move(pcm));
}

}  // namespace platform
