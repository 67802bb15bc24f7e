/*
 * Keeps the last piece of sound and works out from it, and from what the output still has queued,
 * which stamp is being heard.
 */
#include "qzplay/Src/PlayMethod/PlayedSound.h"

#include <algorithm>

namespace qzplay {

void PlayedSound::Add(const AudioDecodeOutput& sound, const SP_FRAME_INFO& from) {
    const int stamp = static_cast<int>(from.timeStamp);
    frame = from;
    last = sound;
    last.pcm = nullptr;
    stampsRun_ = isKnown && stamp != lastStamp;
    lastStamp = stamp;
    isKnown = true;
}

int PlayedSound::StampHeard(std::int64_t queued, float speed) const {
    if (!isKnown || !stampsRun_ || queued <= 0) return -1;
    const std::int64_t behind =
        static_cast<std::int64_t>(static_cast<double>(queued) * speed) - SoundTime(last);
    // With a last stamp of 5000, a piece of 40 ms and 100,000 queued at speed 1, the result is
    // 4940. The cast wraps below 0, as negative means unknown.
    return static_cast<std::uint16_t>(lastStamp - behind / 1000);
}

int PlayedSound::HeardOfLast(std::int64_t now, float speed) const {
    const double left = static_cast<double>(std::max<std::int64_t>(endsAt - now, 0)) * speed;
    return static_cast<int>((SoundTime(last) - static_cast<std::int64_t>(left)) / 1000);
}

std::int64_t PlayedSound::TimeOf(const PlayFrameEntry& piece) {
    const SP_FRAME_INFO& frame = piece.node.frame;
    const std::int64_t time = SoundTime(piece.sound.get());
    if (frame.channelCount <= 0) return time;
    if (frame.channelIndex < 32) channels_ |= 1U << frame.channelIndex;
    // Once channels 0 and 1 were both seen, two pieces of 40 ms count 20 each.
    return (channels_ & 3) == 3 ? time / frame.channelCount : time;
}

}  // namespace qzplay
