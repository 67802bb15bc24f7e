#include "platform/sound.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/heardframes.h"
#include "platform/soundcard.h"

namespace platform {
namespace {

using namespace std::chrono_literals;

std::atomic<int> processVolume = kFullVolume;

template <typename Call>
auto outside(std::unique_lock<std::mutex>& lock, Call call) {
    struct Relock {
        std::unique_lock<std::mutex>& lock;
        ~Relock() { lock.lock(); }
    };
    lock.unlock();
    const Relock relock{lock};
    return call();
}

// Blocks on their way to a card. A thread of its own opens the card, hands them over and sleeps while the
// card has enough. It alone calls the card, under no lock: where a sound server hangs, such a call can take
// for ever.
class CardQueue {
public:
    using Open = std::function<std::unique_ptr<SoundCard>()>;

    CardQueue(const WaveFormat& format, std::int64_t patience)
        : format_(format), heard_(format.rate, patience) {}

    WaveOut::Written write(std::span<const std::uint8_t> data) {
        const std::size_t frame = static_cast<std::size_t>(format_.frameBytes());
        const std::size_t length = std::min<std::size_t>(data.size(), WaveOut::kBlockBytes) / frame * frame;
        if (length == 0) return WaveOut::Written::Yes;
        {
            const std::lock_guard lock(mutex_);
            if (lost_) return WaveOut::Written::Lost;
            if (queued_ == blocks_.size()) return WaveOut::Written::Full;
            Block& block = blocks_[(first_ + queued_) % blocks_.size()];
            std::memcpy(block.bytes.data(), data.data(), length);
            block.length = length;
            queuedBytes_ += length;
            ++queued_;
            heard_.Write(static_cast<std::int64_t>(length / frame), microseconds());
        }
        changed_.notify_all();
        return WaveOut::Written::Yes;
    }

    void reset() {
        {
            const std::lock_guard lock(mutex_);
            queued_ = queuedBytes_ = 0;
            ++resets_;
            heard_.Reset(microseconds());
        }
        changed_.notify_all();
    }

    void pause(bool on) {
        {
            const std::lock_guard lock(mutex_);
            if (on == paused_) return;
            paused_ = on;
            heard_.Hold(on, microseconds());
        }
        changed_.notify_all();
    }

    std::int64_t position() const {
        const std::lock_guard lock(mutex_);
        return heard_.At(microseconds()) * format_.frameBytes();
    }

    // False when there is none. A card that takes too long may still come.
    bool awaitCard(std::chrono::milliseconds longest) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, longest, [this] { return isOpen_ || lost_; });
        return !lost_;
    }
    void close(std::chrono::milliseconds longest) {
        std::unique_lock lock(mutex_);
        closing_ = true;
        changed_.notify_all();
        if (!changed_.wait_for(lock, longest, [this] { return hasEnded_; })) isLeftAlone_ = ++hanging_ > 0;
    }
    // Whether a card was left alone, and still hasn't answered.
    static bool hangs() { return hanging_ > 0; }

    void run(const Open& open) {
        card_ = open();
        std::unique_lock lock(mutex_);
        (card_ ? isOpen_ : lost_) = true;
        changed_.notify_all();
        while (!closing_ && !lost_) {
            if (obeyed_ != resets_) {
                forget(lock);
            } else if (isHeld_ != paused_) {
                isHeld_ = paused_;
                if (isHeld_) takeBack(lock);
            } else if (isHeld_ || !(hasSound() || cardHas_ > 0)) {
                changed_.wait(lock, [this] { return isWanted() || (!isHeld_ && hasSound()); });
            } else if (heard_.StandsStill(microseconds())) {
                passBy(lock);
            } else {
                play(lock);
            }
        }
        outside(lock, [this] { card_.reset(); });
        hasEnded_ = true;
        if (isLeftAlone_) --hanging_;
        changed_.notify_all();
    }

private:
    struct Block {
        std::array<std::uint8_t, WaveOut::kBlockBytes> bytes;
        std::size_t length;
    };
    using Lock = std::unique_lock<std::mutex>;

