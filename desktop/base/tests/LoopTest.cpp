/*
 * Tests the way of a task from a post to its end: through a bare CKWTaskQueue first, then through
 * worker threads that the manager finds by id. Most checks wait on a CKWEvent attached to the
 * task. That event is set when the task has run and also when it is dropped, so waiting without a
 * limit can't hang. The Loops fixture starts the workers and stops them again, because the manager
 * is one object for all tests.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "platform/clock.h"

// Queues, worker loops and their manager. The GUI loop has tests of its own.

namespace {

using namespace LumaplayBase;
using KW_SOFT_BASE::CKWEvent;

// The type argument is that of the target that a task keeps alive. These tasks have none, so any
// type does.
std::shared_ptr<CKWTask> task(std::function<void()> call) {
    return std::make_shared<CKWConcreteTask<int>>(std::move(call));
}

std::shared_ptr<CKWEvent> newEvent() {
    auto event = std::make_shared<CKWEvent>();
    event->KWCreateEvent(0, 1);
    return event;
}

TEST(TaskQueue, RunsInTheOrderOfPosts) {
    CKWTaskQueue queue;
    std::string order;
    EXPECT_EQ(queue.RunOneTask(), 0);
    queue.Push(task([&] {
        order += 'a';
        // Posting from within a running task must not block, and the new task goes to the end:
        // behind b and c, which are already waiting.
        queue.Push(task([&] { order += 'd'; }));
        EXPECT_FALSE(queue.IsEmpty());
    }));
    queue.Push(task([&] { order += 'b'; }));
    queue.Push(task([&] { order += 'c'; }));
    while (queue.RunOneTask()) {
    }
    EXPECT_EQ(order, "abcd");
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(TaskQueue, WhoeverWaitsForATaskIsToldInEveryCase) {
    CKWTaskQueue queue;
    struct Case {
        const char* name;
        std::function<void()> call;
        bool runs;
    };
    // One queue serves all cases, so their order counts. "is dropped" closes it with a task
    // inside, and "comes too late" then pushes into the closed queue.
    for (const Case& c : {Case{"returns", [] {}, true},
                          {"throws", [] { throw std::runtime_error("broken"); }, true},
                          {"throws a number", [] { throw 1; }, true},
                          {"has no call", nullptr, true},
                          {"is dropped", [] { FAIL(); }, false},
                          {"comes too late", [] { FAIL(); }, false}}) {
        SCOPED_TRACE(c.name);
        const auto done = newEvent();
        const auto posted = task(c.call);
        posted->SetEvent(done);
        queue.Push(posted);
        if (c.runs)
            EXPECT_EQ(queue.RunOneTask(), 1);
        else
            queue.Close();
        // Wait(0) doesn't block; its 0 says that the event is already set. The next line shows
        // that a task that threw isn't kept for another try.
        EXPECT_EQ(done->Wait(0), 0);
        EXPECT_EQ(queue.RunOneTask(), 0);
    }
}

TEST(Task, KeepsItsTargetUntilItIsGone) {
    const auto target = std::make_shared<int>(1);
    const std::weak_ptr<int> seen = target;
    auto posted = std::make_shared<CKWConcreteTask<int>>([&seen] { EXPECT_FALSE(seen.expired()); }, target);
    // One reference is held here and one by the task. Running doesn't give it up; only the end of
    // the task does.
    EXPECT_EQ(target.use_count(), 2);
    posted->Run();
    EXPECT_EQ(target.use_count(), 2);
    posted.reset();
    EXPECT_EQ(target.use_count(), 1);
}

// What the trace writes about one task at this level.
std::string traceAt(int level, int taskLevel) {
    // The trace goes to stderr. Its switch and level hold for all tasks, so the switch is turned
    // off and the level set to 1 before returning.
    testing::internal::CaptureStderr();
    SetTaskTrace(true);
    SetTaskLogLevel(level);
    const auto traced = task([] {});
    SetTaskInfo(*traced, ML_PLAY, "File.cpp", 7, "&CTarget::Do", "CCaller::Ask", taskLevel);
    traced->Run();
    SetTaskTrace(false);
    SetTaskLogLevel(1);
    return testing::internal::GetCapturedStderr();
}

TEST(Task, TraceShowsWhatItsLevelAsksFor) {
    // While the trace is off, SetTaskInfo returns 0 and the task learns neither its names nor its
    // loop.
    const auto silent = task([] {});
    EXPECT_EQ(SetTaskInfo(*silent, ML_PLAY, "File.cpp", 7, "&CTarget::Do", "CCaller::Ask", 1), 0);
    EXPECT_EQ(silent->GetTargetName(), "");
    EXPECT_STREQ(silent->GetLoopName(), "UNKNOWN");

    const std::string lines = traceAt(1, 1);
    EXPECT_NE(lines.find("--|【ML_PLAY        】|【PostMessage    】|             |<&CTarget::Do> called by "
                         "<CCaller::Ask> at file File.cpp, line 7.\n"),
              std::string::npos)
        << lines;
    EXPECT_NE(lines.find("【Execute Cost   】|"), std::string::npos);
    EXPECT_NE(lines.find(" ms|<&CTarget::Do>.\n"), std::string::npos);
    EXPECT_EQ(lines.find("Queue Cost"), std::string::npos);
    // Level 2 adds the time spent in the queue. A task of level 2 leaves no line at all when the
    // trace is at level 1.
    EXPECT_NE(traceAt(2, 1).find("Queue Cost"), std::string::npos);
    EXPECT_EQ(traceAt(1, 2), "");
}

// The three workers of the program, stopped at the end.
class Loops : public testing::Test {
protected:
    Loops() {
        for (const int id : {ML_PLAY, ML_HELPER, ML_WATERMARK}) {
            const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
            EXPECT_EQ(worker->Start(), 0);
            // A second start is refused and leaves the running thread as it is.
            EXPECT_EQ(worker->Start(), -1);
            manager.RegisterLoop(worker->GetLoop(), id);
        }
    }
    ~Loops() override { EXPECT_TRUE(manager.StopAllLoops()); }

    // Posts and waits until the task has run.
    void runOn(int id, std::function<void()> call) {
        // The event is attached before the post, since the task may have run by the time PostTask
        // returns. If the loop is missing or stopped, the task is dropped, which sets the event
        // too.
        const auto done = newEvent();
        const auto posted = task(std::move(call));
        posted->SetEvent(done);
        manager.PostTask(id, posted);
        done->Wait(platform::kForever);
    }

    CKWMessageLoopManager& manager = *CKWMessageLoopManager::GetInstance();
};

TEST_F(Loops, EachHasOneThreadOfItsOwn) {
    // The test's own thread is in the list as well, so no loop may run its tasks on the caller's.
    // After sorting, equal ids would be neighbours.
    std::vector<std::uint32_t> threads = {platform::threadId()};
    for (const int id : {ML_PLAY, ML_HELPER, ML_WATERMARK}) {
        // Two rounds, to see that a loop stays on its thread from one task to the next.
        for (int i = 0; i < 2; ++i) {
            runOn(id, [&] { EXPECT_EQ(platform::threadId(), manager.GetLoop(id)->GetThreadId()); });
        }
        threads.push_back(manager.GetLoop(id)->GetThreadId());
    }
    std::ranges::sort(threads);
    EXPECT_EQ(std::ranges::adjacent_find(threads), threads.end());
}

TEST_F(Loops, NoPostOfAnyThreadIsLost) {
    constexpr int threads = 4, posts = 20;
    std::vector<int> seen[threads];
    {
        // The inner block joins the posters at its end, so all 80 posts have been made before the
        // empty task below. As tasks run in order, that one ends only after them. The vectors need
        // no lock: only the loop's thread writes them, and they are read after the wait.
        std::vector<std::jthread> posters;
        for (int thread = 0; thread < threads; ++thread) {
            posters.emplace_back([&, thread] {
                for (int i = 0; i < posts; ++i) {
                    manager.PostTask(ML_PLAY, task([&, thread, i] { seen[thread].push_back(i); }));
                    // Also when the loop is just about to fall asleep.
                    platform::sleep(static_cast<std::uint32_t>(i % 7));
                }
            });
        }
    }
    runOn(ML_PLAY, [] {});
    for (const auto& order : seen) {
        EXPECT_EQ(order.size(), posts);
        // Order is promised among the posts of one thread, not between threads.
        EXPECT_TRUE(std::ranges::is_sorted(order));
    }
}

struct Logic {
    // The reference binds to the copy in the task: 1 + 4 letters gives 5 in result, while the
    // caller's sum stays 1. The event is set last, so result is ready for whoever waits.
    void Task_Add(int& sum, const std::string& text, CKWEvent* done) {
        sum += static_cast<int>(text.size());
        result = sum;
        done->Set();
    }
    std::atomic<int> result = 0;
};

TEST_F(Loops, CallsCarryCopiesOfTheirArguments) {
    const auto logic = std::make_shared<Logic>();
    const auto done = newEvent();
    int sum = 1;
    // The event goes as a plain pointer, which the task doesn't keep alive. It is valid because
    // the test holds done until the wait is over.
    KW_POST_TASK(ML_HELPER, logic, &Logic::Task_Add, sum, "four", done.get());
    done->Wait(platform::kForever);
    EXPECT_EQ(logic->result, 5);
    EXPECT_EQ(sum, 1);
}

TEST_F(Loops, TaskForALoopThatThereIsNotIsDropped) {
    EXPECT_EQ(manager.GetLoop(ML_TEST), nullptr);
    // Returns only because a dropped task sets its event.
    runOn(ML_TEST, [] { FAIL(); });
    manager.GetLoop(ML_PLAY)->PostTask(nullptr);
    // This loop has no control, and a task posted to it is dropped without being run.
    const auto idle = CreateMessageLoop(7);
    EXPECT_EQ(idle->GetControl(), nullptr);
    idle->PostTask(task([] { FAIL(); }));
}

TEST_F(Loops, StopLetsTheRunningTaskEndAndDropsTheOthers) {
    const auto begun = newEvent(), mayEnd = newEvent(), answered = newEvent();
    bool ended = false;
    manager.PostTask(ML_PLAY, task([&] {
                         begun->Set();
                         mayEnd->Wait(platform::kForever);
                         // Nobody will ever run this, but whoever waits is told.
                         runOn(ML_HELPER, [] {});
                         ended = true;
                     }));
    const auto target = std::make_shared<int>();
    manager.PostTask(ML_PLAY, std::make_shared<CKWConcreteTask<int>>([] { FAIL(); }, target));
    // Without this wait, the stop could come before the first task has begun and drop it along
    // with the second.
    begun->Wait(platform::kForever);

    // The task still waits for mayEnd, so the limit of 20 runs out and the result is false. The
    // loops have been told to stop all the same: the helper takes no more tasks, and the second
    // call only has to wait for the end.
    EXPECT_FALSE(manager.StopAllLoops(20));
    mayEnd->Set();
    EXPECT_TRUE(manager.StopAllLoops());
    EXPECT_TRUE(ended);
    // The dropped task has let go of its target.
    EXPECT_EQ(target.use_count(), 1);
    runOn(ML_PLAY, [] { FAIL(); });
}

TEST(ThreadEx, RunsOnWhenNobodyHoldsIt) {
    auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
    ASSERT_EQ(worker->Start(), 0);
    const auto loop = worker->GetLoop();
    const std::weak_ptr<CKWThreadEx_Qt> seen = worker;
    // The running thread holds its own object, so giving up the last outside reference doesn't end
    // it.
    worker.reset();
    const auto done = newEvent();
    loop->PostTask(task([&] { done->Set(); }));
    EXPECT_EQ(done->Wait(platform::kForever), 0);

    ASSERT_FALSE(seen.expired());
    seen.lock()->Quit();
    // The object is released by the thread itself, so it is certain to be gone only after the
    // join.
    EXPECT_TRUE(loop->Join(platform::kForever));
    EXPECT_TRUE(seen.expired());
}

}  // namespace
