/*
 * Tests of the timer that calls registered ports from its own threads, where the value a tick
 * returns sets when the next one is due. A fake port counts its ticks, runs a function given by
 * the test and then raises an event. The test thread waits on such events to hold a tick open or
 * to see that it ran. Ports are unregistered before their counts are taken as final.
 */
#include "qzplay/Src/PlayMethod/PlayTimer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <vector>

#include "platform/clock.h"
#include "platform/event.h"

namespace qzplay {
namespace {

using platform::Event;

struct Port : IPlayTimer {
    std::function<std::int64_t()> tick;
    std::atomic<int> ticks{0};
    Event ticked;

    std::int64_t OnVideoTick() override {
        // Raised before tick() runs, so the function counts the current tick too: in the first
        // test the fifth call sees 5 and asks for no more.
        ++ticks;
        const std::int64_t next = tick ? tick() : kNoTick;
        // Set while OnVideoTick is still running, so a waiter knows that the function has ended,
        // not that the timer is done with the port.
        ticked.set();
        return next;
    }
    std::int64_t OnAudioTick() override { return kNoTick; }
};

TEST(PlayTimer, TicksWhenAskedAndWhenWoken) {
    CPlayTimer timer(2);
    Port port;
    port.tick = [&] { return port.ticks < 5 ? timer.Now() + 1000 : kNoTick; };
    const int id = timer.Register(&port);
    ASSERT_EQ(id, 0);
    while (port.ticks < 5) port.ticked.wait();
    // The fifth tick returned kNoTick, so the sixth can come only from this wake.
    timer.WakeVideo(id);
    while (port.ticks < 6) port.ticked.wait();
    EXPECT_EQ(timer.Unregister(id), 1);
    EXPECT_EQ(port.ticks, 6);
}

TEST(PlayTimer, HasRoomFor512) {
    CPlayTimer timer(1);
    std::vector<Port> ports(CPlayTimer::kSlots + 1);
    for (int i = 0; i < CPlayTimer::kSlots; ++i) ASSERT_EQ(timer.Register(&ports[i]), i);
    EXPECT_EQ(timer.Register(&ports.back()), -1);
    EXPECT_EQ(timer.Unregister(300), 1);
    EXPECT_EQ(timer.Unregister(300), -1);
    // With all other slots taken, the freed id 300 is the only one left to hand out.
    EXPECT_EQ(timer.Register(&ports.back()), 300);
    EXPECT_EQ(timer.Register(nullptr), -1);
    for (int i = 0; i < CPlayTimer::kSlots; ++i) EXPECT_EQ(timer.Unregister(i), 1);
    EXPECT_EQ(timer.Unregister(-1), -1);
    EXPECT_EQ(timer.Unregister(CPlayTimer::kSlots), -1);
}

// One port draws for a long time; the others go on, and it is not ticked a second time meanwhile.
TEST(PlayTimer, ASlowPortHoldsUpNobody) {
    CPlayTimer timer(2);
    Event drawing, drawn;
    Port slow, quick;
    slow.tick = [&] {
        drawing.set();
        drawn.wait();
        return kNoTick;
    };
    const int slowId = timer.Register(&slow);
    drawing.wait();
    const int quickId = timer.Register(&quick);
    quick.ticked.wait();
    for (int i = 0; i < 10; ++i) {
        timer.WakeVideo(slowId);
        timer.WakeVideo(quickId);
        quick.ticked.wait();
    }
    EXPECT_EQ(slow.ticks, 1);
    drawn.set();
    // Waits until the first tick has used up the first set of drawn; the next set is then left for
    // the second tick, which waits on drawn as well.
    slow.ticked.wait();
    drawn.set();
    while (slow.ticks < 2) slow.ticked.wait();  // the wake that came during its tick was kept
    timer.Unregister(slowId);
    timer.Unregister(quickId);
}

// Drawing takes longer than there is time: no port gets a second tick before all others had theirs.
TEST(PlayTimer, PortsTakeTurnsWhereTimeIsShort) {
    constexpr int kRounds = 3;
    CPlayTimer timer(1);
    Event drawing, drawn;
    Port first;
    // Keeps the timer busy until all four ports are registered; otherwise an early one could run
    // its rounds before the others exist.
    first.tick = [&] {
        drawing.set();
        drawn.wait();
        return kNoTick;
    };
    timer.Register(&first);
    drawing.wait();
    std::vector<Port> ports(4);
    std::vector<const Port*> order;
    for (Port& port : ports) {
        port.tick = [&]() -> std::int64_t {
            order.push_back(&port);
            // Returning 0 asks for a tick that is already due. Ticks 1 and 2 do so and tick 3 ends
            // it, which makes 12 entries in order.
            return port.ticks < kRounds ? 0 : kNoTick;
        };
        timer.Register(&port);
    }
    drawn.set();
    for (Port& port : ports)
        while (port.ticks < kRounds) port.ticked.wait();
    // ticks rises before order is filled, so the last entry may still be on its way; Unregister
    // waits for that tick, and order can then be read.
    for (int id = 0; id <= static_cast<int>(ports.size()); ++id) timer.Unregister(id);
    ASSERT_EQ(order.size(), kRounds * ports.size());
    // Entry 5, for example, must be port 1, as 5 % 4 = 1.
    for (std::size_t i = 0; i < order.size(); ++i) EXPECT_EQ(order[i], &ports[i % ports.size()]);
}

TEST(PlayTimer, UnregisterWaitsForTheTickInProgress) {
    CPlayTimer timer(2);
    Event inside;
    std::atomic<bool> ended{false};
    Port port;
    port.tick = [&] {
        inside.set();
        platform::sleep(20);
        ended = true;
        // Asks for another tick at once, so the unchanged count below shows that Unregister also
        // cancels what was due.
        return timer.Now();
    };
    const int id = timer.Register(&port);
    inside.wait();
    timer.Unregister(id);
    EXPECT_TRUE(ended);
    const int ticks = port.ticks;
    platform::sleep(5);
    EXPECT_EQ(port.ticks, ticks);
}

// The last port goes from inside its own tick, and another one comes from there.
TEST(PlayTimer, APortCanStopFromItsTick) {
    CPlayTimer timer(3);
    for (int round = 0; round < 50; ++round) {
        Port stopping, next;
        int id = -1, nextId = -1;
        Event registered;
        stopping.tick = [&] {
            // The tick can begin before Register has returned; the event makes sure id is set
            // before it is used.
            registered.wait();
            // Called from the port's own tick, this must not wait for that tick to end, or it
            // would never return.
            EXPECT_EQ(timer.Unregister(id), 1);
            nextId = timer.Register(&next);
            return std::int64_t{0};
        };
        id = timer.Register(&stopping);
        registered.set();
        next.ticked.wait();
        // next may tick before nextId is assigned on the other thread, so this wait is needed
        // before nextId is read.
        stopping.ticked.wait();
        EXPECT_EQ(timer.Unregister(nextId), 1);
        EXPECT_EQ(stopping.ticks, 1);
    }
}

}  // namespace
}  // namespace qzplay
