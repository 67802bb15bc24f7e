#pragma once

#include <cstdint>
#include <optional>

#include "streampackage/Src/StreamPackageAPI.h"
#include "streampackage/Src/tool/Writer.h"

// What program and transport streams write alike.

namespace Quzon::StreamPackage {

constexpr std::uint8_t kStuffing = 0xFF;

// The clock of a program stream, as its pack headers have it.
void PutPackClock(BeWriter& out, std::int64_t time);

// What the maps of both name a codec by; 0 for one that they don't know.
std::uint8_t StreamTypeOf(const SGFrameInfo& frame);

// The header of a packet, with its times unless there are none.
struct PesHead {
    std::uint8_t id = 0;
    std::uint8_t flags = 0x80;
    std::optional<std::int64_t> display = {};
    std::optional<std::int64_t> decoding = {};
    std::size_t stuffing = 0;
    std::optional<std::uint8_t> marker = {};  // behind the times

    std::size_t Length() const;
    // Payloads too long for its length field make it 0, which only transport streams allow.
    void Write(std::size_t payload, BeWriter& out) const;
};

}  // namespace Quzon::StreamPackage
