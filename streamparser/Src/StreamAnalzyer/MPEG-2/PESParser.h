#pragma once

#include <cstdint>
#include <optional>

#include "streamparser/Src/ESParse/BitReader.h"

// The packets in which program and transport streams carry their elementary streams.

namespace Quzon::StreamParser {

// Codes behind 00 00 01. Those of packets are the ids of their streams.
namespace PsCode {
enum : int {
    End = 0xB9,
    Pack = 0xBA,
    SystemHeader = 0xBB,
    Map = 0xBC,
    PrivateStream1 = 0xBD,
    Padding = 0xBE,
    PrivateStream2 = 0xBF,
    FirstSound = 0xC0,
    LastSound = 0xDF,
    FirstVideo = 0xE0,
    LastVideo = 0xEF,
};
constexpr bool IsSound(int id) { return id >= FirstSound && id <= LastSound; }
constexpr bool IsVideo(int id) { return id >= FirstVideo && id <= LastVideo; }
}  // namespace PsCode

constexpr std::size_t kPesStart = 6;  // start code and length

// 90 kHz, in 33 bits.
struct PesTimes {
    std::int64_t display = 0;
    std::int64_t decoding = 0;
};

struct PesHeader {
    std::size_t length = 0;         // with the start code
    std::optional<PesTimes> times;  // of the first frame that begins in the packet
    bool hasPriority = true;        // recorders leave it out with B pictures
    // Recorders cut some codecs by a byte behind the time stamps: 0x80 when there is one, and two bits for
    // what this packet isn't.
    int marker = 0;
};
namespace PesMarker {
enum : int { Exists = 0x80, NotFirst = 2, NotLast = 1 };
}

// The header of a packet of MPEG-2 or MPEG-1. Nothing for a header that isn't whole.
std::optional<PesHeader> ReadPesHeader(Bytes packet);

}  // namespace Quzon::StreamParser
