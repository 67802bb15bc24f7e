/*
 * Feeds a CNetStreamSource with the bytes of one recorded clip and checks what it hands on. Player
 * is both ends of that: push fills the source, whose callbacks note frames, bytes, ends and resets
 * under one mutex and signal a condition variable for the waiting test. While a test holds the
 * player, DealFrame doesn't return, so the source fills up as it would behind a slow play.
 */
#include "qzplay/Src/NetSource/NetStreamSource.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <random>
#include <span>
#include <thread>
#include <vector>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

using namespace qzplay;

namespace {

using Bytes = std::vector<std::uint8_t>;

// Stands in for a play graph: takes every frame, or holds them up.
class Player : public INetFrame {
public:
    struct Frame {
        int type, number, mode, direction;
        Bytes payload;
        bool operator==(const Frame&) const = default;
    };

    Player() : source(7, *this) {}
    // A delivery that is still held up must be let go first: nobody could release it once the test
    // is over.
    ~Player() override {
        hold(false);
        source.Close();
    }

    // Notes the frame before it waits, so a test can see the one that is held up. The wait gives
    // the mutex free, so meanwhile the other callbacks and the test can lock it.
    int DealFrame(int direction, FrameNode& node, int mode) override {
        const SP_FRAME_INFO& frame = node.frame;
        std::unique_lock lock(mutex);
        playDelay = 40'000;
        frames.push_back({frame.type, node.number, mode, direction,
                          Bytes(frame.payload, frame.payload + frame.payloadLength)});
        changed.notify_all();
        changed.wait(lock, [this] { return !held; });
        return 0;
    }
    void OnRawData(const std::uint8_t*, int length) override {
        change([&] { rawBytes += length; });
    }
    void OnFrameCame(const SP_FRAME_INFO& frame) override {
        if (frame.type == FrameType::Video) change([&] { ++picturesCame; });
    }
    void OnFlush(int direction, FrameNode&, int) override {
        change([&] { ends.push_back(direction); });
    }
    // Drops the frames but not `ends`: after a jump taken() has what came since, while the ends
    // count on through the whole test.
    void Reset() override {
        change([&] {
            ++resets;
            frames.clear();
        });
    }
    void FlushDecoders() override {}
    void FlushFrame(int, int) override {}
    int GetPlayDelay() override { return playDelay; }
    void OnSourceLow(int remaining) override {
        change([&] { lows.push_back(remaining); });
    }

    // The condition runs with the mutex locked, so it reads the members directly; taken() or now()
    // in it would lock the mutex a second time. What no callback signals is awaited with
    // testkit::waitFor instead.
    bool waitFor(const std::function<bool()>& condition) {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::seconds(60), condition);
    }
    // A copy of a member: the source may be telling more of it.
    template <typename Member>
    Member now(const Member& member) {
        const std::lock_guard lock(mutex);
        return member;
    }
    std::vector<Frame> taken() { return now(frames); }
    bool waitForFrames(std::size_t count) {
        return waitFor([&] { return frames.size() >= count; });
    }
    void hold(bool on) {
        change([&] { held = on; });
    }
    int push(std::span<const std::uint8_t> bytes) {
        return source.InputData(bytes.data(), static_cast<int>(bytes.size()));
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Frame> frames;
    std::int64_t rawBytes = 0;
    int picturesCame = 0;
    std::vector<int> ends, lows;
    std::atomic<int> resets = 0;
    bool held = false;
    std::atomic<int> playDelay = 0;

    // Stands last, so that the members its callbacks use are built before it and destroyed after
    // it.
    CNetStreamSource source;

private:
    void change(const std::function<void()>& what) {
        {
            const std::lock_guard lock(mutex);
            what();
        }
        changed.notify_all();
    }
};

// 100 pictures, a key frame each second, and as many pieces of sound.
const Bytes& record() {
    static const Bytes bytes = testkit::readFile(testkit::clip("plain.zav"));
    return bytes;
}

std::vector<int> numbers(const std::vector<Player::Frame>& frames) {
    std::vector<int> found;
    for (const auto& frame : frames)
        if (frame.type == FrameType::Video) found.push_back(frame.number);
    return found;
}

std::vector<int> range(int from, int to) {
    std::vector<int> all;
    for (int i = from; i <= to; ++i) all.push_back(i);
    return all;
}

}  // namespace

