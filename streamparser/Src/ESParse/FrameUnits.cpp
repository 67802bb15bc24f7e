/*
 * Turns H.264 and H.265 frames from start codes into units with lengths and back, and takes the
 * parameter sets out of frames and configuration records. TakeUnit is the base for all that reads
 * start codes, ForUnits for frames with lengths, AppendSets for the records. Nothing is kept
 * between calls.
 */
#include "streamparser/Src/ESParse/FrameUnits.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

void AppendSets(Infra::ByteReader& reader, std::size_t count, std::vector<std::uint8_t>& to) {
    for (; count > 0; --count) {
        const Bytes set = reader.take(reader.be<std::uint16_t>());
        // A set that runs past the end of the record is dropped with all behind it; those before
        // it stay.
        if (!reader.ok()) break;
        to.insert(to.end(), {0, 0, 0, 1});
        to.insert(to.end(), set.begin(), set.end());
    }
}

// Calls onUnit for each, behind its length in so many bytes; false when something else stands there.
template <typename OnUnit>
bool ForUnits(Bytes frame, std::size_t lengthSize, OnUnit onUnit) {
    while (!frame.empty()) {
        // A length with nothing behind it is refused too, hence not just less than.
        if (frame.size() <= lengthSize) return false;
        std::size_t length = 0;
        for (const std::uint8_t byte : frame.first(lengthSize)) length = length << 8 | byte;
        frame = frame.subspan(lengthSize);
        if (length == 0 || length > frame.size()) return false;
        // Units are handed out before the rest is checked, so a caller may have seen some when
        // false comes back.
        onUnit(frame.first(length));
        frame = frame.subspan(length);
    }
    return true;
}

}  // namespace

Bytes TakeUnit(Bytes& rest) {
    while (NextUnit(rest)) {
        Bytes unit = rest.first(FindStartCode(rest));
        // The rest now begins at the next start code, where NextUnit goes on.
        rest = rest.subspan(unit.size());
        while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
        // A unit of zeros alone is empty by now. Returning it would end the caller's loop too
        // early, so the next one is tried.
        if (!unit.empty()) return unit;
    }
    return {};
}

ParameterSets FindParameterSets(int encodeType, Bytes frame) {
    constexpr std::size_t kMostSets = 256;  // as many as H.264 can number
    ParameterSets sets;
    const bool isH265 = encodeType == VideoCodec::H265;
    const auto listFor = [&](std::uint8_t header) -> std::vector<Bytes>* {
        switch (isH265 ? H265Unit::TypeOf(header) : header & 0x1F) {
            case H265Unit::Vps:  // no H.264 unit has these numbers
                return &sets.vps;
            case H265Unit::Sps:
                return &sets.sps;
            case H265Unit::Pps:
                return &sets.pps;
            case H264Unit::Sps:
                return isH265 ? nullptr : &sets.sps;
            case H264Unit::Pps:
                return isH265 ? nullptr : &sets.pps;
            default:
                return nullptr;
        }
    };
    for (Bytes unit = TakeUnit(frame); !unit.empty(); unit = TakeUnit(frame)) {
        std::vector<Bytes>* const list = listFor(unit[0]);
        const auto isSame = [&](Bytes other) { return std::ranges::equal(other, unit); };
        // The lists hold views into the frame, not copies: its bytes must outlive the result.
        if (list && list->size() < kMostSets && std::ranges::none_of(*list, isSame)) list->push_back(unit);
    }
    return sets;
}

// The frame must not lie in `out`, whose memory may move as it grows.
void AppendWithLengths(Bytes frame, std::vector<std::uint8_t>& out) {
    for (Bytes unit = TakeUnit(frame); !unit.empty(); unit = TakeUnit(frame)) {
        out.resize(out.size() + 4);
        Infra::putBe(&out[out.size() - 4], static_cast<std::uint32_t>(unit.size()));
        out.insert(out.end(), unit.begin(), unit.end());
    }
}

std::vector<std::uint8_t> WithStartCodes(Bytes frame) {
    std::vector<std::uint8_t> out;
    // The widest length is tried first, and the first that leads exactly to the end wins. 00 00 00
    // 02 09 10 is one unit of two bytes with 4.
    for (const std::size_t lengthSize : {4, 2, 1}) {
        std::size_t units = 0;
        // Counting comes first, so a size that fails halfway leaves nothing in the result.
        if (!ForUnits(frame, lengthSize, [&](Bytes) { ++units; })) continue;
        out.reserve(frame.size() + units * 4);
        ForUnits(frame, lengthSize, [&](Bytes unit) {
            out.insert(out.end(), {0, 0, 0, 1});
            out.insert(out.end(), unit.begin(), unit.end());
        });
        break;
    }
    return out;
}

std::vector<std::uint8_t> ReadAvcConfig(Bytes record) {
    std::vector<std::uint8_t> sets;
    Infra::ByteReader reader(record);
    reader.skip(5);
    // The count is in the low five bits: 0xE1 means one set.
    AppendSets(reader, reader.u8() & 31, sets);
    AppendSets(reader, reader.u8(), sets);
    return sets;
}

std::vector<std::uint8_t> ReadHevcConfig(Bytes record) {
    std::vector<std::uint8_t> sets;
    Infra::ByteReader reader(record);
    reader.skip(22);
    for (int arrays = reader.u8(); arrays > 0 && reader.ok(); --arrays) {
        // Skips the type of the array, since each set has its own in its header.
        reader.skip(1);
        AppendSets(reader, reader.be<std::uint16_t>(), sets);
    }
    return sets;
}

}  // namespace Quzon::StreamParser
