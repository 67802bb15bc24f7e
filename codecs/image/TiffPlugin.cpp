// TIFF files, over libtiff.
#include <tiffio.h>

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <vector>

#include "codecs/image/CodecDescriptor.h"

namespace codecs {
namespace {

// A file in memory, written or read by libtiff.
struct MemoryFile {
    // Needed by report, which gets nothing but this object from libtiff.
    const ichandle& handle;
    std::uint8_t* data;
    // How many bytes `data` can hold; `size` says how many of them belong to the file.
    std::uint64_t room;
    std::uint64_t size;
    // May lie beyond `size` after a seek, as in a real file; read and write each deal with that.
    std::uint64_t at = 0;
};

MemoryFile& of(thandle_t file) { return *static_cast<MemoryFile*>(file); }

// Gives what is left, which may be less than asked for: at position 90 of 100, a request for 20
// bytes yields 10. At or beyond the end, and for a negative size, it yields 0. libtiff takes a
// short count as a failed read.
tmsize_t read(thandle_t handle, void* to, tmsize_t size) {
    MemoryFile& file = of(handle);
    const std::uint64_t left = file.at < file.size ? file.size - file.at : 0;
    const std::uint64_t count = std::min(left, static_cast<std::uint64_t>(std::max<tmsize_t>(size, 0)));
    if (count) std::memcpy(to, file.data + file.at, count);
    file.at += count;
    return static_cast<tmsize_t>(count);
}

// Writes all or nothing. The 0 given for lack of room makes libtiff report a failed write, which
// ends the encoding.
tmsize_t write(thandle_t handle, void* from, tmsize_t size) {
    MemoryFile& file = of(handle);
    const auto count = static_cast<std::uint64_t>(std::max<tmsize_t>(size, 0));
    // The first test keeps the subtraction in the second from wrapping below zero.
    if (file.at > file.room || count > file.room - file.at) return 0;
    // After a seek beyond the end the gap is filled with zeros, so no old bytes of the buffer get
    // into the file. With a size of 100 and a position of 110, bytes 100 to 109 are cleared.
    if (file.at > file.size) std::memset(file.data + file.size, 0, file.at - file.size);
    std::memcpy(file.data + file.at, from, count);
    file.at += count;
    // libtiff goes back to fill in offsets it learns later; writing in the middle must not shorten
    // the file.
    file.size = std::max(file.size, file.at);
    return size;
}

toff_t seek(thandle_t handle, toff_t to, int from) {
    MemoryFile& file = of(handle);
    // toff_t is unsigned, so a negative distance arrives as a huge number, and the sum wraps round
    // to the right place. There is no check against the size here.
    file.at = to + (from == SEEK_CUR ? file.at : from == SEEK_END ? file.size : 0);
    return file.at;
}

// Passes libtiff's error text on to the handle, cut to 511 characters. The code 0 goes unused,
// since the callers choose their own result. Returning 1 tells libtiff that the message is dealt
// with, so its global handler stays quiet.
int report(TIFF*, void* file, const char*, const char* format, std::va_list arguments) {
    char text[512];
    std::vsnprintf(text, sizeof text, format, arguments);
    failWith(static_cast<MemoryFile*>(file)->handle, 0, "libtiff: %s\n", text);
    return 1;
}

// One deleter with an overload for each kind of object.
struct Close {
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
    void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};
using Tiff = std::unique_ptr<TIFF, Close>;

// `file` has to outlive the result, because closing the TIFF may still call back into it. The
// callers see to this by declaring the file first. The options can go at the end of this function,
// as libtiff takes over their values while opening.
Tiff open(MemoryFile& file, const char* mode) {
    // 1 GiB for a single allocation, so that absurd sizes in a damaged file fail instead of using
    // up memory.
    constexpr tmsize_t kMostAtOnce = 1 << 30;
    const std::unique_ptr<TIFFOpenOptions, Close> options(TIFFOpenOptionsAlloc());
    if (!options) return nullptr;
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), kMostAtOnce);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), report, &file);
    // Drops warnings; the 1 keeps them from the global handler as well.
    TIFFOpenOptionsSetWarningHandlerExtR(
        options.get(), [](TIFF*, void*, const char*, const char*, std::va_list) { return 1; }, nullptr);
    // Closing does nothing to the buffer, which belongs to the caller. Without functions for
    // mapping, libtiff gets all data through read.
    return Tiff(TIFFClientOpenExt(
        "memory", mode, &file, read, write, seek, [](thandle_t) { return 0; },
        [](thandle_t handle) { return toff_t{of(handle).size}; }, nullptr, nullptr, options.get()));
}

