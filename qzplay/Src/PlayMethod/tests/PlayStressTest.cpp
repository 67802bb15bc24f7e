/*
 * Stress tests that drive a play method from the test thread while the timer shows pictures and a
 * third thread keeps decoding into it. A new start number travels from the test to that decoding
 * thread through a small mailbox under a mutex. Pictures end up in the screen, whose own mutex
 * guards the list that the tests count and read. When a port is torn down, the screen must have
 * every lent picture back.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "platform/clock.h"
#include "qzplay/Src/PlayMethod/tests/Player.h"

// Real time, the real play timer, and a thread that decodes as fast as it may.

namespace qzplay {
namespace {

class LivePort {
public:
    explicit LivePort(CPlayTimer& timer, BlockBudget& budget = BlockBudget::OfMachine())
        : screen(timer), method(0, &screen, timer, budget) {
        method.SetOpenMode(2);
        EXPECT_EQ(method.Start(), 1);
        // Started in the body, not the initialiser list: ended_ and mutex_ are declared after
        // source_ and must exist before decode() reads them.
        source_ = std::thread([this] { decode(); });
    }
    ~LivePort() {
        // The order matters: the decoder is joined before Clear(), so nothing new can be lent
        // between clearing and the check on lent.
        ended_ = true;
        method.Stop();
        source_.join();
        method.Clear();
        EXPECT_TRUE(screen.lent.empty()) << screen.lent.size() << " pictures never came back";
    }
    // Holds one request only: a second jump before the decoder looks replaces the first. The
    // number must not be negative, as that means no request.
    void jump(int direction, int number) {
        std::lock_guard lock(mutex_);
        direction_ = direction;
        from_ = number;
    }
    // Counts from now: with 100 shown, waitFor(30) returns at 130. There is no time limit, so play
    // must be able to go on.
    void waitFor(std::size_t pictures) {
        const auto count = [&] {
            std::lock_guard lock(screen.mutex);
            return screen.shown.size();
        };
        for (const std::size_t until = count() + pictures; count() < until;) platform::sleep(1);
    }

    Screen screen;
    CPlayMethod method;

private:
    void decode() {
        Decoder decoder(method, screen);
        while (!ended_) {
            {
                std::lock_guard lock(mutex_);
                // The exchange leaves -1 behind, so each request starts the decoder once. from_
                // begins at 0, so decoding starts there without a jump.
                if (from_ >= 0) decoder.start(direction_, std::exchange(from_, -1));
            }
            decoder.ownMemory = !decoder.ownMemory;
            if (!decoder.step() || !method.IsStarted()) std::this_thread::yield();
        }
    }

    std::thread source_;
    std::atomic<bool> ended_{false};
    std::mutex mutex_;
    int direction_ = 0;
    int from_ = 0;
};

// Compares the number read out of the picture with the one in its node; they differ if the memory
// was reused while the picture was held.
void check(const std::shared_ptr<const ShownPicture>& shown) {
    if (!shown) return;
    EXPECT_EQ(readNumber(shown->picture()), shown->node.number);
}

TEST(PlayStress, NoPictureIsLostWhateverIsAskedFor) {
    CPlayTimer timer(4);
    LivePort port(timer);
    // The fixed seed repeats the same calls in each run; only the thread timing varies.
    std::mt19937 random(1);
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    std::shared_ptr<const ShownPicture> kept;
    for (int i = 0; i < 10'000; ++i) {
        CPlayMethod& method = port.method;
        switch (pick(12)) {
            case 0:
                method.SetPause(pick(2));
                break;
            case 1:
                // Gives powers of two from 1 to 64.
                method.SetPlaySpeed(static_cast<float>(1 << pick(7)));
                break;
            case 2: {
                const int direction = pick(2);
                method.SetDirection(direction);
                method.SetPoolForDirection();
                port.jump(direction, 1000 + pick(1000));
                break;
            }
            case 3:
                method.Clear();
                port.jump(method.GetDirection(), 1000 + pick(1000));
                break;
            case 4:
                method.SetStepCount(pick(3));
                break;
            case 5:
                method.PlayOneFrame();
                break;
            case 6:
                method.RefreshSoon();
                break;
            case 7:
                // Checked again before it is let go, since many other calls may have run while it
                // was held.
                check(kept);
                kept = method.GetLastFrame();
                check(kept);
                break;
            case 8:
                // Restarts in one of 20 such picks, so about 40 times in the whole loop.
                if (pick(20) != 0) break;
                method.Stop();
                EXPECT_EQ(method.Start(), 1);
                break;
            default:
                std::this_thread::yield();
        }
    }
    check(kept);
    kept.reset();

    port.method.SetPause(0);
    port.method.SetPlaySpeed(8);
    for (const int direction : {1, 0}) {
        port.method.SetDirection(direction);
        port.jump(direction, 2000);
        port.waitFor(30);
    }
}

// There is memory for one group and a part of the next: decoding waits, and no picture is missing.
TEST(PlayStress, ReversePlayWaitsForMemory) {
    CPlayTimer timer(2);
    BlockBudget none(0);
    LivePort port(timer, none);
    port.screen.showLate = true;
    port.method.SetPlaySpeed(8);
    port.method.SetDirection(1);
    port.jump(1, 999);
    port.waitFor(60);
    // Declared after port, so it is released before the port's destructor stops play.
    std::lock_guard lock(port.screen.mutex);
    const std::vector<int> numbers = port.screen.numbers();
    // Pictures from the initial start at 0 may come before 999 and count towards the 60, hence the
    // lower bound of 40 below.
    const auto first = std::ranges::find(numbers, 999);
    ASSERT_GT(numbers.end() - first, 40);
    for (auto i = first; i != numbers.end(); ++i) EXPECT_EQ(*i, 999 - (i - first));
}

TEST(PlayStress, StoppingFromTheScreenReturns) {
    CPlayTimer timer(2);
    LivePort other(timer);
    LivePort port(timer);
    std::atomic<int> stops{0};
    {
        std::lock_guard lock(port.screen.mutex);
        port.screen.draw = [&] {
            port.method.Stop();
            ++stops;
        };
    }
    for (int i = 1; i <= 20; ++i) {
        while (stops < i) std::this_thread::yield();
        // Stop() has returned inside draw before stops rises, so this Start() always follows a
        // finished stop.
        EXPECT_EQ(port.method.Start(), 1);
        port.jump(0, 0);
    }
    // The other port shares the timer and must still get pictures after the 20 stops.
    other.waitFor(2);
}

}  // namespace
}  // namespace qzplay
