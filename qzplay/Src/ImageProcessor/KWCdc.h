#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "qzplay/Src/ImageProcessor/RasterFont.h"

namespace qzplay {

// What of a rectangle is text: a byte for each pixel, 0 or 1.
struct TextMask {
    int width = 0;
    int height = 0;
    std::vector<std::uint8_t> pixels;
    bool at(int x, int y) const {
        return x >= 0 && x < width && y >= 0 && y < height &&
               pixels[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) +
                      static_cast<std::size_t>(x)];
    }
};

// Draws text with a raster font.
class CKWCdc {
public:
    static constexpr int kLargestFont = 144;

    explicit CKWCdc(std::shared_ptr<const CRasterFont> font) : font_(std::move(font)) {}

    // The height of a line, from 1 to 144; else -1, and it stays 24.
    int SetFontSize(int size);
    // Lines are no wider than that: words go to the next one, and only longer ones are split. The text is
    // UTF-8 and ends with the first character that is broken or needs four bytes.
    TextMask DrawText(std::string_view text, int widest) const;

private:
    struct Character {
        char32_t code = 0;
        int width = 0;
    };
    using Line = std::vector<Character>;

    int Scaled(int size) const { return size * height_ / font_->Height(); }
    std::vector<Line> Lay(std::string_view text, int widest) const;
    void Draw(const Character& character, int left, int top, TextMask& mask) const;

    const std::shared_ptr<const CRasterFont> font_;
    int height_ = 24;
};

}  // namespace qzplay
