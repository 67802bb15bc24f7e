/*
 * Reads the microphone on a separate thread, gathers the bytes into full blocks, scales their
 * loudness and hands them to the caller's function, as plain samples or as G.711 codes wrapped by
 * the stream package. Start opens the device and gives it to a Recording that the new thread owns;
 * Stop takes that thread out of the recorder and ends it. The loudness factor is shared as an
 * atomic and read anew for each block, so a change takes effect while recording. Stop has to come
 * before the next Start, even where the thread has ended by itself.
 */
#include "qzplay/Src/AudioRecorder/AudioRecorder.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "codecs/audio/G711.h"
#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameRecord.h"
#include "platform/sound.h"
#include "qzplay/Src/AudioRender/SoundLevel.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "streampackage/Src/StreamPackageAPI.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioRecorder\\AudioRecorder"};

}  // namespace

// One start until its stop. Its thread owns it: it may outlive the recorder's interest by a callback.
class CAudioRecorder::Recording {
public:
    Recording(std::unique_ptr<platform::WaveIn> microphone, const platform::WaveFormat& format,
              CallBack function, int length, int mode, std::intptr_t user)
        : microphone_(std::move(microphone)),
          format_(format),
          function_(function),
          mode_(mode),
          user_(user),
          block_(static_cast<std::size_t>(length)) {
        SGCallbacks callbacks;
        // The package calls back with this address, so a Recording must stay where it was built.
        // Start moves just the pointer to it into the thread.
        callbacks.user = this;
        callbacks.output = [](SGOutputInfo* output, void* recording) {
            auto& self = *static_cast<Recording*>(recording);
            if (output->length > 0)
                self.function_(output->data, static_cast<int>(output->length), self.user_);
        };
        if (mode != ALaw && mode != MuLaw) return;
        package_ = SG_CreateHandle(SGContainer::ZAV, &callbacks);
        if (!package_) QZ_LOG(kLog, LogLevel::Error, "Create stream package handle failed\n");
    }
    ~Recording() { SG_DestroyHandle(package_); }
    Recording(const Recording&) = delete;
    Recording& operator=(const Recording&) = delete;

    void run(const std::stop_token& stop, const std::atomic<double>& scaling) {
        std::size_t filled = 0;
        while (!stop.stop_requested()) {
            // A read may bring less than asked for, so the next one goes on behind it: with a
            // block of 320 bytes and 200 read, room for 120 is left.
            const int read = microphone_->read(std::span(block_).subspan(filled));
            if (read < 0) {
                QZ_LOG(kLog, LogLevel::Error, "the microphone is gone\n");
                return;
            }
            filled += static_cast<std::size_t>(read);
            // A block that is full when the stop is seen here is dropped, as is a part of one, so
            // no callback follows for it.
            if (filled < block_.size() || stop.stop_requested()) continue;
            filled = 0;
            process(scaling);
        }
    }

private:
    void process(double factor) {
        // Samples of 8 bits lie around 128 here.
        const auto changeSign = [this] {
            if (format_.bits != 8) return;
            for (std::uint8_t& byte : block_) byte ^= 0x80;
        };
        // The factor has to work on samples around zero; around 128 it would shift the sound.
        // Flipping the top bit turns 128 into 0 and 192 into 64, and the second call turns the
        // result back.
        changeSign();
        level_.Apply(block_, format_.bits, format_.channels, format_.rate, factor);
        changeSign();
        if (mode_ == ALaw || mode_ == MuLaw)
            encode();
        else
            function_(block_.data(), static_cast<int>(block_.size()), user_);
    }

