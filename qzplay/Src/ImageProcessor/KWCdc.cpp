/*
 * Turns UTF-8 text into a mask of ones and zeros in two passes. Lay decodes the characters, gives
 * each its scaled advance width and breaks them into lines; DrawText then sizes the mask by the
 * widest line and has Draw set the pixels of each glyph. Both passes scale by height_ over the
 * font's own height, so SetFontSize must come before the drawing it is meant for.
 */
#include "qzplay/Src/ImageProcessor/KWCdc.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

namespace qzplay {
namespace {

// Takes the first character away. 0 when there is none that can be read.
char32_t next(std::string_view& text) {
    // Reads 0 past the end. An empty text thus gives 0, and a character cut short fails the test
    // for continuation bytes.
    const auto byte = [&](std::size_t i) {
        return i < text.size() ? static_cast<unsigned char>(text[i]) : 0U;
    };
    const unsigned first = byte(0);
    const std::size_t length = first < 0x80 ? 1 : first >> 5 == 6 ? 2 : first >> 4 == 14 ? 3 : 0;
    if (length == 0) return 0;
    // Keeps the payload bits of the first byte: 5 of two bytes, 4 of three. D0 96 gives 0x10, then
    // 0x10 << 6 | 0x16 = 0x416.
    char32_t code = length == 1 ? first : first & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        if (byte(i) >> 6 != 2) return 0;
        code = code << 6 | (byte(i) & 0x3F);
    }
    text.remove_prefix(std::min(length, text.size()));
    return code;
}

// Whatever is not listed here, such as a space or a comma, is a gap after which a line may break.
bool isOfWord(char32_t code) {
    const bool isLetter = (code >= 'a' && code <= 'z') || (code >= 'A' && code <= 'Z');
    const bool isDigit = code >= '0' && code <= '9';
    return isLetter || isDigit || code == '(' || code == ')' || (code >= 128 && code <= 255) ||
           (code >= 1024 && code <= 1279);
}

template <typename Line>
int widthOf(const Line& line) {
    return std::accumulate(line.begin(), line.end(), 0,
                           [](int sum, const auto& character) { return sum + character.width; });
}

}  // namespace

int CKWCdc::SetFontSize(int size) {
    if (size < 1 || size > kLargestFont) return -1;
    // Nearly the size of the font: as it was drawn it is clearer.
    height_ = std::abs(size - font_->Height()) <= 2 ? font_->Height() : size;
    return 0;
}

std::vector<CKWCdc::Line> CKWCdc::Lay(std::string_view text, int widest) const {
    std::vector<Line> lines(1);
    int width = 0;
    for (char32_t code = next(text); code != 0; code = next(text)) {
        if (code == '\n') {
            lines.emplace_back();
            width = 0;
            continue;
        }
        const Character character{code, Scaled(font_->Find(code).advance)};
        // A character wider than `widest` still goes onto an empty line, so each character finds a
        // place; DrawText cuts the mask.
        if (width + character.width > widest && !lines.back().empty()) {
            Line& full = lines.back();
            const auto isGap = [](const Character& c) { return !isOfWord(c.code); };
            // base() points just behind the last gap, so the begun word moves down and the gap
            // stays. With characters 10 wide and `widest` 40, the d of "ab cd" no longer fits: "ab
            // " stays, and "c" starts the next line before d joins it. Without a gap base() is the
            // beginning.
            auto word = isOfWord(code) ? std::find_if(full.rbegin(), full.rend(), isGap).base() : full.end();
            if (word == full.begin()) word = full.end();  // longer than a line
            Line rest(word, full.end());
            full.erase(word, full.end());
            width = widthOf(rest);
            // This may move the lines in memory, so `full` must not be used afterwards.
            lines.push_back(std::move(rest));
        }
        lines.back().push_back(character);
        width += character.width;
    }
    return lines;
}

TextMask CKWCdc::DrawText(std::string_view text, int widest) const {
    const std::vector<Line> lines = Lay(text, widest);
    TextMask mask;
    for (const Line& line : lines) mask.width = std::max(mask.width, widthOf(line));
    mask.width = std::min(mask.width, widest);
    if (mask.width <= 0) return {};
    mask.height = height_ * static_cast<int>(lines.size());
    // New pixels are 0, and Draw just adds ones. Empty lines count towards the height.
    mask.pixels.resize(static_cast<std::size_t>(mask.width) * static_cast<std::size_t>(mask.height));
    for (std::size_t i = 0; i < lines.size(); ++i) {
        int left = 0;
        for (const Character& character : lines[i]) {
            Draw(character, left, height_ * static_cast<int>(i), mask);
            left += character.width;
        }
    }
    return mask;
}

void CKWCdc::Draw(const Character& character, int left, int top, TextMask& mask) const {
    const std::uint8_t* const bits = font_->Find(character.code).bits;
    if (!bits) return;
    // The whole glyph is drawn, not just its advance width, so it may reach into the next
    // character's room. It is cut at the edge of the mask, or it would run on into the next row.
    const int right = std::min(left + Scaled(font_->Width()), mask.width);
    for (int y = 0; y < height_; ++y) {
        // The division must come before the multiplication by the bytes of a row, so that the
        // offset falls on the start of a row. A font 24 high drawn at 48 uses each row twice.
        const std::uint8_t* const row = bits + y * font_->Height() / height_ * (font_->Width() / 8);
        std::uint8_t* const to =
            &mask.pixels[static_cast<std::size_t>(top + y) * static_cast<std::size_t>(mask.width)];
        for (int x = left; x < right; ++x) {
            const int from = std::min((x - left) * font_->Height() / height_, font_->Width() - 1);
            if (row[from / 8] & (0x80 >> from % 8)) to[x] = 1;
        }
    }
}

}  // namespace qzplay
