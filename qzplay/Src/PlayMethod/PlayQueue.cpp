#include "qzplay/Src/PlayMethod/PlayQueue.h"

#include <utility>

namespace qzplay {

PlayFrameList PlayQueue::Drop() {
    PlayFrameList dropped;
    ++generation;
    gaveWay_ = false;
    reverse.Reverse();
    dropped.Append(main);
    dropped.Append(reverse);
    return dropped;
}

std::optional<FrameNode> PlayQueue::EndGroup() {
    std::optional<FrameNode> oldest;
    if (std::exchange(gaveWay_, false) && !reverse.empty()) oldest = reverse.front().node;
    reverse.Reverse();
    main.Append(reverse);
    return oldest;
}

PlayFrameList PlayQueue::GiveWay() {
    PlayFrameList oldest;
    if (reverse.total().inBlocks == 0) return oldest;
    while (oldest.total().inBlocks == 0) oldest.Take(reverse.begin(), reverse);
    gaveWay_ = true;
    return oldest;
}

bool PlayQueue::IsFarAhead() const {
    constexpr int kGroupsAhead = 2;    // that may wait for reverse play
    constexpr int kSinglesAhead = 50;  // and pictures that stand alone
    return main.total().groups + reverse.total().groups > kGroupsAhead ||
           main.total().singles + reverse.total().singles > kSinglesAhead;
}

}  // namespace qzplay
