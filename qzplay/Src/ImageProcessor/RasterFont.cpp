/*
 * Reads a font file into memory once and afterwards answers from those bytes. Load fetches the
 * file, Read hands the bytes to a new font, and Parse checks each range before the font is given
 * out. Find relies on these checks: it searches the sorted ranges and computes places in file_
 * without testing them again. The bytes change just once, when Parse evens out the digits, before
 * anyone else holds the font.
 */
#include "qzplay/Src/ImageProcessor/RasterFont.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ByteReader.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\ImageProcessor\\RasterFont"};

// The text has 14 characters. Parse compares 15 bytes, the text and its 0, and leaves the 16th
// open.
constexpr char kMagic[16] = "quzon ucs font";
constexpr unsigned kMostRanges = 255;
// 64 MiB, checked before memory is taken for the file.
constexpr std::uintmax_t kLargest = 64 << 20;
constexpr int kTallest = 256;

// Empty on failure. An empty file looks the same, and Load refuses both.
std::vector<std::uint8_t> readFile(const std::string& path) {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    if (error || size > kLargest) return {};
    std::vector<std::uint8_t> file(size);
    std::ifstream stream(path, std::ios::binary);
    if (!stream.read(reinterpret_cast<char*>(file.data()), static_cast<std::streamsize>(size))) return {};
    return file;
}

}  // namespace

std::shared_ptr<const CRasterFont> CRasterFont::Load(const std::string& path) {
    std::vector<std::uint8_t> file = readFile(path);
    if (file.empty()) {
        QZ_LOG(kLog, LogLevel::Debug, "CRasterFont::CRasterFont loadFile failed, file path: %s\n",
               path.c_str());
        return nullptr;
    }
    return Read(std::move(file));
}

std::shared_ptr<const CRasterFont> CRasterFont::Read(std::vector<std::uint8_t> file) {
    // The constructor is private, so std::make_shared can't reach it.
    const std::shared_ptr<CRasterFont> font(new CRasterFont);
    // The font keeps the bytes, because the ranges hold places in them and Glyph::bits points into
    // them. Such a pointer is good as long as the font lives.
    font->file_ = std::move(file);
    return font->Parse() ? font : nullptr;
}

bool CRasterFont::Parse() {
    ByteReader reader(file_);
    const auto magic = reader.take(sizeof kMagic);
    if (magic.empty() || std::memcmp(magic.data(), kMagic, sizeof kMagic - 1) != 0) {
        QZ_LOG(kLog, LogLevel::Debug, "CRasterFont::CRasterFont error magic\n");
        return false;
    }
    // The length counts the whole file, header included, so a file that was cut off or has grown
    // is refused.
    if (reader.le<std::uint32_t>() != file_.size()) {
        QZ_LOG(kLog, LogLevel::Debug, "CRasterFont::CRasterFont file length verify failed\n");
        return false;
    }
    const unsigned count = reader.le<std::uint32_t>();
    if (count == 0 || count > kMostRanges) return false;
    for (unsigned i = 0; i < count; ++i) {
        Range range;
        range.first = reader.le<std::uint16_t>();
        range.end = reader.le<std::uint16_t>();
        const int width = reader.le<std::uint16_t>(), height = reader.le<std::uint16_t>();
        range.glyphs = reader.le<std::uint32_t>();
        range.advances = reader.le<std::uint32_t>();
        if (i == 0) {
            width_ = width;
            height_ = height;
            if (width <= 0 || width % 8 != 0 || height <= 0 || std::max(width, height) > kTallest)
                return false;
        }
        // RangeOf searches by halves, so the ranges must ascend without overlapping. They may
        // touch, since `end` is the first character that no longer belongs.
        const bool follows = ranges_.empty() || range.first >= ranges_.back().end;
        if (!reader.ok() || !follows || range.end <= range.first) return false;
        const std::size_t characters = range.end - range.first;
        // A glyph 16 wide and 24 high takes 2 * 24 = 48 bytes.
        const std::size_t bytes = characters * static_cast<std::size_t>(width_ / 8 * height_);
        const auto lies = [this](std::size_t at, std::size_t size) {
            // Subtracting instead of adding keeps a large place or size from wrapping around and
            // passing.
            return at <= file_.size() && size <= file_.size() - at;
        };
        if (!lies(range.glyphs, bytes) || !lies(range.advances, characters)) return false;
        ranges_.push_back(range);
    }
    // Waits until all ranges have been checked, because AlignDigits writes into file_. A range
    // that reaches beyond 128 keeps its widths.
    for (const Range& range : ranges_)
        if (range.end <= 128) AlignDigits(range);
    return true;
}

// Digits get the width of the widest: clocks don't dance.
void CRasterFont::AlignDigits(const Range& range) {
    const unsigned first = std::max<unsigned>(range.first, '0'), end = std::min<unsigned>(range.end, '9' + 1);
    // Without digits there is no largest width to take.
    if (first >= end) return;
    // In a range that begins at 32, the width of '0' is the 17th, 16 bytes behind `advances`.
    const auto begin = file_.begin() + static_cast<std::ptrdiff_t>(range.advances + first - range.first);
    const auto last = begin + static_cast<std::ptrdiff_t>(end - first);
    // The value is a reference into the bytes being filled, which does no harm: its own element is
    // overwritten with the same value.
    std::fill(begin, last, *std::max_element(begin, last));
}

const CRasterFont::Range* CRasterFont::RangeOf(char32_t code) const {
    // Finds the first range that begins after the character; the one before it is the only
    // candidate. With ranges 32 to 127 and 1024 to 1280, 200 leads to the first, whose end it has
    // passed, so the answer is null.
    const auto after = std::ranges::upper_bound(ranges_, code, {}, &Range::first);
    return after != ranges_.begin() && code < std::prev(after)->end ? &*std::prev(after) : nullptr;
}

CRasterFont::Glyph CRasterFont::Find(char32_t code) const {
    const Range* range = RangeOf(code);
    // `code` itself becomes '?', because the index below is computed from it.
    if (!range) range = RangeOf(code = U'?');
    if (!range) return {};
    const std::size_t index = code - range->first;
    // In a range from 32 with glyphs of 48 bytes, 'A' has index 33 and begins 1584 bytes behind
    // `glyphs`.
    return {&file_[range->glyphs + index * static_cast<std::size_t>(width_ / 8 * height_)],
            file_[range->advances + index]};
}

}  // namespace qzplay
