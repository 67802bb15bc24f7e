#pragma once

#include <optional>

#include "infra/Records/BurstTime.h"
#include "qzplay/Src/PlayMethod/PlayFrameList.h"

namespace qzplay {

// What waits in the play method to be shown and heard. Its owner guards it.
struct PlayQueue {
    PlayFrameList main;         // in the order of play
    PlayFrameList reverse;      // a group of pictures being decoded forward to be played backward
    PlayFrameList streamSound;  // with SyncType::Sound
    PlayFrameList::Total inPlay;
    // Counts what drops all frames, so that a pass under way learns that its own are dropped, too.
    unsigned generation = 0;
    unsigned passed = 0;  // that of the last pass

    // The last picture that left the queue to be shown; nothing where play has got elsewhere.
    std::optional<PlayFrameRecord> taken;

    // Puts entries behind all others in the order of play.
    void Add(PlayFrameList& added);
    // How long a picture stays at speed 1, counting what it took of the time of others: to be asked once of
    // each two neighbours. `stayUntil` only looks.
    int CountStay(const PlayFrameRecord& picture, const PlayFrameRecord& next);
    // The first picture; main.end() when there is none.
    PlayFrameList::Iterator NextPicture();
    // The last picture that was added, also where it has left the queue; null when there is none.
    const PlayFrameRecord* NewestPicture();

    // Gives out all but the sound of a stream, which isn't played in step with the rest.
    PlayFrameList Drop();
    // The group in `reverse` is complete and can be shown. When some of it gave way, the result is the oldest
    // picture that is left.
    std::optional<FrameNode> EndGroup();
    // Gives out the oldest ones of that group, so that a block comes free. Empty when it has none.
    PlayFrameList GiveWay();

    bool HasBlocksToShow() const { return main.total().inBlocks + inPlay.inBlocks > 0; }
    // Backward, whether so many pictures wait that decoding has to.
    bool IsFarAhead() const;
    int Sounds() const { return main.total().audios + streamSound.total().audios + inPlay.audios; }
    int Pictures() const { return main.total().videos + reverse.total().videos + inPlay.videos; }
    std::int64_t PictureTime() const {
        return main.total().videoTime + reverse.total().videoTime + inPlay.videoTime;
    }

private:
    PlayFrameList::Iterator LastPicture();

    bool gaveWay_ = false;
    CBurstTime bursts_{CBurstTime::Burst::spread};
    double ahead_ = 0;  // ms that have passed already of the time of the next pictures
};

}  // namespace qzplay