TEST(NetStreamSource, DeliversTheSameHoweverItIsPushed) {
    std::vector<std::vector<Player::Frame>> results;
    // In one piece, the whole clip comes before Start. In pieces of 777 bytes, Start is called
    // again with each piece from the middle on and has to bear that.
    for (const std::size_t piece : {record().size(), std::size_t{777}}) {
        Player player;
        EXPECT_EQ(player.push(record()), 0);  // not open
        ASSERT_EQ(player.source.Open(0), 1);
        // Bytes may come before play starts.
        for (std::size_t at = 0; at < record().size(); at += piece) {
            if (at > record().size() / 2) player.source.Start();
            ASSERT_EQ(player.push(std::span(record()).subspan(at, std::min(piece, record().size() - at))), 1);
        }
        ASSERT_EQ(player.source.Start(), 1);
        // With 0, Flush marks the end behind what is held. OnFlush tells when play gets there, so
        // by then the frames are complete.
        EXPECT_EQ(player.source.SetInt32(PropertyId::Flush, 0), 1);
        ASSERT_TRUE(player.waitFor([&] { return !player.ends.empty(); }));
        results.push_back(player.taken());
        EXPECT_EQ(numbers(results.back()), range(0, 99));
        EXPECT_EQ(results.back().size(), 200u);
        EXPECT_EQ(player.now(player.rawBytes), static_cast<std::int64_t>(record().size()));
        EXPECT_EQ(player.source.GetBufferSize(), 0);
    }
    EXPECT_EQ(results[0], results[1]);
}

TEST(NetStreamSource, RefusesWhatItCantHoldAndLosesNothing) {
    Player player;
    constexpr int kLimit = 40'000;
    ASSERT_EQ(player.source.Open(kLimit), 1);
    ASSERT_EQ(player.source.Start(), 1);
    player.hold(true);
    std::span<const std::uint8_t> rest = record();
    int refusals = 0;
    while (!rest.empty()) {
        const auto piece = rest.first(std::min<std::size_t>(rest.size(), 1000));
        // `rest` moves on just by what was taken, so a refused piece is pushed again whole.
        if (player.push(piece)) {
            rest = rest.subspan(piece.size());
            EXPECT_LT(player.source.GetBufferSize(), 2 * kLimit);
            continue;
        }
        EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_BUFFER_FULL);
        // The callback tells when there is room.
        player.hold(false);
        ++refusals;
        // `lows` isn't cleared, so its size must reach the number of refusals. The last call must
        // tell of less than 10'000 bytes, a quarter of the limit.
        ASSERT_TRUE(player.waitFor([&] { return player.lows.size() >= static_cast<std::size_t>(refusals); }));
        EXPECT_LT(player.now(player.lows).back(), kLimit / 4);
        player.hold(true);
    }
    player.hold(false);
    EXPECT_GT(refusals, 0);
    player.source.SetInt32(PropertyId::Flush, 0);
    ASSERT_TRUE(player.waitFor([&] { return !player.ends.empty(); }));
    EXPECT_EQ(numbers(player.taken()), range(0, 99));
}

