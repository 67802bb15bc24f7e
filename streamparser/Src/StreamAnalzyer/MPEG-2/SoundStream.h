#pragma once

#include <cstddef>

#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"

namespace Quzon::StreamParser {

// A PES packet makes one frame. Sound in frames of its own comes in whole ones: what runs over the end of a
// packet waits for the next, and stays apart from what begins there, to which that one's time belongs.
class CSoundStream final : public CElementaryStream {
public:
    CSoundStream(IFrameCallBack& callback, FrameBytes bytes) : CElementaryStream(callback, bytes) {}

    void SetCodec(int encodeType) override;
    void Add(const StreamPacket& packet) override;
    void End() override;
    void Reset() override;

private:
    void EndPacket();
    bool IsSameKind(int encodeType) const;
    void HandOut(std::size_t at, std::size_t length, double seconds);

    int encodeType_ = 0;
    std::size_t carried_ = 0;  // bytes from before the open PES packet
    std::size_t missing_ = 0;  // of its payload
    bool isOpen_ = false;
};

}  // namespace Quzon::StreamParser
