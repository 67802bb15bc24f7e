/*
 * Pins down the numbers that events, threads and mutexes return: waits give 0 when done, 258 when
 * time runs out and -1 where there is nothing to wait for.
 */
#include "platform/numbered.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

using namespace platform::numbered;

TEST(Numbered, ResultsOfObjectsThatWereNeverCreated) {
    Event event;
    EXPECT_EQ(event.Wait(0), -1);
    EXPECT_EQ(event.Set(), 0);
    EXPECT_EQ(event.Reset(), 0);
    EXPECT_EQ(event.Close(), 1);

    Thread thread;
    EXPECT_EQ(thread.Join(0), -1);
}

// The first argument sets the event at birth, the second keeps it set after a wait. With (1, 0)
// the first Wait uses the signal up and the second times out.
TEST(Numbered, EventTakesItsStateBeforeItsKind) {
    Event event;
    EXPECT_EQ(event.KWCreateEvent(1, 0), 1);
    EXPECT_EQ(event.Wait(0), 0);
    EXPECT_EQ(event.Wait(0), 258);
    event.Close();
    EXPECT_EQ(event.KWCreateEvent(0, 1), 1);
    EXPECT_EQ(event.Wait(0), 258);
    EXPECT_EQ(event.Set(), 1);
    EXPECT_EQ(event.Wait(0), 0);
    EXPECT_EQ(event.Wait(0), 0);
}

TEST(Numbered, RegisteredThreadIsNotStartedTwice) {
    struct Run {
        Event finish;
        int count = 0;
    } run;
    run.finish.KWCreateEvent(0, 1);
    const Thread::Routine routine = [](void* argument) {
        auto& shared = *static_cast<Run*>(argument);
        shared.finish.Wait(platform::kForever);
        ++shared.count;
        return 0u;
    };

    Thread thread;
    unsigned int id = 0;
    EXPECT_EQ(thread.CreateThread(0, routine, &run, 0, &id), 1);
    EXPECT_NE(id, 0u);
    // Answers 1 though nothing new starts, so count is 1 after the Join.
    EXPECT_EQ(thread.CreateThread(0, routine, &run, 0, nullptr), 1);
    EXPECT_EQ(thread.Join(1), 258);
    run.finish.Set();
    EXPECT_EQ(thread.Join(platform::kForever), 0);
    EXPECT_EQ(run.count, 1);
    // A Join that succeeded has let go of the thread, so the object can take a new one.
    EXPECT_EQ(thread.Join(0), -1);

    EXPECT_EQ(thread.CreateThread(0, routine, &run, 0, nullptr), 1);
    // finish is still set, so this run passes its Wait at once.
    EXPECT_EQ(thread.Join(platform::kForever), 0);
    EXPECT_EQ(run.count, 2);
}

TEST(Numbered, MutexIsRecursiveForItsThreadAlone) {
    Mutex mutex;
    const auto tryElsewhere = [&mutex] {
        int entered = 0;
        std::jthread([&] {
            entered = mutex.TryLock();
            if (entered) mutex.Unlock();
        }).join();
        return entered;
    };
    {
        AutoMutexLock lock(mutex);
        EXPECT_EQ(mutex.TryLock(), 1);
        lock.Unlock();
        EXPECT_EQ(tryElsewhere(), 0);  // the second lock still holds
    }
    // The guard already gave its lock back, so its end must leave the one from TryLock alone.
    EXPECT_EQ(tryElsewhere(), 0);
    mutex.Unlock();
    EXPECT_EQ(tryElsewhere(), 1);
}

}  // namespace
