#pragma once

#include <cstdint>

#include "streamparser/Src/StreamAnalzyer/MPEG-2/PacketTrail.h"

namespace Quzon::StreamParser {

// A packet of a program stream.
struct PSPacket {
    int id = 0;     // of its stream
    Bytes headers;  // the pack header and more, where the packet follows them
    Bytes map;      // of the program: one of these headers
    Bytes packet;
};

// Finds the packets of a program stream. One whose length isn't right ends where the next start code of a
// program stream shows.
class CPSPackets {
public:
    // The next packet at or behind `at`, which moves behind it. False: the input ends before that is whole;
    // from `at` on it is needed again.
    bool Next(const PacketInput& input, std::size_t& at, PSPacket& packet);

private:
    // The length of the element at the start of the data; 0: it isn't whole yet.
    std::size_t LengthOf(Bytes data, std::int64_t offset, bool ended);
    std::size_t FindEnd(Bytes data, std::int64_t offset, bool ended);

    // A packet that doesn't tell its length, and how far its end was looked for.
    std::int64_t open_ = -1, searched_ = 0;
};

// What the packet brings of its stream, for one that has a whole header.
bool ReadPayload(const PSPacket& packet, const PacketInput& input, PesHeader& header, StreamPacket& payload);

}  // namespace Quzon::StreamParser
