#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "desktop/vexomodule/VexoModule.h"

namespace VEXO_MODULE {

// Looks at the end of a record beside play, which never waits for that: its disk may be slow, or hang.
class CEndCheck {
public:
    // Owns all that it uses: after a stop it goes on alone up to the end of the read in which it is.
    using Look = std::function<RECORD_STATE(const std::atomic<bool>& isStopped)>;
    using Tell = std::function<void(RECORD_STATE)>;

    CEndCheck() = default;
    ~CEndCheck() { Stop(); }
    CEndCheck(const CEndCheck&) = delete;
    CEndCheck& operator=(const CEndCheck&) = delete;

    // Tells on another thread, and must not be called there. Stops the look that is under way.
    void Begin(Look look, Tell tell);
    // Nothing is told any more. Any thread may call.
    void Stop() { Stop(Current()); }

    struct Check;
    // The last one that began. With it only that one is stopped.
    std::shared_ptr<Check> Current() const;
    static void Stop(const std::shared_ptr<Check>& check);

private:
    mutable std::mutex mutex_;
    std::shared_ptr<Check> check_;
};

}  // namespace VEXO_MODULE
