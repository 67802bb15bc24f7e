#pragma once

#include <cstdint>
#include <mutex>

#include "qzplay/Src/PlayGraph/JumpAgreement.h"

namespace qzplay {

class CFileStreamSource;

// How a port gets to another place: what is on its way is dropped, then its source is asked to go there.
//
// A seek that comes before the picture of the last one is shown waits for that, and only the newest one does:
// who drags sees where he is. The play timer then carries it out. Any thread may call.
class CSeeks {
public:
    using Ask = CJumpAgreement::Ask;

    CSeeks(const PlayState& state, CPlayMethod& playMethod, CJumpAgreement& jumps,
           const CFileStreamSource& fileSource)
        : state_(state), playMethod_(playMethod), jumps_(jumps), fileSource_(fileSource) {}

    // Goes there at once, or when the seek before has shown its picture. While nothing plays the source is
    // only asked.
    int Seek(Ask ask);
    // Goes there at once, whatever is under way. Who turns play round before the picture is shown asks
    // `again`.
    int SeekNow(const Ask& ask, Ask again);
    // Gets play elsewhere for no picture that a caller has sought: none is awaited, and seeks under way are
    // forgotten.
    int Jump(const CJumpAgreement::Jump& jump, const Ask& ask);

    // Whether what was sought last is still to come. Not any more in the call that hands over its picture, or
    // its sound where a record has no pictures.
    bool IsAwaited() const;
    // Whether the source has a seek whose picture isn't shown yet. Other pictures would be shown after that
    // one.
    bool IsUnderWay() const;
    // Has the picture of the seek under way shown although play pauses. False when there is none.
    bool ShowWhilePaused();
    void Forget();
    // A picture, a piece of sound, or the end is handed over now; a picture, or the end, has been shown. On a
    // thread of the play timer.
    void OnShowing();
    void OnShown();

    // For a turn of play, which leads to a picture, too. First it takes what was sought last and isn't shown
    // yet; then it is under way itself, and awaited if there was something.
    Ask TakeNewest();
    void Begin(bool isAwaited);

private:
    int Go(const CJumpAgreement::Jump& jump, const Ask& ask, bool isSought);
    int AskForNewest();

    const PlayState& state_;
    CPlayMethod& playMethod_;
    CJumpAgreement& jumps_;
    const CFileStreamSource& fileSource_;

    mutable std::mutex mutex_;
    bool underWay_ = false, awaited_ = false;
    std::int64_t began_ = 0;
    Ask current_, next_;
};

}  // namespace qzplay
