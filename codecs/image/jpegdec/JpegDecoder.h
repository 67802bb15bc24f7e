#pragma once

#include <cstdint>

// Decodes one JPEG picture after the other from memory into planes of 8-bit samples that the caller brings.
// An instance serves one thread at a time. Tables stay from picture to picture, as MJPEG streams expect, and
// begin as the standard's own, which many cameras never send; everything else begins anew.
//
// The room of a plane is its pitch times its height, and pitches are multiples of 16. Who sizes planes by the
// size given at open therefore rounds its width up to 16 and gives the chroma planes the size of luma.
namespace codecs {

struct JpegDecOpenParams {
    std::int32_t maxWidth;  // larger pictures are refused
    std::int32_t maxHeight;
};

namespace JpegDecFormat {
enum : int { Yuv420 = 1, Grey = 3, Yuv444 = 4, Own = 5 };
}

namespace JpegIdct {
enum : int { JPEG_IDCT_QZ_DEFAULT = 0, Accurate = 1, Fast = 2, Float = 3 };
}

struct JpegDecInput {
    const std::uint8_t* data;
    std::int32_t length;
    std::int32_t outputFormat;  // JpegDecFormat; YUV pictures and grey ones can come as 4:2:0
    std::int32_t idctMode;      // JpegIdct
};

// Of two numbers the even one says that luma goes from 16 to 235, the odd one that it goes from 0 to 255.
namespace JpegPictureType {
enum : int {
    Yuv420 = 0,
    Yuv422 = 2,
    Yuv444 = 4,
    Grey = 6,
    Yuv440 = 7,
    FourComponents = 9,
    Ycck = 10,
    PackedRgb = 11,  // R, G, B in plane 0
    PackedJpegLs = 12,
    PlanarRgb = 13,
};
}

struct JpegDecPicture {
    std::uint8_t* planes[4];
    std::int32_t planeSizes[4];  // bytes
    std::int32_t strides[4];     // wanted, or 0; afterwards those used
    std::int32_t width;          // from here on results; 0 after a failure
    std::int32_t height;
    std::int32_t bits;
    std::int32_t type;     // JpegPictureType
    std::int32_t process;  // the last four bits of the frame's marker, 16 for JPEG-LS
};

class JpegDecoder;

int QZJPEG_DEC_GetVersion();
const char* QZJPEG_DEC_GetRevision();
JpegDecoder* QZJPEG_DEC_Open(const JpegDecOpenParams* params);
// The bytes from the start of the picture to its end, or a negative code. Data that end too early still give
// a picture, grey where nothing came.
int QZJPEG_DEC_Decode(JpegDecoder* decoder, const JpegDecInput* input, JpegDecPicture* picture);
// Fills the results and strides alone, from the headers.
int QZJPEG_DEC_ReadHeader(JpegDecoder* decoder, const JpegDecInput* input, JpegDecPicture* picture);
void QZJPEG_DEC_Close(JpegDecoder* decoder);

}  // namespace codecs
