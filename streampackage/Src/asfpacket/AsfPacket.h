#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/asfpacket/AsfHeader.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/SoundFrames.h"

namespace Quzon::StreamPackage {

// Writes an ASF file: one video and one sound stream, cut into packets of equal length. It begins with the
// first key frame. What was written plays although the end never came; the index that players seek by comes
// last.
//
// ASF tells when pictures are decoded. Where they come in another order than they are shown, players show
// them late by as much, and the sound is written to wait for them.
//
// As a broadcast it has no end and nothing is written twice, so the first header has to tell everything.
class CAsfPacket final : public CPackage {
public:
    CAsfPacket(const SGCallbacks& callbacks, bool isBroadcast)
        : CPackage(callbacks), isBroadcast_(isBroadcast), header_(isBroadcast) {}

    int WriteHeader(const SGHeaderInfo* header) override;
    int InputData(const SGFrameInfo& frame) override;
    int Finish() override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    using Bytes = std::span<const std::uint8_t>;

    int PutPicture(const SGFrameInfo& frame);
    void BeginPictures(const SGFrameInfo& key, Bytes& payload);
    int PutSound(SGFrameInfo frame);
    void LastUpTo(std::int64_t time);
    int PutObject(std::uint8_t stream, std::uint8_t number, Bytes object, std::int64_t time);

    const bool isBroadcast_;
    CAsfHeader header_;
    CMuxClock clock_;
    bool hasPicture_ = false;
    std::vector<std::uint8_t> codecData_;  // of MPEG-4, left out of the key frames
    std::int64_t start_ = 0;               // µs at which the first picture is decoded
    std::int64_t pictureTime_ = 0;         // µs, of the last one
    std::int64_t soundTime_ = 0;
    std::uint8_t pictures_ = 1;  // their numbers have 8 bits
    std::uint8_t sounds_ = 1;
    CFirstTrack track_;

    CAsfHeader::IndexEntry key_{};
    std::vector<CAsfHeader::IndexEntry> index_;
    std::int64_t end_ = 0;
    std::vector<std::uint8_t> packets_;  // of the frame being written
};

}  // namespace Quzon::StreamPackage
