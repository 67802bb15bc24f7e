#pragma once

#include <cstdint>
#include <cstdio>

// Still pictures behind three calls: open a handle for one kind of file, process one picture a call, close
// it. Handles share nothing and may be used on different threads, each on one at a time.
namespace codecs {

// The types of codecs; those that decode are odd.
namespace ImageCodecType {
enum : int {
    JpegEncoder = 0x2000,
    JpegDecoder = 0x2001,
    TiffEncoder = 0x2020,
    TiffDecoder = 0x2021,
    PngEncoder = 0x2040,
    PngDecoder = 0x2041,
    BmpEncoder = 0x2060,
    BmpDecoder = 0x2061,
    NppJpegEncoder = 0x20C0,  // known, but not built here
    NppJpegDecoder = 0x20C1,
};
}

namespace ImageCodecError {
enum : int { Version = -1, Memory = -3, Argument = -5 };
}

// How the samples of a picture stand in its planes.
namespace PixelFormat {
enum : int {
    Yuv420 = 0,
    Rgb24 = 2,  // bytes in this order
    Bgr24 = 3,
    Yuv422 = 4,
    Yuv444 = 5,
    Grey = 8,
    Yuv420Full = 12,  // "Full": luma goes from 0 to 255, not from 16 to 235
    Yuv422Full = 13,
    Yuv444Full = 14,
    PackedComponents = 15,
    InterleavedUV = 23,
    InterleavedVU = 24,
    Rgba32 = 26,
    Bgra32 = 28,
    Yuv440 = 32,
    FourPlanes = 111,
    Unknown = 0xFFFF,
};
}

// What encmode says: for JPEG the coding process (JpegEncodeType).
namespace ImageEncodeMode {
enum : int { Bmp = 0, Png = 2048, TiffPlain = 2, TiffLzw = 4, TiffDeflate = 8 };
}

// All that is not needed stays zero.
//
// A decoder refuses larger pictures than width x height. It takes for granted that each plane has room for so
// many samples of JPEG pictures, or so many whole pixels of the others. Rows of JPEG pictures are padded to a
// multiple of 16: open with a width rounded up to that.
struct openparams {
    std::int32_t ic_type = 0;
    std::int32_t encmode = 0;
    std::int32_t jpegoparams = 0;
    std::int32_t unused12[8] = {};
    std::int32_t qmode = 0;  // JPEG: 1 for a quality from 1 to 100
    std::int32_t quality = 0;
    std::int32_t dctmode = 0;  // JPEG: 0 to 3
    std::int32_t losslessPredictor = 0;
    std::int32_t jpegLsParameter = 0;
    std::int32_t unused64[2] = {};
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t loglevel = 0;  // 0 and 1 let everything through, 2 debug messages alone, 3 nothing
    std::int32_t logtype = 0;   // standard output, standard error, logfile
    std::FILE* logfile = nullptr;
    const void* potherinfoin = nullptr;  // has to stay null
    std::int32_t mem_type = 0;
    std::int32_t unused100[6] = {};
};

// The file: the room of an encoder, the input of a decoder.
struct streamdata {
    std::uint8_t* data = nullptr;
    std::uint32_t size = 0;
    std::uint32_t result = 0;  // bytes written or read
    std::int32_t mode = 0;     // the encoder's encmode, the coding process of a decoded file
    const std::int32_t* outputInfo = nullptr;
};

// The picture: read by an encoder; its planes are filled and all else is set by a decoder.
struct rawdata {
    std::uint8_t* planes[4] = {};
    std::uint32_t strides[4] = {};
    std::uint32_t widths[4] = {};
    std::uint32_t heights[4] = {};
    std::int32_t pixelFormat = 0;
    std::int32_t planeCount = 0;
    std::uint8_t bits[4] = {};  // of a sample
};

struct ichandle;

// 0, or a negative code with a null handle.
int kiv_imagecodec_open(const openparams* params, ichandle** handle);
// Negative after a failure; the handle stays usable.
int kiv_imagecodec_process(ichandle* handle, streamdata* stream, rawdata* picture);
int kiv_imagecodec_close(ichandle* handle);

}  // namespace codecs
