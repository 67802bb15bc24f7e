#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "platform/sound.h"
#include "qzplay/Src/AudioRender/IAudioRender.h"
#include "qzplay/Src/AudioRender/PcmResample.h"
#include "qzplay/Src/AudioRender/PcmTempo.h"

namespace qzplay {

// Plays through a sound device, which it opens for the first piece and anew whenever the format changes. A
// piece that may be shortened becomes the shorter the more sound waits already: so a device that has fallen
// behind catches up.
class CPcmRender final : public IKWAudioRender {
public:
    using OpenDevice = std::function<std::unique_ptr<platform::WaveOut>(const platform::WaveFormat&)>;
    explicit CPcmRender(OpenDevice open = platform::openWaveOut) : open_(std::move(open)) {}

    int Render(const AudioDecodeOutput& piece) override;
    int ClearBuffer() override;
    void Pause(bool on) override;
    int GetVolume() override { return platform::soundVolume(); }
    int SetAudioVolume(int volume) override;
    int GetBufferedTime() override;
    int GetRenderError() override { return failed_; }

private:
    bool openDevice(const platform::WaveFormat& format);
    void beginSound();
    std::int64_t waitingBytes() const { return written_ - device_->position(); }
    int trimmedPercent(int length);
    int writeData(std::span<const std::uint8_t> data);

    const OpenDevice open_;
    std::unique_ptr<platform::WaveOut> device_;
    platform::WaveFormat format_;  // of the device
    std::int64_t written_ = 0;     // bytes since the last clear
    int trimUnit_ = 0;             // each time that this many bytes wait, a piece loses 1 %
    // Each of them hears one stream without a break.
    CPcmTempo tempo_;
    CPcmResample trimmer_;
    CPcmResample speeder_;
    bool paused_ = false;
    bool failed_ = false;
};

}  // namespace qzplay
