#pragma once

#include <cstdint>
#include <iterator>
#include <vector>

#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/tests/UnitWriter.h"

namespace testkit {

// H.264 of x264 that doesn't tell any more how many pictures are to be held back, as many cameras write it. A
// stream, or a record of one. Some cameras don't tell either where the picture ends in its last blocks.
inline std::vector<std::uint8_t> withoutDelay(std::vector<std::uint8_t> file, bool tellsEnd = true) {
    namespace Parser = Quzon::StreamParser;
    for (Parser::Bytes rest = file; Parser::NextUnit(rest);) {
        if (rest[0] != 0x67) continue;
        const Parser::H264Sps set = Parser::ReadH264Sps(rest).sps;
        UnitWriter out;
        out.bits(8, 0x67).bits(8, static_cast<std::uint32_t>(set.profile)).bits(8, 0);
        out.bits(8, static_cast<std::uint32_t>(set.level)).ue(set.id);
        if (set.profile == 100) out.ue(1).ue(0).ue(0).bits(2, 0);  // 4:2:0 in 8 bits
        out.ue(static_cast<std::uint32_t>(set.frameNumBits) - 4).ue(0);
        out.ue(static_cast<std::uint32_t>(set.orderBits) - 4).ue(4).bits(1, 0);
        const auto height = static_cast<std::uint32_t>(set.format.height), rows = (height + 15) / 16;
        out.ue(static_cast<std::uint32_t>(set.format.width) / 16 - 1).ue(rows - 1).bits(3, 0b111);
        out.ue(0).ue(0).ue(0).ue(tellsEnd ? (rows * 16 - height) / 2 : 0).bits(1, 0);
        auto shorter = out.unit();
        shorter.resize(Parser::FindStartCode(rest));  // zeros may stand behind a unit
        std::ranges::copy(shorter, file.begin() + (rest.data() - file.data()));
    }
    return file;
}

}  // namespace testkit
