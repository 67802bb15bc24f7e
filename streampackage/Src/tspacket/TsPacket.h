#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "streampackage/Src/tool/PesPackage.h"

namespace Quzon::StreamPackage {

// What the transport streams of different makers and platforms have of their own.
struct TsFlavour;

// Writes an MPEG-2 transport stream with one programme. Its tables come before key frames, and before sound
// now and then.
class CTsPacket : public CPesPackage {
public:
    // `container`: the SGContainer of a transport stream.
    CTsPacket(const SGCallbacks& callbacks, int container);

    int WriteHeader(const SGHeaderInfo* header) override;
    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

    std::int64_t StartTime(const SGFrameInfo& frame) const override;
    bool PutPicture(const SGFrameInfo& frame, const Times& times) override;
    bool PutSound(const SGFrameInfo& frame, const Times& times) override;

private:
    using Bytes = std::span<const std::uint8_t>;
    // Streams of packets, each with a counter of its own.
    enum Pid { List, Map, Video, Sound, Clock, Count };

    bool TakesTables(const SGFrameInfo& picture) const;
    void PutTables();
    void PutTable(Pid pid, Bytes section);
    // The PES packet whose header is in pes_.
    void PutPes(Pid pid, Bytes payload, std::int64_t decoding);
    void PutPacketHead(Pid pid, bool begins);
    void PutClock(std::int64_t decoding);
    // Some streams have the clock in packets of its own among the others.
    void CountPacket();

    const TsFlavour& flavour_;
    BeWriter pes_, section_;
    std::array<std::uint8_t, Count> counters_{};

    std::int64_t start_ = -1;                     // ms, as the caller wants it
    std::uint8_t videoType_ = 0, audioType_ = 0;  // 0 while unknown
    int mapTypes_ = 0;                            // both, in the last map
    std::uint8_t mapVersion_ = 0;
    int frameRate_ = 25;
    std::uint32_t pictures_ = 0, sounds_ = 0;
    std::uint64_t packets_ = 0;
    std::int64_t lastDecoding_ = -1;
    std::int64_t time_ = 0;  // to which the stream has arrived
};

}  // namespace Quzon::StreamPackage
