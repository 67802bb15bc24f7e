/*
 * Records sound from an ALSA device or, for tests and the like, from a wav file that is handed out
 * at the speed of a real microphone. openWaveIn checks the format and picks the source from an
 * environment variable, or else tries the default device and then the last one that can record.
 * Both sources share the contract of read: the bytes stored, 0 when there is nothing yet, and a
 * negative number on failure.
 */
#include <alsa/asoundlib.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>

#include "platform/alsapcm.h"
#include "platform/clock.h"
#include "platform/sound.h"

namespace platform {
namespace {

constexpr int kLongestWait = 100;  // ms

class AlsaMicrophone final : public WaveIn {
public:
    AlsaMicrophone(snd_pcm_t* pcm, int frameBytes) : pcm_(pcm), frameBytes_(frameBytes) {}
    ~AlsaMicrophone() override { snd_pcm_close(pcm_); }
    AlsaMicrophone(const AlsaMicrophone&) = delete;
    AlsaMicrophone& operator=(const AlsaMicrophone&) = delete;

    int read(std::span<std::uint8_t> to) override {
        // Whole frames only: 1001 bytes with frames of 4 bytes ask for 250 frames.
        const auto frames = static_cast<snd_pcm_uframes_t>(std::ssize(to) / frameBytes_);
        snd_pcm_sframes_t taken = snd_pcm_readi(pcm_, to.data(), frames);
        if (taken == -EAGAIN) {
            // Waits once, for at most kLongestWait, so a silent device can't hold the caller for
            // long.
            snd_pcm_wait(pcm_, kLongestWait);
            taken = snd_pcm_readi(pcm_, to.data(), frames);
        }
        // Nobody read in time, or the computer slept.
        if (taken == -EPIPE || taken == -ESTRPIPE) {
            // After an overrun the device stands still until it is prepared and started again.
            // What was missed is lost, and the caller just reads on.
            if (snd_pcm_prepare(pcm_) != 0 || snd_pcm_start(pcm_) != 0) return -1;
            return 0;
        }
        if (taken == -EAGAIN) return 0;
        // Other errors stay negative but are multiplied as well, so the result is no error code:
        // -19 with frames of 4 bytes becomes -76.
        return static_cast<int>(taken) * frameBytes_;
    }

private:
    snd_pcm_t* const pcm_;
    const int frameBytes_;
};

std::unique_ptr<WaveIn> openAlsaMicrophone(const std::string& device, const WaveFormat& format) {
    constexpr int kMayResample = 1;
    // Roughly how late a reader may come before sound is lost.
    constexpr unsigned kBufferedMicroseconds = 500'000;
    snd_pcm_t* pcm = nullptr;
    if (openPcm(&pcm, device.c_str(), SND_PCM_STREAM_CAPTURE) != 0) return nullptr;
    // Owns the device from here on, so each return below closes it.
    auto microphone = std::make_unique<AlsaMicrophone>(pcm, format.frameBytes());
    // openWaveIn lets only 8 and 16 bits through.
    const snd_pcm_format_t samples = format.bits == 8 ? SND_PCM_FORMAT_U8 : SND_PCM_FORMAT_S16_LE;
    if (snd_pcm_set_params(pcm, samples, SND_PCM_ACCESS_RW_INTERLEAVED,
                           static_cast<unsigned>(format.channels), static_cast<unsigned>(format.rate),
                           kMayResample, kBufferedMicroseconds) != 0 ||
        snd_pcm_start(pcm) != 0)
        return nullptr;
    return microphone;
}

// The last one that can record; empty when there is none.
std::string lastMicrophone() {
    std::string found;
    void** hints = nullptr;
    if (snd_device_name_hint(-1, "pcm", &hints) != 0) return found;
    for (void** hint = hints; *hint; ++hint) {
        char* const name = snd_device_name_get_hint(*hint, "NAME");
        char* const direction = snd_device_name_get_hint(*hint, "IOID");  // null: both
        // ALSA's "null" device records nothing but silence, so it doesn't count as a microphone.
        if (name && std::strcmp(name, "null") != 0 && (!direction || std::strcmp(direction, "Input") == 0))
            found = name;
        // Both strings belong to the caller, and free accepts the null ones.
        std::free(name);
        std::free(direction);
    }
    snd_device_name_free_hint(hints);
    return found;
}

// Paces a file by the clock: a read gets no more frames than a microphone would have recorded
// since the object was made.
class VirtualMicrophone final : public WaveIn {
public:
    VirtualMicrophone(std::FILE* file, const WaveFormat& format)
        : file_(file), format_(format), start_(microseconds()) {}
    ~VirtualMicrophone() override { std::fclose(file_); }
    VirtualMicrophone(const VirtualMicrophone&) = delete;
    VirtualMicrophone& operator=(const VirtualMicrophone&) = delete;

