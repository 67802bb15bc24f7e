#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <limits>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/Checksum.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"

// A play graph on a clock that never makes a picture late: time goes on when the port has nothing more to do.

namespace qzplay {

class PatientClock : public IPlayClock {
public:
    std::int64_t Now() override { return now_; }
    int Register(IPlayTimer* object) override {
        std::lock_guard lock(mutex_);
        video_ = audio_ = now_;
        thread_ = std::jthread([this, object](const std::stop_token& stop) { run(stop, *object); });
        return 0;
    }
    int Unregister(int) override {
        if (thread_.get_id() == std::this_thread::get_id()) {
            thread_.request_stop();
            thread_.detach();
        } else {
            thread_ = {};
        }
        return 1;
    }
    // For what comes from outside: `function` is called when time has got there, and gives the time at which
    // it wants to be called again. To be set before anything plays.
    void callAt(std::int64_t time, std::function<std::int64_t()> function) {
        outside_ = time;
        callOutside_ = std::move(function);
    }
    // Nothing is due and time stands still until `isReady`, which is called under no lock. To be set before
    // anything plays.
    void waitAlwaysFor(std::function<bool()> isReady) { isReady_ = std::move(isReady); }
    void waitUntilReady() const {
        while (!isReady_()) std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    // Waits until no tick is under way.
    void waitForTick() {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return !isTicking_; });
    }
    void WakeVideo(int) override { wake(video_); }
    void WakeAudio(int) override { wake(audio_); }

private:
    void wake(std::int64_t& due) {
        std::lock_guard lock(mutex_);
        due = now_;
        changed_.notify_all();
    }
    void run(const std::stop_token& stop, IPlayTimer& object) {
        std::unique_lock lock(mutex_);
        while (!stop.stop_requested()) {
            lock.unlock();
            waitUntilReady();
            lock.lock();
            std::int64_t& due = video_ <= audio_ ? video_ : audio_;
            if (due > now_) {
                // Something may still come for now.
                if (changed_.wait_for(lock, stop, std::chrono::microseconds(200),
                                      [&] { return std::min(video_, audio_) <= now_; }))
                    continue;
                if (outside_ <= due && outside_ != kNoTick) {
                    now_ = std::max<std::int64_t>(now_, outside_);
                    lock.unlock();
                    outside_ = callOutside_();
                    lock.lock();
                    continue;
                }
                if (due == kNoTick) continue;
                now_ = due;
            }
            const bool isVideo = &due == &video_;
            due = kNoTick;
            isTicking_ = true;
            lock.unlock();
            const std::int64_t next = isVideo ? object.OnVideoTick() : object.OnAudioTick();
            lock.lock();
            isTicking_ = false;
            changed_.notify_all();
            due = std::min(due, next);
        }
    }

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::atomic<std::int64_t> now_ = 5'000'000;
    std::int64_t video_ = kNoTick, audio_ = kNoTick;
    bool isTicking_ = false;
    std::int64_t outside_ = kNoTick;
    std::function<std::int64_t()> callOutside_;
    std::function<bool()> isReady_ = [] { return true; };
    std::jthread thread_;
};

