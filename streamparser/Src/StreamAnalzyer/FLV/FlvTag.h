#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "streamparser/Src/ESParse/BitReader.h"

// How pictures and sound stand in an FLV file: each in a tag of its own.
namespace Quzon::StreamParser {

namespace FlvTagType {
enum : int { Sound = 8, Picture = 9, Script = 18 };
}

struct FlvTag {
    static constexpr std::size_t kHead = 11, kEnd = 4;  // the end repeats the length

    int type = 0;
    std::uint32_t time = 0;  // ms, of decoding
    std::size_t length = 0;  // of the data between head and end
};
// The tag that begins here; nothing where none can. `data` has at least its head.
std::optional<FlvTag> ReadFlvTag(Bytes data);

// What stands in the tag of a picture or of sound.
struct FlvBody {
    int encodeType = 0;     // VideoCodec or AudioCodec
    bool isHeader = false;  // no frame, but what decoders need for those behind it
    bool isKey = false;     // of a picture
    int composition = 0;    // so many ms later it is shown than decoded
    bool hasUnits = false;  // each behind its length
    Bytes data;             // empty: nothing that could be decoded
};
FlvBody ReadFlvPicture(Bytes data);
FlvBody ReadFlvSound(Bytes data);

// The body of a header as FlvPayload wants it.
std::vector<std::uint8_t> FlvHeader(const FlvBody& body);

// The body as decoders take it: it lies there, or in `own`. Nothing for a damaged one.
Bytes FlvPayload(const FlvBody& body, Bytes header, std::vector<std::uint8_t>& own);

}  // namespace Quzon::StreamParser
