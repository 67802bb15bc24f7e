#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "security/tests/Hex.h"

// What tests encrypt, and the frames in which it travels.

inline const Bytes kText = text("Forty bytes that a cipher shall protect.");

// Of its payload, `length` bytes from `offset` on are encrypted.
inline SP_FRAME_INFO frameOver(Bytes& payload, int method, std::uint32_t offset, std::uint32_t length) {
    SP_FRAME_INFO frame;
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    frame.encryption.method = method;
    frame.encryption.offset = offset;
    frame.encryption.length = length;
    return frame;
}
