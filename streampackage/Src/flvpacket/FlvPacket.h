#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/SoundFrames.h"
#include "streampackage/Src/tool/Writer.h"

namespace Quzon::StreamPackage {

// Writes an FLV file: pictures in H.264, and sound, each frame in a tag of its own. It begins with the first
// key frame, and what was written plays although the end never came.
//
// A tag tells when its frame is decoded; pictures are shown later by what they say themselves. Where they
// come in another order than they are shown, the sound is written to wait for the first one.
class CFlvPacket final : public CPackage {
public:
    // `isLive`: nothing is written twice, so that the first header announces sound in any case.
    CFlvPacket(const SGCallbacks& callbacks, bool isLive) : CPackage(callbacks), isLive_(isLive) {}

    int InputData(const SGFrameInfo& frame) override;
    int Finish() override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    using Bytes = std::span<const std::uint8_t>;

    int PutPicture(const SGFrameInfo& frame);
    void PutPictureConfig(Bytes key, std::int64_t time);
    int PutSound(SGFrameInfo frame);
    void BeginSound(const SGFrameInfo& frame, std::uint16_t aacConfig, std::int64_t time);
    // What stands at the front, as far as it is known.
    void PutHead(BeWriter& out) const;
    int Append();

    const bool isLive_;
    CMuxClock clock_;
    std::int64_t start_ = 0;            // µs at which the first picture is decoded
    std::int64_t end_ = 0;              // of the file; 0: nothing was written
    BeWriter out_;                      // tags on their way into the file
    std::vector<std::uint8_t> config_;  // of the last key frames

    bool hasSound_ = false;
    CFirstTrack track_;
    std::uint8_t soundFormat_ = 0;  // as each tag of sound begins; 0: none was written

    // What the file says about itself.
    struct {
        double duration = 0, width = 0, height = 0, soundCodec = 0, sampleRate = 0, sampleSize = 0;
        bool isStereo = false;
    } told_;
    std::int64_t lastPicture_ = 0;  // ms, of decoding
};

}  // namespace Quzon::StreamPackage