// Play stands still meanwhile. What it leaves out takes no memory, and behind that it begins with a key
// frame.
TEST(NetStreamSource, TakesAllThatIsRecorded) {
    using Use = CNetStreamSource::Use;
    constexpr int kLimit = 40'000, kLargestFrame = 40'000;
    for (const Use use : {Use::PlayAndRecord, Use::Record}) {
        Player player;
        ASSERT_EQ(player.source.Open(kLimit), 1);
        ASSERT_EQ(player.source.Start(), 1);
        player.hold(true);
        const auto push = [&](std::span<const std::uint8_t> bytes, Use whose) {
            return player.source.InputData(bytes.data(), static_cast<int>(bytes.size()), whose);
        };
        ASSERT_EQ(push(std::span(record()).first(5'000), Use::PlayAndRecord), 1);
        for (int round = 1; round <= 5; ++round) {
            ASSERT_EQ(push(record(), use), 1);
            // OnFrameCame reports pictures though play is held up. The 5'000 bytes before may add
            // some, hence "at least".
            ASSERT_TRUE(player.waitFor([&] { return player.picturesCame >= 100 * round; }));
            EXPECT_TRUE(testkit::waitFor([&] { return !player.source.IsParsing(); }));
            EXPECT_LT(player.source.GetBufferSize(), kLimit + kLargestFrame);
        }
        player.hold(false);
        ASSERT_TRUE(testkit::waitFor([&] { return !player.source.HasMore(); }));
        const std::size_t before = player.taken().size();
        // The five rounds brought 1000 frames; fewer than 200 may reach play, as the others were
        // left out.
        EXPECT_LT(before, 200u);
        ASSERT_EQ(push(record(), Use::Play), 1);
        ASSERT_TRUE(player.waitFor([&] { return player.frames.size() > before + 50; }));
        const auto frames = player.taken();
        const auto next = std::find_if(
            frames.begin() + static_cast<std::ptrdiff_t>(before), frames.end(),
            [](const auto& frame) { return frame.type == FrameType::Video && !frame.payload.empty(); });
        ASSERT_NE(next, frames.end());
        EXPECT_GT(next->payload.size(), 2'000u) << "a key frame";
    }
}

TEST(NetStreamSource, GathersTimeBeforeARealTimeStreamPlays) {
    Player player;
    ASSERT_EQ(player.source.Open(0), 1);
    player.source.SetStartTime(INT32_MAX);  // without more, the wait is as long
    ASSERT_EQ(player.source.Start(), 1);
    // These bytes must hold more than 2.5 of the clip's 4 seconds, or the loop below wouldn't end.
    const std::size_t most = record().size() * 3 / 4;
    ASSERT_EQ(player.push(std::span(record()).first(most)), 1);
    while (player.source.GetDelayTime() < 2'500'000) std::this_thread::yield();
    EXPECT_GT(player.source.GetAudioFrameCount(), 50);
    EXPECT_FALSE(player.source.IsReady());
    // At 40'000 µs a picture, 97 make 3'880'000 and 98 make 3'920'000, so almost the whole clip
    // has to come before play begins.
    player.source.SetStartTime(3'900'000);  // 98 pictures
    ASSERT_EQ(player.push(std::span(record()).subspan(most)), 1);
    ASSERT_TRUE(player.waitForFrames(200));
    EXPECT_EQ(player.taken()[0].number, 0);
}

TEST(NetStreamSource, PlaysAStreamThatPausesBeforeTheTimeIsGathered) {
    Player player;
    ASSERT_EQ(player.source.Open(0), 1);
    // That is five pictures of 40'000 µs. No more bytes follow the 5'000 of a round, so the frames
    // have to come without further input.
    player.source.SetStartTime(200'000);
    ASSERT_EQ(player.source.Start(), 1);
    for (const std::size_t count : {1u, 2u}) {
        // DealFrame sets it to 40'000, so it has to be put back for the second round.
        player.playDelay = 0;
        player.source.ClearBuffer();
        ASSERT_EQ(player.push(std::span(record()).first(5'000)), 1);
        EXPECT_TRUE(player.waitForFrames(count));
    }
}

TEST(NetStreamSource, GoesBackInAFileStream) {
    Player player;
    // Mode 1 lets play go back over what was played. Without it SetDirection refuses to go
    // backward, as ForgetsWhatItHolds shows.
    player.source.SetOpenMode(1);
    ASSERT_EQ(player.source.Open(0), 1);
    ASSERT_EQ(player.source.Start(), 1);
    ASSERT_EQ(player.push(record()), 1);
    ASSERT_TRUE(player.waitForFrames(200));

    // Waits for one more reset than before the jump: Reset clears the frames, so the result holds
    // none from earlier. `ends` is the total since the test began.
    const auto playFrom = [&](const std::function<int()>& seek, std::size_t ends) {
        const int resets = player.resets;
        EXPECT_EQ(seek(), 1);
        EXPECT_TRUE(player.waitFor([&] { return player.resets > resets && player.ends.size() >= ends; }));
        return player.taken();
    };
    // Key frames are 0, 25, 50 and 75. Picture 60 needs its group from 50 on; then the earlier
    // groups come, newest first, each forward in itself as decoding needs it.
    const auto back = playFrom([&] { return player.source.SetDirection(PlayDirection::Backward, 60); }, 1);
    std::vector<int> want = range(50, 60);
    for (const auto& group : {range(25, 49), range(0, 24)})
        want.insert(want.end(), group.begin(), group.end());
    EXPECT_EQ(numbers(back), want);
    EXPECT_EQ(back.back().direction, PlayDirection::Backward);
    EXPECT_EQ(player.now(player.ends), std::vector{int{PlayDirection::Backward}});

    // Marks the end behind picture 99. The two forward jumps below run into this one mark, which
    // brings the second and third entry of `ends`.
    player.source.SetInt32(PropertyId::Flush, 0);
    const auto on = playFrom([&] { return player.source.SetDirection(PlayDirection::Forward, 30); }, 2);
    EXPECT_EQ(numbers(on), range(25, 99));
    for (const auto& frame : on) {
        if (frame.type != FrameType::Video) continue;
        // Decoding must begin at key frame 25: 25 to 29 are just decoded, 30 is the target, 31 to
        // 99 are played.
        EXPECT_EQ(frame.mode, frame.number < 30    ? FrameMode::Decode
                              : frame.number == 30 ? FrameMode::Target
                                                   : FrameMode::Play);
    }
    EXPECT_EQ(player.source.SeekByFrame(500), 0);
    // In ms: 3950 / 40 gives picture 98, whose group begins with key frame 75.
    EXPECT_EQ(numbers(playFrom([&] { return player.source.SeekByTime(3950); }, 3)), range(75, 99));

    // Nothing is left to go back to.
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Backward, 80), 1);
    player.source.ClearBuffer();
    ASSERT_EQ(player.push(record()), 1);
    player.source.SetInt32(PropertyId::Flush, 0);
    // The clip came again, but picture 80 went with the buffer, so going back is refused.
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Backward, 80), 0);
    const int resets = player.resets;
    // Forward is granted without picture 80: play takes up what was pushed since, 200 frames.
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Forward, 80), 1);
    ASSERT_TRUE(player.waitFor([&] { return player.resets > resets; }));
    ASSERT_TRUE(player.waitForFrames(200));
}

TEST(NetStreamSource, ForgetsWhatItHolds) {
    Player player;
    ASSERT_EQ(player.source.Open(0), 1);
    ASSERT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Backward, 0), 0);  // no file stream
    player.hold(true);
    ASSERT_EQ(player.push(record()), 1);
    ASSERT_TRUE(player.waitForFrames(1));
    // With 1, Flush drops what is held. The buffer is empty at once, though DealFrame still hangs
    // on its frame; the reset is awaited after that is let go.
    EXPECT_EQ(player.source.SetInt32(PropertyId::Flush, 1), 1);
    EXPECT_EQ(player.source.GetBufferSize(), 0);
    player.hold(false);
    ASSERT_TRUE(player.waitFor([&] { return player.resets == 1; }));
    // From the middle of a frame on, within a group of pictures.
    ASSERT_EQ(player.push(std::span(record()).subspan(record().size() / 2 + 1)), 1);
    ASSERT_TRUE(player.waitForFrames(50));
    const auto pictures = numbers(player.taken());
    EXPECT_EQ(pictures, range(pictures[0], pictures[0] + static_cast<int>(pictures.size()) - 1));

    ASSERT_EQ(player.push(record()), 1);
    player.source.Stop();
    EXPECT_EQ(player.source.GetBufferSize(), 0);
}

