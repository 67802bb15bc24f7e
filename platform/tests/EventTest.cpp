#include "platform/event.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "platform/clock.h"

namespace {

using platform::Event;

TEST(Event, AutomaticLetsOneThroughManualAll) {
    Event automatic(Event::Reset::automatic, true);
    EXPECT_TRUE(automatic.wait(0));
    EXPECT_FALSE(automatic.wait(0));

    Event manual(Event::Reset::manual, true);
    EXPECT_TRUE(manual.wait(0));
    EXPECT_TRUE(manual.wait(0));
    manual.reset();
    EXPECT_FALSE(manual.wait(0));
}

TEST(Event, TimeRunsOutNotBeforeItsEnd) {
    Event event;
    const auto start = platform::microseconds();
    EXPECT_FALSE(event.wait(20));
    EXPECT_GE(platform::microseconds() - start, 20'000);
    event.set();  // the thread that gave up takes nothing away from the next one
    EXPECT_TRUE(event.wait(0));
}

// Whether `signal` lets exactly `count` of three waiting threads through. On a busy machine a thread may
// begin to wait too late, so one good round of several is the proof, and each leaves more time than the last.
bool letsThrough(Event::Reset reset, int count, const std::function<void(Event&)>& signal) {
    for (std::uint32_t time = 20; time < 1000; time *= 2) {
        Event event(reset);
        std::atomic<int> started = 0;
        std::atomic<int> through = 0;
        std::vector<std::jthread> threads;
        for (int i = 0; i < 3; ++i) {
            threads.emplace_back([&] {
                ++started;
                through += event.wait(15 * time);
            });
        }
        while (started < 3) std::this_thread::yield();
        platform::sleep(time);
        signal(event);
        threads.clear();
        if (through == count) return true;
    }
    return false;
}

TEST(Event, EachSignalReleasesAThreadThatWaits) {
    // The second one comes before the first thread has had time to wake up.
    EXPECT_TRUE(letsThrough(Event::Reset::automatic, 2, [](Event& event) {
        event.set();
        event.set();
    }));
}

TEST(Event, ASignalReachesThoseWhoWaitAlthoughItIsResetAtOnce) {
    for (const auto& [reset, count] : {std::pair{Event::Reset::automatic, 1}, {Event::Reset::manual, 3}}) {
        EXPECT_TRUE(letsThrough(reset, count, [](Event& event) {
            event.set();
            event.reset();
        }));
    }
}

// A caller that waits for an answer has the event on its stack and goes on as soon as it is let through.
TEST(Event, MayGoAsSoonAsItsSignalArrives) {
    for (int i = 0; i < 500; ++i) {
        auto event = std::make_unique<Event>();
        std::jthread answer([&signal = *event] { signal.set(); });
        event->wait();
        event.reset();
    }
}

}  // namespace