// Describes 8-bit RGB with three samples side by side, whatever the picture's own order of
// colours; encode rearranges the rows to match.
void setFields(TIFF* tiff, const rawdata& picture, int mode) {
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, picture.widths[0]);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, picture.heights[0]);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 3);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    // Modes other than the two named here write uncompressed data.
    TIFFSetField(tiff, TIFFTAG_COMPRESSION,
                 mode == ImageEncodeMode::TiffLzw       ? COMPRESSION_LZW
                 : mode == ImageEncodeMode::TiffDeflate ? COMPRESSION_ADOBE_DEFLATE
                                                        : COMPRESSION_NONE);
    // Comes last, because libtiff works out its default from the row size, which depends on the
    // width, samples and bits set above. The 0 asks for that default.
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, TIFFDefaultStripSize(tiff, 0));
}

int encode(ichandle& handle, streamdata& stream, rawdata& picture) {
    noteOutputInfo(handle, stream);
    const std::size_t width = picture.widths[0];
    // Three bytes a pixel are taken for granted. Dividing avoids an overflow: a width of 100 needs
    // a stride of at least 300.
    if (picture.strides[0] / 3 < width) return ImageCodecError::Argument;
    // The file starts empty, with the whole output buffer as its room.
    MemoryFile file{handle, stream.data, stream.size, 0};
    Tiff tiff = open(file, "w");
    if (!tiff) return ImageCodecError::Argument;
    setFields(tiff.get(), picture, handle.params.encmode);
    std::vector<std::uint8_t> row(3 * width);  // libtiff may change it
    for (std::uint32_t y = 0; y < picture.heights[0]; ++y) {
        std::memcpy(row.data(), picture.planes[0] + std::size_t{y} * picture.strides[0], row.size());
        // Exchanges the first and third byte of each pixel, as the file is declared to be RGB.
        if (picture.pixelFormat == PixelFormat::Bgr24)
            for (std::size_t x = 0; x < row.size(); x += 3) std::swap(row[x], row[x + 2]);
        if (TIFFWriteScanline(tiff.get(), row.data(), y, 0) < 0) return ImageCodecError::Argument;
    }
    // Closing gives no result, so the last data and the directory are written here, where a
    // failure can still be noticed.
    if (!TIFFFlush(tiff.get())) return ImageCodecError::Argument;
    // Closed before the size is taken, since closing may still write.
    tiff.reset();
    stream.result = static_cast<std::uint32_t>(file.size);
    stream.mode = handle.params.encmode;
    return 0;
}

// How the rows and columns of a file stand in its picture.
struct Layout {
    // As stored in the file; width() and height() give the size as shown.
    std::uint32_t rows = 0, columns = 0;
    std::uint16_t orientation = ORIENTATION_TOPLEFT;

    explicit Layout(TIFF* tiff) {
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &columns);
        TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &rows);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &orientation);
    }
    bool isUpright() const { return orientation == ORIENTATION_TOPLEFT; }
    // The rows are its columns.
    bool isTurned() const { return orientation >= ORIENTATION_LEFTTOP && orientation <= ORIENTATION_LEFTBOT; }
    std::uint32_t width() const { return isTurned() ? rows : columns; }
    std::uint32_t height() const { return isTurned() ? columns : rows; }
    // Which pixel of the file stands at x, y.
    std::size_t at(std::uint32_t x, std::uint32_t y) const {
        // The mirroring works on picture coordinates, so it comes before rows and columns change
        // places. Take a file of 3 columns and 2 rows with ORIENTATION_RIGHTTOP, shown 2 wide and
        // 3 high: for x = 0, y = 0, x becomes 1, and 1 * 3 + 0 = 3 is the first pixel of the
        // second row.
        const bool isFromBelow = orientation == ORIENTATION_BOTRIGHT || orientation == ORIENTATION_BOTLEFT ||
                                 orientation == ORIENTATION_RIGHTBOT || orientation == ORIENTATION_LEFTBOT;
        const bool isFromRight = orientation == ORIENTATION_TOPRIGHT || orientation == ORIENTATION_BOTRIGHT ||
                                 orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_RIGHTBOT;
        if (isFromRight) x = width() - 1 - x;
        if (isFromBelow) y = height() - 1 - y;
        return isTurned() ? std::size_t{x} * columns + y : std::size_t{y} * columns + x;
    }
};

// Sets up the picture in its upright size. Files with four samples become RGBA and others RGB,
// including grey and palette files, which convert expands.
int describe(const ichandle& handle, TIFF* tiff, rawdata& picture) {
    const Layout layout(tiff);
    const std::uint32_t width = layout.width(), height = layout.height();
    std::uint16_t samples = 1;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
    const int format = samples == 4 ? int{PixelFormat::Rgba32} : int{PixelFormat::Rgb24};
    if (describePacked(handle, picture, width, height, format)) return 0;
    return failWith(handle, ImageCodecError::Argument, "a picture of %u x %u is too large\n", width, height);
}

