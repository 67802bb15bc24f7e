#pragma once

#include <vector>

#include "streamparser/Src/ESParse/BitReader.h"

// The units that an H.264 or H.265 frame is made of, for containers that keep them in another form.

namespace Quzon::StreamParser {

// The next unit from its header to its own end, and `rest` behind it. Zeros before a start code belong to no
// unit. Empty when none follows.
//
//   Bytes rest = frame;
//   for (Bytes unit = TakeUnit(rest); !unit.empty(); unit = TakeUnit(rest))
Bytes TakeUnit(Bytes& rest);

// The sets that a decoder needs before the first picture, as they lie in the frame, however long they are.
// One that comes twice is listed once.
struct ParameterSets {
    std::vector<Bytes> vps;  // H.265 alone
    std::vector<Bytes> sps;
    std::vector<Bytes> pps;
};
ParameterSets FindParameterSets(int encodeType, Bytes frame);

// Appends the frame's units, each behind its length in four bytes. AvccToAnnexB (Tools/ParseTools.h) is the
// way back.
void AppendWithLengths(Bytes frame, std::vector<std::uint8_t>& out);

// The way back for a frame from anywhere, whatever the size of its lengths. Nothing unless they lead from
// unit to unit up to its end.
std::vector<std::uint8_t> WithStartCodes(Bytes frame);

// The parameter sets in the configuration records that such containers keep, with start codes.
std::vector<std::uint8_t> ReadAvcConfig(Bytes record);
std::vector<std::uint8_t> ReadHevcConfig(Bytes record);
// Whether what a container keeps apart for H.264 or H.265 is such a record, and no parameter sets as they
// are.
inline bool IsUnitConfig(Bytes apart) { return apart.size() > 6 && apart[0] == 1; }

}  // namespace Quzon::StreamParser
