// PNG files, over libpng.
#include <png.h>

#include "codecs/image/CodecDescriptor.h"

namespace codecs {
namespace {

// libpng's record of a picture, which also holds what went wrong.
struct Image : png_image {
    // libpng refuses a record whose version isn't set. The zeroed rest lets the destructor call
    // png_image_free even when no read or write was begun.
    Image() : png_image{} { version = PNG_IMAGE_VERSION; }
    ~Image() { png_image_free(this); }
    // A copy would share libpng's inner state, and both destructors would free it.
    Image(const Image&) = delete;
    Image& operator=(const Image&) = delete;
};

int fail(const ichandle& handle, const Image& image) {
    // It says nothing when only the room is too small.
    return failWith(handle, ImageCodecError::Argument, "libpng: %s\n",
                    *image.message ? image.message : "no room");
}

int encode(ichandle& handle, streamdata& stream, rawdata& picture) {
    noteOutputInfo(handle, stream);
    Image image;
    image.width = picture.widths[0];
    image.height = picture.heights[0];
    // Formats other than Grey and Rgb24 are handed over as BGR; libpng puts the colours in the
    // order of the file.
    image.format = picture.pixelFormat == PixelFormat::Grey    ? PNG_FORMAT_GRAY
                   : picture.pixelFormat == PixelFormat::Rgb24 ? PNG_FORMAT_RGB
                                                               : PNG_FORMAT_BGR;
    constexpr std::uint32_t kLargestStride = 0x7FFFFFFF;
    // Dividing the stride avoids an overflow in width times pixel size. With three bytes a pixel
    // and a width of 100, a stride of 299 gives 99 and is refused, while 300 passes. The upper
    // limit keeps the cast to a signed stride positive, as libpng takes a negative one for rows
    // that run upwards.
    if (picture.strides[0] / pixelSize(picture.pixelFormat) < image.width ||
        picture.strides[0] > kLargestStride)
        return ImageCodecError::Argument;
    // Goes in as the room in the buffer and comes back as the number of bytes written.
    png_alloc_size_t size = stream.size;
    if (!png_image_write_to_memory(&image, stream.data, &size, 0, picture.planes[0],
                                   static_cast<png_int_32>(picture.strides[0]), nullptr))
        return fail(handle, image);
    stream.result = static_cast<std::uint32_t>(size);
    stream.mode = handle.params.encmode;
    return 0;
}

// Begins the read and leaves it open in `image`, so that decode can finish it with the same
// record.
int readHeader(const ichandle& handle, const streamdata& stream, Image& image, rawdata& picture) {
    if (!png_image_begin_read_from_memory(&image, stream.data, stream.size)) return fail(handle, image);
    // Both flags describe the file and have to be read before image.format is overwritten with the
    // wanted output.
    const bool hasAlpha = image.format & PNG_FORMAT_FLAG_ALPHA;
    const bool hasColour = image.format & PNG_FORMAT_FLAG_COLOR;
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // else files that don't say what they are count as linear
    // Alpha decides first, so grey with alpha becomes RGBA too. Asking for these formats also
    // makes libpng expand palettes and reduce 16-bit samples to 8.
    image.format = hasAlpha ? PNG_FORMAT_RGBA : hasColour ? PNG_FORMAT_RGB : PNG_FORMAT_GRAY;
    const int format = hasAlpha    ? int{PixelFormat::Rgba32}
                       : hasColour ? int{PixelFormat::Rgb24}
                                   : int{PixelFormat::Grey};
    if (!describePacked(handle, picture, image.width, image.height, format))
        return failWith(handle, ImageCodecError::Argument, "a picture of %u x %u is too large\n", image.width,
                        image.height);
    return 0;
}

int probe(ichandle& handle, streamdata& stream, rawdata& picture) {
    Image image;
    return readHeader(handle, stream, image, picture);
}

int decode(ichandle& handle, streamdata& stream, rawdata& picture) {
    Image image;
    if (const int result = readHeader(handle, stream, image, picture); result < 0) return result;
    // The background is null because it would be needed only to remove alpha, and files with alpha
    // are read as RGBA.
    if (!png_image_finish_read(&image, nullptr, picture.planes[0],
                               static_cast<png_int_32>(picture.strides[0]), nullptr))
        return fail(handle, image);
    // The whole input counts as used, even if bytes follow the end of the picture.
    stream.result = stream.size;
    return 0;
}

const char* versionText() { return "libpng " PNG_LIBPNG_VER_STRING; }

}  // namespace

const CodecDescriptor kPngEncoder{
    ImageCodecType::PngEncoder, "png_enc",   kStillVersion, createStateless, destroyStateless, encode,
    checkStillVersion,          versionText, nullptr,       nullptr};
const CodecDescriptor kPngDecoder{
    ImageCodecType::PngDecoder, "png_dec",   kStillVersion, createStateless, destroyStateless, decode,
    checkStillVersion,          versionText, probe,         nullptr};

}  // namespace codecs
