#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "platform/clock.h"
#include "platform/soundcard.h"

namespace platform {
namespace {

struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Close>;

// The first of heard.wav, heard-2.wav, heard-3.wav… that does not exist yet.
File newFile(const std::filesystem::path& wanted) {
    std::filesystem::path path = wanted;
    for (int number = 2; number < 10'000; ++number) {
        if (File file(std::fopen(path.c_str(), "wbx")); file || errno != EEXIST) return file;
        path.replace_filename(wanted.stem().string() + '-' + std::to_string(number) +
                              wanted.extension().string());
    }
    return nullptr;
}

class VirtualCard final : public SoundCard {
public:
    VirtualCard(File file, int rate, int channels)
        : file_(std::move(file)), rate_(rate), channels_(static_cast<std::size_t>(channels)) {
        if (file_) writeHeader();
    }
    ~VirtualCard() override {
        play();
        if (file_ && std::fseek(file_.get(), 0, SEEK_SET) == 0) writeHeader();
    }

    void resume() override {
        // Nobody notices silence before the first sound.
        if (start_ != 0 && file_) {
            const std::vector<std::int16_t> silence(channels_);
            for (std::int64_t missing = due() - taken_; missing > 0; --missing) record(silence.data(), 1);
        }
        start_ = microseconds();
        taken_ = heard_ = 0;
    }

    int write(const std::int16_t* samples, int frames) override {
        play();
        // A real card would break off when its thread comes late. This one waits: only missing sound counts.
        if (heard_ == taken_) start_ = microseconds() - taken_ * 1'000'000 / rate_;
        const int taken = std::min(frames, std::max(rate_ / 10 - static_cast<int>(taken_ - heard_), 0));
        waiting_.insert(waiting_.end(), samples, samples + static_cast<std::size_t>(taken) * channels_);
        taken_ += taken;
        return failed_ ? -1 : taken;
    }

    int delay() override {
        play();
        return static_cast<int>(taken_ - heard_);
    }

    int drop() override {
        const int left = delay();
        waiting_.clear();
        taken_ = heard_;
        return left;
    }

private:
    // Frames whose time has come since start_.
    std::int64_t due() const { return (microseconds() - start_) * rate_ / 1'000'000; }

    void play() {
        const std::int64_t now = std::min(due(), taken_);
        if (now <= heard_) return;
        const auto frames = static_cast<std::size_t>(now - heard_);
        record(waiting_.data(), frames);
        waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<std::ptrdiff_t>(frames * channels_));
        heard_ = now;
    }

    void record(const std::int16_t* samples, std::size_t frames) {
        if (!file_) return;
        failed_ = std::fwrite(samples, 2 * channels_, frames, file_.get()) != frames || failed_;
        recorded_ += frames;
    }

    void writeHeader() {
        // Sizes have 32 bits; readers take what is beyond them from the length of the file.
        const auto frame = static_cast<std::uint32_t>(2 * channels_);
        const auto rate = static_cast<std::uint32_t>(rate_);
        const auto size = static_cast<std::uint32_t>(std::min<std::size_t>(recorded_ * frame, 0xFFFFFF00));
        const std::array<std::uint32_t, 11> header{
            0x46464952,          size + 36, 0x45564157,                       // "RIFF", what follows, "WAVE"
            0x20746D66,          16,                                          // "fmt ", what follows
            1 | frame / 2 << 16, rate,      rate * frame, frame | 16u << 16,  // PCM, channels; 16 bits
            0x61746164,          size};                                       // "data", what follows
        failed_ = std::fwrite(header.data(), sizeof(header), 1, file_.get()) != 1 || failed_;
    }

    File file_;
    const int rate_;
    const std::size_t channels_;
    std::vector<std::int16_t> waiting_;  // taken and not heard yet
    std::int64_t start_ = 0;
    std::int64_t taken_ = 0;  // frames since start_
    std::int64_t heard_ = 0;
    std::size_t recorded_ = 0;
    bool failed_ = false;
};

}  // namespace

std::unique_ptr<SoundCard> openVirtualCard(const std::string& wavFile, int rate, int channels) {
    File file;
    if (!wavFile.empty() && !(file = newFile(wavFile))) return nullptr;
    return std::make_unique<VirtualCard>(std::move(file), rate, channels);
}

}  // namespace platform
