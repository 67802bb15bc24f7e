#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIHeader.h"

// How an ASF file is laid out: a header, then packets of equal length, in which pictures and pieces of sound
// lie in parts.
namespace Quzon::StreamParser {

struct AsfStream : RiffFormat {
    int number = 0;
};

struct AsfHeader {
    std::vector<AsfStream> streams;  // of pictures and sound, in their order
    std::size_t packetLength = 0;
    std::uint32_t preroll = 0;  // ms that all times are late
};
constexpr std::size_t kAsfObjectHead = 24;  // name and length
// Length of the header that begins here, and of the head of the data; 0 where none begins.
std::uint64_t AsfHeaderLength(Bytes head);
bool IsAsfData(Bytes head);
// Behind the first 30 bytes.
AsfHeader ReadAsfHeader(Bytes objects);

// A part of a picture or of a piece of sound.
struct AsfPart {
    int stream = 0;
    bool isKey = false;
    std::uint32_t object = 0;        // its number, perhaps no more than 8 bits of it
    std::uint32_t offset = 0;        // where the part belongs in it
    std::uint32_t objectLength = 0;  // 0: it isn't told
    std::uint32_t time = 0;          // ms
    std::size_t position = 0;        // in the packet
    std::size_t length = 0;
};

// The parts in a packet, one after the other.
class AsfPacketReader {
public:
    explicit AsfPacketReader(Bytes packet);
    // Nothing behind the last one, or where the packet makes no sense.
    std::optional<AsfPart> Next();

private:
    std::uint32_t Number(int kind);
    std::optional<AsfPart> NextSmall();

    Infra::ByteReader reader_;
    std::size_t size_;
    std::size_t end_;          // without padding
    std::uint8_t fields_ = 0;  // how long the numbers of each part are
    int lengthKind_ = 0;       // and that of its length; 0: the part goes on to the end
    int left_ = 0;
    // Small pictures or pieces of sound, several in a part: the next one, how much of the part is left, and
    // how far their times are apart.
    AsfPart small_;
    std::size_t smallLeft_ = 0;
    std::uint32_t smallStep_ = 0;
};

}  // namespace Quzon::StreamParser
