/*
 * Appends big-endian numbers, names and raw bytes to one growing vector and nests boxes in it by
 * scope. A Box notes where it begins and writes a size of 0 and its name; when it is destroyed, it
 * counts what has come since and puts the size in. Inner boxes must therefore end before outer
 * ones, and the bytes are complete once the outermost Box is gone.
 */
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamPackage {

// Puts boxes of an MP4 file together in memory. Numbers are written with the most significant byte first.
class BoxWriter {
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
    void Put32(std::uint32_t value) { Put({value}); }

    const std::vector<std::uint8_t>& Bytes() const { return bytes_; }

private:
    friend class Box;
    std::vector<std::uint8_t> bytes_;
};

// Whatever is written as long as it lives is in the box.
class Box {
public:
    Box(BoxWriter& out, const char* type) : out_(out), begin_(out.bytes_.size()) {
        out.Put32(0);
        out.Name(type);
    }
    Box(BoxWriter& out, const char* type, std::uint32_t version, std::uint32_t flags = 0) : Box(out, type) {
        // Version in the top 8 bits, flags below: version 1 with flags 7 gives 0x01000007.
        out.Put32(version << 24 | flags);
    }
    ~Box() { Infra::putBe(&out_.bytes_[begin_], static_cast<std::uint32_t>(out_.bytes_.size() - begin_)); }
    Box(const Box&) = delete;
    Box& operator=(const Box&) = delete;

private:
    BoxWriter& out_;
    // An index rather than a pointer, because the vector may move its bytes as it grows.
    const std::size_t begin_;
};

}  // namespace Quzon::StreamPackage
