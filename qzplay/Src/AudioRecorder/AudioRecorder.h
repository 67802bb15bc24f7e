#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>

namespace qzplay {

// Records the computer's microphone for one caller, in one channel, and hands the sound over in blocks on a
// thread of its own. Any thread may call, the callback included; once Stop has returned elsewhere, no
// callback runs any more.
class CAudioRecorder {
public:
    using CallBack = void (*)(const unsigned char* data, int length, std::intptr_t user);
    // What the blocks hold. Any other mode stands for samples as they are.
    enum Mode : int { ALaw = 1, MuLaw = 2 };    // G.711 as ZAV frames, to be sent to a device
    static constexpr int kShortestBlock = 320;  // bytes
    static constexpr int kLongestBlock = 4096;

    static CAudioRecorder& GetInstance();

    // 1; 0 with an error when there is no microphone for the format or a recording runs already, which goes
    // on as it was.
    int Start(CallBack function, int bits, int sampleRate, int length, int mode, std::intptr_t user);
    int Stop();

    // The settings are kept, but nothing changes the voice.
    int SpeechChange(int start, int pitch, int quick);

    int SetAudioRecScaling(double factor);
    int GetAudioRecScaling(double* factor) const;

private:
    class Recording;

    std::mutex mutex_;  // guards the thread
    std::jthread thread_;
    std::atomic<double> scaling_ = 1.0;
    std::atomic<int> start_ = 0, pitch_ = 0, quick_ = 0;
};

}  // namespace qzplay
