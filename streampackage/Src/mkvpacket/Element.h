#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "streampackage/Src/tool/Writer.h"

// Elements of a Matroska file: a name, the length of the content, the content.
namespace Quzon::StreamPackage {

// Lengths that are put in later have eight bytes.
constexpr std::uint64_t kWideLength = std::uint64_t{1} << 56;
constexpr std::uint64_t kUnknownLength =
    2 * kWideLength - 1;  // the content goes on up to what can't be in it

inline void PutElementName(BeWriter& out, std::uint32_t name) {
    const int bytes = (std::bit_width(name) + 7) / 8;
    for (int i = bytes - 1; i >= 0; --i) out.Put8(name >> (8 * i));
}

// In as few bytes as it takes.
inline void PutElementLength(BeWriter& out, std::uint64_t length) {
    int bytes = 1;
    while (bytes < 8 && length >= (std::uint64_t{1} << (7 * bytes)) - 1) ++bytes;
    length |= std::uint64_t{1} << (7 * bytes);
    for (int i = bytes - 1; i >= 0; --i) out.Put8(static_cast<std::uint32_t>(length >> (8 * i)));
}

inline void PutData(BeWriter& out, std::uint32_t name, std::span<const std::uint8_t> data) {
    PutElementName(out, name);
    PutElementLength(out, data.size());
    out.Add(data);
}
inline void PutText(BeWriter& out, std::uint32_t name, std::string_view text) {
    PutData(out, name, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}
// In so many bytes; 0: in as few as it takes.
inline void PutNumber(BeWriter& out, std::uint32_t name, std::uint64_t value, int bytes = 0) {
    if (bytes == 0) bytes = value == 0 ? 1 : (std::bit_width(value) + 7) / 8;
    PutElementName(out, name);
    PutElementLength(out, static_cast<std::uint64_t>(bytes));
    for (int i = bytes - 1; i >= 0; --i) out.Put8(static_cast<std::uint32_t>(value >> (8 * i)));
}
inline void PutFloat(BeWriter& out, std::uint32_t name, double value) {
    PutNumber(out, name, std::bit_cast<std::uint64_t>(value), 8);
}

// Whatever is written as long as it lives is in the element.
class Element {
public:
    Element(BeWriter& out, std::uint32_t name) : out_(out) {
        PutElementName(out, name);
        out.Put({kWideLength});
        begin_ = out.Length();
    }
    ~Element() { out_.Change(begin_ - 8, kWideLength | (out_.Length() - begin_)); }
    Element(const Element&) = delete;
    Element& operator=(const Element&) = delete;

private:
    BeWriter& out_;
    std::size_t begin_;
};

}  // namespace Quzon::StreamPackage
