#pragma once

#include <cstdint>

// Turns one picture after the other into JPEG files in memory of the caller. An instance serves one thread at
// a time; instances share nothing that changes.
namespace codecs {

namespace JpegColourSpace {
enum : int {
    Yuv420 = 0,
    Yuv420Full = 1,  // "Full": luma goes from 0 to 255 already
    Yuv422 = 2,
    Yuv422Full = 3,
    Packed = 4,         // R, G, B; for lossless coding alone
    InterleavedUV = 5,  // 4:2:0, the pairs in plane u
    InterleavedVU = 6,  // the pairs in plane v
    Components = 7,     // three of full size, whatever they are
    Yuv444 = 8,
    Yuv444Full = 9,
    ComponentsToo = 10,
    JPEG_PIX_TYPE_GRAY = 11,
};
}

namespace JpegEncodeType {
enum : int { Baseline = 0, Lossless = 3, Arithmetic = 9, JpegLs = 17 };
}

struct jpg_enc_param {
    std::int32_t csp = 0;  // JpegColourSpace
    std::uint32_t maxwidth = 0;
    std::uint32_t maxheight = 0;
    std::uint32_t bitdepth = 8;
    std::uint32_t rcmode = 0;
    std::uint32_t qmode = 1;    // 1: quality from 1 to 100; 0: scale from 1 to 31 of the MPEG-1 intra matrix
    std::int32_t quality = 90;  // or the scale; the nearest that there is
    std::uint32_t memmode = 0;
    std::uint32_t optimise = 0;    // Huffman tables made for each picture; with fdct_mode 0
    std::uint32_t statistics = 0;  // taken, but changes nothing
    std::uint32_t restart_interval_dc_diff = 0;
    std::int32_t fdct_mode = 0;    // 0 fast and near, 1 accurate, 2 fast, 3 floating point
    std::int32_t encode_type = 0;  // JpegEncodeType
    std::uint32_t enable_dqt_flag = 0;
    std::uint32_t tableCount = 0;
    const std::uint32_t* tables[4] = {};  // not used while enable_dqt_flag has to be 0
    std::uint32_t convertRange = 0;       // stretches luma from 16..235 to 0..255, and chroma alike
    std::uint32_t losslessPredictor = 1;
    std::uint32_t jpegLsParameter = 0;
};

struct jpg_enc_picture {
    std::int32_t yStride;
    std::uint32_t uStride;
    std::uint32_t vStride;  // 0: that of u
    std::uint32_t fourthStride;
    std::int32_t width;
    std::int32_t height;
    const std::uint8_t* y;
    const std::uint8_t* u;
    const std::uint8_t* v;
    const std::uint8_t* fourth;
};

struct jpg_enc_stream {
    std::uint8_t* buffer;
    std::int32_t size;
};

namespace JpegEncError {
enum : int { Memory = -10, Argument = -12, Version = -13, Unsupported = -14, NoRoom = -15 };
}

class JpegEncoder;

int QZ_JPEGENC_Open(JpegEncoder** encoder, const jpg_enc_param* params);
// After an error the instance goes on with the settings that it had.
int QZ_JPEGENC_SetParams(JpegEncoder* encoder, const jpg_enc_param* params);
// The size of the file, or a negative code. Nothing is written behind the buffer.
int QZ_JPEGENC_Encode(JpegEncoder* encoder, const jpg_enc_picture* picture, const jpg_enc_stream* stream);
void QZ_JPEGENC_Close(JpegEncoder* encoder);
int QZ_JPEGENC_CheckVersion(int version);
const char* QZ_JPEGENC_GetVersion();

}  // namespace codecs
