#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "infra/Records/FrameNode.h"
#include "infra/Records/Sound.h"

namespace qzplay {

// Pictures can stay in the decoder while others are decoded. The sound that came with them has to wait as
// long: play takes the queue as it comes. Frames are counted as the decoder gets them.
class CWaitingSound {
public:
    void Clear() { pieces_.clear(); }
    // The decoder was emptied: no picture up to that of this frame is to be expected.
    void Begin(std::int64_t frame) { latest_ = frame; }
    bool IsAwaited(std::int64_t frame) const { return latest_ < frame; }
    // Keeps the sound until the picture of this frame has come out.
    void Add(std::int64_t after, const FrameNode& node, const AudioDecodeOutput& sound) {
        Piece& piece = pieces_.emplace_back(Piece{after, node, sound, {}});
        forgetInput(piece.node.frame);
        piece.samples.assign(sound.pcm, sound.pcm + sound.length);
    }
    const FrameNode& Oldest() const { return pieces_.front().node; }
    // No picture up to that frame is to be expected any more. Plays what has waited for them.
    template <typename Play>
    void Release(std::int64_t frame, Play play) {
        if (frame > latest_) latest_ = frame;
        for (; !pieces_.empty() && pieces_.front().after <= latest_; pieces_.pop_front()) {
            Piece& piece = pieces_.front();
            piece.sound.pcm = piece.samples.data();
            play(piece.node, piece.sound);
        }
    }

private:
    struct Piece {
        std::int64_t after;
        FrameNode node;
        AudioDecodeOutput sound;
        std::vector<std::uint8_t> samples;
    };
    std::deque<Piece> pieces_;
    std::int64_t latest_ = -1;
};

}  // namespace qzplay
