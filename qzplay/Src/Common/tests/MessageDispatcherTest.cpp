/*
 * Runs dispatchers of its own, not the shared instance, and checks that reports arrive in order at
 * the right port, that a stuck listener delays no reporter, and that a listener may take itself
 * away during its call. Events tell the test when the dispatcher's thread has got somewhere, so it
 * needn't sleep and hope.
 */
#include "qzplay/Src/Common/MessageDispatcher.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/event.h"

namespace {

using qzplay::MessageDispatcher;

struct Listener {
    std::vector<int> values;  // the dispatcher's thread alone touches it until it is unregistered
    platform::Event last;
    platform::Event entered;
    // Stays set, as further calls of block may follow before the listener is gone.
    platform::Event leave{platform::Event::Reset::manual};
    std::atomic<int> inside = 0;

    std::intptr_t user() { return reinterpret_cast<std::intptr_t>(this); }
    static Listener& of(std::intptr_t user) { return *reinterpret_cast<Listener*>(user); }

    static void collect(int port, int kind, int value, std::intptr_t user) {
        EXPECT_EQ(port, 3);
        EXPECT_EQ(kind, qzplay::StatisticKind::DecodeTime);
        of(user).values.push_back(value);
        // 0 marks the last report that is to arrive.
        if (value == 0) of(user).last.set();
    }
    static void block(int, int, int, std::intptr_t user) {
        ++of(user).inside;
        of(user).entered.set();
        of(user).leave.wait();
        --of(user).inside;
    }
};

TEST(MessageDispatcher, TellsEachPortsListenerInOrder) {
    Listener listener;
    MessageDispatcher dispatcher;
    dispatcher.Report(3, 4, 99);  // nobody listens yet
    ASSERT_EQ(dispatcher.RegisterStatisticCallback(3, Listener::collect, listener.user()), 0);
    dispatcher.Report(4, 4, 98);  // nor to this port
    for (const int value : {7, 8, 0}) dispatcher.Report(3, qzplay::StatisticKind::DecodeTime, value);
    EXPECT_TRUE(listener.last.wait(60'000));
    // Only once this returns may the values be read: it waits for a call that still runs.
    ASSERT_EQ(dispatcher.RegisterStatisticCallback(3, nullptr, 0), 0);
    dispatcher.Report(3, 4, 97);
    EXPECT_EQ(listener.values, (std::vector{7, 8, 0}));
}

TEST(MessageDispatcher, SlowListenerHoldsUpNobodyAndIsGoneOnceUnregistered) {
    Listener listener;
    MessageDispatcher dispatcher;
    dispatcher.RegisterStatisticCallback(1, Listener::block, listener.user());
    dispatcher.Report(1, 1, 1);
    ASSERT_TRUE(listener.entered.wait(60'000));
    // 3072 reports against a stuck listener: the loop could not end if Report waited for room in
    // the queue.
    for (std::size_t i = 0; i < 3 * MessageDispatcher::kMostWaiting; ++i) dispatcher.Report(1, 1, 1);

    // Needs a thread of its own: the call waits for the stuck listener, which goes on only when
    // leave is set below.
    std::jthread unregister([&] {
        dispatcher.RegisterStatisticCallback(1, nullptr, 0);
        EXPECT_EQ(listener.inside, 0);
    });
    listener.leave.set();
    unregister.join();
}

TEST(MessageDispatcher, ListenerMayUnregisterItself) {
    static MessageDispatcher* dispatcher = nullptr;
    MessageDispatcher own;
    dispatcher = &own;
    platform::Event done;
    own.RegisterStatisticCallback(
        1,
        [](int port, int, int, std::intptr_t user) {
            dispatcher->RegisterStatisticCallback(port, nullptr, 0);
            reinterpret_cast<platform::Event*>(user)->set();
        },
        reinterpret_cast<std::intptr_t>(&done));
    own.Report(1, 1, 1);
    EXPECT_TRUE(done.wait(60'000));
    // Joins the thread before `done` is destroyed: the listener may still be inside set.
    own.Stop();
}

}  // namespace