// One thread pushes while another makes 10'000 calls in mixed order. Apart from the two gauges,
// the test checks that it gets to its end: a deadlock or a crash would show here.
TEST(NetStreamSource, TakesCallsFromEverySide) {
    Player player;
    player.source.SetOpenMode(1);
    ASSERT_EQ(player.source.Open(50'000), 1);
    ASSERT_EQ(player.source.Start(), 1);
    // Declared after the player, so it is stopped and joined before the source goes away.
    std::jthread pushing([&](const std::stop_token& stop) {
        // Starts anew short of the clip's end, so that 3'000 bytes are left from `at` on. Refused
        // pieces aren't pushed again, so the source has to cope with gaps.
        for (std::size_t at = 0; !stop.stop_requested(); at = (at + 3'000) % (record().size() - 3'000))
            player.push(std::span(record()).subspan(at, 3'000));
    });
    std::mt19937 random(1);
    for (int i = 0; i < 10'000; ++i) {
        const int value = static_cast<int>(random() % 100);
        switch (random() % 6) {
            case 0:
                player.source.SetDirection(value % 2, player.source.GetAudioFrameCount() + value);
                break;
            case 1:
                player.source.SeekByTime(value * 40);
                break;
            case 2:
                player.source.ClearBuffer();
                break;
            case 3:
                player.source.SetInt32(PropertyId::Flush, value % 2);
                break;
            case 4:
                player.source.SetDecryptKey("0123456789abcdef", 16);
                break;
            default:
                EXPECT_GE(player.source.GetBufferSize(), 0);
                EXPECT_GE(player.source.GetDelayTime(), 0);
        }
    }
}