    int read(std::span<std::uint8_t> to) override {
        // At 8000 Hz, 250 ms after the start, 2000 frames have come; with 1600 taken, 400 are due.
        const std::int64_t due = (microseconds() - start_) * format_.rate / 1'000'000 - taken_;
        if (due <= 0) {
            // Keeps a caller that polls from using up a processor.
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            return 0;
        }
        // What doesn't fit stays due for the next read, so a late reader loses nothing.
        const std::int64_t frames = std::min<std::int64_t>(due, std::ssize(to) / format_.frameBytes());
        to = to.first(static_cast<std::size_t>(frames * format_.frameBytes()));
        const std::size_t read = std::fread(to.data(), 1, to.size(), file_);
        // After the end of the file silence goes on for ever. Samples of 8 bits are unsigned, so
        // their silence is 0x80 and not 0.
        std::ranges::fill(to.subspan(read), static_cast<std::uint8_t>(format_.bits == 8 ? 0x80 : 0));
        taken_ += frames;
        return static_cast<int>(to.size());
    }

private:
    std::FILE* const file_;
    const WaveFormat format_;
    const std::int64_t start_;
    std::int64_t taken_ = 0;  // frames
};

// The file has to be in this format.
std::unique_ptr<WaveIn> openVirtualMicrophone(const std::string& path, const WaveFormat& format) {
    std::FILE* const file = std::fopen(path.c_str(), "rb");
    if (!file) return nullptr;
    // Closes the file on each return below that gives up.
    auto microphone = std::make_unique<VirtualMicrophone>(file, format);
    char riff[12];
    if (std::fread(riff, 1, 12, file) != 12 || std::memcmp(riff, "RIFF", 4) != 0 ||
        std::memcmp(riff + 8, "WAVE", 4) != 0)
        return nullptr;
    bool isOurs = false;
    struct {
        char name[4];
        std::uint32_t length;
    } chunk;
    // Walks from chunk to chunk and stops right behind the header of "data", where read() then
    // finds the first sample.
    while (std::fread(&chunk, sizeof(chunk), 1, file) == 1) {
        // A "data" chunk that comes before a fitting "fmt " is refused, too.
        if (std::memcmp(chunk.name, "data", 4) == 0) return isOurs ? std::move(microphone) : nullptr;
        // Chunks are padded to an even length: one of 5 bytes takes up 6.
        long left = static_cast<long>(chunk.length) + (chunk.length & 1);
        struct {
            std::uint16_t tag, channels;
            std::uint32_t rate, bytesPerSecond;
            std::uint16_t frameBytes, bits;
        } wave;
        // The chunk may be longer than the 16 bytes read here: of 18, the last 2 are skipped
        // below.
        if (std::memcmp(chunk.name, "fmt ", 4) == 0 && chunk.length >= sizeof(wave)) {
            if (std::fread(&wave, sizeof(wave), 1, file) != 1) return nullptr;
            // Tag 1 is plain PCM. Nothing is converted, so all the rest has to match exactly.
            isOurs = wave.tag == 1 && wave.channels == format.channels && wave.bits == format.bits &&
                     wave.rate == static_cast<std::uint32_t>(format.rate);
            left -= static_cast<long>(sizeof(wave));
        }
        if (std::fseek(file, left, SEEK_CUR) != 0) return nullptr;
    }
    return nullptr;
}

}  // namespace

std::unique_ptr<WaveIn> openWaveIn(const WaveFormat& format) {
    // Also keeps the divisions by the frame size and the casts to unsigned further up within
    // sensible values.
    const bool possible = format.rate >= 1000 && format.rate <= 384'000 && format.channels >= 1 &&
                          format.channels <= 8 && (format.bits == 8 || format.bits == 16);
    if (!possible) return nullptr;
    const char* const chosen = std::getenv("VAULTINE_MICROPHONE");
    // A variable that is unset counts like an empty one.
    const std::string device = chosen ? chosen : "";
    const std::string virtualDevice = "virtual:";
    if (device.starts_with(virtualDevice))
        return openVirtualMicrophone(device.substr(virtualDevice.size()), format);
    // A device that was named is the only one tried: if it fails, no other takes its place.
    if (!device.empty()) return openAlsaMicrophone(device, format);
    if (auto microphone = openAlsaMicrophone("default", format)) return microphone;
    const std::string last = lastMicrophone();
    return last.empty() ? nullptr : openAlsaMicrophone(last, format);
}

}  // namespace platform