    void encode() {
        if (!package_) return;
        const std::vector<std::uint8_t>* samples = &block_;
        if (format_.bits == 8) {
            wide_.clear();
            // The encoder gets 16 bits a sample, so the 8 bits become the high byte: 192 gives the
            // bytes 0 and 0x40, which is 16384, or (192 - 128) * 256.
            for (const std::uint8_t byte : block_)
                wide_.insert(wide_.end(), {0, static_cast<std::uint8_t>(byte ^ 0x80)});
            samples = &wide_;
        }
        // One code a sample: a block of 320 bytes gives 160 codes at 16 bits, and 320 at 8 bits
        // after widening.
        codes_.resize(samples->size() / 2);
        int length = 0;
        (mode_ == ALaw ? codecs::encodeALaw : codecs::encodeMuLaw)(
            samples->data(), codes_.data(), static_cast<int>(samples->size()), &length);
        SGFrameInfo frame;
        frame.type = FrameType::Audio;
        frame.encodeType = mode_ == ALaw ? AudioCodec::G711a : AudioCodec::G711uOther;
        frame.payload = codes_.data();
        frame.payloadLength = length;
        frame.sampleRate = format_.rate;
        frame.bitsPerSample = format_.bits;
        frame.channels = 1;
        SG_InputFrame(package_, &frame);
    }

    const std::unique_ptr<platform::WaveIn> microphone_;
    const platform::WaveFormat format_;
    const CallBack function_;
    const int mode_;
    const std::intptr_t user_;
    std::vector<std::uint8_t> block_;
    CSoundLevel level_;
    std::vector<std::uint8_t> wide_;
    std::vector<std::uint8_t> codes_;
    SGHandle package_ = nullptr;
};

CAudioRecorder& CAudioRecorder::GetInstance() {
    static CAudioRecorder recorder;
    return recorder;
}

int CAudioRecorder::Start(CallBack function, int bits, int sampleRate, int length, int mode,
                          std::intptr_t user) {
    if (!function) return failWith(VEXO_ERROR_ARGUMENT);
    const std::lock_guard lock(mutex_);
    if (thread_.joinable()) {
        QZ_LOG(kLog, LogLevel::Error, "m_nRecordState != RECORD_STATE_STOP\n");
        return failWith(VEXO_ERROR_CAPTURE_START);
    }
    const platform::WaveFormat format{.rate = sampleRate, .channels = 1, .bits = bits};
    auto microphone = platform::openWaveIn(format);
    if (!microphone) {
        QZ_LOG(kLog, LogLevel::Error, "OpenDevice Failed!\n");
        return failWith(VEXO_ERROR_CAPTURE_START);
    }
    // Blocks hold whole samples: at 16 bits 1001 becomes 1000, while 5000 is first cut to 4096.
    length = std::clamp(length, kShortestBlock, kLongestBlock) / format.frameBytes() * format.frameBytes();
    auto recording = std::make_unique<Recording>(std::move(microphone), format, function, length, mode, user);
    thread_ = std::jthread([this, recording = std::move(recording)](const std::stop_token& stop) {
        recording->run(stop, scaling_);
    });
    return 1;
}

int CAudioRecorder::Stop() {
    std::jthread thread;
    {
        // The lock is let go before the thread is joined: a callback that calls Start or Stop
        // meanwhile would otherwise wait for the lock while this call waits for the callback.
        const std::lock_guard lock(mutex_);
        thread = std::move(thread_);
    }
    // Does nothing when no recording was started. Unless the thread is detached below, its
    // destructor joins it on return.
    thread.request_stop();
    // Where its own callback stops the recording, the thread ends behind that.
    if (thread.get_id() == std::this_thread::get_id()) thread.detach();
    return 1;
}

int CAudioRecorder::SpeechChange(int start, int pitch, int quick) {
    if (pitch != pitch_ || quick != quick_) QZ_LOG(kLog, LogLevel::Debug, "Speech change reset\n");
    start_ = start;
    pitch_ = pitch;
    quick_ = quick;
    return 1;
}

int CAudioRecorder::SetAudioRecScaling(double factor) {
    scaling_ = factor;
    return 1;
}

int CAudioRecorder::GetAudioRecScaling(double* factor) const {
    *factor = scaling_;
    return 1;
}

}  // namespace qzplay