    bool hasSound() const { return queued_ > 0 || !samples_.empty(); }
    bool isWanted() const { return closing_ || obeyed_ != resets_ || isHeld_ != paused_; }
    std::int64_t framesOf(std::size_t samples) const {
        return static_cast<std::int64_t>(samples) / format_.channels;
    }

    void play(Lock& lock) {
        const bool begins = dry_ && outside(lock, [this] { return card_->delay(); }) == 0;
        if (begins) {
            // Sound that comes just in time would break off again and again: let some gather first.
            const auto enough = static_cast<std::size_t>(format_.rate * format_.frameBytes() / 16);
            changed_.wait_for(lock, 20ms, [&] { return isWanted() || queuedBytes_ >= enough; });
            cardHas_ = 0;
            if (isWanted() || !hasSound()) return;
            outside(lock, [this] { card_->resume(); });
        }
        feed(lock);
        if (isWanted() || lost_) return;
        if (begins) heard_.Start(taken_, microseconds());
        cardHas_ = outside(lock, [this] { return card_->delay(); });
        if (isWanted()) return;
        heard_.Tell(std::max<std::int64_t>(taken_ - cardHas_, 0), taken_, microseconds());
        handed_.erase(handed_.begin(), newest(cardHas_));
        dry_ = !hasSound();
        // Until about half of the card's own buffer is played. The delay alone may be that of a long way
        // behind it, to wireless headphones for example.
        const std::chrono::milliseconds delay(1000LL * cardHas_ / format_.rate);
        const auto pause = std::clamp<std::chrono::milliseconds>(delay / 2, 5ms, 40ms);
        changed_.wait_for(lock, pause, [this] { return isWanted() || (dry_ && hasSound()); });
    }

    // Until the card is full, or nothing is left.
    void feed(Lock& lock) {
        for (int taken = 1; taken > 0 && hasSound() && !isWanted();) {
            if (samples_.empty()) takeBlock();
            const int frames = static_cast<int>(framesOf(samples_.size()));
            taken = outside(lock, [&] { return card_->write(samples_.data(), frames); });
            if (taken < 0) {
                lost_ = true;
                return;
            }
            taken_ += taken;
            const auto end = samples_.begin() + std::ptrdiff_t{taken} * format_.channels;
            handed_.insert(handed_.end(), samples_.begin(), end);
            samples_.erase(samples_.begin(), end);
        }
    }

    // The card stands still, and what passes meanwhile isn't heard. As soon as it takes more it works again.
    // What it has is left to it: where a sound server has no real device, it would begin anew for that.
    void passBy(Lock& lock) {
        while (taken_ < heard_.At(microseconds()) && hasSound()) {
            if (samples_.empty()) takeBlock();
            const std::int64_t frames =
                std::min(heard_.At(microseconds()) - taken_, framesOf(samples_.size()));
            samples_.erase(samples_.begin(), samples_.begin() + frames * format_.channels);
            taken_ += frames;
        }
        const std::int64_t before = taken_;
        stands_ = true;
        feed(lock);
        if (taken_ > before && !isWanted()) {
            stands_ = false;
            heard_.EndStanding(microseconds());
        } else if (!lost_) {
            changed_.wait_for(lock, 40ms, [this] { return isWanted(); });
        }
    }

    std::vector<std::int16_t>::iterator newest(int frames) {
        return handed_.end() - std::min(std::ptrdiff_t{frames} * format_.channels, std::ssize(handed_));
    }

    void forget(Lock& lock) {
        obeyed_ = resets_;
        if (!stands_) outside(lock, [this] { card_->drop(); });
        samples_.clear();
        handed_.clear();
        taken_ = cardHas_ = 0;
        dry_ = true;
    }

