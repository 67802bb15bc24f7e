// Picture files under damage. The first byte chooses a good file, the second one how it is decoded; then come
// changes of five bytes each. Or the rest is the file itself.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <vector>

#include "codecs/image/ImageCodec.h"
#include "codecs/image/jpegdec/JpegDecoder.h"
#include "codecs/image/jpegenc/JpegEncoder.h"
#include "codecs/image/tests/JpegPeer.h"
#include "infra/Utils/ByteReader.h"

namespace {

using namespace codecs;
using Bytes = std::vector<std::uint8_t>;

constexpr int kWidth = 112, kHeight = 90;  // the width is a multiple of 16
constexpr int kRoom = 16;                  // more than the good files need

struct File {
    int decoder;  // ImageCodecType
    Bytes bytes;
};

// Encodes one picture through the general codec interface. The returned decoder type is encoder +
// 1, so it relies on ImageCodecType listing each decoder used here right behind its encoder.
File still(int encoder, int encmode) {
    openparams params;
    params.ic_type = encoder;
    params.encmode = encmode;
    ichandle* handle = nullptr;
    if (kiv_imagecodec_open(&params, &handle) < 0) std::abort();
    // One grey plane of three times the width serves as packed RGB: 336 bytes a row are 112
    // pixels.
    test::Plane pixels = test::makePicture(3 * kWidth, kHeight, 1)[0];
    rawdata picture;
    picture.planes[0] = pixels.samples.data();
    picture.strides[0] = 3 * kWidth;
    picture.widths[0] = kWidth;
    picture.heights[0] = kHeight;
    picture.pixelFormat = PixelFormat::Rgb24;
    picture.bits[0] = 8;
    // Ample room, as the raw pixels take 336 * 90 = 30240 bytes. It is cut to the length written
    // afterwards.
    Bytes file(100000);
    streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
    if (kiv_imagecodec_process(handle, &stream, &picture) < 0) std::abort();
    kiv_imagecodec_close(handle);
    file.resize(stream.result);
    return {encoder + 1, file};
}

// The chroma planes are 56 by 45 to fit 4:2:0. They are passed for the grey format as well.
File lossless(int encodeType, int colourSpace) {
    const test::Planes planes = test::makePicture(kWidth, kHeight, 3, 2, 2);
    jpg_enc_param params;
    params.csp = colourSpace;
    params.encode_type = encodeType;
    params.maxwidth = kWidth;
    params.maxheight = kHeight;
    JpegEncoder* encoder = nullptr;
    QZ_JPEGENC_Open(&encoder, &params);
    const jpg_enc_picture picture{kWidth,
                                  kWidth / 2,
                                  kWidth / 2,
                                  0,
                                  kWidth,
                                  kHeight,
                                  planes[0].samples.data(),
                                  planes[1].samples.data(),
                                  planes[2].samples.data(),
                                  nullptr};
    Bytes file(100000);
    const jpg_enc_stream stream{file.data(), static_cast<int>(file.size())};
    // A negative result counts as length 0, so a failed encoding leaves an empty file in the list
    // rather than a huge size.
    file.resize(static_cast<std::size_t>(std::max(QZ_JPEGENC_Encode(encoder, &picture, &stream), 0)));
    QZ_JPEGENC_Close(encoder);
    return {ImageCodecType::JpegDecoder, file};
}

// The first input byte picks from these 13 files by position, so adding, removing or reordering
// entries changes what stored fuzz inputs mean.
std::vector<File> makeFiles() {
    const test::Planes picture = test::makePicture(kWidth, kHeight);
    std::vector<File> files;
    for (const test::PeerFile& kind : {
             test::PeerFile{.horizontal = 2, .vertical = 2},
             test::PeerFile{.horizontal = 2, .restartInterval = 3},
             test::PeerFile{.vertical = 2, .hasSeparateScans = true},
             test::PeerFile{.isGrey = true},
             test::PeerFile{.horizontal = 2, .vertical = 2, .isProgressive = true},
             test::PeerFile{.isArithmetic = true},
             test::PeerFile{.isProgressive = true, .isArithmetic = true},
         })
        files.push_back({ImageCodecType::JpegDecoder, test::peerFile(kind, picture)});
    files.push_back(lossless(JpegEncodeType::Lossless, JpegColourSpace::Yuv420));
    files.push_back(lossless(JpegEncodeType::JpegLs, JpegColourSpace::JPEG_PIX_TYPE_GRAY));
    files.push_back(still(ImageCodecType::BmpEncoder, ImageEncodeMode::Bmp));
    files.push_back(still(ImageCodecType::PngEncoder, ImageEncodeMode::Png));
    files.push_back(still(ImageCodecType::TiffEncoder, ImageEncodeMode::TiffPlain));
    files.push_back(still(ImageCodecType::TiffEncoder, ImageEncodeMode::TiffLzw));
    return files;
}

// Works on a copy, since the good files serve later inputs too. A change is a place (2 bytes), a
// kind (1) and a value (2); fewer than five bytes at the end are ignored. The bytes 05 00 01 03 FF
// mean place 5, kind 1, value 0xFF03: three bytes of 0xFF go in before byte 5.
File damaged(const File& good, Quzon::Infra::ByteReader changes) {
    File file = good;
    while (changes.left() >= 5) {
        // The size is taken anew for each change, as earlier ones may have moved the end. Adding 1
        // allows appending at the end and avoids a modulo by zero once the file is empty.
        const std::size_t at = changes.le<std::uint16_t>() % (file.bytes.size() + 1);
        // Kind 0 erases, 1 inserts up to 63 equal bytes and the other six overwrite one byte,
        // which does nothing at the end.
        const int kind = changes.u8() % 8;
        const auto value = changes.le<std::uint16_t>();
        const auto place = file.bytes.begin() + static_cast<std::ptrdiff_t>(at);
        if (kind == 0)
            file.bytes.erase(place, place + std::min<std::ptrdiff_t>(value, file.bytes.end() - place));
        else if (kind == 1)
            file.bytes.insert(place, value % 64, static_cast<std::uint8_t>(value >> 8));
        else if (place != file.bytes.end())
            *place = static_cast<std::uint8_t>(value);
    }
    return file;
}

// Bit 0 of `way` picks the output format and bits 1 and 2 the last input field. With way = 5 that
// is Own and 2.
void decodeJpeg(int way, const Bytes& bytes) {
    static constexpr int kFormats[] = {JpegDecFormat::Yuv420, JpegDecFormat::Own};
    const JpegDecOpenParams params{kWidth + kRoom, kHeight + kRoom};
    JpegDecoder* const decoder = QZJPEG_DEC_Open(&params);
    // Declared outside the loop, so the second decoding writes over the samples of the first.
    Bytes planes[4];
    // What a picture leaves behind must not harm the next one.
    for (int i = 0; i < 2; ++i) {
        JpegDecPicture picture{};
        for (int plane = 0; plane < 4; ++plane) {
            // Each plane gets the full 128 * 106 samples, chroma too, which leaves room for
            // formats without subsampling.
            planes[plane].resize(static_cast<std::size_t>(params.maxWidth * params.maxHeight));
            picture.planes[plane] = planes[plane].data();
            picture.planeSizes[plane] = static_cast<int>(planes[plane].size());
        }
        const JpegDecInput input{bytes.data(), static_cast<int>(bytes.size()), kFormats[way & 1],
                                 way >> 1 & 3};
        // Claiming to have used more bytes than were given counts as a failure of the decoder; a
        // negative result passes.
        if (QZJPEG_DEC_Decode(decoder, &input, &picture) > input.length) std::abort();
    }
    QZJPEG_DEC_Close(decoder);
}

void decodeStill(File& file) {
    openparams params;
    params.ic_type = file.decoder;
    params.width = kWidth + kRoom;
    params.height = kHeight + kRoom;
    params.loglevel = 3;
    ichandle* handle = nullptr;
    if (kiv_imagecodec_open(&params, &handle) < 0) std::abort();
    // Four bytes a pixel, the room for the widest output expected here.
    Bytes plane(static_cast<std::size_t>(4 * params.width * params.height));
    streamdata stream{file.bytes.data(), static_cast<std::uint32_t>(file.bytes.size())};
    rawdata picture;
    picture.planes[0] = plane.data();
    // The result is ignored, because refusing a damaged file is a proper outcome.
    kiv_imagecodec_process(handle, &stream, &picture);
    kiv_imagecodec_close(handle);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    return std::freopen("/dev/null", "w", stdout) ? 0 : 1;  // where each damage is told
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Built during the first input and kept, so encoding isn't repeated for each one.
    static const std::vector<File> files = makeFiles();
    if (size < 3) return 0;
    const std::span<const std::uint8_t> rest(data + 2, size - 2);
    const File& good = files[data[0] % files.size()];
    // The quotient of the same byte chooses the mode. With 13 files, byte 45 gives file 6 and 45 /
    // 13 = 3, so the rest is taken as the file itself and file 6 lends just its decoder; byte 6
    // would damage file 6 instead.
    const bool isChange = data[0] / files.size() % 4 != 3;
    File file = isChange ? damaged(good, Quzon::Infra::ByteReader(rest))
                         : File{good.decoder, Bytes(rest.begin(), rest.end())};
    // Damage can erase the whole file; the decoders are not called with nothing.
    if (file.bytes.empty()) return 0;
    if (file.decoder == ImageCodecType::JpegDecoder)
        decodeJpeg(data[1], file.bytes);
    else
        decodeStill(file);
    return 0;
}
