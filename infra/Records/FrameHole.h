#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "infra/Records/FrameRecord.h"

// Holes in coded pictures. A rescue tool writes zeros where it couldn't read a disk, in whole sectors, and
// the copy looks sound: whoever shows, saves or checks pictures asks here, and so all tell the same.
// SP_FRAME_INFO::hasHole carries the answer on.

// Whether a sector or more in a row is zero. That is a hole only where something else tells that it isn't
// meant.
inline bool hasZeroSector(std::span<const std::uint8_t> bytes) {
    constexpr std::size_t kSector = 512;
    for (std::size_t at = kSector - 1; at < bytes.size(); at += kSector) {
        if (bytes[at] != 0) continue;
        std::size_t begin = at, end = at + 1;
        while (begin > 0 && bytes[begin - 1] == 0) --begin;
        while (end < bytes.size() && bytes[end] == 0) ++end;
        if (end - begin >= kSector) return true;
        at = end;
    }
    return false;
}

// Whether a sector or more of a picture is missing: zeros stand there. Wants the payload as it stands in the
// record, before it is decrypted. Sound and data have no holes, for nobody can tell theirs from silence. Nor
// have pictures in codecs that write such zeros themselves, as JPEG does where a picture is black. Zeros
// behind a unit, up to the next one or to the end, only fill up.
//
// It runs for each frame: it looks at one byte a sector, and allocates nothing.
inline bool hasHole(int type, int encodeType, std::span<const std::uint8_t> payload) {
    constexpr std::size_t kSector = 512;
    const bool isUnknown = encodeType == 0;  // what tells the codec stands before the picture: zeros, too?
    const bool hasUnits = isH264(encodeType) || encodeType == VideoCodec::H265 ||
                          encodeType == VideoCodec::MPEG4 || encodeType == VideoCodec::SVAC ||
                          encodeType == VideoCodec::SVAC2;
    if (type != FrameType::Video || (!hasUnits && !isUnknown)) return false;

    // A row of so many zeros covers one of these bytes, whatever its place.
    for (std::size_t at = kSector - 1; at < payload.size(); at += kSector) {
        if (payload[at] != 0) continue;
        std::size_t begin = at, end = at + 1;
        while (begin > 0 && payload[begin - 1] == 0) --begin;
        while (end < payload.size() && payload[end] == 0) ++end;
        const bool isPadding = end < payload.size() ? payload[end] == 1 : begin > 0;  // 1: a unit follows
        if (end - begin >= kSector && !isPadding && (hasUnits || begin == 0)) return true;
        at = end;
    }
    return false;
}
