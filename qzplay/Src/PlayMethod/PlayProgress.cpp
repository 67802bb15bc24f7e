/*
 * Keeps the frame, time and bit rate that play has reached. Count moves index and time by one
 * picture in its direction, Correct later amends the time alone, and PassOver lets a step search
 * on past pictures that couldn't be decoded.
 */
#include "qzplay/Src/PlayMethod/PlayProgress.h"

namespace qzplay {

void PlayProgress::Reach(const FrameNode& node) {
    frame = node;
    atEnd = false;
}

void PlayProgress::ReachEnd(const FrameNode& end) {
    // Negative fields, or a zero absoluteTime, leave the last known value.
    if (end.position >= 0) frame.position = end.position;
    if (end.number >= 0) frame.number = end.number;
    if (end.time >= 0) frame.time = end.time;
    if (end.absoluteTime != 0) frame.absoluteTime = end.absoluteTime;
    atEnd = true;
}

void PlayProgress::Count(const PlayFrameEntry& picture, float speed) {
    const int step = picture.direction == PlayDirection::Forward ? 1 : -1;
    index += step;
    time += step * std::int64_t{picture.interval};
    if (picture.interval > 0) CountBits(picture, speed);
}

void PlayProgress::Correct(const PlayFrameRecord& counted, int interval) {
    const int step = counted.direction == PlayDirection::Forward ? 1 : -1;
    // Counted with 40'000 but staying 60'000, a picture adds 20'000 forward and takes off 20'000
    // backward.
    time += step * (std::int64_t{interval} - counted.interval);
}

void PlayProgress::CountBits(const PlayFrameEntry& picture, float speed) {
    const SP_FRAME_INFO& coded = picture.node.frame;
    if (beginsGroup(coded.subType) && group_.bytes > 0) {
        // 128'000 bytes in one second give 1000. Count passes only intervals above zero, so the
        // seconds can't be zero here.
        bitRate = static_cast<double>(group_.bytes) * 8 / group_.seconds / 1024;
        group_ = {};
    }
    group_.bytes += coded.frameLength;
    group_.seconds += picture.interval / 1e6 / speed;
}

bool PlayProgress::PassOver(const FrameNode& node, bool isStep) {
    // Behind a key frame that is lost, so many can't be decoded.
    constexpr int kMostPassedOver = 50;
    Reach(node);
    if (isStep) {
        if (missing_.count++ == 0) missing_.first = node;
        if (missing_.count < kMostPassedOver) return false;
        frame = missing_.first;  // no picture is near: the step ended with the first frame it passed over
    }
    ForgetMissing();
    return true;
}

}  // namespace qzplay
