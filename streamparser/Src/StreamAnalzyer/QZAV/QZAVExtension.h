#pragma once

#include <cstdint>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/StreamAnalzyer/LogicData.h"

namespace Quzon::StreamParser {

// Fills the frame's record from the extension of a QZAV frame. Type, sub type, number and payload length are
// set already; pointers in frame.ext lead into `extension`.
void ReadQZAVExtension(Bytes extension, SP_FRAME_INFO& frame);

// What the recorder has reckoned from the payload.
struct QZAVPayloadCheck {
    int kind;  // 0 sum, 1 exclusive-or, 2 CRC-32
    std::uint32_t value;
};
std::optional<QZAVPayloadCheck> FindQZAVPayloadCheck(Bytes extension);

}  // namespace Quzon::StreamParser