class GraphPlayer {
public:
    using Sums = std::vector<std::string>;

private:
    // Before the graph, whose threads use them until it is gone.
    std::mutex mutex_;
    std::condition_variable changed_;
    Sums shown_;
    std::vector<std::int64_t> times_;
    std::vector<int> stamps_;
    int indexed_ = -1;
    bool isHeld_ = false;

public:
    explicit GraphPlayer(CAudioRender::CreateRender createSound = CreateAudioRender)
        : graph(5, clock, std::move(createSound)) {
        Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Fatal);
        set(CallBack::VisibleDec,
            [](int, const unsigned char* data, int size, const VEXO_FRAME_INFO* info, intptr_t user, int) {
                auto& self = *reinterpret_cast<GraphPlayer*>(user);
                if (info->type != VEXO_DATA_I420) return;
                self.note([&] {
                    self.shown_.push_back(Quzon::Infra::md5Hex({data, static_cast<std::size_t>(size)}));
                    self.times_.push_back(self.clock.Now());
                    self.stamps_.push_back(info->timeStamp);
                });
            });
        // Instead of the end callback, which goes by the port manager.
        set(CallBack::FileRefEx, [](int, int result, intptr_t user) {
            auto& self = *reinterpret_cast<GraphPlayer*>(user);
            self.note([&] { self.indexed_ = result; });
        });
    }
    ~GraphPlayer() { graph.Stop(); }

    template <typename Function>
    void set(CallBackId<Function> id, std::type_identity_t<Function> function) {
        graph.Properties().SetCallBack(id.number, reinterpret_cast<AnyFunction>(function),
                                       reinterpret_cast<std::intptr_t>(this));
    }

    void open(const std::filesystem::path& path) {
        ASSERT_EQ(graph.OpenFile(path.c_str()), 1);
        ASSERT_TRUE(waitFor([this] { return indexed_ == 1; }));
    }
    void play() { ASSERT_EQ(graph.Play(CPlayGraph::kNoWindowInTime), 1); }
    // The clock goes on when the decoder is ahead, however long that takes, up to the last of so many
    // pictures. To be called before anything plays.
    void awaitDecoder(std::size_t pictures) {
        clock.callAt(clock.Now(), [this, pictures] {
            constexpr std::size_t kAhead = 2;
            for (int i = 0; i < 600'000; ++i) {  // a minute at most
                const auto waiting = static_cast<std::size_t>(stream.GetBufferValue(3));
                if (times().size() + waiting >= pictures) return kNoTick;
                if (waiting >= kAhead) return clock.Now() + 20'000;
                std::this_thread::sleep_for(std::chrono::microseconds(50));
            }
            return kNoTick;
        });
    }
    // A pause alone doesn't wait for what is just being shown or heard.
    void pause() {
        position.Pause(1);
        clock.waitForTick();
    }
    // From here to `release` nothing more is decoded: between two calls of a test play could else get
    // anywhere.
    void hold() {
        note([this] { isHeld_ = true; });
        set(CallBack::Demux,
            [](int, const unsigned char*, int, VEXO_DEMUX_INFO*, const VEXO_DEMUX_INFO_EX*, intptr_t user) {
                auto& self = *reinterpret_cast<GraphPlayer*>(user);
                self.waitFor([&] { return !self.isHeld_; });
            });
    }
    void release() {
        note([this] { isHeld_ = false; });
    }

    // Waits until so many pictures have been shown since the last take.
    bool waitForPictures(std::size_t count) {
        return waitFor([&] { return shown_.size() >= count; });
    }
    bool waitForLast(const std::string& sum) {
        return waitForLastOf([&](const std::string& shown) { return shown == sum; });
    }
    template <typename Predicate>
    bool waitForLastOf(Predicate isWanted) {
        return waitFor([&] { return !shown_.empty() && isWanted(shown_.back()); });
    }
    bool waitForEnd() {
        return waitFor([&] {
            CPlayInfo::TimeInfo time;
            info.GetTimeInfo(&time);
            return time.isAtEnd;
        });
    }
    Sums take() {
        std::lock_guard lock(mutex_);
        times_.clear();
        stamps_.clear();
        return std::exchange(shown_, {});
    }
    // When they were shown.
    std::vector<std::int64_t> times() {
        std::lock_guard lock(mutex_);
        return times_;
    }
    // Those of the file, in ms.
    std::vector<int> stamps() {
        std::lock_guard lock(mutex_);
        return stamps_;
    }
    std::string last() {
        std::lock_guard lock(mutex_);
        return shown_.empty() ? "" : shown_.back();
    }

    template <typename Change>
    void note(Change change) {
        std::lock_guard lock(mutex_);
        change();
        changed_.notify_all();
    }
    template <typename Ready>
    bool waitFor(Ready isReady) {
        std::unique_lock lock(mutex_);
        for (int i = 0; i < 6000; ++i) {  // a minute
            if (isReady()) return true;
            changed_.wait_for(lock, std::chrono::milliseconds(10));
        }
        return false;
    }

    PatientClock clock;
    CPlayGraph graph;
    CPlayPosition& position = graph.Get<CPlayPosition>();
    CPlayInfo& info = graph.Get<CPlayInfo>();
    CFileIndex& index = graph.Get<CFileIndex>();
    CStreamInput& stream = graph.Get<CStreamInput>();
};

}  // namespace qzplay
