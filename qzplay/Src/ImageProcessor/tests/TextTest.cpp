// Text on pictures, and the font that it is drawn with.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "platform/surface.h"
#include "qzplay/Src/ImageProcessor/RasterFont.h"
#include "qzplay/Src/ImageProcessor/TextOverlay.h"
#include "qzplay/Src/ImageProcessor/tests/TestPicture.h"

namespace qzplay {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The header holds a text at 0, the file's size at 16 and the number of ranges at 20; an entry
// holds four 16-bit fields and, at 8 and 12, the offsets of its glyphs and of its widths.
constexpr std::size_t kHeader = 24, kEntry = 16;

// Glyphs of 8 x 8 pixels, all set but for the space; characters are 8 wide, "1" is 4.
Bytes font() {
    const struct { unsigned first, end; } ranges[] = {{0x20, 0x7F}, {0x4E00, 0x4E10}};
    Bytes file(kHeader + 2 * kEntry);
    std::strcpy(reinterpret_cast<char*>(file.data()), "quzon ucs font");
    const auto put = [&]<typename T>(std::size_t at, T value) { Quzon::Infra::putLe<T>(&file[at], value); };
    for (std::size_t i = 0; i < 2; ++i) {
        const auto& [first, end] = ranges[i];
        // The file grows range by range, so its size so far is where the glyphs go: 95 glyphs at
        // 56, their widths at 816, then 16 glyphs at 911 with widths at 1039. `end` is the first
        // code past the range.
        const std::size_t count = end - first, entry = kHeader + i * kEntry, glyphs = file.size();
        for (std::size_t field = 0; field < 4; ++field)
            put(entry + 2 * field, static_cast<std::uint16_t>(field == 0 ? first : field == 1 ? end : 8));
        put(entry + 8, static_cast<std::uint32_t>(glyphs));
        put(entry + 12, static_cast<std::uint32_t>(glyphs + count * 8));
        file.insert(file.end(), count * 8, 0xFF);
        file.insert(file.end(), count, 8);
        if (i == 0) {
            std::fill_n(file.begin() + static_cast<std::ptrdiff_t>(glyphs), 8, std::uint8_t{0});
            file[glyphs + count * 8 + ('1' - first)] = 4;
        }
    }
    put(16, static_cast<std::uint32_t>(file.size()));
    put(20, std::uint32_t{2});
    return file;
}

// Draws with whatever the file says.
void use(Bytes file) {
    // Nothing is expected of the outcome, since a damaged file may be refused or drawn; the test
    // fails by crashing. The text holds the first and last glyph of the second range and U+FFFF,
    // which lies in neither.
    const auto font = CRasterFont::Read(std::move(file));
    if (!font) return;
    for (const int size : {1, 24, 144}) {
        CKWCdc canvas(font);
        canvas.SetFontSize(size);
        canvas.DrawText("Aa 1~?\n\xE4\xB8\x80\xE4\xB8\x8F\xEF\xBF\xBF", 300);
    }
}

TEST(RasterFont, NothingInTheFileLeadsOutside) {
    const Bytes whole = font();
    ASSERT_NE(CRasterFont::Read(whole), nullptr);
    for (std::size_t at = 0; at < kHeader + 2 * kEntry; ++at) {
        for (const std::size_t size : {1, 2, 4}) {
            // Fields of one, two and four bytes stand at multiples of their size, so this hits
            // whole fields of the header and of both entries.
            if (at % size != 0) continue;
            for (const std::uint8_t value : {0x00, 0x7F, 0xFF}) {
                Bytes damaged = whole;
                std::fill_n(damaged.begin() + static_cast<std::ptrdiff_t>(at), size, value);
                use(damaged);
            }
        }
    }
    for (std::size_t size = 0; size < whole.size(); size += 7) {
        Bytes cut(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(size));
        EXPECT_EQ(CRasterFont::Read(cut), nullptr);
        // With the size corrected, the cut file no longer contradicts its header there, and
        // offsets that now lead past its end are left to be noticed.
        if (size >= kHeader) Quzon::Infra::putLe(&cut[16], static_cast<std::uint32_t>(size));
        use(cut);
    }
    EXPECT_EQ(CRasterFont::Load("/no/such/file"), nullptr);
}

TEST(RasterFont, HasAQuestionMarkForWhatItLacks) {
    const auto made = CRasterFont::Read(font());
    EXPECT_EQ(made->Find(U'é').bits, made->Find(U'?').bits);
    // 0x4E10 is the `end` of the second range and therefore already outside it.
    EXPECT_EQ(made->Find(0x4E10).bits, made->Find(U'?').bits);
    EXPECT_NE(made->Find(0x4E0F).bits, made->Find(U'?').bits);
    EXPECT_EQ(made->Find(U'1').advance, 8) << "digits are equally wide";
}

TEST(KWCdc, LaysTextOut) {
    CKWCdc canvas(CRasterFont::Read(font()));
    EXPECT_EQ(canvas.SetFontSize(0), -1);
    EXPECT_EQ(canvas.SetFontSize(145), -1);
    ASSERT_EQ(canvas.SetFontSize(10), 0);  // nearly 8
    // A character is 8 wide. At 39 "ab cd" breaks behind its space, which still counts: 3 x 8 =
    // 24. A line feed at the end opens one more, empty line. A character cut short adds nothing,
    // and one of four bytes ends the text, so that "xyz" is missing from the width.
    const struct {
        const char* name;
        const char* text;
        int widest;
        int width, lines;
    } cases[] = {
        {"one line", "ab cd", 40, 40, 1},
        {"words stay whole", "ab cd", 39, 24, 2},
        {"longer than a line", "abcdef", 32, 32, 2},
        {"Chinese breaks anywhere", "\xE4\xB8\x80\xE4\xB8\x80\xE4\xB8\x80", 16, 16, 2},
        {"line feeds", "a\nbcd\n", 99, 24, 3},
        {"broken character", "ab\xE4\xB8", 99, 16, 1},
        {"four bytes", "abc\xF0\x9F\x98\x80xyz", 99, 24, 1},
        {"nothing", "", 99, 0, 0},
    };
    for (const auto& [name, text, widest, width, lines] : cases) {
        const TextMask mask = canvas.DrawText(text, widest);
        EXPECT_EQ(mask.width, width) << name;
        EXPECT_EQ(mask.height, lines * 8) << name;
    }
    ASSERT_EQ(canvas.SetFontSize(16), 0);
    EXPECT_EQ(canvas.DrawText("ab", 99).width, 32);
}

TEST(TextOverlay, StandsWhereItShall) {
    constexpr int kSide = 64;
    // The text is 16 x 8, and (x, y) is the left end, middle or right end of its upper edge:
    // centred on 32 it covers 24 to 40. Angles turn it clockwise about that point, so at 90
    // degrees it runs down from (20, 10) and lies to the left of it.
    const struct {
        const char* name;
        TextItem item;
        platform::Rect covered;
    } cases[] = {
        {"left", {.x = 10, .y = 12, .fontSize = 8, .text = "ab"}, {10, 12, 26, 20}},
        {"centre",
         {.x = 32, .y = 4, .alignment = TextAlignment::Centre, .fontSize = 8, .text = "ab"},
         {24, 4, 40, 12}},
        {"right",
         {.x = 64, .y = 4, .alignment = TextAlignment::Right, .fontSize = 8, .text = "ab"},
         {48, 4, 64, 12}},
        {"down", {.x = 20, .y = 10, .angle = 90, .fontSize = 8, .text = "ab"}, {12, 10, 20, 26}},
        {"upside down", {.x = 20, .y = 10, .angle = 180, .fontSize = 8, .text = "ab"}, {4, 2, 20, 10}},
        {"over the corner", {.x = 60, .y = 60, .angle = 360, .fontSize = 8, .text = "a"}, {60, 60, 64, 64}},
        {"outside", {.x = -30, .y = 70, .fontSize = 8, .text = "ab"}, {}},
        {"wrong size", {.x = 10, .y = 10, .fontSize = 145, .text = "ab"}, {}},
    };
    for (const auto& [name, item, covered] : cases) {
        SCOPED_TRACE(name);
        Owned picture(kSide, kSide);
        CTextOverlay overlay(
            CRasterFont::Read(font()), [&item = item](int, int, std::int64_t) { return std::vector{item}; },
            false);
        overlay.Draw(picture, 0);
        Owned want(kSide, kSide);
        for (int y = covered.top; y < covered.bottom; ++y)
            std::fill_n(want.planes[0] + kSide * y + covered.left, covered.width(), std::uint8_t{235});
        EXPECT_TRUE(std::equal(want.planes[0], want.planes[1], picture.planes[0]));
        // Both chroma planes start as zeros, and one sample of each serves four pixels: 16 x 8
        // covered pixels give 32 in each plane, 64 together. Their number is checked here, not
        // their place.
        EXPECT_EQ(std::count(picture.planes[1], picture.planes[1] + kSide * kSide / 2, 128),
                  covered.width() * covered.height() / 2);
    }
}

}  // namespace
}  // namespace qzplay
