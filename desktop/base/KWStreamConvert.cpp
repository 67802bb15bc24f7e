#include "desktop/base/KWStreamConvert.h"

#include <QString>
#include <string_view>
#include <utility>

namespace KW_SOFT_BASE {
namespace {

// A byte that belongs to no character stands as one of these, which nobody has given a meaning. When a text
// holds such a character by itself, its bytes are taken one by one as well: so each text comes back as it
// was.
constexpr wchar_t kFirstLoneByte = 0xEF80, kLastLoneByte = 0xEFFF;

constexpr bool isLoneByte(wchar_t c) { return c >= kFirstLoneByte && c <= kLastLoneByte; }

// How many bytes the first character has: 0 when there is none. None is longer than it must be, half of a
// pair, or beyond the last one.
std::size_t takeCharacter(std::string_view text, wchar_t& character) {
    const auto byte = [text](std::size_t at) { return static_cast<unsigned char>(text[at]); };
    const unsigned lead = byte(0);
    character = static_cast<wchar_t>(lead);
    if (lead < 0x80) return 1;
    const std::size_t size = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    if (lead < 0xC2 || lead > 0xF4 || text.size() < size) return 0;
    unsigned value = lead & (0x7Fu >> size);
    for (std::size_t i = 1; i < size; ++i) {
        if ((byte(i) & 0xC0) != 0x80) return 0;
        value = value << 6 | (byte(i) & 0x3F);
    }
    constexpr unsigned kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    character = static_cast<wchar_t>(value);
    const bool isHalf = value >= 0xD800 && value <= 0xDFFF;
    return value < kSmallest[size] || value > 0x10FFFF || isHalf ? 0 : size;
}

std::wstring toWide(std::string_view text) {
    std::wstring wide;
    wide.reserve(text.size());
    while (!text.empty()) {
        wchar_t character = 0;
        std::size_t size = takeCharacter(text, character);
        if (size == 0 || isLoneByte(character)) {
            character = static_cast<wchar_t>(0xEF00 + static_cast<unsigned char>(text[0]));
            size = 1;
        }
        wide += character;
        text.remove_prefix(size);
    }
    return wide;
}

std::string toBytes(std::wstring_view text) {
    std::string bytes;
    while (!text.empty()) {
        std::size_t plain = 0;
        while (plain < text.size() && !isLoneByte(text[plain])) ++plain;
        bytes += QString::fromWCharArray(text.data(), static_cast<int>(plain)).toStdString();
        text.remove_prefix(plain);
        for (; !text.empty() && isLoneByte(text[0]); text.remove_prefix(1))
            bytes += static_cast<char>(text[0] & 0xFF);
    }
    return bytes;
}

}  // namespace

void CKWStreamConvert::hold(std::string multiByte, std::wstring wide) {
    holdsText_ = true;
    multiByte_ = std::move(multiByte);
    wide_ = std::move(wide);
}

// The text may be the one held here, so it is read to its end before anything goes.
const wchar_t* CKWStreamConvert::MultiByteToWide(const char* multiByteText, unsigned int /*codePage*/) {
    if (multiByteText)
        hold(multiByteText, toWide(multiByteText));
    else
        Clear();
    return GetWideChar();
}

const char* CKWStreamConvert::WideToMultiByte(const wchar_t* wideText, unsigned int /*codePage*/) {
    if (wideText)
        hold(toBytes(wideText), wideText);
    else
        Clear();
    return GetMultiByte();
}

}  // namespace KW_SOFT_BASE
