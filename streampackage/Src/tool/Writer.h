#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamPackage {

// Puts parts of a file together in memory. `Order`: of the bytes of a number, with the most or the least
// significant one first.
template <std::endian Order>
class Writer {
public:
    void Name(const char* fourLetters) { bytes_.insert(bytes_.end(), fourLetters, fourLetters + 4); }
    void Add(std::span<const std::uint8_t> bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
    void Fill(std::size_t count, std::uint8_t value) { bytes_.resize(bytes_.size() + count, value); }
    // What is returned holds until more is written.
    std::uint8_t* Zeros(std::size_t count) {
        Fill(count, 0);
        return bytes_.data() + bytes_.size() - count;
    }

    void Put(std::initializer_list<std::uint8_t> bytes) { bytes_.insert(bytes_.end(), bytes); }
    template <std::unsigned_integral T>
    void Put(std::initializer_list<T> values) {
        for (const T value : values) {
            bytes_.resize(bytes_.size() + sizeof(T));
            Change(bytes_.size() - sizeof(T), value);
        }
    }
    void Put8(std::uint32_t value) { bytes_.push_back(static_cast<std::uint8_t>(value)); }
    void Put16(std::uint32_t value) { Put({static_cast<std::uint16_t>(value)}); }
    void Put24(std::uint32_t value) requires(Order == std::endian::big) {
        Put8(value >> 16);
        Put16(value);
    }
    void Put32(std::uint32_t value) { Put({value}); }
    void Put64(std::uint64_t value) { Put({value}); }

    // What was written at a place becomes another number.
    template <std::unsigned_integral T>
    void Change(std::size_t at, T value) {
        if constexpr (Order == std::endian::big)
            Infra::putBe(&bytes_[at], value);
        else
            Infra::putLe(&bytes_[at], value);
    }

    std::size_t Length() const { return bytes_.size(); }
    const std::vector<std::uint8_t>& Bytes() const { return bytes_; }
    std::vector<std::uint8_t>& Bytes() { return bytes_; }
    void Clear() { bytes_.clear(); }  // storage is kept

private:
    std::vector<std::uint8_t> bytes_;
};

using BeWriter = Writer<std::endian::big>;
using LeWriter = Writer<std::endian::little>;

}  // namespace Quzon::StreamPackage
