#pragma once

#include <alsa/asoundlib.h>

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

namespace platform {

// snd_pcm_open, which waits for nothing later on. ALSA keeps what its devices were when it was asked first,
// so that a sound server which starts after this program would never be found: where opening fails they are
// read anew, once a second at most.
inline int openPcm(snd_pcm_t** pcm, const char* device, snd_pcm_stream_t stream) {
    constexpr std::int64_t kSecond = 1'000'000;
    static std::atomic<std::int64_t> lastRead = -kSecond;
    const int result = snd_pcm_open(pcm, device, stream, SND_PCM_NONBLOCK);
    const std::int64_t now = microseconds();
    std::int64_t last = lastRead;
    if (result == 0 || now - last < kSecond || !lastRead.compare_exchange_strong(last, now)) return result;
    snd_config_update_free_global();
    return snd_pcm_open(pcm, device, stream, SND_PCM_NONBLOCK);
}

}  // namespace platform