    // All that the card has not played yet.
    void takeBack(Lock& lock) {
        if (stands_) return;
        const auto from = newest(outside(lock, [this] { return card_->drop(); }));
        taken_ -= framesOf(static_cast<std::size_t>(handed_.end() - from));
        samples_.insert(samples_.begin(), from, handed_.end());
        handed_.clear();
        cardHas_ = 0;
        dry_ = true;
        if (obeyed_ == resets_) heard_.Tell(taken_, taken_, microseconds());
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

    static inline std::atomic<int> hanging_ = 0;

    const WaveFormat format_;

    mutable std::mutex mutex_;  // guards what follows
    std::condition_variable changed_;
    std::vector<Block> blocks_ = std::vector<Block>(WaveOut::kBlocks);
    std::size_t first_ = 0;
    std::size_t queued_ = 0;
    std::size_t queuedBytes_ = 0;
    HeardFrames heard_;
    unsigned resets_ = 0;
    bool paused_ = false;
    bool isOpen_ = false;
    bool lost_ = false;
    bool closing_ = false;
    bool hasEnded_ = false;
    bool isLeftAlone_ = false;

    // Only the thread uses what follows.
    std::unique_ptr<SoundCard> card_;
    std::vector<std::int16_t> samples_;  // next for the card
    std::vector<std::int16_t> handed_;   // the last that it took: all that is not heard yet, and perhaps more
    std::int64_t taken_ = 0;             // frames, since the last reset
    int cardHas_ = 0;                    // frames, when it was asked last
    int volume_ = processVolume;
    unsigned obeyed_ = 0;  // resets
    bool isHeld_ = false;
    bool dry_ = true;      // the card got all there was
    bool stands_ = false;  // it takes nothing
};

// How devices are waited for, beyond which they are left alone.
struct Patience {
    std::chrono::milliseconds call;  // opening and closing
    std::int64_t play;               // µs, for sound that doesn't come
};
constexpr Patience kOfCards{100ms, 500'000};
constexpr Patience kOfVirtual{1h, 3'600'000'000};  // these never hang, however busy the computer is

class CardWaveOut final : public WaveOut {
public:
    CardWaveOut(std::shared_ptr<CardQueue> queue, const Patience& patience)
        : queue_(std::move(queue)), patience_(patience) {}
    ~CardWaveOut() override { queue_->close(patience_.call); }
    Written write(std::span<const std::uint8_t> block) override { return queue_->write(block); }
    void reset() override { queue_->reset(); }
    void pause(bool on) override { queue_->pause(on); }
    std::int64_t position() const override { return queue_->position(); }

private:
    const std::shared_ptr<CardQueue> queue_;
    const Patience patience_;
};

}  // namespace

std::unique_ptr<WaveOut> openWaveOut(const WaveFormat& format) {
    const bool possible = format.rate >= 1000 && format.rate <= 384'000 && format.channels >= 1 &&
                          format.channels <= 8 && (format.bits == 8 || format.bits == 16);
    if (!possible) return nullptr;

    const char* const chosen = std::getenv("VAULTINE_SOUND");
    const std::string device = chosen && *chosen ? chosen : "default";
    const std::string virtualDevice = "virtual";
    const bool isVirtual = device == virtualDevice || device.starts_with(virtualDevice + ':');
    if (!isVirtual && CardQueue::hangs()) return nullptr;
    const Patience& patience = isVirtual ? kOfVirtual : kOfCards;
    const auto queue = std::make_shared<CardQueue>(format, patience.play);
    const auto play = [=] {
        queue->run([&] {
            if (!isVirtual) return openAlsaCard(device, format.rate, format.channels);
            const std::string file = device.substr(std::min(virtualDevice.size() + 1, device.size()));
            return openVirtualCard(file, format.rate, format.channels);
        });
    };
    try {
        std::thread(play).detach();
    } catch (const std::system_error&) {
        return nullptr;  // the system has no thread to give
    }
    auto out = std::make_unique<CardWaveOut>(queue, patience);  // waits for that thread when it goes
    return queue->awaitCard(patience.call) ? std::move(out) : nullptr;
}

void setSoundVolume(int volume) { processVolume = std::clamp(volume, 0, kFullVolume); }
int soundVolume() { return processVolume; }

}  // namespace platform
