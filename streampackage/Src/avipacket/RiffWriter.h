#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <vector>

#include "infra/Utils/ByteReader.h"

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
class RiffWriter {
public:
    std::size_t Begin(const char* name) {
        Name(name);
        Put<std::uint32_t>({0});
        return bytes_.size();
    }
    std::size_t BeginList(const char* kind) {
        const std::size_t begin = Begin("LIST");
        Name(kind);
        return begin;
    }
    void End(std::size_t begin) {
        Infra::putLe(&bytes_[begin - 4], static_cast<std::uint32_t>(bytes_.size() - begin));
    }

    void Name(const char* fourLetters) { bytes_.insert(bytes_.end(), fourLetters, fourLetters + 4); }
    template <std::unsigned_integral T>
    void Put(std::initializer_list<T> values) {
        for (const T value : values) {
            bytes_.resize(bytes_.size() + sizeof(T));
            Infra::putLe(&bytes_[bytes_.size() - sizeof(T)], value);
        }
    }
    // Makes room, which is all zero.
    std::uint8_t* Add(std::size_t length) {
        bytes_.resize(bytes_.size() + length);
        return bytes_.data() + bytes_.size() - length;
    }

    std::size_t Length() const { return bytes_.size(); }
    const std::vector<std::uint8_t>& Bytes() const { return bytes_; }

private:
    std::vector<std::uint8_t> bytes_;
};

}  // namespace Quzon::StreamPackage
