/*
 * Plays a file through a CFileStreamSource and records what comes back, for a test to wait for and
 * compare. The callbacks store their arguments by way of `change`, which holds `mutex` and then
 * wakes the waiting test; `playToEnd` and `waitForIndex` sleep in `waitFor` until their condition
 * holds. A test that reads the fields directly while the source runs needs the mutex too.
 */
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "infra/Utils/Checksum.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"

namespace qzplay {

// Stands in for a play graph: takes every frame at once and remembers it.
class Player : public IKWDataCallback, public IKWFileSourceListener {
public:
    // Keeps a checksum in place of the payload, so that whole runs can be compared with == after
    // the data is gone.
    struct Frame {
        int type, number, mode, direction, time;
        std::uint32_t checksum;
        bool operator==(const Frame&) const = default;
        friend void PrintTo(const Frame& frame, std::ostream* out) {
            *out << frame.type << ':' << frame.number << '/' << frame.mode;
        }
    };

    Player() : source(*this, *this) {}
    // Closes the source while the overrides and the fields they write to still exist.
    ~Player() override { source.Close(); }

    bool open(const std::filesystem::path& path) {
        return source.SetSourcePath(path.c_str()) == 1 && source.Open() == 1;
    }
    // What has been delivered by the end of the file, or since the last call.
    std::vector<Frame> playToEnd() {
        // Without an end within the time limit this returns what has come so far. Setting `ends`
        // back to 0 makes the next call wait for another end.
        waitFor([this] { return ends > 0; });
        const std::lock_guard lock(mutex);
        ends = 0;
        return std::exchange(frames, {});
    }
    bool waitForIndex() {
        // A result below 0 looks like none at all: the wait then runs out and gives false.
        return waitFor([this] { return indexResult >= 0; });
    }
    // The condition runs with the mutex held, so it must not lock it again. False means that 60
    // seconds went by.
    bool waitFor(const std::function<bool()>& condition) {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::seconds(60), condition);
    }

    int DealFrame(int direction, FrameNode& node, int mode) override {
        const auto& f = node.frame;
        change([&] {
            frames.push_back(
                {f.type, node.number, mode, direction, node.time, Quzon::Infra::crc32(payloadOf(f))});
            last = node;
        });
        // Called without the mutex, so the test's function may lock it or wait; the frame is
        // already recorded.
        if (onFrame) onFrame(node);
        return 0;
    }
    void OnRawData(const std::uint8_t*, int length) override {
        change([&] { rawBytes += length; });
    }
    std::optional<FrameNode> OnGroupEnd() override {
        if (!onGroupEnd) return std::nullopt;
        // Emptied before it is called, so the function may set a successor for the next group.
        return std::exchange(onGroupEnd, nullptr)();
    }
    void OnFlush(int, FrameNode& node, int) override {
        change([&] {
            ++ends;
            end = node;
        });
    }
    void Reset() override {}
    void FlushDecoders() override {}
    // Frames from before a flush are forgotten, so `playToEnd` returns just those that came after
    // the last one.
    void FlushFrame(int, int) override {
        change([&] {
            ++flushes;
            frames.clear();
        });
    }

    void OnIndexFinished(int result) override {
        change([&] { indexResult = result; });
    }
    void OnFileTime(std::uint32_t start, std::uint32_t finish) override {
        change([&] { times.push_back({start, finish}); });
    }
    void OnFramePosition(const FrameNode& node, bool isLast) override {
        change([&] {
            positions.push_back(node.position);
            detected = isLast;
        });
    }
    void OnIndexProgress(float progress) override {
        change([&] { indexProgress = progress; });
    }
    void OnPercent(int percent) override {
        change([&] { percents.push_back(percent); });
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Frame> frames;
    FrameNode last, end;
    std::int64_t rawBytes = 0;
    int ends = 0, flushes = 0, indexResult = -1;
    float indexProgress = 0;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> times;
    std::vector<std::int64_t> positions;
    std::vector<int> percents;
    bool detected = false;
    std::function<void(const FrameNode&)> onFrame;
    std::function<FrameNode()> onGroupEnd;  // once

    // Declared last: the fields its callbacks use are made before it and destroyed after it.
    CFileStreamSource source;

private:
    void change(const std::function<void()>& what) {
        {
            const std::lock_guard lock(mutex);
            what();
        }
        // After the lock is released, so that a woken thread doesn't run straight into it.
        changed.notify_all();
    }
};

}  // namespace qzplay
