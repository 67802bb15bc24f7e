/*
 * Plays pieces of PCM through a sound device that is opened by the first piece and again when the
 * format changes or the device was lost. Pieces of 16 bits first pass through three steps that may
 * change how long they last: tempo, trimming by the amount of sound that waits, and speeding up.
 * The result is written in blocks of whole frames, and the count of written bytes starts anew with
 * each device and each clearing.
 */
#include "qzplay/Src/AudioRender/PcmRender.h"

#include <algorithm>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioRender\\PcmRender"};

int percentOf(int rate, int percent) { return static_cast<int>(std::int64_t{rate} * percent / 100); }

}  // namespace

std::unique_ptr<IKWAudioRender> CreateAudioRender(int type) {
    return type == 1 ? std::make_unique<CPcmRender>() : nullptr;
}

bool CPcmRender::openDevice(const platform::WaveFormat& format) {
    device_.reset();
    device_ = open_(format);
    if (!device_) {
        // Logs the first failure of a row only, as each further piece tries to open the device
        // again.
        if (!failed_)
            QZ_LOG(kLog, LogLevel::Error,
                   "open sound device failed. nSampleRate:%d, nChannels:%d, nBits:%d\n", format.rate,
                   format.channels, format.bits);
        failed_ = true;
        return false;
    }
    failed_ = false;
    format_ = format;
    // A quarter of a second in bytes: 4000 for 8000 Hz, one channel and 16 bits.
    trimUnit_ = format.rate * format.frameBytes() / 4;
    beginSound();
    if (paused_) device_->pause(true);
    return true;
}

void CPcmRender::beginSound() {
    written_ = 0;
    tempo_.SetFormat(format_.rate, format_.channels);
    trimmer_.SetFormat(format_.rate, format_.channels);
    speeder_.SetFormat(format_.rate, format_.channels);
}

int CPcmRender::Render(const AudioDecodeOutput& piece) {
    const platform::WaveFormat format{piece.sampleRate, piece.channels, piece.bits};
    if ((!device_ || format != format_) && !openDevice(format)) return -1;
    if (!piece.pcm || piece.length <= 0) return -1;

    std::span<const std::uint8_t> data(piece.pcm, static_cast<std::size_t>(piece.length));
    if (format.bits == 16) {
        data = tempo_.Play(data, piece.tempo);
        const int trimmed = piece.trim ? trimmedPercent(piece.length) : 100;
        data = trimmer_.Resample(data, percentOf(format.rate, trimmed));
        // At 8000 Hz this asks for a rate of 7200 with 2, and 7920 with any other value but 0.
        const int speed = piece.speedUp == 2 ? 90 : piece.speedUp ? 99 : 100;
        data = speeder_.Resample(data, percentOf(format.rate, speed));
    }
    return writeData(data);
}

int CPcmRender::trimmedPercent(int length) {
    // A unit is at least two pieces long and doesn't shrink until a device is opened again. With
    // units of 4000 bytes, 12000 waiting bytes are 3 units and give 97 percent; less than one
    // unit, or more than 99, gives 100.
    trimUnit_ = std::max(trimUnit_, 2 * length);
    const std::int64_t units = waitingBytes() / trimUnit_;
    return units >= 1 && units <= 99 ? static_cast<int>(100 - units) : 100;
}

int CPcmRender::writeData(std::span<const std::uint8_t> data) {
    const auto frame = static_cast<std::size_t>(format_.frameBytes());
    const std::size_t most = platform::WaveOut::kBlockBytes / frame * frame;
    // An incomplete frame at the end is left out, so that the channels can't change places in what
    // follows.
    data = data.first(data.size() / frame * frame);
    while (!data.empty()) {
        const auto block = data.first(std::min(most, data.size()));
        const auto result = device_->write(block);
        if (result == platform::WaveOut::Written::Lost) {
            device_.reset();  // the next piece opens another one
            return -1;
        }
        if (result == platform::WaveOut::Written::Full) {
            QZ_LOG(kLog, LogLevel::Error, "audio render buf is full \n\n");
            break;
        }
        written_ += static_cast<std::int64_t>(block.size());
        data = data.subspan(block.size());
    }
    return 0;
}

int CPcmRender::ClearBuffer() {
    if (device_) device_->reset();
    beginSound();
    return 1;
}

void CPcmRender::Pause(bool on) {
    // Kept for a device that is opened during the pause.
    paused_ = on;
    if (device_) device_->pause(on);
}

int CPcmRender::SetAudioVolume(int volume) {
    platform::setSoundVolume(volume);
    return 1;
}

int CPcmRender::GetBufferedTime() {
    if (!device_) return 0;
    // With 16000 bytes a second, 4000 waiting bytes are 250 ms.
    return static_cast<int>(waitingBytes() * 1000 / (std::int64_t{format_.rate} * format_.frameBytes()));
}

}  // namespace qzplay
