/*
 * Notes when sound and picture come, in microseconds of one test clock, so that a test can compare
 * the two. Sound goes through a render into a Device, which works out from the clock and the bytes
 * queued so far when each sample is due, and enters it in the Speaker. Pictures come through a
 * decode callback that notes when dark turns to bright. The clock waits on isDecoded(), so the
 * times don't depend on how fast the machine decodes. Clearing isPlaying ends that waiting.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "qzplay/Src/AudioRender/PcmRender.h"
#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"

namespace qzplay {

using Times = std::vector<std::int64_t>;  // µs

constexpr std::int64_t kSilence = 200'000;  // that is at least between two beeps

// What is heard when, on the clock of a test.
class Speaker {
public:
    explicit Speaker(IPlayClock& clock) : clock_(clock) {}

    // The render's devices keep a reference to this speaker, so they must be gone before it is.
    std::unique_ptr<IKWAudioRender> createRender() {
        return std::make_unique<CPcmRender>(
            [this](const platform::WaveFormat& format) { return std::make_unique<Device>(*this, format); });
    }
    // Sound is noted when it is written, so a beep can lie ahead of the clock. reset() takes such
    // beeps back.
    Times beeps() {
        std::lock_guard lock(mutex_);
        return beeps_;
    }
    // Samples that follow each other without a gap.
    struct Stretch {
        std::int64_t begin;  // µs
        std::vector<std::int16_t> samples;
    };
    std::vector<Stretch> heard() {
        std::lock_guard lock(mutex_);
        return heard_;
    }

private:
    class Device final : public platform::WaveOut {
    public:
        Device(Speaker& speaker, const platform::WaveFormat& format) : speaker_(speaker), format_(format) {}
        Written write(std::span<const std::uint8_t> block) override {
            std::lock_guard lock(speaker_.mutex_);
            // When the clock has passed the end of what was queued there was a gap, and a new
            // stretch begins now.
            if (end_ < speaker_.clock_.Now() || speaker_.heard_.empty())
                speaker_.heard_.push_back({speaker_.clock_.Now(), {}});
            end_ = std::max(end_, speaker_.clock_.Now());
            const auto step = static_cast<std::size_t>(format_.frameBytes());
            for (std::size_t at = 0; at + step <= block.size(); at += step) {
                // Low byte first. Only the first two bytes of a frame are read, so further
                // channels don't count.
                const auto sample = static_cast<std::int16_t>(block[at] | block[at + 1] << 8);
                if (std::abs(sample) > 3'000) speaker_.hear(end_ + timeOf(at));
                speaker_.heard_.back().samples.push_back(sample);
            }
            end_ += timeOf(block.size());
            written_ += static_cast<std::int64_t>(block.size());
            return Written::Yes;
        }
        void reset() override {
            std::lock_guard lock(speaker_.mutex_);
            const std::int64_t now = speaker_.clock_.Now();
            std::erase_if(speaker_.beeps_, [=](std::int64_t beep) { return beep > now; });
            // Otherwise a loud sample that was queued but never played could hide a beep soon
            // after the reset.
            speaker_.lastLoud_ = std::min(speaker_.lastLoud_, now);
            // Cuts off what the clock hasn't reached: 500'000 µs after the begin, at 8'000 Hz,
            // 4'000 samples stay.
            if (end_ > now)
                speaker_.heard_.back().samples.resize(static_cast<std::size_t>(
                    (now - speaker_.heard_.back().begin) * format_.rate / 1'000'000));
            end_ = written_ = 0;
        }
        void pause(bool) override {}
        std::int64_t position() const override {
            std::lock_guard lock(speaker_.mutex_);
            const std::int64_t left = std::max<std::int64_t>(end_ - speaker_.clock_.Now(), 0);
            // With 3'200 bytes written and 100'000 µs left, at 8'000 Hz and 2 bytes a frame, 800
            // frames are still to come: the position is 1'600. Multiplying by the frame size last
            // keeps it to whole frames.
            return written_ - left * format_.rate / 1'000'000 * format_.frameBytes();
        }

    private:
        std::int64_t timeOf(std::size_t bytes) const {
            return static_cast<std::int64_t>(bytes) / format_.frameBytes() * 1'000'000 / format_.rate;
        }

        Speaker& speaker_;
        const platform::WaveFormat format_;
        std::int64_t end_ = 0, written_ = 0;
    };

    // The caller holds the mutex. Each loud sample moves lastLoud_ on, so a long tone counts once,
    // at its start: after one at 1'000'000 the next beep must come later than 1'200'000.
    void hear(std::int64_t time) {
        if (time > lastLoud_ + kSilence) beeps_.push_back(time);
        lastLoud_ = time;
    }

    IPlayClock& clock_;
    std::mutex mutex_;
    Times beeps_;
    std::vector<Stretch> heard_;
    std::int64_t lastLoud_ = 0;
};

// Plays with sound. No picture is late for want of a fast machine, and time stands still while decoding could
// go on.
class SyncPlayer {
public:
    SyncPlayer() {
        player.clock.waitAlwaysFor([this] { return !isPlaying || isDecoded(); });
        player.graph.Properties().SetCallBack(
            CallBack::VisibleDec.number,
            reinterpret_cast<AnyFunction>(static_cast<VEXO_DecCallBack>(
                [](int, const unsigned char* data, int, const VEXO_FRAME_INFO* info, intptr_t user, int) {
                    auto& self = *reinterpret_cast<SyncPlayer*>(user);
                    // I420 begins with the brightness plane, so this is the first pixel of the
                    // eleventh row: index 3'520 at a width of 352.
                    if (info->type == VEXO_DATA_I420) self.see(data[info->width * 10] > 128);
                })),
            reinterpret_cast<std::intptr_t>(this));
        EXPECT_EQ(player.graph.Get<CPlaySound>().PlaySound(), 1);
    }
    ~SyncPlayer() {
        // Comes first, as it ends the loop in decode() and the clock's waiting, so that neither
        // holds up what follows.
        isPlaying = false;
        player.graph.Stop();
        player.graph.CloseRenders();  // they use the speaker
    }

    Times flashes() {
        std::lock_guard lock(mutex_);
        return flashes_;
    }

    // Each picture takes so long to decode, however fast the machine is.
    void decodeSlowly(std::int64_t time) {
        // Not atomic, so it is set before the callback that reads it.
        decodeTime_ = time;
        player.clock.callAt(player.clock.Now(), [this] { return player.clock.Now() + 2'000; });
        player.graph.Properties().SetCallBack(
            CallBack::Dec.number,
            reinterpret_cast<AnyFunction>(static_cast<VEXO_DecCallBack>(
                [](int, const unsigned char*, int, const VEXO_FRAME_INFO* info, intptr_t user, int) {
                    auto& self = *reinterpret_cast<SyncPlayer*>(user);
                    if (info->type == VEXO_DATA_I420) self.decode();
                })),
            reinterpret_cast<std::intptr_t>(this));
    }

    std::atomic<bool> isPlaying = true;
    GraphPlayer player{[this](int) { return speaker.createRender(); }};
    // Declared after the player, whose clock it takes.
    Speaker speaker{player.clock};

private:
    // Whether all is decoded that has come, or has room.
    bool isDecoded() {
        // decode() is waiting for the clock here. If the clock waited for it too, neither would go
        // on.
        if (player.clock.Now() < decodedAt_) return true;
        const bool isStream = player.stream.GetOpenMode() >= 0;
        const auto& source = player.graph.Get<CNetStreamSource>();
        if (isStream && source.IsParsing()) return false;
        // A stream is also done when nothing more has come; a file only when enough is decoded
        // ahead.
        return (isStream && !source.HasMore()) || player.graph.Get<CPlayMethod>().IsDecodedAhead();
    }
    void decode() {
        decodedAt_ = player.clock.Now() + decodeTime_;
        while (isPlaying && player.clock.Now() < decodedAt_)
            std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    // Only the change from dark to bright counts, so a flash that lasts several pictures is noted
    // once, at its first.
    void see(bool isBright) {
        // The picture before has made room, and the speed of a stream depends on how much waits.
        player.clock.waitUntilReady();
        std::lock_guard lock(mutex_);
        if (isBright && !wasBright_) flashes_.push_back(player.clock.Now());
        wasBright_ = isBright;
    }

    std::int64_t decodeTime_ = 0;
    std::atomic<std::int64_t> decodedAt_ = 0;
    std::mutex mutex_;
    Times flashes_;
    bool wasBright_ = false;
};

}  // namespace qzplay
