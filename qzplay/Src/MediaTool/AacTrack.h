#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "codecs/audio/aac/AacEncoder.h"
#include "infra/Records/Sound.h"
#include "qzplay/Src/MediaTool/FrameHead.h"
#include "streampackage/Src/StreamPackageAPI.h"

namespace qzplay {

// The sound of a recording in AAC, whatever the stream has. The encoder gives it back late and in frames of
// its own: each goes out with the time at which its sound came in. The first one is of the time before, and
// isn't heard: without it decoders fade in what follows.
class CAacTrack {
public:
    // Takes one AAC frame; false when it can't be written.
    using Put = std::function<bool(const SGFrameInfo&)>;

    explicit CAacTrack(Put put) : put_(std::move(put)) {}

    // `frame` tells of the time. Where the format changes, frames go on in the new one. False when the sound,
    // or any that came before, can't be written.
    bool Write(const SGFrameInfo& frame, const AudioDecodeOutput& sound);
    bool HasBegun() const { return sampleRate_ != 0; }
    // Writes what the encoder still holds. Another piece begins anew.
    bool Finish();

private:
    struct Piece {
        std::int64_t first;  // sample, counted through the track
        SGFrameInfo frame;
        FrameHead head;
    };

    bool Begin(const AudioDecodeOutput& sound);
    bool Encode(std::uint8_t* pcm, std::size_t length);

    const Put put_;
    codecs::AacEncoder encoder_;
    int sampleRate_ = 0, bits_ = 0, channels_ = 0;  // of the sound that comes
    std::deque<Piece> pieces_;                      // from the one on whose sound goes out next
    std::int64_t taken_ = 0;                        // samples
    std::int64_t given_ = -codecs::AacEncoder::kDelay;
    std::vector<std::uint8_t> samples_, frames_;
};

}  // namespace qzplay
