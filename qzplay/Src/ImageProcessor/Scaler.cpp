/*
 * Two handle interfaces, one for scaling and one for converting pixel formats at an unchanged
 * size, each built on a platform Blitter kept in the handle. Creation checks the parameters and
 * refuses format codes it can't translate for the platform. Each process call then describes the
 * planes of both pictures as Pixels, sets the configured sizes and leaves the work to the blitter.
 * The caller creates a handle, uses it for as many pictures as it likes and destroys it; what the
 * checks here refuse is explained on standard output.
 */
#include "qzplay/Src/ImageProcessor/Scaler.h"

#include <cstdio>
#include <memory>
#include <new>
#include <optional>

#include "qzplay/Src/ImageProcessor/PicturePixels.h"

namespace qzplay {
namespace {

using platform::Blitter;
using platform::Filter;
using platform::PixelFormat;

std::optional<PixelFormat> scaleFormat(int code) {
    switch (code) {
        case ScaleFormat::YUV420P:
            return PixelFormat::YV12;
        case ScaleFormat::YUYV422:
            return PixelFormat::YUY2;
        case ScaleFormat::RGB24:
            return PixelFormat::RGB24;
        case ScaleFormat::BGR24:
            return PixelFormat::BGR24;
        case ScaleFormat::NV12:
        case ScaleFormat::NV21:
            return PixelFormat::NV12;
        case ScaleFormat::ARGB:
            return PixelFormat::ARGB;
        case ScaleFormat::BGRA:
            return PixelFormat::BGRA;
        case ScaleFormat::RGB565:
            return PixelFormat::RGB565;
        case ScaleFormat::RGB555:
            return PixelFormat::RGB555;
        default:
            return std::nullopt;
    }
}

// FastBilinear and Bilinear have no case of their own: like unknown numbers they end as Bilinear,
// so a wrong method is not an error.
Filter scaleFilter(int method) {
    switch (method) {
        case ScaleMethod::Bicubic:
            return Filter::Bicubic;
        case ScaleMethod::Nearest:
            return Filter::Nearest;
        case ScaleMethod::Area:
            return Filter::Area;
        default:
            return Filter::Bilinear;
    }
}

// The code is the index, so the table has to keep the order of ConvertFormat and the range check
// has to come first. Code 3, YUV420P, gives YV12; -1 and 8 give nothing.
std::optional<PixelFormat> convertFormat(int code) {
    static constexpr PixelFormat kFormats[] = {PixelFormat::ARGB, PixelFormat::BGRA,  PixelFormat::RGB24,
                                               PixelFormat::YV12, PixelFormat::YUY2,  PixelFormat::RGB565,
                                               PixelFormat::NV12, PixelFormat::RGB555};
    if (code < ConvertFormat::ARGB || code > ConvertFormat::RGB555) return std::nullopt;
    return kFormats[code];
}

// What is wrong with the sizes, null when nothing is.
const char* refusal(const ScaleParams& p) {
    // Zero and negative sizes stop here too. The strides in the parameters are only checked:
    // ScaleProcess doesn't read them.
    for (const int value :
         {p.sourceWidth, p.sourceHeight, p.sourceStride, p.targetWidth, p.targetHeight, p.targetStride}) {
        if (value < 2) return "[Error: Input/Output buffer width/height/stride should larger than 1]";
    }
    // The lowest bit of the combined value is set as soon as one size is odd: 640 | 480 | 321 |
    // 240 ends in 1. Strides are left out and may be odd.
    if ((p.targetWidth | p.targetHeight | p.sourceWidth | p.sourceHeight) & 1)
        return "[Error: Input/Output buffer width/height should be even number]\n";
    if (p.sourceStride < p.sourceWidth || p.targetStride < p.targetWidth)
        return "[Error: Input/Output buffer width larger than stride]\n";
    return nullptr;
}

// These formats begin with a plane of luma alone, which can be scaled as a grey picture.
bool hasLumaPlane(int format) {
    return format == ScaleFormat::YUV420P || format == ScaleFormat::NV12 || format == ScaleFormat::NV21;
}

// The -1 lets process functions pass the result straight on; ScaleCreate drops it with a comma and
// returns null instead.
int fail(const char* reason) {
    std::fputs(reason, stdout);
    return -1;
}

}  // namespace

// The constructor fixes sizes and filter. The two formats are only preset, and ScaleCreate
// replaces them before the caller gets the handle.
class Scaler {
public:
    explicit Scaler(const ScaleParams& params) : params(params), blitter(scaleFilter(params.method)) {}

