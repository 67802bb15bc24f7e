#pragma once

#include "qzplay/Src/FileSource/IKWDataCallback.h"

namespace qzplay {

// What the pushed-stream source tells besides its frames, on its own thread and without any lock held.
//
// OnRawData comes on another thread, as soon as the bytes do: whoever keeps the stream doesn't wait for play.
class INetFrame : public IKWDataCallback {
public:
    // How much of the stream has left the source and isn't played yet, in µs.
    virtual int GetPlayDelay() = 0;
    // The bytes held have fallen below a quarter of the most that it may hold. Comes again only after they
    // were more.
    virtual void OnSourceLow(int remaining) = 0;
    // Whether frames aren't to be played but only held against what their recorder has noted of them. All
    // come then, as SP_CheckFrames tells, also pictures that nothing could decode.
    virtual bool ChecksFrames() const { return false; }
};

}  // namespace qzplay
