/*
 * Finds out how the samples of a frame are meant. The sampling factors are packed into one number,
 * which a switch maps to a type, while component names and colour hints decide between RGB and YUV
 * and between the ranges. Lossless RGB and JPEG-LS are settled before the switch, and four
 * components go from it to a function of their own. What fits nowhere is logged and gives a
 * negative code.
 */
#include "codecs/image/jpegdec/PictureType.h"

#include <algorithm>
#include <string_view>

#include "codecs/image/jpegdec/JpegDecoder.h"

namespace codecs {
namespace {

// The sampling factors as eight digits, h0 v0 h1 v1 and so on. Factors that are all 2 mean the same as 1.
std::uint32_t samplingPattern(const FrameHeader& frame) {
    const auto end = frame.components.begin() + frame.count;
    // A direction is halved only if every component has 2 in it: 2x2, 2x1 and 2x1 become
    // 0x12111100.
    const bool halveH =
        std::all_of(frame.components.begin(), end, [](const auto& c) { return c.horizontal == 2; });
    const bool halveV =
        std::all_of(frame.components.begin(), end, [](const auto& c) { return c.vertical == 2; });
    std::uint32_t pattern = 0;
    for (int i = 0; i < 4; ++i) {
        const FrameComponent& c = frame.components[static_cast<std::size_t>(i)];
        // Absent components leave zero bytes, so the pattern also tells how many there are.
        const int h = i < frame.count ? c.horizontal >> halveH : 0;
        const int v = i < frame.count ? c.vertical >> halveV : 0;
        pattern = pattern << 8 | static_cast<std::uint32_t>(h << 4 | v);
    }
    return pattern;
}

bool isNamed(const FrameHeader& frame, std::string_view names) {
    // The lengths must match as well, so "RGB" is never found in a frame of four components.
    return std::equal(names.begin(), names.end(), frame.components.begin(),
                      frame.components.begin() + frame.count,
                      [](char name, const FrameComponent& component) { return component.id == name; });
}

int unknownPattern(std::uint32_t pattern) {
    return kDecoderConsole.error(JpegDecError::Sampling,
                                 "Unhandled pixel format 0x%x\nUnsupported colorspace type\n", pattern);
}

int fourComponents(const FrameHeader& frame, const ColourHints& hints, std::uint32_t pattern) {
    // The names win over the hint: components called C, M, Y and K are taken as they are, whatever
    // transform is given.
    const int transform = isNamed(frame, "CMYK") ? 0 : hints.adobeTransform;
    if (frame.isLossless() || (transform != 0 && transform != 2)) return unknownPattern(pattern);
    return transform == 0 ? JpegPictureType::FourComponents : JpegPictureType::Ycck;
}

int typeOfPattern(const FrameHeader& frame, const ColourHints& hints, std::uint32_t pattern) {
    const bool isRgb = isNamed(frame, "RGB");
    const int full = hints.isLimitedRange ? 0 : 1;
    switch (pattern) {
        // Chroma of 1x1 fits the halved planes only under a luma of 2x2; under the larger ones
        // OutputPlanes resamples it.
        case 0x22111100:
        case 0x23111100:
        case 0x24111100:
        case 0x42111100:
            return JpegPictureType::Yuv420 + full;
        case 0x21111100:
            if (isRgb) return JpegPictureType::PlanarRgb;
            [[fallthrough]];
        case 0x22121100:
        case 0x22111200:
            return JpegPictureType::Yuv422 + full;
        case 0x11111100:
            // hasAdobe is asked for because a transform of 0 is also the default of the hints and
            // alone proves nothing.
            if (isRgb || (hints.hasAdobe && hints.adobeTransform == 0)) return JpegPictureType::PlanarRgb;
            [[fallthrough]];
        case 0x12121100:
        case 0x21211100:
        case 0x22211200:
        case 0x22122100:
        case 0x31111100:
        case 0x22112200:
        case 0x11222200:
        case 0x22221100:
            return JpegPictureType::Yuv444 + full;
        case 0x14111100:
            return isRgb ? int{JpegPictureType::PlanarRgb} : unknownPattern(pattern);
        case 0x12111100:
        case 0x14121200:
        case 0x22112100:
        case 0x22211100:
            // This pair lies the other way round: full range is Yuv440 itself, limited range the
            // number after it.
            return isRgb ? int{JpegPictureType::PlanarRgb} : JpegPictureType::Yuv440 + (1 - full);
        // A lone factor of 2 has already become 1, so of the factors 1 to 4 just 1, 3 and 4 turn
        // up here.
        case 0x11000000:
        case 0x13000000:
        case 0x14000000:
        case 0x31000000:
        case 0x33000000:
        case 0x34000000:
        case 0x41000000:
        case 0x43000000:
        case 0x44000000:
            return JpegPictureType::Grey;
        case 0x11111111:
            return fourComponents(frame, hints, pattern);
        default:
            return unknownPattern(pattern);
    }
}

}  // namespace

int pictureTypeOf(const FrameHeader& frame, const ColourHints& hints) {
    const std::uint32_t pattern = samplingPattern(frame);
    // Without any sampling, lossless pictures of three components are meant as RGB.
    const bool isRgbFrame =
        frame.isLossless() && frame.count == 3 && frame.maxHorizontal == 1 && frame.maxVertical == 1;
    // Nine bits pass only for RGB frames of the Lossless process; JPEG-LS and the rest stop at
    // eight.
    if (frame.precision > (isRgbFrame && frame.process == JpegProcess::Lossless ? 9 : 8))
        return unknownPattern(pattern);
    if (frame.process == JpegProcess::JpegLs) {
        if (frame.count == 1) return JpegPictureType::Grey;
        if (isRgbFrame) return JpegPictureType::PackedJpegLs;
        return kDecoderConsole.error(JpegDecError::Combination,
                                     "Unsupported coding and pixel format combination\n");
    }
    return isRgbFrame ? int{JpegPictureType::PackedRgb} : typeOfPattern(frame, hints, pattern);
}

}  // namespace codecs
