#pragma once

#include <cstdint>
#include <tuple>
#include <utility>
#include <vector>

#include "desktop/vexomodule/VexoModule.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "testkit/Testkit.h"

// One of the record clips, of a recorder that also knew where it was: a position stands before each of the
// first pictures. Longitudes come first, in the recorder's units.
inline std::vector<std::uint8_t> RecordWithPositions(
    const char* clip, const std::vector<std::pair<std::int32_t, std::int32_t>>& positions) {
    using Bytes = std::vector<std::uint8_t>;
    Bytes record;
    SGCallbacks callbacks;
    callbacks.user = &record;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        auto& all = *static_cast<Bytes*>(user);
        all.insert(all.end(), output->data, output->data + output->length);
    };
    const SGHandle muxer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    auto position = positions.begin();
    const Bytes pictures = testkit::readFile(testkit::clip(clip));
    for (std::size_t at = 0; at < pictures.size();) {
        const std::uint8_t* const frame = &pictures[at];
        const auto length = Quzon::Infra::getLe<std::uint32_t>(frame + Quzon::Qzav::At::TotalLength);
        if (frame[Quzon::Qzav::At::Kind] != Quzon::Qzav::Kind::Audio && position != positions.end()) {
            VEXO_MODULE::VideoGPS gps{};
            std::tie(gps.longitude, gps.latitude) = *position++;
            SGFrameInfo data;
            data.type = FrameType::Data;
            data.subType = 10;
            data.payload = reinterpret_cast<const std::uint8_t*>(&gps);
            data.payloadLength = sizeof gps;
            SG_InputFrame(muxer, &data);
        }
        record.insert(record.end(), frame, frame + length);
        at += length;
    }
    SG_DestroyHandle(muxer);
    return record;
}
