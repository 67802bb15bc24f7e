/*
 * Exercises Thread with real threads. One test holds a body on an event so that a join runs out of
 * time, then joins it and starts the same object again; the other destroys the object while its
 * thread still waits.
 */
#include "platform/thread.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

using platform::Event;
using platform::Thread;

TEST(Thread, CanBeJoinedAgainAfterATimeOut) {
    Event finish;
    std::uint32_t id = 0;
    Thread thread;
    EXPECT_TRUE(thread.join(0));
    EXPECT_EQ(thread.id(), 0u);

    ASSERT_TRUE(thread.start([&] {
        id = platform::threadId();
        finish.wait();
    }));
    const auto told = thread.id();
    EXPECT_FALSE(thread.start([] {}));
    EXPECT_FALSE(thread.join(1));
    EXPECT_TRUE(thread.started());
    finish.set();
    EXPECT_TRUE(thread.join());
    EXPECT_EQ(told, id);
    EXPECT_NE(id, platform::threadId());

    EXPECT_TRUE(thread.start([] {}));
    EXPECT_TRUE(thread.join());
}

TEST(Thread, RunsOnWithoutItsObject) {
    // Shared by value with the body, which uses both events after the Thread is gone.
    const auto go = std::make_shared<Event>();
    const auto done = std::make_shared<Event>();
    {
        Thread thread;
        ASSERT_TRUE(thread.start([go, done] {
            go->wait();
            done->set();
        }));
    }
    go->set();
    EXPECT_TRUE(done->wait(60'000));
}

}  // namespace