// Whether the rows of the file are those of the picture. All others go through libtiff's conversion.
bool isPlain(TIFF* tiff, const rawdata& picture) {
    // These values stay if a tag is missing. A photometric of 0 isn't RGB, so such a file isn't
    // plain.
    std::uint16_t bits = 1, planar = 0, photometric = 0;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &planar);
    TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &photometric);
    // Scanlines can't be read from tiled files. Comparing the row size with the stride also keeps
    // out files with more samples than the picture: at a width of 100, five samples make 500
    // bytes, not the 300 of packed RGB. It needs the strides, so describe has to run first.
    return bits == 8 && planar == PLANARCONFIG_CONTIG && photometric == PHOTOMETRIC_RGB &&
           Layout(tiff).isUpright() && !TIFFIsTiled(tiff) &&
           TIFFScanlineSize(tiff) == static_cast<tmsize_t>(picture.strides[0]);
}

// Reads straight into the picture without a buffer, which works only because isPlain found the
// rows equal in size. Going upwards from row 0 spares libtiff decoding a compressed strip again.
bool readRows(TIFF* tiff, const rawdata& picture) {
    for (std::uint32_t y = 0; y < picture.heights[0]; ++y) {
        if (TIFFReadScanline(tiff, picture.planes[0] + std::size_t{y} * picture.strides[0], y, 0) < 0)
            return false;
    }
    return true;
}

// libtiff multiplies colours by their alpha, unless it takes that for done.
void keepColours(TIFF* tiff) {
    std::uint16_t count = 0;
    const std::uint16_t* kinds = nullptr;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds);
    // A copy, because `kinds` points into libtiff's own memory, which setting the field replaces.
    std::vector<std::uint16_t> done(kinds, kinds + count);
    // Only the label changes, not the samples. It has to happen before the conversion starts, as
    // libtiff then looks at the tag.
    std::ranges::replace(done, std::uint16_t{EXTRASAMPLE_UNASSALPHA}, std::uint16_t{EXTRASAMPLE_ASSOCALPHA});
    if (count > 0) TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, count, done.data());
}

// Lets libtiff turn the whole file into 32-bit pixels, then places them upright through
// Layout::at. The final 1 in the read call makes it stop at the first error instead of going on
// with gaps.
bool convert(TIFF* tiff, const rawdata& picture) {
    const Layout layout(tiff);
    keepColours(tiff);
    // One entry for each pixel of the file; the product is taken in size_t, as it may not fit in
    // 32 bits.
    std::vector<std::uint32_t> pixels(std::size_t{layout.columns} * layout.rows);
    // In its own orientation it comes as it stands in the file.
    if (!TIFFReadRGBAImageOriented(tiff, layout.columns, layout.rows, pixels.data(), layout.orientation, 1))
        return false;
    const std::size_t size = pixelSize(picture.pixelFormat);
    std::uint8_t* to = picture.planes[0];
    // `to` simply runs on from row to row, so the picture must have no padding between rows.
    for (std::uint32_t y = 0; y < layout.height(); ++y) {
        for (std::uint32_t x = 0; x < layout.width(); ++x, to += size) {
            const std::uint32_t pixel = pixels[layout.at(x, y)];
            const std::uint8_t parts[] = {
                static_cast<std::uint8_t>(TIFFGetR(pixel)), static_cast<std::uint8_t>(TIFFGetG(pixel)),
                static_cast<std::uint8_t>(TIFFGetB(pixel)), static_cast<std::uint8_t>(TIFFGetA(pixel))};
            // With three bytes a pixel the copy leaves out alpha, which stands last.
            std::memcpy(to, parts, size);
        }
    }
    return true;
}

int probe(ichandle& handle, streamdata& stream, rawdata& picture) {
    // The input is full from the start, so room and size are the same.
    MemoryFile file{handle, stream.data, stream.size, stream.size};
    const Tiff tiff = open(file, "r");
    return tiff ? describe(handle, tiff.get(), picture) : int{ImageCodecError::Argument};
}

int decode(ichandle& handle, streamdata& stream, rawdata& picture) {
    MemoryFile file{handle, stream.data, stream.size, stream.size};
    const Tiff tiff = open(file, "r");
    if (!tiff) return ImageCodecError::Argument;
    // Must come before the reading, which relies on the planes and strides of the picture.
    if (const int result = describe(handle, tiff.get(), picture); result < 0) return result;
    const bool isRead =
        isPlain(tiff.get(), picture) ? readRows(tiff.get(), picture) : convert(tiff.get(), picture);
    if (!isRead) return ImageCodecError::Argument;
    stream.result = stream.size;
    return 0;
}

const char* versionText() { return TIFFGetVersion(); }

}  // namespace

const CodecDescriptor kTiffEncoder{
    ImageCodecType::TiffEncoder, "tiff_enc",  kStillVersion, createStateless, destroyStateless, encode,
    checkStillVersion,           versionText, nullptr,       nullptr};
const CodecDescriptor kTiffDecoder{
    ImageCodecType::TiffDecoder, "tiff_dec",  kStillVersion, createStateless, destroyStateless, decode,
    checkStillVersion,           versionText, probe,         nullptr};

}  // namespace codecs
