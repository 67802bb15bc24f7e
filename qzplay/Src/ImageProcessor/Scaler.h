#pragma once

#include "infra/Records/Picture.h"

// The two plain interfaces to picture scaling and colour conversion that views, renderers and the play graph
// share. A handle belongs to one caller at a time.

namespace qzplay {

// The scaler's own numbers for pixel formats. They are not those of any library.
namespace ScaleFormat {
enum : int {
    YUV420P = 0,
    YUYV422 = 1,
    RGB24 = 2,
    BGR24 = 3,
    NV12 = 25,
    NV21 = 26,  // scaled as NV12: the chroma samples keep their order
    ARGB = 27,
    BGRA = 30,
    RGB565 = 37,
    RGB555 = 38,
};
}

namespace ScaleMethod {
enum : int { FastBilinear = 1, Bilinear = 2, Bicubic = 4, Nearest = 16, Area = 32 };
}

struct ScaleParams {
    int sourceWidth = 0;
    int sourceHeight = 0;
    int sourceStride = 0;
    int targetWidth = 0;
    int targetHeight = 0;
    int targetStride = 0;
    int method = ScaleMethod::Bilinear;
    int sourceFormat = ScaleFormat::YUV420P;
    int targetFormat = ScaleFormat::YUV420P;
    int lumaOnly = 0;
};

class Scaler;
// Null, with the reason on standard output: sizes must be even and above 1, strides no shorter than widths.
Scaler* ScaleCreate(const ScaleParams& params);
// 0 or -1. Of the pictures only planes and strides count.
int ScaleProcess(Scaler* scaler, const VideoDecodeOutput& source, const VideoDecodeOutput& target);
void ScaleDestroy(Scaler* scaler);

namespace ConvertFormat {
enum : int { ARGB = 0, BGRA = 1, RGB24 = 2, YUV420P = 3, YUYV422 = 4, RGB565 = 5, NV12 = 6, RGB555 = 7 };
}

struct ConvertParams {
    int width = 0;
    int height = 0;
    int sourceFormat = ConvertFormat::YUV420P;
    int targetFormat = ConvertFormat::BGRA;
};

class ColorConverter;
// 0, -3 for formats that are not converted, -4 without memory.
int ColorConvertCreate(ColorConverter** converter, const ConvertParams& params);
// 0, or -1 when the source is not of the size given at creation.
int ColorConvertProcess(ColorConverter* converter, const VideoDecodeOutput& source,
                        const VideoDecodeOutput& target);
void ColorConvertDestroy(ColorConverter* converter);

}  // namespace qzplay
