#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/BitReader.h"

// The boxes that MP4 and QuickTime files are made of.

namespace Quzon::StreamParser {

struct Mp4Box {
    std::string_view name;
    Bytes content;
};

// Takes the next box off the front. One that claims more than there is ends with the rest; false where none
// can begin.
inline bool TakeBox(Bytes& rest, Mp4Box& box) {
    Infra::ByteReader reader(rest);
    std::uint64_t length = reader.be<std::uint32_t>();
    const Bytes name = reader.take(4);
    if (length == 1) length = reader.be<std::uint64_t>();
    if (length == 0) length = rest.size();
    const std::size_t head = rest.size() - reader.left();
    if (!reader.ok() || length < head) return false;
    length = std::min<std::uint64_t>(length, rest.size());
    box.name = {reinterpret_cast<const char*>(name.data()), name.size()};
    box.content = rest.subspan(head, static_cast<std::size_t>(length) - head);
    rest = rest.subspan(static_cast<std::size_t>(length));
    return true;
}

// What the first box of that name holds; nothing when there is none.
inline Bytes FindBox(Bytes boxes, std::string_view name) {
    for (Mp4Box box; TakeBox(boxes, box);)
        if (box.name == name) return box.content;
    return {};
}

}  // namespace Quzon::StreamParser
