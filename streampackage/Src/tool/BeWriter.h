#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamPackage {

// Puts parts of a file together in memory, numbers with their most significant byte first.
class BeWriter {
public:
    void Name(const char* fourLetters) { bytes_.insert(bytes_.end(), fourLetters, fourLetters + 4); }
    void Add(std::span<const std::uint8_t> bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
    void Zeros(std::size_t count) { bytes_.resize(bytes_.size() + count); }
    template <std::unsigned_integral T>
    void Put(std::initializer_list<T> values) {
        for (const T value : values) {
            bytes_.resize(bytes_.size() + sizeof(T));
            Infra::putBe(&bytes_[bytes_.size() - sizeof(T)], value);
        }
    }
    void Put8(std::uint32_t value) { bytes_.push_back(static_cast<std::uint8_t>(value)); }
    void Put16(std::uint32_t value) { Put({static_cast<std::uint16_t>(value)}); }
    void Put24(std::uint32_t value) {
        Put8(value >> 16);
        Put16(value);
    }
    void Put32(std::uint32_t value) { Put({value}); }

    // What was written at a place becomes another number.
    template <std::unsigned_integral T>
    void Change(std::size_t at, T value) {
        Infra::putBe(&bytes_[at], value);
    }

    std::size_t Length() const { return bytes_.size(); }
    const std::vector<std::uint8_t>& Bytes() const { return bytes_; }
    std::vector<std::uint8_t>& Bytes() { return bytes_; }
    void Clear() { bytes_.clear(); }

private:
    std::vector<std::uint8_t> bytes_;
};

}  // namespace Quzon::StreamPackage
