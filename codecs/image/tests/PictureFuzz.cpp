// Damaged picture files. The first byte picks the format, the second how JPEG pictures are decoded.
#include <cstdint>
#include <cstdio>
#include <vector>

#include "codecs/image/ImageCodec.h"
#include "codecs/image/jpegdec/JpegDecoder.h"

namespace {

constexpr int kWidth = 512, kHeight = 384;  // the width is a multiple of 16

void decodeJpeg(int way, const std::vector<std::uint8_t>& file, std::vector<std::uint8_t> (&planes)[4]) {
    static constexpr int kFormats[] = {codecs::JpegDecFormat::Yuv420, codecs::JpegDecFormat::Own};
    const codecs::JpegDecOpenParams params{kWidth, kHeight};
    codecs::JpegDecoder* const decoder = codecs::QZJPEG_DEC_Open(&params);
    const codecs::JpegDecInput input{file.data(), static_cast<int>(file.size()), kFormats[way & 1],
                                     way >> 1 & 3};
    // What a picture leaves behind must not harm the next one.
    for (int i = 0; i < 2; ++i) {
        codecs::JpegDecPicture picture{};
        for (int plane = 0; plane < 4; ++plane) {
            picture.planes[plane] = planes[plane].data();
            picture.planeSizes[plane] = static_cast<int>(planes[plane].size());
        }
        codecs::QZJPEG_DEC_Decode(decoder, &input, &picture);
    }
    codecs::QZJPEG_DEC_Close(decoder);
}

void decodeStill(int type, std::vector<std::uint8_t>& file, std::vector<std::uint8_t>& plane) {
    codecs::openparams params;
    params.ic_type = type;
    params.width = kWidth;
    params.height = kHeight;
    params.loglevel = 3;
    codecs::ichandle* handle = nullptr;
    if (codecs::kiv_imagecodec_open(&params, &handle) < 0) return;
    codecs::streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
    codecs::rawdata picture;
    picture.planes[0] = plane.data();
    codecs::kiv_imagecodec_process(handle, &stream, &picture);
    codecs::kiv_imagecodec_close(handle);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    return std::freopen("/dev/null", "w", stdout) ? 0 : 1;  // where each damage is told
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static constexpr int kStills[] = {codecs::ImageCodecType::BmpDecoder, codecs::ImageCodecType::PngDecoder,
                                      codecs::ImageCodecType::TiffDecoder};
    if (size < 3) return 0;
    std::vector<std::uint8_t> file(data + 2, data + size);
    std::vector<std::uint8_t> planes[4];
    for (auto& plane : planes) plane.resize(static_cast<std::size_t>(kWidth * kHeight));
    if (data[0] % 8 < 3) {
        planes[0].resize(planes[0].size() * 4);
        decodeStill(kStills[data[0] % 8], file, planes[0]);
    } else {
        decodeJpeg(data[1], file, planes);
    }
    return 0;
}
