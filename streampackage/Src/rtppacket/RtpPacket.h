#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/Writer.h"

namespace Quzon::StreamPackage {

struct RtpOptions {
    int pictureType = 0, soundType = 0;                              // payload types
    std::vector<std::uint8_t> picturePrefix = {}, soundPrefix = {};  // stand in front of each packet
    std::uint32_t soundClock = 0;                                    // ticks a second; 0: sound is refused
    std::uint32_t largestUnit = 0;  // of output, with all that stands before a packet; 0: 1000 bytes
    bool isWholeFrame = false;      // one piece of output a frame, not one a packet
};

// Cuts frames into RTP packets. Each follows its length in two bytes, but for H.265 and JPEG without a
// prefix. There is neither a head nor an end, and asking for the end is a failure.
class CRtpPacket final : public CPackage {
public:
    explicit CRtpPacket(const SGCallbacks& callbacks, RtpOptions options = {});

    int WriteHeader(const SGHeaderInfo* header) override { return header ? SGResult::Ok : SGResult::Failure; }
    int InputData(const SGFrameInfo& frame) override;
    int Finish() override { return SGResult::Failure; }

    // Stands in the header of each packet; no data ends that.
    int SetExtraData(const void* data, int length) override;
    int GetExtraData(const void** data, int* length) const override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    using Bytes = std::span<const std::uint8_t>;

    struct Medium {
        std::uint32_t source = 0;  // names the sender
        std::uint16_t sequence = 0;
        std::uint32_t time = 0;
        int payloadType = 0;
        Bytes prefix;
        bool hasLength = true;
    };

    int PutPicture(const SGFrameInfo& frame);
    int PutSound(const SGFrameInfo& frame);
    void PutUnits(Bytes frame, bool isH265);
    void PutFragments(Bytes head, std::uint8_t type, Bytes unit);
    int PutJpeg(Bytes picture);
    int PutAac(Bytes frame);
    int PutMpegAudio(Bytes frame);
    // Cuts it where samples of this length end.
    void PutPlain(Bytes frame, std::size_t sample = 1);
    void PutPacket(std::initializer_list<Bytes> parts);
    void MarkLast();
    int Send();

    // For the payload of a packet of the medium at hand.
    std::size_t Room() const;
    std::size_t HeaderLength() const;

    const RtpOptions options_;
    std::vector<std::uint8_t> extension_;
    CMuxClock clock_;
    Medium pictures_, sound_;
    Medium* medium_ = &pictures_;  // of the frame being packed

    BeWriter out_;
    std::vector<std::size_t> ends_;  // of the packets in there
    std::size_t lastType_ = 0;       // where the last packet has its payload type
};

}  // namespace Quzon::StreamPackage
