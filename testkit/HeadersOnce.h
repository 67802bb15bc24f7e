/*
 * Copies a recording frame by frame and takes the parameter sets out of the key frames behind the
 * first. Such a frame is copied whole, cut back to its header and extension, and filled again unit
 * by unit. Its payload sum, both length fields and its header sum are then written anew. The input
 * must consist of whole frames, as their length fields lead from one to the next.
 */
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace testkit {

// A record of H.264 or H.265 as a recorder writes it that tells the headers of its pictures once: key frames
// behind the first one lack them. All check values are right.
inline std::vector<std::uint8_t> withHeadersOnce(std::span<const std::uint8_t> record) {
    namespace Qzav = Quzon::Qzav;
    using Quzon::Infra::getLe, Quzon::Infra::putLe;
    std::vector<std::uint8_t> thinned;
    bool hasKey = false;
    for (std::size_t length = 0; !record.empty(); record = record.subspan(length)) {
        length = getLe<std::uint32_t>(&record[Qzav::At::TotalLength]);
        const std::size_t head = Qzav::kHeaderSize + record[Qzav::At::ExtensionLength];
        const std::size_t at = thinned.size();
        thinned.insert(thinned.end(), record.begin(), record.begin() + static_cast<std::ptrdiff_t>(length));
        // The exchange runs for key frames alone: the first one sets hasKey and, like all other
        // kinds, stays as it was copied.
        if (record[Qzav::At::Kind] != Qzav::Kind::Key || !std::exchange(hasKey, true)) continue;

        std::span<std::uint8_t> extension(&thinned[at + Qzav::kHeaderSize], head - Qzav::kHeaderSize);
        bool isH265 = false;
        // An index and no pointer, as the inserts below may move the bytes. 0 means that the frame
        // has no check record.
        std::size_t check = 0;
        Qzav::forEachRecord(extension, [&](std::span<const std::uint8_t> told) {
            if (told[0] == Qzav::Tag::Codec) isH265 = Qzav::kVideoCodecs[told[2]] == VideoCodec::H265;
            if (told[0] == Qzav::Tag::Check)
                check = static_cast<std::size_t>(told.data() - thinned.data()) + 1;
        });
        thinned.resize(at + head);
        auto rest = record.subspan(head, length - head - Qzav::kTrailerSize);
        while (Quzon::StreamParser::NextUnit(rest)) {
            const auto unit = rest.first(Quzon::StreamParser::FindStartCode(rest));
            // For example, 0x67 & 31 is 7, a sequence parameter set of H.264, and 0x40 >> 1 is 32,
            // a video parameter set of H.265.
            const int type = isH265 ? unit[0] >> 1 : unit[0] & 31;
            if (isH265 ? type >= 32 && type <= 34 : type == 7 || type == 8) continue;
            thinned.insert(thinned.end(), {0, 0, 1});
            thinned.insert(thinned.end(), unit.begin(), unit.end());
        }
        if (check != 0)
            putLe(&thinned[check], Quzon::Infra::sumWords32(std::span(thinned).subspan(at + head)));
        thinned.insert(thinned.end(), Qzav::kTrailerMagic.begin(), Qzav::kTrailerMagic.end());
        thinned.resize(thinned.size() + 4);
        const auto whole = static_cast<std::uint32_t>(thinned.size() - at);
        putLe(&thinned[thinned.size() - 4], whole);
        putLe(&thinned[at + Qzav::At::TotalLength], whole);
        // Comes last because the length just written is part of the header.
        thinned[at + Qzav::At::HeaderSum] = Qzav::headerSum(&thinned[at]);
    }
    return thinned;
}

}  // namespace testkit
