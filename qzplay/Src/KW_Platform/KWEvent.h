#pragma once

#include <memory>

#include "platform/event.h"

namespace qzplay {

// platform::Event for callers that create it later and go by numbers. Any thread may set, reset and wait;
// creating and closing belong to the owner, and nobody may wait meanwhile.
class CKWEvent {
public:
    virtual ~CKWEvent() = default;

    // Mind the order of the two.
    int KWCreateEvent(int initialState, int manualReset) {
        using enum platform::Event::Reset;
        event_ = std::make_unique<platform::Event>(manualReset ? manual : automatic, initialState != 0);
        return 1;
    }
    int Set() {
        if (event_) event_->set();
        return event_ != nullptr;
    }
    int Reset() {
        if (event_) event_->reset();
        return event_ != nullptr;
    }
    // A platform::WaitResult: Failed when there is no event.
    int Wait(unsigned int milliseconds) {
        if (!event_) return platform::WaitResult::Failed;
        return event_->wait(milliseconds) ? platform::WaitResult::Signalled : platform::WaitResult::TimedOut;
    }
    // 1 also when there was none.
    int Close() {
        event_.reset();
        return 1;
    }

private:
    std::unique_ptr<platform::Event> event_;
};

}  // namespace qzplay
