#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

namespace Quzon::Infra {

// Fields at fixed offsets of a sector, header or record whose size is already known. Bytes on a disk,
// in a file or on a wire are always read and written this way, never by casting a struct.
// Written without a loop: only so does the compiler make one load of it.
template <std::unsigned_integral T, std::size_t... I>
constexpr T getLe(const std::uint8_t* at, std::index_sequence<I...>) {
    return static_cast<T>((static_cast<T>(static_cast<T>(at[I]) << (8 * I)) | ...));
}
template <std::unsigned_integral T, std::size_t... I>
constexpr T getBe(const std::uint8_t* at, std::index_sequence<I...>) {
    return static_cast<T>((static_cast<T>(static_cast<T>(at[sizeof(T) - 1 - I]) << (8 * I)) | ...));
}
template <std::unsigned_integral T>
constexpr T getLe(const std::uint8_t* at) {
    return getLe<T>(at, std::make_index_sequence<sizeof(T)>());
}
template <std::unsigned_integral T>
constexpr T getBe(const std::uint8_t* at) {
    return getBe<T>(at, std::make_index_sequence<sizeof(T)>());
}
template <std::unsigned_integral T>
constexpr void putLe(std::uint8_t* at, T value) {
    for (std::size_t i = 0; i < sizeof(T); ++i) at[i] = static_cast<std::uint8_t>(value >> (8 * i));
}
template <std::unsigned_integral T>
constexpr void putBe(std::uint8_t* at, T value) {
    for (std::size_t i = 0; i < sizeof(T); ++i)
        at[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof(T) - 1 - i)));
}

// The one way in for bytes from files, streams and disks. A read past the end gives zeros and is
// remembered, so parsing code stays flat and asks ok() once per structure.
class ByteReader {
public:
    explicit ByteReader(std::span<const std::uint8_t> data) : rest_(data) {}

    std::span<const std::uint8_t> take(std::size_t n) {
        if (n > rest_.size()) {
            ok_ = false;
            rest_ = {};
            return {};
        }
        const auto part = rest_.first(n);
        rest_ = rest_.subspan(n);
        return part;
    }
    void skip(std::size_t n) { take(n); }

    template <std::unsigned_integral T>
    T le() {
        const auto part = take(sizeof(T));
        return part.empty() ? T{0} : getLe<T>(part.data());
    }
    template <std::unsigned_integral T>
    T be() {
        const auto part = take(sizeof(T));
        return part.empty() ? T{0} : getBe<T>(part.data());
    }
    std::uint8_t u8() { return le<std::uint8_t>(); }

    std::size_t left() const { return rest_.size(); }
    std::span<const std::uint8_t> rest() const { return rest_; }
    bool ok() const { return ok_; }

private:
    std::span<const std::uint8_t> rest_;
    bool ok_ = true;
};

}  // namespace Quzon::Infra
