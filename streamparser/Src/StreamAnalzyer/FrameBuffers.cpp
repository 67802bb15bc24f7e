/*
 * Gathers everything that a frame record points to in one block and redirects the record's
 * pointers into it. The frame's own stretch comes first, and parts outside it are appended in
 * order.
 */
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace Quzon::StreamParser {

std::vector<std::uint8_t> OwnBytes(SP_FRAME_INFO& frame) {
    struct Part {
        const std::uint8_t** at;
        int length;
    };
    const Part parts[] = {
        {&frame.payload, frame.payloadLength},     {&frame.overlay, frame.overlayLength},
        {&frame.codecData, frame.codecDataLength}, {&frame.ext.privateData, frame.ext.privateLength},
        {&frame.tables, frame.tablesLength},       {&frame.ext.dataB0, frame.ext.lengthB0},
        {&frame.ext.dataB1, frame.ext.lengthB1}};
    // Compared as numbers, because the parts may belong to different allocations.
    const auto address = [](const std::uint8_t* at) { return reinterpret_cast<std::uintptr_t>(at); };
    const std::uintptr_t begin = address(frame.frame);
    const std::uintptr_t end = frame.frame ? begin + static_cast<std::uintptr_t>(frame.frameLength) : begin;

    // Offsets first: the block may move while it grows.
    std::vector<std::uint8_t> own(frame.frame, frame.frame + (end - begin));
    std::size_t offsets[std::size(parts)] = {};
    for (std::size_t i = 0; i < std::size(parts); ++i) {
        const std::uint8_t* at = *parts[i].at;
        if (!at) continue;
        // Such a part is not copied twice: in a frame of 100 bytes a payload at byte 11 gets
        // offset 11, while separate codec data starts at 100.
        const bool inFrame =
            address(at) >= begin && address(at) + static_cast<std::uintptr_t>(parts[i].length) <= end;
        offsets[i] = inFrame ? address(at) - begin : own.size();
        if (!inFrame) own.insert(own.end(), at, at + parts[i].length);
    }
    // Pointers that were null stay null.
    if (frame.frame) frame.frame = own.data();
    for (std::size_t i = 0; i < std::size(parts); ++i)
        if (*parts[i].at) *parts[i].at = own.data() + offsets[i];
    return own;
}

}  // namespace Quzon::StreamParser
