#pragma once

#include <cstdint>
#include <tuple>
#include <utility>
#include <vector>

#include "desktop/vexomodule/VexoModule.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "testkit/RecordFrames.h"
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
    for (const auto frame : testkit::framesOf(pictures)) {
        if (testkit::isPicture(frame) && position != positions.end()) {
            VEXO_MODULE::VideoGPS gps{};
            std::tie(gps.longitude, gps.latitude) = *position++;
            SGFrameInfo data;
            data.type = FrameType::Data;
            data.subType = 10;
            data.payload = reinterpret_cast<const std::uint8_t*>(&gps);
            data.payloadLength = sizeof gps;
            SG_InputFrame(muxer, &data);
        }
        record.insert(record.end(), frame.begin(), frame.end());
    }
    SG_DestroyHandle(muxer);
    return record;
}
