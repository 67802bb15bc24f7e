#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace platform {

// What stands behind a WaveOut: takes frames of 16-bit samples and plays them. It holds about a tenth of a
// second. No call waits until that is played, but any of them can as long as a sound server hangs. One thread
// at a time.
class SoundCard {
public:
    virtual ~SoundCard() = default;
    // Before the first frames, and before the next ones when it ran dry because there were none.
    virtual void resume() {}
    // How many frames it took: none while it is full, below 0 when it is gone.
    virtual int write(const std::int16_t* samples, int frames) = 0;
    // Frames taken and not heard yet.
    virtual int delay() = 0;
    // Forgets them and tells how many they were.
    virtual int drop() = 0;
};

// Null when there is no such device or when it does not take the format.
std::unique_ptr<SoundCard> openAlsaCard(const std::string& device, int rate, int channels);
// What would be heard goes into a new WAV file, unless the name is empty. Null when it cannot be made.
std::unique_ptr<SoundCard> openVirtualCard(const std::string& wavFile, int rate, int channels);

}  // namespace platform
