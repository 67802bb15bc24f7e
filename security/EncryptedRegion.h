#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "infra/Records/FrameRecord.h"

namespace Quzon::Security {

// The part of a payload that its frame claims to be encrypted; nothing when the claim reaches outside the
// payload. Region and length come from a file, so every cipher asks here first. Frames are decrypted where
// they stand: whoever filled the record owns writable bytes.
inline std::optional<std::span<std::uint8_t>> encryptedRegion(const SP_FRAME_INFO& frame) {
    const std::uint64_t offset = frame.encryption.offset;
    const std::uint64_t length = frame.encryption.length;
    const std::uint64_t payload =
        frame.payload && frame.payloadLength > 0 ? static_cast<std::uint64_t>(frame.payloadLength) : 0;
    if (offset + length > payload) return std::nullopt;
    return std::span(const_cast<std::uint8_t*>(frame.payload) + offset, length);
}

}  // namespace Quzon::Security
