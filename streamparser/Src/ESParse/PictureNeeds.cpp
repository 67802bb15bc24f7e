/*
 * Answers two questions about a frame from its unit headers and messages: whether other pictures
 * build on it, and after how many pictures decoding is whole again. Both functions walk the units
 * with NextUnit; the first slice settles the use, while the recovery point is sought until a
 * message gives one.
 */
#include "streamparser/Src/ESParse/PictureNeeds.h"

#include <algorithm>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

// A number that ends with the first byte below 255.
std::uint32_t GetLongNumber(CBitReader& bits) {
    std::uint32_t sum = 0;
    // The bytes 255, 255, 10 give 520. Ok() ends the sum where the data does.
    for (std::uint32_t byte = 255; byte == 255 && bits.Ok();) sum += byte = bits.GetBits(8);
    return sum;
}

// In the messages of a unit that has them, behind its header.
std::optional<int> ReadRecoveryPoint(Bytes unit, std::uint32_t header, bool isH265) {
    constexpr std::uint32_t kRecoveryPoint = 6;
    CBitReader bits(unit, CBitReader::Kind::Unit);
    bits.SkipBits(header);
    while (bits.Ok()) {
        const std::uint32_t type = GetLongNumber(bits);
        const std::uint32_t length = GetLongNumber(bits);
        if (!bits.Ok()) break;
        if (type != kRecoveryPoint) {
            // The length counts bytes; skipping them leads to the next message of the same unit.
            bits.SkipBits(length * 8);
            continue;
        }
        // H.265 counts in the order of display, where it can lie before.
        const std::int64_t count = isH265 ? std::max(bits.GetSE(), 0) : std::int64_t{bits.GetUE()};
        constexpr std::int64_t kMost = 65536;  // the numbers of H.264 go no further
        if (bits.Ok() && count < kMost) return static_cast<int>(count);
        break;
    }
    return std::nullopt;
}

}  // namespace

PictureUse FindPictureUse(int encodeType, Bytes frame) {
    const bool isH265 = encodeType == VideoCodec::H265;
    if (encodeType == VideoCodec::MPEG4) return {.isReference = !HasMpeg4BPicture(frame)};
    if (!isH264(encodeType) && !isH265) return {};
    while (NextUnit(frame)) {
        if (isH265 && H265Unit::IsSlice(H265Unit::TypeOf(frame[0])) && frame.size() > 1) {
            const int type = H265Unit::TypeOf(frame[0]);
            // Types from 16 on are references; below, the odd ones are, so 1 is and 0 isn't. The
            // low three bits hold the temporal layer plus one.
            return {.isReference = type >= 16 || type % 2 != 0, .layer = frame[1] & 7};
        }
        const int type = frame[0] & 0x1F;
        // The two bits tell whether the picture is referred to: 0x41 gives 0x40, a reference, and
        // 0x01 gives 0.
        if (!isH265 && (type == H264Unit::Slice || type == H264Unit::IdrSlice))
            return {.isReference = (frame[0] & 0x60) != 0};
    }
    return {};
}

std::optional<int> FindRecoveryPoint(int encodeType, Bytes frame) {
    const bool isH265 = encodeType == VideoCodec::H265;
    if (!isH264(encodeType) && !isH265) return std::nullopt;
    while (NextUnit(frame)) {
        const bool hasMessages =
            isH265 ? H265Unit::TypeOf(frame[0]) == H265Unit::PrefixSei : (frame[0] & 0x1F) == H264Unit::Sei;
        if (!hasMessages) continue;
        // The unit header has 16 bits in H.265 and 8 in H.264. A unit without a recovery point
        // doesn't end the search.
        if (const auto found = ReadRecoveryPoint(frame, isH265 ? 16 : 8, isH265)) return found;
    }
    return std::nullopt;
}

}  // namespace Quzon::StreamParser
