#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "infra/Utils/ByteReader.h"
#include "streampackage/Src/tool/Writer.h"

namespace Quzon::StreamPackage {

// The four letters of a name as the number that they make in a file.
inline std::uint32_t CodeOf(const char* name) {
    return Infra::getLe<std::uint32_t>(reinterpret_cast<const std::uint8_t*>(name));
}

// A few numbers as they stand in a file.
template <std::size_t Count>
std::array<std::uint8_t, 4 * Count> LongsOf(const std::uint32_t (&values)[Count]) {
    std::array<std::uint8_t, 4 * Count> bytes;
    for (std::size_t i = 0; i < Count; ++i) Infra::putLe(&bytes[4 * i], values[i]);
    return bytes;
}

// Puts chunks of a RIFF file together in memory. Their sizes are filled in as they end.
class RiffWriter : public LeWriter {
public:
    std::size_t Begin(const char* name) {
        Name(name);
        Put<std::uint32_t>({0});
        return Length();
    }
    std::size_t BeginList(const char* kind) {
        const std::size_t begin = Begin("LIST");
        Name(kind);
        return begin;
    }
    void End(std::size_t begin) { Change(begin - 4, static_cast<std::uint32_t>(Length() - begin)); }
};

}  // namespace Quzon::StreamPackage
