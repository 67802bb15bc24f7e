#pragma once

#include <cstdint>
#include <memory>
#include <span>

// Sound output and input. The environment variable VAULTINE_SOUND chooses the device:
//
//   (nothing)               the system's own, through ALSA
//   hw:1                    any other name that ALSA knows
//   virtual                 none: the sound passes by in real time and nobody hears it
//   virtual:/tmp/heard.wav  the same, and what would be heard goes into a new file; those of further devices
//                           are called heard-2.wav and so on
//
// and VAULTINE_MICROPHONE where sound comes from:
//
//   (nothing)               the system's own microphone, else the last one that ALSA lists
//   hw:1                    any other name that ALSA knows
//   virtual:/tmp/said.wav   none: the file comes in real time, and silence behind it

namespace platform {

struct WaveFormat {
    int rate = 0;      // frames a second; a frame has one sample for each channel
    int channels = 0;  // up to 8
    int bits = 0;      // 8 or 16, both signed

    int frameBytes() const { return channels * bits / 8; }
    bool operator==(const WaveFormat&) const = default;
};

// A device that plays blocks one after the other at its own pace, as if they were one. Any thread may call;
// nothing waits for the device, but opening and closing for up to a tenth of a second. What is still queued
// when the object goes is not heard.
//
// A device can stand still: nothing is plugged in, or its sound server hangs. After half a second the sound
// passes by unheard, and comes back in time when the device plays again.
//
// A device that has run dry lets the next block wait a moment for company, up to 20 ms: sound that comes just
// in time would otherwise break off again and again.
class WaveOut {
public:
    static constexpr int kBlocks = 400;
    static constexpr int kBlockBytes = 1024;

    enum class Written {
        Yes,
        Full,  // as many blocks as possible wait already
        Lost,  // the device is gone: another one may be opened
    };

    virtual ~WaveOut() = default;
    // Copies whole frames, kBlockBytes at most.
    virtual Written write(std::span<const std::uint8_t> block) = 0;
    // Silence at once: all that is queued is dropped.
    virtual void reset() = 0;
    // Holds the sound where it is, and goes on from there.
    virtual void pause(bool on) = 0;
    // Bytes heard since the last reset.
    virtual std::int64_t position() const = 0;
};

// Null when there is no device or when it does not take the format. One that answers late is Lost then.
std::unique_ptr<WaveOut> openWaveOut(const WaveFormat& format);

// A device that records. One thread at a time.
class WaveIn {
public:
    virtual ~WaveIn() = default;
    // Waits for sound, but not longer than a tenth of a second. How many bytes came, whole frames; 0 when
    // none did, below 0 when the device is gone. Samples of 8 bits are unsigned here.
    virtual int read(std::span<std::uint8_t> to) = 0;
};

// Null when there is no device or when it does not take the format.
std::unique_ptr<WaveIn> openWaveIn(const WaveFormat& format);

// How loud all devices of this process play, from 0 to kFullVolume, which they begin with.
constexpr int kFullVolume = 65535;
void setSoundVolume(int volume);
int soundVolume();

}  // namespace platform
