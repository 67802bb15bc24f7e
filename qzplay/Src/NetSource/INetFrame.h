#pragma once

#include "qzplay/Src/FileSource/IKWDataCallback.h"

namespace qzplay {

// What the pushed-stream source tells besides its frames, on its own thread and without any lock held.
//
// OnRawData and OnFrameCame come on another thread, as soon as the bytes do: whoever keeps the stream doesn't
// wait for play.
class INetFrame : public IKWDataCallback {
public:
    // Every frame that was found, also those that play doesn't get.
    virtual void OnFrameCame(const SP_FRAME_INFO& /*frame*/) {}
    // How much of the stream has left the source and isn't played yet, in µs.
    virtual int GetPlayDelay() = 0;
    // The bytes held have fallen below a quarter of the most that it may hold. Comes again only after they
    // were more.
    virtual void OnSourceLow(int remaining) = 0;
    // Whether frames aren't to be played but only held against what their recorder has noted of them. All
    // come then, as SP_CheckFrames tells, also pictures that nothing could decode.
    virtual bool ChecksFrames() const { return false; }
    // Whether frames go elsewhere than onto the screen: they come at once then, and nothing is gathered.
    virtual bool ShowsNothing() const { return false; }
};

}  // namespace qzplay
