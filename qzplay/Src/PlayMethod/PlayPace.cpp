#include "qzplay/Src/PlayMethod/PlayPace.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/PlayedAfter.h"

namespace qzplay {
namespace {

constexpr std::int64_t kLost = 80'000'000;  // who is later than that begins anew

// Numbers in the file count what is there. In some indexes they count groups; those of the stream tell then,
// which also count what was lost, and can be anything.
int LeftOutBetween(const PlayFrameRecord& one, const PlayFrameRecord& other) {
    constexpr std::int64_t kLongestGroup = 1'000;
    const auto inFile = std::abs(std::int64_t{one.node.number} - other.node.number);
    const auto inStream = std::abs(std::int64_t{one.node.frame.number} - other.node.frame.number);
    const bool areNeighbours = inFile <= 1 && one.keyFrameOnly && other.keyFrameOnly;
    return static_cast<int>(std::clamp<std::int64_t>(areNeighbours ? inStream : inFile, 1, kLongestGroup)) -
           1;
}

// Without a container nothing tells the time of pictures. Their numbers go up and down around B pictures, and
// only a player that leaves some out needs them.
bool TellNoTime(const PlayFrameRecord& one, const PlayFrameRecord& other) {
    const SP_FRAME_INFO &first = one.node.frame, &second = other.node.frame;
    return first.timeStamp == 0 && second.timeStamp == 0 && !secondsBetween(first.time, second.time);
}

}  // namespace

int stayUntil(const PlayFrameRecord& picture, const PlayFrameRecord& next) {
    if (next.isLive && picture.interval > 0 && TellNoTime(picture, next)) return picture.interval;
    const bool isBackward = next.direction != PlayDirection::Forward;
    const SP_FRAME_INFO& earlier = (isBackward ? next : picture).node.frame;
    const SP_FRAME_INFO& later = (isBackward ? picture : next).node.frame;
    const double time = playedAfter(earlier, later, LeftOutBetween(picture, next)) * 1000;
    return time > 0 ? static_cast<int>(std::min(time, double{kLost})) : picture.interval;
}

void PlayPace::Look(std::int64_t now, std::int64_t lead) {
    if (std::exchange(rests_, false)) due_ = std::max(due_, now - lead);
    if (std::exchange(restarts_, false) || now - due_ > kLost) due_ = now;
}

void PlayPace::GoOn(std::int64_t time, bool isGuess) {
    begun_ = due_ - passed_;
    due_ += TimeLeft(time);
    if (pause_) pause_->due = due_;
    isGuess_ = isGuess;
}

void PlayPace::GoOnInstead(std::int64_t time, std::int64_t now) {
    due_ = begun_ + passed_ + TimeLeft(time);
    if (pause_) pause_->due = due_;
    due_ = std::max(due_, now);
    isGuess_ = false;
}

void PlayPace::WaitUntil(std::int64_t time) {
    begun_ = due_ = time;
    passed_ = 0;
    isGuess_ = false;
}

void PlayPace::Excuse(std::int64_t time) {
    begun_ += time;
    due_ += time;
}

void PlayPace::Resume(std::int64_t now) {
    if (!pause_) return;
    begun_ += now - pause_->now;
    due_ = std::max(due_, pause_->due + now - pause_->now);
    pause_.reset();
}

void PlayPace::Stretch(std::int64_t now, double factor) {
    if (pause_) now = pause_->now;
    const auto stretched = [&](std::int64_t time) {
        return now + static_cast<std::int64_t>(static_cast<double>(time - now) * factor);
    };
    begun_ = stretched(begun_);
    std::int64_t& due = pause_ ? pause_->due : due_;
    if (due > now) due = stretched(due);
}

}  // namespace qzplay
