/*
 * Scales a decoded picture to the wanted size and pixel format and puts the bytes of a picture
 * file into `body_`. JPEG and TIFF are drawn on a temporary surface, which `encode` hands to the
 * codec; for BMP the headers are written here and the pixels are drawn straight into the file.
 * Since `body_` is reused, a span from Body() holds until the next Convert, and its contents count
 * only after a 1.
 */
#include "qzplay/Src/ImageConvert/ImageConvert.h"

#include <algorithm>
#include <cstddef>
#include <limits>
#include <memory>

#include "codecs/image/ImageCodec.h"
#include "infra/Utils/ByteReader.h"
#include "platform/surface.h"
#include "qzplay/Src/ImageProcessor/PicturePixels.h"

namespace qzplay {
namespace {

using platform::PixelFormat;
using Quzon::Infra::putLe;

// 14 bytes of file header and 40 of picture header. No palette follows, as 24 and 32 bits need
// none.
constexpr std::uint32_t kBmpHeaders = 54;
// What a small picture needs besides its pixels: tables, descriptions.
constexpr std::size_t kMostHeaders = 4096;

bool blit(const VideoDecodeOutput& picture, const platform::Pixels& target) {
    const platform::Pixels source = pixelsOf(picture);
    return platform::Blitter().blit(source, whole(source), target, whole(target));
}

// Encodes one picture into `file`, which becomes as long as the result.
bool encode(codecs::openparams params, const platform::Pixels& pixels, int format, int planes,
            std::vector<std::uint8_t>& file) {
    constexpr int kNoLog = 3;
    params.width = pixels.width;
    params.height = pixels.height;
    params.loglevel = kNoLog;
    codecs::rawdata picture;
    for (int i = 0; i < planes; ++i) {
        // 0 for the first plane, 1 for the colour planes, which have half the size rounded up: a
        // width of 353 gives (353 + 1) >> 1 = 177. RGB has a single plane and isn't halved.
        const int half = i > 0;
        picture.planes[i] = pixels.planes[i];
        picture.strides[i] = static_cast<std::uint32_t>(pixels.pitches[i]);
        picture.widths[i] = static_cast<std::uint32_t>((pixels.width + half) >> half);
        picture.heights[i] = static_cast<std::uint32_t>((pixels.height + half) >> half);
        picture.bits[i] = 8;
    }
    picture.pixelFormat = format;
    picture.planeCount = planes;

    // Four bytes a pixel are more than the 3 of RGB24 or the 1.5 of YUV 4:2:0. 320 x 240 gets
    // 307200 + 4096 = 311296 bytes. The limit keeps the size within 32 bits.
    const std::size_t room = std::size_t{4} * params.width * params.height + kMostHeaders;
    file.resize(std::min<std::size_t>(room, std::numeric_limits<std::int32_t>::max()));
    codecs::streamdata stream{.data = file.data(), .size = static_cast<std::uint32_t>(file.size())};
    codecs::ichandle* handle = nullptr;
    if (codecs::kiv_imagecodec_open(&params, &handle) < 0) return false;
    const int result = codecs::kiv_imagecodec_process(handle, &stream, &picture);
    // Closed before the result is looked at, so a failure releases the codec as well.
    codecs::kiv_imagecodec_close(handle);
    if (result < 0 || stream.result == 0) return false;
    file.resize(stream.result);
    return true;
}

}  // namespace

int CImageConvert::Convert(const VideoDecodeOutput& picture, int width, int height, int format, int quality) {
    switch (format) {
        case PictureFormat::Jpeg:
            return MakeJpeg(picture, width, height, quality);
        case PictureFormat::Bmp24:
            return MakeBmp(picture, width, height, 24);
        case PictureFormat::Bmp32:
            return MakeBmp(picture, width, height, 32);
        case PictureFormat::Tiff:
            return MakeTiff(picture, width, height);
        default:
            return 0;
    }
}

bool CImageConvert::MakeJpeg(const VideoDecodeOutput& picture, int width, int height, int quality) {
    const auto surface = platform::Surface::create(PixelFormat::YV12, width, height);
    if (!surface) return false;
    platform::Pixels pixels = surface->pixels();
    // Has to be set before the blit, which converts to this range; `encode` doesn't pass it on.
    pixels.fullRange = true;  // what readers of JPEG files take for granted, with the matrix of BT.601
    codecs::openparams params;
    params.ic_type = codecs::ImageCodecType::JpegEncoder;
    params.qmode = 1;
    // A quality of 0 is taken as 1 and doesn't fail.
    params.quality = std::clamp(quality, 1, 100);
    return blit(picture, pixels) && encode(params, pixels, codecs::PixelFormat::Yuv420, 3, body_);
}

bool CImageConvert::MakeTiff(const VideoDecodeOutput& picture, int width, int height) {
    const auto surface = platform::Surface::create(PixelFormat::RGB24, width, height);
    if (!surface) return false;
    codecs::openparams params;
    params.ic_type = codecs::ImageCodecType::TiffEncoder;
    params.encmode = codecs::ImageEncodeMode::TiffPlain;
    return blit(picture, surface->pixels()) &&
           encode(params, surface->pixels(), codecs::PixelFormat::Rgb24, 1, body_);
}

// The codec for BMP files writes 24 bits alone, and wants the pixels to be copied.
bool CImageConvert::MakeBmp(const VideoDecodeOutput& picture, int width, int height, int bits) {
    if (width <= 0 || height <= 0) return false;
    // Rows are padded to a multiple of 4 bytes: 353 pixels of 24 bits are 1059 bytes, and (8472 +
    // 31) / 32 * 4 gives 1060. In 64 bits, so that great widths don't overflow.
    const std::int64_t row = (std::int64_t{width} * bits + 31) / 32 * 4;
    const std::int64_t size = kBmpHeaders + row * height;
    // Checked before any memory is taken; it also makes the narrower casts below fit.
    if (size > std::numeric_limits<std::int32_t>::max()) return false;
    // The zeros also fill the header fields not set below and the padding of the rows.
    body_.assign(static_cast<std::size_t>(size), 0);

    std::uint8_t* const out = body_.data();
    out[0] = 'B';
    out[1] = 'M';
    putLe(out + 2, static_cast<std::uint32_t>(size));
    putLe(out + 10, kBmpHeaders);
    putLe<std::uint32_t>(out + 14, 40);
    putLe(out + 18, static_cast<std::uint32_t>(width));
    // A positive height tells readers that the rows go from bottom to top.
    putLe(out + 22, static_cast<std::uint32_t>(height));
    putLe<std::uint16_t>(out + 26, 1);
    putLe(out + 28, static_cast<std::uint16_t>(bits));

    platform::Pixels pixels{
        .format = bits == 24 ? PixelFormat::BGR24 : PixelFormat::BGRA, .width = width, .height = height};
    // For 1 x 3 at 24 bits a row takes 4 bytes and the file 66: the rows go to 62, 58 and 54, the
    // last one right behind the headers.
    pixels.planes[0] = out + size - row;  // the first row comes last
    pixels.pitches[0] = -static_cast<int>(row);
    return blit(picture, pixels);
}

}  // namespace qzplay
