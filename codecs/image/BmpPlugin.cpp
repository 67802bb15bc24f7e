// Bitmap files: 24 bits a pixel are written; 8 with a palette, 24 and 32 are read. None of them compressed.
#include <array>
#include <cstring>
#include <span>

#include "codecs/image/CodecDescriptor.h"
#include "infra/Utils/ByteReader.h"

namespace codecs {
namespace {

using Quzon::Infra::ByteReader;
using Quzon::Infra::putLe;

constexpr std::uint32_t kFileHeader = 14, kInfoHeader = 40;
constexpr std::uint32_t kMagic = 0x4D42;  // "BM"

// Rows are padded to a multiple of 4 bytes: 3 pixels of 24 bits are 9 bytes and take (72 + 31) /
// 32 * 4 = 12. With 64 bits, width * bits cannot overflow for a 32-bit width.
constexpr std::uint64_t rowSize(std::uint64_t width, std::uint32_t bits) {
    return (width * bits + 31) / 32 * 4;
}

int encode(ichandle& handle, streamdata& stream, rawdata& picture) {
    noteOutputInfo(handle, stream);
    const std::uint32_t width = picture.widths[0], height = picture.heights[0];
    const std::uint64_t row = rowSize(width, 24);
    const std::uint64_t size = kFileHeader + kInfoHeader + row * height;
    // Comes before the first write: the whole file must fit the output, and a row of the picture
    // must hold 3 bytes a pixel.
    if (size > stream.size || picture.strides[0] / 3 < width)
        return failWith(handle, ImageCodecError::Argument, "no room for %u x %u pixels\n", width, height);

    std::uint8_t* out = stream.data;
    // Fields not set below stay zero, among them the compression, where zero means none.
    std::memset(out, 0, kFileHeader + kInfoHeader);
    putLe<std::uint16_t>(out, kMagic);
    putLe(out + 2, static_cast<std::uint32_t>(size));
    putLe(out + 10, kFileHeader + kInfoHeader);
    putLe(out + 14, kInfoHeader);
    putLe(out + 18, width);
    // A positive height says that the bottom row comes first, which the loop below keeps to.
    putLe(out + 22, height);
    putLe<std::uint16_t>(out + 26, 1);
    putLe<std::uint16_t>(out + 28, 24);
    putLe(out + 34, static_cast<std::uint32_t>(row * height));
    out += kFileHeader + kInfoHeader;
    // Red and blue are exchanged for Rgb24: out[x] then takes in[x + 2] and out[x + 2] takes
    // in[x]. With 0 the order stays.
    const int first = picture.pixelFormat == PixelFormat::Rgb24 ? 2 : 0;  // blue comes first in the file
    for (std::uint32_t y = height; y-- > 0; out += row) {
        const std::uint8_t* const in = picture.planes[0] + std::size_t{y} * picture.strides[0];
        // At most three bytes of padding end a row. Clearing the last four before the pixels are
        // copied covers them, and the pixels overwrite what is theirs.
        std::memset(out + row - 4, 0, 4);
        for (std::size_t x = 0; x < std::size_t{3} * width; x += 3) {
            out[x] = in[x + static_cast<std::size_t>(first)];
            out[x + 1] = in[x + 1];
            out[x + 2] = in[x + static_cast<std::size_t>(2 - first)];
        }
    }
    stream.result = static_cast<std::uint32_t>(size);
    stream.mode = handle.params.encmode;
    return 0;
}

struct Header {
    std::uint32_t pixels = 0;  // where they begin
    // Counted from the start of the file, like pixels.
    std::uint32_t palette = 0;
    std::uint32_t colours = 0;
    std::uint32_t width = 0, height = 0;
    bool isTopDown = false;
    std::uint32_t bits = 0;
};

// Reads the fields in file order, so each skip must match the size of what it passes over. Whether
// the file was long enough is asked once, at the end; the header counts only if this returns true.
bool readHeader(std::span<const std::uint8_t> file, Header& header) {
    constexpr std::uint32_t kPlain = 0, kMasks = 3;
    ByteReader reader(file);
    const bool isBitmap = reader.le<std::uint16_t>() == kMagic;
    reader.skip(8);
    header.pixels = reader.le<std::uint32_t>();
    const auto infoSize = reader.le<std::uint32_t>();
    header.width = reader.le<std::uint32_t>();
    const auto height = static_cast<std::int32_t>(reader.le<std::uint32_t>());
    header.isTopDown = height < 0;
    // A negative height means that the top row comes first. Subtracting from 0 in unsigned
    // arithmetic gives its size without overflow, even for -2147483648.
    header.height = height < 0 ? 0U - static_cast<std::uint32_t>(height) : static_cast<std::uint32_t>(height);
    reader.skip(2);
    header.bits = reader.le<std::uint16_t>();
    const auto compression = reader.le<std::uint32_t>();
    reader.skip(12);
    const auto colours = reader.le<std::uint32_t>();
    // The palette follows the info header, whose size can differ: with the usual 40 bytes it
    // begins at 54.
    header.palette = kFileHeader + infoSize;
    // Zero stands for the full 256 colours. More are of no use, since an index has 8 bits.
    header.colours = colours ? std::min(colours, 256U) : 256;
    const bool isKnown = header.bits == 8 || header.bits == 24 || header.bits == 32;
    // With masks for 32 bits, all but the usual order is too rare to be worth it.
    return reader.ok() && isBitmap && infoSize >= kInfoHeader && isKnown &&
           (compression == kPlain || (compression == kMasks && header.bits == 32));
}

int describe(ichandle& handle, const Header& header, rawdata& picture) {
    // Pictures with a palette are announced as Bgr24, because decode expands them to that.
    const int format = header.bits == 32 ? int{PixelFormat::Bgra32} : int{PixelFormat::Bgr24};
    return describePacked(handle, picture, header.width, header.height, format)
               ? 0
               : failWith(handle, ImageCodecError::Argument, "a picture of %u x %u is too large\n",
                          header.width, header.height);
}

// Goes by the header alone, so a file whose pixels are cut short passes here and fails in decode.
int probe(ichandle& handle, streamdata& stream, rawdata& picture) {
    Header header;
    if (!readHeader({stream.data, stream.size}, header))
        return failWith(handle, ImageCodecError::Argument, "no bitmap file, or not of a kind that is read\n");
    return describe(handle, header, picture);
}

void expandPalette(std::span<const std::uint8_t> palette, const std::uint8_t* in, std::uint32_t width,
                   std::uint8_t* out) {
    for (std::uint32_t x = 0; x < width; ++x, out += 3) {
        const std::size_t entry = std::size_t{4} * in[x];
        // An index behind the end of the palette gives black. With 16 colours, 64 bytes, index 16
        // begins at 64 and finds nothing. Three bytes are enough, as the fourth of an entry is not
        // used.
        if (entry + 3 <= palette.size())
            std::memcpy(out, palette.data() + entry, 3);
        else
            std::memset(out, 0, 3);
    }
}

int decode(ichandle& handle, streamdata& stream, rawdata& picture) {
    const std::span<const std::uint8_t> file(stream.data, stream.size);
    Header header;
    if (!readHeader(file, header))
        return failWith(handle, ImageCodecError::Argument, "no bitmap file, or not of a kind that is read\n");
    // Has to come before the rows are written, as it fills in the picture's format and strides.
    if (const int result = describe(handle, header, picture); result < 0) return result;
    const std::uint64_t row = rowSize(header.width, header.bits);
    // The first comparison keeps the subtraction in the second from wrapping below zero.
    if (header.pixels > file.size() || row * header.height > file.size() - header.pixels)
        return failWith(handle, ImageCodecError::Argument, "the bitmap file is cut short\n");
    ByteReader palette(file);
    // Cut to the bytes that are there, so a short palette is no error; expandPalette deals with
    // the colours that are missing.
    palette.skip(header.palette);
    const std::span<const std::uint8_t> colours =
        palette.rest().first(std::min<std::size_t>(palette.left(), std::size_t{4} * header.colours));

    const std::uint8_t* in = file.data() + header.pixels;
    for (std::uint32_t i = 0; i < header.height; ++i, in += row) {
        // Rows are taken in file order and placed by y: of 3 rows stored bottom first, the first
        // goes to y = 2.
        const std::uint32_t y = header.isTopDown ? i : header.height - 1 - i;
        std::uint8_t* const out = picture.planes[0] + std::size_t{y} * picture.strides[0];
        if (header.bits == 8)
            expandPalette(colours, in, header.width, out);
        else
            std::memcpy(out, in, picture.strides[0]);
    }
    // The whole input counts as used, whatever follows the pixels.
    stream.result = stream.size;
    return 0;
}

const char* versionText() { return "1.0"; }

}  // namespace

// encode and decode keep nothing between calls, so the stateless create and destroy serve both.
// The encoder has no probe.
const CodecDescriptor kBmpEncoder{
    ImageCodecType::BmpEncoder, "bmp_enc",   kStillVersion, createStateless, destroyStateless, encode,
    checkStillVersion,          versionText, nullptr,       nullptr};
const CodecDescriptor kBmpDecoder{
    ImageCodecType::BmpDecoder, "bmp_dec",   kStillVersion, createStateless, destroyStateless, decode,
    checkStillVersion,          versionText, probe,         nullptr};

}  // namespace codecs
