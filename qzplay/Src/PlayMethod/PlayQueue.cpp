/*
 * Holds the frames that wait and works out how long each picture stays. Add appends entries in the
 * order of play and gives a picture its interval when the next one arrives. A group for backward
 * play gathers in `reverse` in decoding order, until EndGroup turns it round and passes it through
 * Add. Drop empties both lists and raises the generation.
 */
#include "qzplay/Src/PlayMethod/PlayQueue.h"

#include <algorithm>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/PlayedAfter.h"
#include "qzplay/Src/PlayMethod/PlayPace.h"

namespace qzplay {
namespace {

bool IsVideo(const PlayFrameEntry& entry) { return entry.kind == PlayFrameEntry::Kind::Video; }

}  // namespace

void PlayQueue::Add(PlayFrameList& added) {
    if (added.empty()) return;
    // This has to come before Append, or it would find one of the added pictures and not the one
    // before them.
    auto last = LastPicture();
    auto next = added.begin();
    main.Append(added);
    for (; next != main.end(); ++next) {
        if (!IsVideo(*next)) continue;
        if (last != main.end()) main.SetInterval(last, CountStay(*last, *next));
        last = next;
    }
}

int PlayQueue::CountStay(const PlayFrameRecord& picture, const PlayFrameRecord& next) {
    if (picture.interval == 0) return 0;
    // Backward no stamp that is still to come tells how long a burst took.
    if (next.direction != PlayDirection::Forward) return stayUntil(picture, next);
    constexpr double kReordered = 2000;  // ms
    const SP_FRAME_INFO &earlier = picture.node.frame, &later = next.node.frame;
    // Frames that nothing decodes come in the order of the file: B pictures behind what is shown after them.
    if (const double after = playedAfter(earlier, later); after < 0 && after >= -kReordered) {
        ahead_ -= after;
        return 0;
    }
    const double stay = bursts_.After(earlier, later, stayUntil(picture, next) / 1000.0);
    // What ran ahead is paid back by the next stays. With stamps of 120, 40, 80 and 240 ms and no
    // burst, the first picture stays 0 and ahead_ becomes 80; the second uses up 40 and stays 0;
    // the third stays 160 - 40 = 120 ms. Together that is the 120 ms from first to last.
    const double known = std::min(ahead_, stay);
    ahead_ -= known;
    return static_cast<int>((stay - known) * 1000);
}

PlayFrameList::Iterator PlayQueue::LastPicture() {
    auto last = main.end();
    if (main.total().videos > 0) {
        // The count of videos above zero guarantees that this stops before it runs past the
        // beginning.
        do --last;
        while (!IsVideo(*last));
    }
    return last;
}

PlayFrameList::Iterator PlayQueue::NextPicture() {
    return main.total().videos > 0 ? std::find_if(main.begin(), main.end(), IsVideo) : main.end();
}

const PlayFrameRecord* PlayQueue::NewestPicture() {
    const auto last = LastPicture();
    if (last != main.end()) return &*last;
    return taken ? &*taken : nullptr;
}

PlayFrameList PlayQueue::Drop() {
    PlayFrameList dropped;
    ++generation;
    gaveWay_ = false;
    taken.reset();
    bursts_ = CBurstTime(CBurstTime::Burst::spread);
    ahead_ = 0;
    // The group is still in decoding order, so it is turned to follow `main` in the order of play.
    reverse.Reverse();
    dropped.Append(main);
    dropped.Append(reverse);
    return dropped;
}

std::optional<FrameNode> PlayQueue::EndGroup() {
    std::optional<FrameNode> oldest;
    // Before the turn the front is the oldest picture; afterwards it would be the newest.
    if (std::exchange(gaveWay_, false) && !reverse.empty()) oldest = reverse.front().node;
    reverse.Reverse();
    Add(reverse);
    return oldest;
}

PlayFrameList PlayQueue::GiveWay() {
    PlayFrameList oldest;
    // Without an entry in a block the loop below would never find one and would take from an empty
    // list.
    if (reverse.total().inBlocks == 0) return oldest;
    while (oldest.total().inBlocks == 0) oldest.Take(reverse.begin(), reverse);
    gaveWay_ = true;
    return oldest;
}

bool PlayQueue::IsFarAhead() const {
    constexpr int kGroupsAhead = 2;    // that may wait for reverse play
    constexpr int kSinglesAhead = 50;  // and pictures that stand alone
    // Two groups in `main` and one in `reverse` make three and are too many, while 50 single
    // pictures are still allowed.
    return main.total().groups + reverse.total().groups > kGroupsAhead ||
           main.total().singles + reverse.total().singles > kSinglesAhead;
}

}  // namespace qzplay
