#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PacketTrail.h"

namespace Quzon::StreamParser {

inline constexpr std::size_t kTSPacket = 188;

struct TSPacket {
    Bytes bytes;
    std::int64_t position = 0;  // in all input
    int pid = 0;
    bool begins = false;  // a table or a PES packet
    Bytes payload;        // empty where it can't be read, too
};

// The next packet at or behind `at`, which moves behind it, over damage as well. False: the input ends before
// that is whole.
bool NextTSPacket(const PacketInput& input, std::size_t& at, TSPacket& packet);

// The section at the start of a packet's payload, from its table id to the end of what is there.
Bytes SectionOf(const TSPacket& packet);

// What the packet brings of its stream, for one with a payload.
bool ReadPayload(const TSPacket& packet, PesHeader& header, StreamPacket& payload);

struct TSProgramPlace {
    int number = 0;
    int mapPid = 0;
};

// Knows the list of programmes and the PIDs of their maps. It keeps the newest of these tables until a packet
// takes them along: from there on the stream plays without what came before.
class CTSTables {
public:
    static constexpr std::size_t kMost = 64 * kTSPacket;  // bytes kept at a time

    // Whether the packet is part of a table.
    bool Add(const TSPacket& packet);
    std::size_t ProgramCount() const { return programs_.size(); }
    // Whether the newest list still has the programme.
    bool Lists(int program) const;

    // The packets of the tables hold until Clear.
    void GoWith(StreamPacket& packet) const;
    void Clear() {
        if (!kept_.empty()) std::swap(newest_, kept_);
        kept_.clear();
    }
    // The packets that were taken along last.
    Bytes Newest() const { return newest_; }

private:
    std::vector<TSProgramPlace> programs_;
    bool isWholeList_ = false;
    std::vector<std::uint8_t> kept_, newest_;
    std::int64_t position_ = 0;  // of the first one kept
};

struct TSProgram {
    struct Stream {
        int pid = 0;
        int type = 0;
        bool operator==(const Stream&) const = default;
    };
    int number = 0;
    std::optional<SP_TIME> time;
    std::vector<Stream> streams;
};
std::optional<TSProgram> ReadTSProgram(Bytes section);

}  // namespace Quzon::StreamParser
