#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "infra/Records/FrameRecord.h"

// Holes in coded pictures. A rescue tool writes zeros where it couldn't read a disk, in whole sectors, and
// the copy looks sound: whoever shows, saves or checks pictures asks here, and so all tell the same.
// SP_FRAME_INFO::hasHole carries the answer on.

struct ZeroRow {
    std::size_t begin, end;
};
// The next row of zeros at or behind `from` that is at least a sector long. Looks at few of the other bytes.
inline std::optional<ZeroRow> findZeroRow(std::span<const std::uint8_t> bytes, std::size_t from = 0) {
    constexpr std::size_t kSector = 512;
    // Such a row covers one of these bytes, whatever its place.
    for (std::size_t at = from + kSector - 1; at < bytes.size(); at += kSector) {
        if (bytes[at] != 0) continue;
        ZeroRow row{at, at + 1};
        while (row.begin > from && bytes[row.begin - 1] == 0) --row.begin;
        while (row.end < bytes.size() && bytes[row.end] == 0) ++row.end;
        if (row.end - row.begin >= kSector) return row;
        at = row.end;
    }
    return std::nullopt;
}
// Whether there is one. That is a hole only where something else tells that it isn't meant.
inline bool hasZeroSector(std::span<const std::uint8_t> bytes) { return findZeroRow(bytes).has_value(); }

// What a sector or more of zeros in a picture is.
enum class Zeros {
    None,      // there is none
    MayBeOwn,  // it looks as if the recorder wrote it; a check value knows for certain
    Hole,
};
// Wants the payload as it stands in the record, before it is decrypted. Sound and data have no holes, for
// nobody can tell theirs from silence. Some codecs write such zeros themselves, as JPEG does where a picture
// is black. In others zeros behind a unit, up to the next one or to the end, only fill up.
//
// It runs for each frame, and allocates nothing.
inline Zeros findZeros(int type, int encodeType, std::span<const std::uint8_t> payload) {
    if (type != FrameType::Video) return Zeros::None;
    const bool isUnknown = encodeType == 0;  // what tells the codec stands before the picture: zeros, too?
    const bool hasUnits = isH264(encodeType) || encodeType == VideoCodec::H265 ||
                          encodeType == VideoCodec::MPEG4 || encodeType == VideoCodec::SVAC ||
                          encodeType == VideoCodec::SVAC2;
    auto found = Zeros::None;
    for (auto row = findZeroRow(payload); row; row = findZeroRow(payload, row->end)) {
        const bool isUnitNext = row->end < payload.size() && payload[row->end] == 1;
        const bool isPadding = isUnitNext || (row->end == payload.size() && row->begin > 0);
        if (!isPadding && (hasUnits || (isUnknown && row->begin == 0))) return Zeros::Hole;
        found = Zeros::MayBeOwn;
    }
    return found;
}
