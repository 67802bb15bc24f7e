#include "platform/sound.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/soundcard.h"

namespace platform {
namespace {

using namespace std::chrono_literals;

std::atomic<int> processVolume = kFullVolume;

// Blocks on their way to a card. A thread hands them over; it sleeps while the card has enough.
class CardQueue final : public WaveOut {
public:
    CardQueue(std::unique_ptr<SoundCard> card, const WaveFormat& format)
        : format_(format), card_(std::move(card)), thread_([this](std::stop_token stop) { run(stop); }) {}

    Written write(std::span<const std::uint8_t> data) override {
        const std::size_t frame = static_cast<std::size_t>(format_.frameBytes());
        const std::size_t length = std::min<std::size_t>(data.size(), kBlockBytes) / frame * frame;
        if (length == 0) return Written::Yes;
        {
            const std::lock_guard lock(mutex_);
            if (lost_) return Written::Lost;
            if (queued_ == blocks_.size()) return Written::Full;
            Block& block = blocks_[(first_ + queued_) % blocks_.size()];
            std::memcpy(block.bytes.data(), data.data(), length);
            block.length = length;
            queuedBytes_ += length;
            ++queued_;
        }
        changed_.notify_one();
        return Written::Yes;
    }

    void reset() override {
        const std::lock_guard lock(mutex_);
        card_->drop();
        forget();
        taken_ = 0;
    }

    void pause(bool on) override {
        {
            const std::lock_guard lock(mutex_);
            if (on == paused_) return;
            paused_ = on;
            if (on) takeBack();
        }
        changed_.notify_one();
    }

    std::int64_t position() const override {
        const std::lock_guard lock(mutex_);
        return std::max<std::int64_t>(taken_ - card_->delay(), 0) * format_.frameBytes();
    }

private:
    struct Block {
        std::array<std::uint8_t, kBlockBytes> bytes;
        std::size_t length;
    };

    bool hasSound() const { return queued_ > 0 || !samples_.empty(); }

    void run(const std::stop_token& stop) {
        std::unique_lock lock(mutex_);
        while (changed_.wait(lock, stop, [this] { return !paused_ && hasSound(); }) &&
               !stop.stop_requested()) {
            if (dry_ && card_->delay() == 0) {
                // Sound that comes just in time would break off again and again: let some gather first.
                const auto enough = static_cast<std::size_t>(format_.rate * format_.frameBytes() / 16);
                changed_.wait_for(lock, stop, 20ms, [&] { return queuedBytes_ >= enough; });
                if (paused_ || !hasSound()) continue;
                card_->resume();
            }
            dry_ = feed();
            if (dry_) continue;
            // Until about half of the card's own buffer is played. The delay alone may be that of a long way
            // behind it, to wireless headphones for example.
            const std::chrono::milliseconds delay(1000LL * card_->delay() / format_.rate);
            const auto pause = std::clamp<std::chrono::milliseconds>(delay / 2, 5ms, 40ms);
            changed_.wait_for(lock, stop, pause, [this] { return paused_ || !hasSound(); });
        }
    }

    // Until the card is full. True when nothing is left.
    bool feed() {
        int taken = 1;
        while (taken > 0 && hasSound()) {
            if (samples_.empty()) takeBlock();
            taken = card_->write(samples_.data(), static_cast<int>(std::ssize(samples_) / format_.channels));
            if (taken < 0) {
                lost_ = true;
                forget();
                break;
            }
            taken_ += taken;
            const auto end = samples_.begin() + std::ptrdiff_t{taken} * format_.channels;
            handed_.insert(handed_.end(), samples_.begin(), end);
            samples_.erase(samples_.begin(), end);
        }
        handed_.erase(handed_.begin(), newest(card_->delay()));
        return !hasSound();
    }

    std::vector<std::int16_t>::iterator newest(int frames) {
        return handed_.end() - std::min(std::ptrdiff_t{frames} * format_.channels, std::ssize(handed_));
    }

    // All that the card has not played yet.
    void takeBack() {
        const auto from = newest(card_->drop());
        taken_ -= (handed_.end() - from) / format_.channels;
        samples_.insert(samples_.begin(), from, handed_.end());
        handed_.clear();
        dry_ = true;
    }

    void forget() {
        samples_.clear();
        handed_.clear();
        queued_ = queuedBytes_ = 0;
        dry_ = true;
    }

    void takeBlock() {
        const Block& block = blocks_[first_];
        queuedBytes_ -= block.length;
        first_ = (first_ + 1) % blocks_.size();
        --queued_;

        const std::uint8_t* const bytes = block.bytes.data();
        if (format_.bits == 8) {
            samples_.resize(block.length);
            std::transform(bytes, bytes + block.length, samples_.begin(),
                           [](std::uint8_t byte) { return static_cast<std::int16_t>(byte << 8); });
        } else {
            samples_.resize(block.length / 2);
            std::memcpy(samples_.data(), bytes, samples_.size() * 2);
        }
        applyVolume();
    }

    void applyVolume() {
        const int wanted = processVolume;
        if (volume_ == kFullVolume && wanted == kFullVolume) return;
        // Over a hundredth of a second: a jump would click.
        const int step = kFullVolume * 100 / format_.rate + 1;
        const std::size_t channels = static_cast<std::size_t>(format_.channels);
        for (std::size_t at = 0; at + channels <= samples_.size(); at += channels) {
            volume_ += std::clamp(wanted - volume_, -step, step);
            for (std::size_t i = at; i < at + channels; ++i)
                samples_[i] = static_cast<std::int16_t>(samples_[i] * volume_ / kFullVolume);
        }
    }

    const WaveFormat format_;

    mutable std::mutex mutex_;  // guards all below
    std::condition_variable_any changed_;
    std::unique_ptr<SoundCard> card_;
    std::vector<Block> blocks_ = std::vector<Block>(kBlocks);
    std::size_t first_ = 0;
    std::size_t queued_ = 0;
    std::size_t queuedBytes_ = 0;
    std::vector<std::int16_t> samples_;  // next for the card
    std::vector<std::int16_t> handed_;   // the last that it took: all that is not heard yet, and perhaps more
    std::int64_t taken_ = 0;             // frames, since the last reset
    int volume_ = processVolume;
    bool dry_ = true;  // the card got all there was
    bool paused_ = false;
    bool lost_ = false;

    std::jthread thread_;
};

}  // namespace

std::unique_ptr<WaveOut> openWaveOut(const WaveFormat& format) {
    const bool possible = format.rate >= 1000 && format.rate <= 384'000 && format.channels >= 1 &&
                          format.channels <= 8 && (format.bits == 8 || format.bits == 16);
    if (!possible) return nullptr;

    const char* const chosen = std::getenv("VAULTINE_SOUND");
    const std::string device = chosen && *chosen ? chosen : "default";
    const std::string virtualDevice = "virtual";
    std::unique_ptr<SoundCard> card;
    if (device == virtualDevice)
        card = openVirtualCard({}, format.rate, format.channels);
    else if (device.starts_with(virtualDevice + ':'))
        card = openVirtualCard(device.substr(virtualDevice.size() + 1), format.rate, format.channels);
    else
        card = openAlsaCard(device, format.rate, format.channels);
    return card ? std::make_unique<CardQueue>(std::move(card), format) : nullptr;
}

void setSoundVolume(int volume) { processVolume = std::clamp(volume, 0, kFullVolume); }
int soundVolume() { return processVolume; }

}  // namespace platform
