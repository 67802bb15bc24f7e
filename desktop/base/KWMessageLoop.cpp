#include "desktop/base/KWMessageLoop.h"

#include <QBasicTimer>
#include <QCoreApplication>
#include <QEvent>
#include <QObject>
#include <atomic>
#include <optional>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/event.h"

namespace LumaplayBase {
namespace {

class CKWMessageControl_Default : public CKWMessageControl {
public:
    explicit CKWMessageControl_Default(std::weak_ptr<CKWMessageLoop> loop) : loop_(std::move(loop)) {}

    void Run() override {
        constexpr std::uint32_t pause = 5;  // ms after each task: a loop never takes a processor for itself
        const auto loop = loop_.lock();
        if (!loop) return;
        while (running_) {
            if (loop->queue().RunOneTask()) {
                platform::sleep(pause);
                continue;
            }
            // Whoever posts or quits after this line sets the event again, so nothing is slept through.
            wake_.reset();
            if (running_ && loop->queue().IsEmpty()) wake_.wait();
        }
        loop->queue().Close();
    }

    void Wake() override { wake_.set(); }

    void Quit() override {
        running_ = false;
        wake_.set();
    }

private:
    std::weak_ptr<CKWMessageLoop> loop_;
    platform::Event wake_{platform::Event::Reset::manual};
    std::atomic<bool> running_ = true;
};

// What the running task of the GUI loop leaves for later; nothing while none runs.
std::optional<std::vector<std::function<void()>>> callsAfterTask;

// One task for each tick of a timer without interval, so that painting and input get their turn in between.
//
// It must stay a timer: Qt gives no further tick while one is being handled. A task that opens a modal dialog
// runs Qt's loop inside its tick, and the tasks behind it wait until the dialog has closed.
class CKWMessageControl_Qt : public QObject, public CKWMessageControl {
public:
    explicit CKWMessageControl_Qt(std::weak_ptr<CKWMessageLoop> loop) : loop_(std::move(loop)) {}

    void Run() override {
        const auto loop = loop_.lock();
        if (!loop) return;
        callsAfterTask.emplace();
        if (!loop->queue().RunOneTask()) timer_.stop();
        auto calls = *std::exchange(callsAfterTask, std::nullopt);
        for (auto& call : calls) QMetaObject::invokeMethod(this, std::move(call), Qt::QueuedConnection);
    }

    void Wake() override { QCoreApplication::postEvent(this, new QEvent(kWake)); }

    void Quit() override {
        timer_.stop();
        if (const auto loop = loop_.lock()) loop->queue().Close();
    }

private:
    static constexpr auto kWake = static_cast<QEvent::Type>(9393);

    bool event(QEvent* event) override {
        if (event->type() == kWake && !timer_.isActive()) timer_.start(0, this);
        return QObject::event(event);
    }
    void timerEvent(QTimerEvent*) override { Run(); }

    std::weak_ptr<CKWMessageLoop> loop_;
    QBasicTimer timer_;
};

}  // namespace

void CKWMessageLoop::PostTask(std::shared_ptr<CKWTask> task) {
    if (!task) return;
    queue_.Push(std::move(task));
    if (control_) control_->Wake();
}

std::shared_ptr<CKWMessageLoop> CreateMessageLoop(int kind) {
    auto loop = std::make_shared<CKWMessageLoop>();
    if (kind == LoopKind::Gui) loop->SetControl(std::make_shared<CKWMessageControl_Qt>(loop));
    if (kind == LoopKind::Worker) loop->SetControl(std::make_shared<CKWMessageControl_Default>(loop));
    return loop;
}

void CallOutsideTask(std::function<void()> call) {
    callsAfterTask ? callsAfterTask->push_back(std::move(call)) : call();
}

}  // namespace LumaplayBase
