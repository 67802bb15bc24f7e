/*
 * Turns a stored H.264 frame into plain units behind four-byte start codes, keeping slices and
 * parameter sets only. ReadN264 picks between two ways: frames whose units have nothing but
 * lengths go to ReadPrefixedUnits, while in all others the start codes mark the units and the
 * lengths only trim what follows them. A length is never trusted beyond the bytes that are there.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/N264.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderFields.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kCode = 4;   // 00 00 00 01
constexpr std::size_t kField = 4;  // in front of that: the length, in one way or another
constexpr std::size_t kHead = 8;   // of frames whose lengths have 32 bits; it begins with FF FF FF FF
constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\Vendor\\N264";

// Of the first start code of four bytes at or behind `from`; data.size() when there is none.
std::size_t FindLongCode(Bytes data, std::size_t from) {
    // The search stops at the last three bytes of a long code, so the zero before them makes it
    // one: 00 00 00 01 at 10 is met at 11 and returned as 10. Short codes are passed over.
    for (std::size_t at = from; (at = FindStartCode(data, at)) < data.size(); at += 3)
        if (at > from && data[at - 1] == 0) return at - 1;
    return data.size();
}

bool IsNeeded(std::uint8_t header) {
    const int type = header & 0x1F;
    return type == H264Unit::Slice || type == H264Unit::IdrSlice || type == H264Unit::Sps ||
           type == H264Unit::Pps;
}

// The length in 16 bits that stands before a unit; 0 where none does.
std::size_t ShortLength(const CHeaderFields& frame, std::size_t unit) {
    // The place of the length depends on the unit: four bytes before the start code or three, and
    // in the second case it is one too small. For a sequence parameter set the 0 makes UnitLength
    // take all the room.
    const int type = frame.u8(unit + kCode) & 0x1F;
    if (type == H264Unit::Sps) return 0;
    const bool isEarly = type == H264Unit::Pps || frame.u8(unit + kCode + 1) >= 0x81;
    return isEarly ? frame.le16(unit - 4) : frame.le16(unit - 3) + std::size_t{1};
}

void Append(std::vector<std::uint8_t>& to, Bytes bytes) { to.insert(to.end(), bytes.begin(), bytes.end()); }

std::vector<std::uint8_t> ReadPrefixedUnits(Bytes units) {
    constexpr std::uint8_t kStartCode[] = {0, 0, 0, 1};
    std::vector<std::uint8_t> stream;
    Infra::ByteReader reader(units);
    // More than four bytes must be left, so that at least one follows the length and unit[0]
    // exists. A length of 0 would leave the unit empty, which is why it ends the loop.
    while (reader.left() > kField) {
        const std::size_t told = reader.le<std::uint32_t>();
        if (told == 0) {
            PARSER_LOG(kSource, Infra::LogLevel::Warn, "NAL size is 0!\n");
            break;
        }
        // A last unit that was cut off is kept as far as it goes.
        const Bytes unit = reader.take(std::min(told, reader.left()));
        if (!IsNeeded(unit[0])) continue;
        Append(stream, kStartCode);
        Append(stream, unit);
    }
    return stream;
}

}  // namespace

// With a start code of 4, told 100 gives 104 in a room of 104 but 100 in a room of 102; in a room
// of 50 it can't be right, and the unit gets all 50.
std::size_t UnitLength(std::size_t told, std::size_t startCode, std::size_t room) {
    if (told == 0 || told > room) return room;
    return told + startCode <= room ? told + startCode : told;
}

std::vector<std::uint8_t> ReadN264(Bytes frame) {
    const CHeaderFields fields(frame);
    const bool isLong = fields.be32(0) == 0xFFFFFFFF;
    // Behind the head comes a length and then, in one of the two kinds, a start code at byte 12.
    // Without that code the lengths alone lead through the frame.
    if (isLong && !fields.HasStartCode(kHead + kField) && frame.size() > kHead)
        return ReadPrefixedUnits(frame.subspan(kHead));
    std::vector<std::uint8_t> stream;
    for (std::size_t unit = FindLongCode(frame, kField - 1); unit < frame.size();) {
        const std::size_t next = FindLongCode(frame, unit + kCode);
        // The four bytes before the next start code are that unit's length field, not data of this
        // one. The maximum keeps the end from falling before this unit's own start code when two
        // codes stand close together.
        const std::size_t end = next == frame.size() ? next : std::max(next - kField, unit + kCode);
        std::size_t told = isLong ? fields.le32(unit - kField) : ShortLength(fields, unit);
        // 16 bits can't hold the length of a large unit.
        if (!isLong && end - unit > 0xFFFF) told = 0;
        if (told > end - unit)
            PARSER_LOG(kSource, Infra::LogLevel::Warn, "nalSize(%zu) is more than the frame size(%zu)!\n",
                       told, end - unit);
        if (IsNeeded(fields.u8(unit + kCode)))
            Append(stream, frame.subspan(unit, UnitLength(told, kCode, end - unit)));
        unit = next;
    }
    return stream;
}

}  // namespace Quzon::StreamParser
