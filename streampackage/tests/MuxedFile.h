#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

// What a muxer writes, put together as a file.
struct MuxedFile {
    SGCallbacks callbacks() {
        SGCallbacks callbacks;
        callbacks.user = this;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            auto& self = *static_cast<MuxedFile*>(user);
            const auto at = static_cast<std::size_t>(output->position);
            output->length = static_cast<std::uint32_t>(std::min<std::size_t>(output->length, self.room));
            self.bytes.resize(std::max(self.bytes.size(), at + output->length));
            std::copy_n(output->data, output->length, self.bytes.begin() + static_cast<std::ptrdiff_t>(at));
        };
        return callbacks;
    }

    std::vector<std::uint8_t> bytes;
    std::size_t room = SIZE_MAX;  // how much the receiver takes at a time
};

// Of a file that muxers write from its beginning to its end, as they do records.
inline SGCallbacks appendTo(std::vector<std::uint8_t>& file) {
    SGCallbacks callbacks;
    callbacks.user = &file;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        auto& bytes = *static_cast<std::vector<std::uint8_t>*>(user);
        bytes.insert(bytes.end(), output->data, output->data + output->length);
    };
    return callbacks;
}

// A frame as a demultiplexer told it, for a muxer.
inline SGFrameInfo frameToMux(const SP_FRAME_INFO& from, const std::vector<std::uint8_t>& payload) {
    SGFrameInfo frame;
    frame.type = from.type;
    frame.subType = from.subType;
    frame.encodeType = from.encodeType;
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    frame.width = from.width;
    frame.height = from.height;
    frame.frameRate = from.frameRate;
    frame.rateNumerator = from.rateNumerator;
    frame.rateDenominator = from.rateDenominator;
    frame.sampleRate = from.sampleRate;
    frame.channels = from.channels;
    frame.bitsPerSample = from.bitsPerSample;
    return frame;
}
