#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "qzplay/Src/PlayMethod/PlayFrameList.h"

namespace qzplay {

// The picture on the screen. It stays valid as long as somebody keeps it, but not longer than the play
// method.
struct ShownPicture {
    HeldPicture held;
    FrameNode node;
    const VideoDecodeOutput& picture() const { return *held.get(); }
};

// What is on the screen, and since when. Its owner guards it.
struct PlayScreen {
    std::shared_ptr<const ShownPicture> last;
    int lastNumber = 0;             // as the picture's recorder counted it
    bool isComing = false;          // another one has left the queue, and will take its place
    std::optional<unsigned> taken;  // it came by ShowPicture in that generation, and waits for the timer
    bool isPassed = false;          // pictures behind it were left out, for want of time
    bool isOutdated = false;        // it would look different now
    std::int64_t shownAt = 0;
    std::int64_t presentedAt = 0;  // it, or one that was left out, or it once more
    // Of a live stream: how much too late it came, where that is more than a picture, and how long the one
    // before it was to stay.
    std::int64_t late = 0, lastStay = 0;

    // Gives out the one that was there before: with it can go much memory.
    void Put(std::shared_ptr<const ShownPicture>& picture) {
        last.swap(picture);
        lastNumber = last->node.frame.number;
        isPassed = isOutdated = false;
    }
};

}  // namespace qzplay
