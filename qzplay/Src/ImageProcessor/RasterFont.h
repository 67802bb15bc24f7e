#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace qzplay {

// A font of one-bit pictures, all of one size, which tools/make_font makes. It never changes: any thread may
// ask.
//
// The file, all numbers little-endian:
//    0  "quzon ucs font" and its 0
//   16  length of the file, number of ranges, 32 bits each
//   24  the ranges, 16 bytes each: first character, end, width and height of a glyph (16 bits each), places
//   of
//       the range's glyphs and of their advance widths (32 bits each)
// The width is a multiple of 8; that and the height are those of the first range. A row of a glyph begins
// with the highest bit of its first byte, an advance width has one byte.
class CRasterFont {
public:
    struct Glyph {
        const std::uint8_t* bits = nullptr;
        int advance = 0;
    };

    // Null when there is no such file, or when something in it lies outside.
    static std::shared_ptr<const CRasterFont> Load(const std::string& path);
    static std::shared_ptr<const CRasterFont> Read(std::vector<std::uint8_t> file);

    int Width() const { return width_; }
    int Height() const { return height_; }
    // That of "?" for a character that the font doesn't have; without bits when it lacks that, too.
    Glyph Find(char32_t code) const;

private:
    struct Range {
        unsigned first = 0, end = 0;
        std::size_t glyphs = 0, advances = 0;  // in the file
    };

    CRasterFont() = default;
    bool Parse();
    void AlignDigits(const Range& range);
    const Range* RangeOf(char32_t code) const;

    std::vector<std::uint8_t> file_;
    std::vector<Range> ranges_;
    int width_ = 0, height_ = 0;
};

}  // namespace qzplay
