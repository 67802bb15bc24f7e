#include "desktop/vexomodule/EndCheck.h"

#include <utility>

#include "platform/thread.h"

namespace VEXO_MODULE {

struct CEndCheck::Check {
    std::atomic<bool> isStopped = false;
    std::mutex mutex;  // held while it tells
    Tell tell;
};

void CEndCheck::Begin(Look look, Tell tell) {
    const auto check = std::make_shared<Check>();
    check->tell = std::move(tell);
    auto before = check;
    {
        const std::lock_guard lock(mutex_);
        check_.swap(before);
    }
    Stop(before);
    const auto run = [check, look = std::move(look)] {
        const RECORD_STATE state = look(check->isStopped);
        const std::lock_guard lock(check->mutex);
        if (check->tell) check->tell(state);
    };
    platform::Thread thread;  // runs on without this object
    if (!thread.start(run)) run();
}

std::shared_ptr<CEndCheck::Check> CEndCheck::Current() const {
    const std::lock_guard lock(mutex_);
    return check_;
}

void CEndCheck::Stop(const std::shared_ptr<Check>& check) {
    if (!check) return;
    check->isStopped = true;
    const std::lock_guard lock(check->mutex);
    check->tell = nullptr;
}

}  // namespace VEXO_MODULE
