#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/LogicData.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PESParser.h"

namespace Quzon::StreamParser {

// A piece of a container, as its packets are looked for.
struct PacketInput {
    PacketInput(Bytes data, std::int64_t offset) : data(data), offset(offset) {}
    explicit PacketInput(const CLogicData& input)
        : data(input.All()), offset(input.Offset(0)), hasEnded(input.Ended()) {}

    Bytes data;
    std::int64_t offset;  // of its first byte
    bool hasEnded = true;
};

// A packet of a container that brings a piece of one elementary stream. Positions are those in the container.
struct StreamPacket {
    Bytes headers;              // what stands before the packet and goes with it, such as tables
    std::int64_t position = 0;  // of those, else of the packet
    Bytes packet;
    Bytes payload;  // its last bytes
    std::int64_t payloadPosition = 0;
    const PesHeader* begins = nullptr;  // the PES packet that begins here, if one does
    std::size_t pesLength = 0;          // of all its payload; 0: not told
    bool followsMap = false;            // of the program, which recorders write before key frames
    // The first zero of the start code here may be left at the end of the packet before, as some writers do.
    // The frame has the time of this one all the same.
    bool takesZeroBefore = false;
};

// What the frames of a container are described by.
enum class FrameBytes {
    Packets,  // `frame` is its packets, one behind the other: a piece of a stream that plays
    Stretch   // no bytes, but the stretch of the file from its first packet to its last
};

// Remembers with which packets the bytes of an elementary stream came, so that a frame cut out of it finds
// its time and its place in the container.
//
// Pictures can share a packet. It goes with the first one that begins in it.
class CPacketTrail {
public:
    explicit CPacketTrail(FrameBytes bytes) : bytes_(bytes) {}

    // So much may be added before the frames handed out until now are let go.
    void Reserve(std::size_t length);
    // `begin`: offset of the payload, which isn't empty, in the elementary stream.
    void Add(const StreamPacket& packet, std::int64_t begin);

    // Fills in where the frame between two offsets of the elementary stream stands. Returns the times of
    // the PES packet in which it begins, unless an earlier frame has them.
    std::optional<PesTimes> Place(std::int64_t begin, std::int64_t end, SP_FRAME_INFO& frame);
    // No frame begins before this offset any more.
    void ForgetBefore(std::int64_t begin);
    void Clear();

private:
    struct Packet {
        std::int64_t begin;     // of its payload, in the elementary stream
        std::int64_t position;  // in the container, like the next one
        std::int64_t payloadPosition;
        std::int64_t stored;  // where its bytes begin in stored_
        std::optional<PesTimes> times;
        bool opensPes;
        bool takesZeroBefore;
        bool isTaken;  // by the frame that begins in it first
    };
    std::int64_t PayloadEnd(std::size_t packet) const;
    std::int64_t StoredEnd(std::size_t packet) const;
    void NoteTime(Packet& packet);

    const FrameBytes bytes_;
    std::vector<Packet> packets_;
    std::size_t first_ = 0;  // those before it are forgotten
    std::int64_t end_ = 0;   // of the last one's payload
    CLogicData stored_;
    std::optional<PesTimes> times_;  // of the last PES packet that began, while no frame has them
};

}  // namespace Quzon::StreamParser
