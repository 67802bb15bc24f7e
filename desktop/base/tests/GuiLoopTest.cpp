/*
 * Checks how tasks run on the GUI loop, which lives on Qt's event loop, and how it works with a
 * worker thread. The fixture registers the test's own thread as ML_MAIN and a started worker as
 * ML_PLAY with the one manager of the process. Tasks for the GUI run when a test lets Qt process
 * events, so nothing posted there runs before that. Modal dialogs matter most, because they run
 * Qt's loop again inside a task.
 */
#include <QAbstractEventDispatcher>
#include <QDialog>
#include <QTimer>
#include <string>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "platform/clock.h"
#include "platform/thread.h"
#include "testkit/QtTest.h"

namespace {

using namespace LumaplayBase;

std::shared_ptr<CKWTask> task(std::function<void()> call) {
    return std::make_shared<CKWConcreteTask<int>>(std::move(call));
}

// The GUI loop and one worker, as the program has them.
class GuiLoop : public testkit::QtTest {
protected:
    GuiLoop() {
        // The tests run on this thread and process its events, so it is the one that GUI tasks
        // must find themselves on.
        loop->SetThreadId(platform::threadId());
        manager.RegisterLoop(loop, ML_MAIN);
        const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
        EXPECT_EQ(worker->Start(), 0);
        manager.RegisterLoop(worker->GetLoop(), ML_PLAY);
    }
    // The last test has already stopped the loops, so stopping again must succeed as well.
    ~GuiLoop() override { EXPECT_TRUE(manager.StopAllLoops()); }

    // The loop's control object owns the timer that drives it. A Qt dispatcher belongs to the
    // current thread, so this has to be asked on the GUI thread.
    bool timerRuns() const {
        auto* const control = dynamic_cast<QObject*>(loop->GetControl().get());
        return !QAbstractEventDispatcher::instance()->registeredTimers(control).isEmpty();
    }

    const std::shared_ptr<CKWMessageLoop> loop = CreateMessageLoop(LoopKind::Gui);
    CKWMessageLoopManager& manager = *CKWMessageLoopManager::GetInstance();
};

TEST_F(GuiLoop, RunsOneTaskAPassAndThenRests) {
    int count = 0;
    for (int i = 0; i < 3; ++i) loop->PostTask(task([&count] { ++count; }));
    for (int seen = 0; seen < 3;) {
        QApplication::processEvents();
        // One pass may run one task at most, even with three waiting, so that Qt's own events get
        // their turn.
        EXPECT_LE(count, seen + 1);
        seen = count;
    }
    // With an empty queue the timer stops. The task posted next shows that posting starts the loop
    // again.
    runUntil([&] { return !timerRuns(); });
    loop->PostTask(task([&count] { ++count; }));
    runUntil([&] { return count == 4; });
}

struct Listener {
    void Task_Ask_Ret(int answer) {
        EXPECT_EQ(platform::threadId(),
                  CKWMessageLoopManager::GetInstance()->GetLoop(ML_MAIN)->GetThreadId());
        got = answer;
    }
    int got = 0;
};

// Runs on the worker and sends the answer to the GUI thread as another task, holding the listener
// by a shared pointer.
struct Logic {
    void Task_Ask(int question, const std::shared_ptr<Listener>& listener) {
        EXPECT_EQ(platform::threadId(),
                  CKWMessageLoopManager::GetInstance()->GetLoop(ML_PLAY)->GetThreadId());
        KW_POST_TASK(ML_MAIN, listener, &Listener::Task_Ask_Ret, question * 2);
    }
};

TEST_F(GuiLoop, RequestGetsItsAnswer) {
    const auto logic = std::make_shared<Logic>();
    const auto listener = std::make_shared<Listener>();
    // 21 comes back doubled as 42. The wait below ends when the answer isn't 0, so the question
    // must not be 0 either.
    KW_POST_TASK(ML_PLAY, logic, &Logic::Task_Ask, 21, listener);
    runUntil([&] { return listener->got != 0; });
    EXPECT_EQ(listener->got, 42);
}

TEST_F(GuiLoop, TasksWaitBehindAModalDialog) {
    std::string order;
    loop->PostTask(task([&] {
        QDialog dialog;
        // Qt's loop goes round many times while the dialog is open, and more tasks come.
        int passes = 0;
        QTimer ticks;
        QObject::connect(&ticks, &QTimer::timeout, [&] {
            // On the first tick the worker posts 'c', so it reaches the GUI's queue while the
            // dialog is open, behind 'b'.
            if (++passes == 1)
                manager.PostTask(ML_PLAY, task([&] { loop->PostTask(task([&] { order += 'c'; })); }));
            // Fifty passes give 'b' and 'c' ample chance to run too early. They must wait until
            // the task that opened the dialog has ended, and so 'a' comes first.
            if (passes == 50) dialog.accept();
        });
        ticks.start(1);
        dialog.exec();
        order += 'a';
    }));
    loop->PostTask(task([&] { order += 'b'; }));
    runUntil([&] { return order.size() == 3; });
    EXPECT_EQ(order, "abc");
}

TEST_F(GuiLoop, TasksGoOnBehindADialogThatWasLeftForLater) {
    std::string order;
    loop->PostTask(task([&] {
        // Inside a task the call is put off until the task has ended, so 'a' is added before the
        // dialog opens. No task is running then, and the queue goes on: 'b', then 'c', which
        // closes the dialog, then 'd'.
        CallOutsideTask([&] {
            QDialog dialog;
            loop->PostTask(task([&] {
                order += 'c';
                dialog.accept();
            }));
            dialog.exec();
            order += 'd';
        });
        order += 'a';
    }));
    loop->PostTask(task([&] { order += 'b'; }));
    runUntil([&] { return order.size() == 4; });
    EXPECT_EQ(order, "abcd");
    // Outside a task the call happens at once: the text is checked with no event processed in
    // between.
    CallOutsideTask([&] { order += 'e'; });
    EXPECT_EQ(order, "abcde");
}

TEST_F(GuiLoop, ThrowingTaskLeavesTheLoopAlone) {
    bool ran = false;
    loop->PostTask(task([] { throw std::runtime_error("broken"); }));
    loop->PostTask(task([&] { ran = true; }));
    runUntil([&] { return ran; });
}

TEST_F(GuiLoop, StopFreesAWorkerThatWaitsForTheGui) {
    const auto answered = std::make_shared<KW_SOFT_BASE::CKWEvent>();
    answered->KWCreateEvent(0, 1);
    bool ended = false;
    manager.PostTask(ML_PLAY, task([&] {
                         // The question must be dropped without running, but its event must still
                         // be set, or the worker would wait forever and stopping couldn't end. The
                         // test thread processes no events here, so the question stays in the
                         // queue until the stop.
                         const auto question = task([] { FAIL(); });
                         question->SetEvent(answered);
                         loop->PostTask(question);
                         answered->Wait(platform::kForever);
                         ended = true;
                     }));
    while (loop->queue().IsEmpty()) platform::sleep(1);
    EXPECT_TRUE(manager.StopAllLoops());
    // Set by the worker after its wait, so the stop has to let the running task finish before it
    // returns.
    EXPECT_TRUE(ended);
}

}  // namespace
