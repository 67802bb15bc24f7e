#pragma once

#include <cstdint>
#include <mutex>

#include "qzplay/Src/PlayGraph/JumpAgreement.h"

namespace qzplay {

class CFileStreamSource;

// How a port gets to another place: what is on its way is dropped, then its source is asked to go there.
//
// Whoever seeks again before the picture is shown waits for that, but only the newest seek does: so dragging
// shows where it is. The play timer then carries it out. Any thread may call.
class CSeeks {
public:
    using Ask = CJumpAgreement::Ask;

    CSeeks(const PlayState& state, CPlayMethod& playMethod, CJumpAgreement& jumps,
           const CFileStreamSource& fileSource)
        : state_(state), playMethod_(playMethod), jumps_(jumps), fileSource_(fileSource) {}

    // Goes there at once, or when the seek before has shown its picture. While nothing plays the source is
    // only asked.
    int Seek(Ask ask);
    // At once, whatever is under way. Who turns play round before the picture is shown asks `again`.
    int SeekNow(const Ask& ask, Ask again);
    // Not for a picture that a caller has sought: none is awaited, and those that were are forgotten.
    int Jump(const CJumpAgreement::Jump& jump, const Ask& ask);

    // The source has a seek whose picture isn't shown yet. Others would be shown after that.
    bool IsUnderWay() const;
    // While paused its picture comes all the same. False when none is under way.
    bool ShowWhilePaused();
    void Forget();
    // A picture, or the end, has been shown. On a thread of the play timer.
    void OnShown();

    // For a turn of play, which leads to a picture, too. First it takes what was sought last and isn't shown
    // yet; then it is under way itself.
    Ask TakeNewest();
    void Begin();

private:
    int Go(const CJumpAgreement::Jump& jump, const Ask& ask, bool isSought);
    int AskForNewest();

    const PlayState& state_;
    CPlayMethod& playMethod_;
    CJumpAgreement& jumps_;
    const CFileStreamSource& fileSource_;

    mutable std::mutex mutex_;
    bool underWay_ = false;
    std::int64_t began_ = 0;
    Ask current_, next_;
};

}  // namespace qzplay
