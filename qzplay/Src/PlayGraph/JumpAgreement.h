#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

#include "qzplay/Src/PlayGraph/PictureCache.h"
#include "qzplay/Src/PlayGraph/PlayState.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {

// How the threads of a port agree that play gets elsewhere. Whoever wants that expects the jump and then asks
// the source for it, which begins it on its own thread. Between the two nothing that still comes from before
// is queued.
class CJumpAgreement {
public:
    // Where play goes on. The source tells the first picture, unless it is named here.
    struct Jump {
        std::optional<PictureId> from;
        bool showWhilePaused = true;
        bool isOnScreen = false;  // that picture, and nobody needs to be told of it again
    };
    using Ask = std::function<int()>;

    CJumpAgreement(const PlayState& state, CPlayMethod& playMethod)
        : state_(state), playMethod_(playMethod) {}

    // Any thread may call these.
    void Expect(const Jump& jump);
    // Gives the result of `ask`: above 0 unless the source refused. That runs under the mutex of this class,
    // and takes those of the source and of CSeeks behind it: nobody may call this class while he holds one of
    // them.
    int AskFor(const Ask& ask);
    // More pictures are wanted now: play goes on, or ends.
    void Wake();
    bool IsExpected() const { return isExpected_; }
    // The source has nothing more to give in this direction.
    bool HasEnded() const { return !isExpected_ && hasEnded_; }

    // Only the source's thread calls these.
    void Forget();
    Jump Begin();
    void End() { hasEnded_ = true; }
    // Whether the jump that was asked for last can lead on from here: it names no picture, and there was no
    // end.
    bool CanGoOn() const;
    // Waits until the source knows of the jump: before that it would only read on.
    void WaitUntilAsked();
    // Who seeks while paused often seeks again at once: decoding ahead would only delay that, so the source
    // waits a little. With `drains` it then waits until the queue is nearly empty.
    void Rest(bool drains);

private:
    void SetExpected(bool expected);

    const PlayState& state_;
    CPlayMethod& playMethod_;
    std::atomic<bool> isExpected_ = false;
    std::atomic<bool> hasEnded_ = false;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    Jump next_;
    int unasked_ = 0;  // jumps that the source doesn't know of yet
    bool isAwake_ = true;
};

}  // namespace qzplay