    const ScaleParams params;
    PixelFormat source = PixelFormat::YV12;
    PixelFormat target = PixelFormat::YV12;
    Blitter blitter;
};

Scaler* ScaleCreate(const ScaleParams& params) {
    if (const char* reason = refusal(params)) return fail(reason), nullptr;
    // Owned here until release, so that the refusals below free it again.
    std::unique_ptr<Scaler> scaler(new (std::nothrow) Scaler(params));
    if (!scaler) return fail("[Error: Can not malloc memory for handle]\n"), nullptr;
    if (params.lumaOnly) {
        if (!hasLumaPlane(params.sourceFormat) || !hasLumaPlane(params.targetFormat))
            return fail(
                       "[Error: scale only y, just supported with:\n\tsrc_format(PIX_FMT_YUV420P | "
                       "PIX_FMT_NV12)\n"
                       "\tdst_format(PIX_FMT_YUV420P | PIX_FMT_NV12)]\n"),
                   nullptr;
        // Grey on both sides bypasses scaleFormat, so the two pictures may store chroma
        // differently, such as YUV420P and NV12.
        scaler->source = scaler->target = PixelFormat::Grey;
        return scaler.release();
    }
    const auto source = scaleFormat(params.sourceFormat);
    const auto target = scaleFormat(params.targetFormat);
    if (!source || !target) return fail("[Error:Cannot initialize the conversion context]\n"), nullptr;
    scaler->source = *source;
    scaler->target = *target;
    return scaler.release();
}

int ScaleProcess(Scaler* scaler, const VideoDecodeOutput& source, const VideoDecodeOutput& target) {
    if (!scaler) return fail("[Error: Scale Handler is empty]\n");
    // Scaling in place would overwrite samples that are still to be read. Only the first planes
    // are compared.
    if (source.planes[0] == target.planes[0])
        return fail("[Error: Please use different Buffers for Input and Output]\n");
    platform::Pixels from = pixelsOf(source, scaler->source);
    platform::Pixels to = pixelsOf(target, scaler->target);
    // The sizes of the handle replace those of the pictures, so the planes must hold at least that
    // many rows and columns.
    from.width = scaler->params.sourceWidth;
    from.height = scaler->params.sourceHeight;
    to.width = scaler->params.targetWidth;
    to.height = scaler->params.targetHeight;
    return scaler->blitter.blit(from, whole(from), to, whole(to)) ? 0 : -1;
}

void ScaleDestroy(Scaler* scaler) { delete scaler; }

class ColorConverter {
public:
    explicit ColorConverter(const ConvertParams& params) : params(params) {}

    const ConvertParams params;
    Blitter blitter;
};

// The handle stays null after a failure. Both codes are checked here, once, which lets
// ColorConvertProcess use the results of convertFormat without asking whether they are empty.
int ColorConvertCreate(ColorConverter** converter, const ConvertParams& params) {
    *converter = nullptr;
    if (!convertFormat(params.sourceFormat)) {
        std::printf("[Error: %d as the source format is not supported]\n", params.sourceFormat);
        return -3;
    }
    if (!convertFormat(params.targetFormat)) {
        std::printf("[Error: %d as the destation format is not supported]\n", params.targetFormat);
        return -3;
    }
    *converter = new (std::nothrow) ColorConverter(params);
    if (*converter) return 0;
    fail("[ERROR: Can not alloc memory for Convert Handle]\n");
    return -4;
}

int ColorConvertProcess(ColorConverter* converter, const VideoDecodeOutput& source,
                        const VideoDecodeOutput& target) {
    if (!converter) return fail("[Error: Convert handle is empty]\n");
    const ConvertParams& params = converter->params;
    if (source.widths[0] != params.width)
        return fail("[Error: Buffer Width is not equal init configuration]");
    if (source.heights[0] != params.height)
        return fail("[Error: Buffer Height is not equal init configuration]");
    const platform::Pixels from = pixelsOf(source, *convertFormat(params.sourceFormat));
    platform::Pixels to = pixelsOf(target, *convertFormat(params.targetFormat));
    // The target takes the source's size, whatever its own fields say, so nothing is scaled.
    to.width = params.width;
    to.height = params.height;
    return converter->blitter.blit(from, whole(from), to, whole(to)) ? 0 : -1;
}

void ColorConvertDestroy(ColorConverter* converter) { delete converter; }

}  // namespace qzplay
