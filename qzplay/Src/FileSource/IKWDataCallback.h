#pragma once

#include <cstdint>
#include <optional>

#include "infra/Records/FrameNode.h"
#include "qzplay/Src/Common/PlayModes.h"

namespace qzplay {

// What a frame is for. After a seek, decoding begins at a key frame before the picture that was asked for.
namespace FrameMode {
enum : int {
    Play = 0,
    Decode = 1,  // only because later frames need it: not to be shown or heard
    Target = 2,  // the first one to be shown after a seek: what was queued before is out of date
};
}

// Where the sources of a port deliver its frames. All calls come on the source's read thread, which holds no
// lock meanwhile; the bytes that frames and data lead to hold during the call.
class IKWDataCallback {
public:
    virtual ~IKWDataCallback() = default;

    // One frame, in the order in which it has to be decoded. May wait as long as enough frames are queued.
    // The result doesn't stop the source.
    //
    // In backward play groups of pictures come from the last to the first, each from its key frame on. What a
    // group shows begins with its first frame that isn't FrameMode::Decode. It ends with the target, or
    // before the next FrameMode::Decode: that picture and those behind it have been shown.
    virtual int DealFrame(int direction, FrameNode& node, int mode) = 0;
    // The group is complete. When there was no room for all its pictures, the result is the oldest one that
    // will be shown: the source then delivers those before it.
    virtual std::optional<FrameNode> OnGroupEnd() { return std::nullopt; }
    // The same bytes as they stand in the file or stream, for a recorder that keeps them unchanged.
    virtual void OnRawData(const std::uint8_t* data, int length) = 0;

    // No frame follows in this direction. `end` tells the place that was reached. Comes once after the last
    // frame, and again after a seek has led there. With `clear` nothing of it is to be shown.
    virtual void OnFlush(int direction, FrameNode& end, int clear) = 0;
    // Forget what is queued and how far play is behind.
    virtual void Reset() = 0;
    // Forget what the decoders hold.
    virtual void FlushDecoders() = 0;
    // Takes the pictures that the decoder still holds back: to be shown or, with `clear`, dropped. A seek
    // begins with the latter.
    virtual void FlushFrame(int direction, int clear) = 0;
    // Instead of that, for a seek to a picture that play comes to without another key frame: true when the
    // decoder can go on to it. No frame that was delivered comes again then.
    virtual bool GoOn(int /*number*/) { return false; }
};

}  // namespace qzplay
