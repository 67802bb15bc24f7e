// Draws the glyphs of fonts into the one file that the play library takes for text on pictures: make_font
// FILE FONT… takes each character from the first font that has it.
#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <vector>

#include "infra/Utils/ByteReader.h"

namespace {

// The cell of every glyph. Text of 24 pixels is what callers get who ask for nothing else.
constexpr int kSide = 24;
constexpr int kBaseline = 19;
constexpr int kGlyphBytes = kSide * kSide / 8;
constexpr int kLatinSize = 20;    // fills the cell from the accents of capitals to the tails
constexpr int kChineseSize = 22;  // its characters are as high as they are wide

struct Range {
    std::uint16_t first, end;
};
constexpr Range kRanges[] = {
    {0x20, 0x7F},      // ASCII
    {0xA0, 0x180},     // the other letters of Europe
    {0x400, 0x460},    // Cyrillic
    {0x490, 0x492},    // … of Ukraine
    {0x2010, 0x2027},  // dashes, quotation marks
    {0x20AC, 0x20AD},  // euro
    {0x3000, 0x3020},  // Chinese punctuation
    {0x4E00, 0x9FA6},  // Chinese
    {0xFF00, 0xFF5F},  // letters and marks as wide as Chinese ones
};

class Drawer {
public:
    Drawer(const char* const* files, int count) {
        isReady_ = FT_Init_FreeType(&library_) == 0;
        for (int i = 0; i < count && isReady_; ++i) {
            FT_Face face = nullptr;
            isReady_ = FT_New_Face(library_, files[i], 0, &face) == 0;
            if (isReady_) faces_.push_back(face);
        }
    }
    ~Drawer() {
        for (FT_Face face : faces_) FT_Done_Face(face);
        FT_Done_FreeType(library_);
    }
    bool isReady() const { return isReady_; }

    // Adds the glyph's bits and the width of its character; "?" stands for one that no font has.
    void draw(unsigned code, std::vector<std::uint8_t>& bits, std::vector<std::uint8_t>& widths) const {
        const auto has = [=](FT_Face face) { return FT_Get_Char_Index(face, code) != 0; };
        const auto found = std::ranges::find_if(faces_, has);
        if (found == faces_.end()) return draw('?', bits, widths);
        FT_Set_Pixel_Sizes(*found, 0, code < 0x3000 ? kLatinSize : kChineseSize);
        FT_Load_Char(*found, code, FT_LOAD_RENDER | FT_LOAD_TARGET_MONO);
        const FT_GlyphSlot glyph = (*found)->glyph;
        std::uint8_t cell[kGlyphBytes] = {};
        for (int y = 0; y < static_cast<int>(glyph->bitmap.rows); ++y) {
            const std::uint8_t* const row = glyph->bitmap.buffer + std::ptrdiff_t{glyph->bitmap.pitch} * y;
            for (int x = 0; x < static_cast<int>(glyph->bitmap.width); ++x) {
                const int toX = x + std::max(glyph->bitmap_left, 0), toY = y + kBaseline - glyph->bitmap_top;
                const bool isSet = row[x / 8] & (0x80 >> x % 8);
                if (isSet && toX < kSide && toY >= 0 && toY < kSide)
                    cell[toY * kSide / 8 + toX / 8] |= static_cast<std::uint8_t>(0x80 >> toX % 8);
            }
        }
        bits.insert(bits.end(), cell, cell + kGlyphBytes);
        widths.push_back(static_cast<std::uint8_t>(std::clamp<long>(glyph->advance.x / 64, 1, kSide)));
    }

private:
    FT_Library library_ = nullptr;
    std::vector<FT_Face> faces_;
    bool isReady_ = false;
};

template <typename T>
void add(std::vector<std::uint8_t>& file, T value) {
    file.resize(file.size() + sizeof value);
    Quzon::Infra::putLe<T>(&file[file.size() - sizeof value], value);
}

std::vector<std::uint8_t> makeFont(const Drawer& drawer) {
    constexpr std::size_t kHeader = 24, kEntry = 16;
    std::vector<std::uint8_t> table, body;
    for (const Range& range : kRanges) {
        std::vector<std::uint8_t> bits, widths;
        for (unsigned code = range.first; code < range.end; ++code) drawer.draw(code, bits, widths);
        const std::size_t offset = kHeader + std::size(kRanges) * kEntry + body.size();
        for (const int value : {int{range.first}, int{range.end}, kSide, kSide})
            add(table, static_cast<std::uint16_t>(value));
        add(table, static_cast<std::uint32_t>(offset));
        add(table, static_cast<std::uint32_t>(offset + bits.size()));
        body.insert(body.end(), bits.begin(), bits.end());
        body.insert(body.end(), widths.begin(), widths.end());
    }
    std::vector<std::uint8_t> file(16);
    std::strcpy(reinterpret_cast<char*>(file.data()), "quzon ucs font");
    add(file, static_cast<std::uint32_t>(kHeader + table.size() + body.size()));
    add(file, static_cast<std::uint32_t>(std::size(kRanges)));
    file.insert(file.end(), table.begin(), table.end());
    file.insert(file.end(), body.begin(), body.end());
    return file;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3) {
        std::fputs(
            "make_font FILE FONT…   draws the glyphs of the fonts into a font file of the play library\n",
            stderr);
        return 2;
    }
    const Drawer drawer(argv + 2, argc - 2);
    if (!drawer.isReady()) {
        std::fputs("make_font: one of the fonts can't be read\n", stderr);
        return 1;
    }
    const std::vector<std::uint8_t> font = makeFont(drawer);
    std::ofstream file(argv[1], std::ios::binary);
    file.write(reinterpret_cast<const char*>(font.data()), static_cast<std::streamsize>(font.size()));
    if (file.flush()) return 0;
    std::fprintf(stderr, "make_font: cannot write %s\n", argv[1]);
    return 1;
}
