#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamPackage {

// Puts parts of a file together in memory, numbers with their least significant byte first.
class LeWriter {
public:
    void Name(const char* fourLetters) { bytes_.insert(bytes_.end(), fourLetters, fourLetters + 4); }
    template <std::unsigned_integral T>
    void Put(std::initializer_list<T> values) {
        for (const T value : values) {
            bytes_.resize(bytes_.size() + sizeof(T));
            Infra::putLe(&bytes_[bytes_.size() - sizeof(T)], value);
        }
    }
    void Append(std::span<const std::uint8_t> bytes) {
        bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    }
    // Makes room, which is all zero.
    std::uint8_t* Add(std::size_t length) {
        bytes_.resize(bytes_.size() + length);
        return bytes_.data() + bytes_.size() - length;
    }

    std::size_t Length() const { return bytes_.size(); }
    const std::vector<std::uint8_t>& Bytes() const { return bytes_; }

protected:
    template <std::unsigned_integral T>
    void Change(std::size_t at, T value) {
        Infra::putLe(&bytes_[at], value);
    }

private:
    std::vector<std::uint8_t> bytes_;
};

}  // namespace Quzon::StreamPackage
