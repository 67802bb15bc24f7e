/*
 * Adapts the JPEG decoder and encoder libraries to the descriptor calls of the codec framework.
 * For decoding, the stream and the planes are repacked into the library's records, and the type of
 * picture that comes back is translated into a pixel format with plane sizes. For encoding, the
 * instance keeps the parameters that the encoder last accepted; a picture with another colour
 * space or a larger size changes them before it is encoded. Both directions report bytes in
 * stream.result and the coding process in stream.mode.
 */
#include "codecs/image/JpegPlugins.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>
#include <new>

#include "codecs/image/CodecDescriptor.h"
#include "codecs/image/jpegdec/JpegDecoder.h"
#include "codecs/image/jpegenc/JpegEncoder.h"

namespace codecs {
namespace {

// The decoder is told the largest picture at open; the same two numbers give the room of the
// planes in runDecoder. A null instance is reported as lack of memory, whatever the cause.
int createDecoder(ichandle& handle) {
    const JpegDecOpenParams params{handle.params.width, handle.params.height};
    handle.instance = QZJPEG_DEC_Open(&params);
    return handle.instance ? 0 : int{ImageCodecError::Memory};
}

void destroyDecoder(ichandle& handle) { QZJPEG_DEC_Close(static_cast<JpegDecoder*>(handle.instance)); }

// IC_FW_Open looks at the sign alone, so -121 doesn't reach the caller of open.
int checkDecoderVersion(int version) { return version == QZJPEG_DEC_GetVersion() ? 0 : -121; }

const char* decoderVersionText() {
    // Built on the first call and kept for the life of the program, so the returned pointer stays
    // valid; the language makes this initialisation safe between threads.
    static const auto text = [] {
        std::array<char, 255> out{};
        std::snprintf(out.data(), out.size(), "%d.%s", QZJPEG_DEC_GetVersion(), QZJPEG_DEC_GetRevision());
        return out;
    }();
    return text.data();
}

// What a type of JPEG picture is called among pixel formats, and how much smaller its chroma planes are.
struct FormatOfType {
    int pixelFormat, planeCount;
    // Shift counts for the two chroma planes: 1 halves the side, 0 keeps it.
    int halfWidth, halfHeight;
};
// The value after a type is its full-range variant. For Yuv440 both give the same pixel format, so
// the range can't be told from the result.
FormatOfType formatOf(int type) {
    switch (type) {
        case JpegPictureType::Yuv420:
            return {PixelFormat::Yuv420, 3, 1, 1};
        case JpegPictureType::Yuv420 + 1:
            return {PixelFormat::Yuv420Full, 3, 1, 1};
        case JpegPictureType::Yuv422:
            return {PixelFormat::Yuv422, 3, 1, 0};
        case JpegPictureType::Yuv422 + 1:
            return {PixelFormat::Yuv422Full, 3, 1, 0};
        case JpegPictureType::Yuv444:
            return {PixelFormat::Yuv444, 3, 0, 0};
        case JpegPictureType::Yuv444 + 1:
            return {PixelFormat::Yuv444Full, 3, 0, 0};
        case JpegPictureType::Grey:
            return {PixelFormat::Grey, 1, 0, 0};
        case JpegPictureType::Yuv440:
        case JpegPictureType::Yuv440 + 1:
            return {PixelFormat::Yuv440, 3, 0, 1};
        case JpegPictureType::FourComponents:
        case JpegPictureType::Ycck:
            return {PixelFormat::FourPlanes, 4, 0, 0};
        case JpegPictureType::PlanarRgb:
            // The pixel format is shared with pictures of four planes; planeCount tells them
            // apart.
            return {PixelFormat::FourPlanes, 3, 0, 0};  // all but the last
        default:
            return {PixelFormat::Unknown, 3, 0, 0};
    }
}

// Halved sides are rounded up, so that an odd last column or row keeps its chroma: a 4:2:0 picture
// of 5 x 5 has chroma planes of (5 + 1) >> 1 = 3 by 3. Planes beyond planeCount get a width and
// height of 0, while their strides and bits are still copied.
void describe(const JpegDecPicture& decoded, rawdata& picture) {
    const FormatOfType format = formatOf(decoded.type);
    picture.pixelFormat = format.pixelFormat;
    picture.planeCount = format.planeCount;
    for (int i = 0; i < 4; ++i) {
        const bool isChroma = i == 1 || i == 2;
        const bool isThere = i < format.planeCount;
        const int halfWidth = isChroma ? format.halfWidth : 0, halfHeight = isChroma ? format.halfHeight : 0;
        picture.strides[i] = static_cast<std::uint32_t>(decoded.strides[i]);
        picture.widths[i] =
            isThere ? static_cast<std::uint32_t>((decoded.width + halfWidth) >> halfWidth) : 0;
        picture.heights[i] =
            isThere ? static_cast<std::uint32_t>((decoded.height + halfHeight) >> halfHeight) : 0;
        picture.bits[i] = static_cast<std::uint8_t>(decoded.bits);
    }
}

using DecoderCall = int (*)(JpegDecoder*, const JpegDecInput*, JpegDecPicture*);

// Shared by decoding and probing, which differ in the library function passed as call. Returns
// that function's result; the picture is described and stream.mode is set only when it isn't
// negative.
int runDecoder(ichandle& handle, streamdata& stream, rawdata& picture, DecoderCall call) {
    constexpr std::int64_t kLargest = std::numeric_limits<std::int32_t>::max();
    // Set before the call, so that after a failure the picture doesn't keep a format from an
    // earlier one.
    picture.pixelFormat = PixelFormat::Unknown;
    picture.planeCount = 3;
    const JpegDecInput input{stream.data,
                             static_cast<std::int32_t>(std::min<std::int64_t>(stream.size, kLargest)),
                             JpegDecFormat::Own, handle.params.dctmode};
    JpegDecPicture decoded{};
    // Multiplied in 64 bits, as 50000 x 50000 is 2500000000 and doesn't fit in 32 signed bits; the
    // size given to the library is then cut to 2147483647. Each plane gets the full count, even
    // where chroma needs less.
    const std::int64_t room = std::int64_t{handle.params.width} * handle.params.height;
    for (int i = 0; i < 4; ++i) {
        decoded.planes[i] = picture.planes[i];
        decoded.planeSizes[i] = static_cast<std::int32_t>(std::min(room, kLargest));
    }
    const int result = call(static_cast<JpegDecoder*>(handle.instance), &input, &decoded);
    if (result < 0) return result;
    describe(decoded, picture);
    stream.mode = decoded.process;
    return result;
}

int processDecoder(ichandle& handle, streamdata& stream, rawdata& picture) {
    const int result = runDecoder(handle, stream, picture, QZJPEG_DEC_Decode);
    // After a failure the count in the stream stays as it was.
    if (result >= 0) stream.result = static_cast<std::uint32_t>(result);
    return result;
}

int probeDecoder(ichandle& handle, streamdata& stream, rawdata& picture) {
    return runDecoder(handle, stream, picture, QZJPEG_DEC_ReadHeader);
}

// The parameters are kept beside the encoder because a later change starts from a copy of them.
struct EncoderInstance {
    jpg_enc_param params;
    JpegEncoder* encoder = nullptr;
};

EncoderInstance* encoderOf(const ichandle& handle) { return static_cast<EncoderInstance*>(handle.instance); }

// The colour space is a starting value, as openparams has no field for it; processEncoder replaces
// it when a picture needs another. Used both at open and by reconfigureEncoder.
void take(const openparams& from, jpg_enc_param& to) {
    to.csp = JpegColourSpace::Yuv420;
    to.maxwidth = static_cast<std::uint32_t>(from.width);
    to.maxheight = static_cast<std::uint32_t>(from.height);
    to.bitdepth = 8;
    to.rcmode = static_cast<std::uint32_t>(from.jpegoparams);
    to.memmode = 0;
    to.qmode = static_cast<std::uint32_t>(from.qmode);
    to.quality = from.quality;
    to.fdct_mode = from.dctmode;
    to.encode_type = from.encmode;
    to.losslessPredictor = static_cast<std::uint32_t>(from.losslessPredictor);
    to.jpegLsParameter = static_cast<std::uint32_t>(from.jpegLsParameter);
}

int createEncoder(ichandle& handle) {
    auto* const instance = new (std::nothrow) EncoderInstance;
    if (!instance) return ImageCodecError::Memory;
    take(handle.params, instance->params);
    // The instance reaches the handle only after this succeeds. On failure it is freed here and
    // handle.instance stays null, so the destroy call that follows in IC_FW_Open finds nothing to
    // free twice.
    if (QZ_JPEGENC_Open(&instance->encoder, &instance->params) < 0) {
        delete instance;
        return ImageCodecError::Memory;
    }
    handle.instance = instance;
    return 0;
}

void destroyEncoder(ichandle& handle) {
    EncoderInstance* const instance = encoderOf(handle);
    // The test is needed because destroy also runs after a failed create; the encoder is closed
    // while the instance still holds its pointer.
    if (instance) QZ_JPEGENC_Close(instance->encoder);
    delete instance;
}

// Keeps what was when the encoder refuses the change.
template <typename Change>
int change(EncoderInstance& instance, Change apply) {
    // The edit is made on a copy and stored once the encoder has accepted it, so instance.params
    // keeps matching the encoder's settings.
    jpg_enc_param params = instance.params;
    apply(params);
    const int result = QZ_JPEGENC_SetParams(instance.encoder, &params);
    if (result >= 0) instance.params = params;
    return result;
}

// Repeats the JPEG checks of open, since these parameters don't pass through
// IC_FW_CheckOpenParams, and also limits qmode to 0 or 1. The handle keeps its own params, so new
// log settings have no effect.
int reconfigureEncoder(ichandle& handle, const openparams& params) {
    if (params.ic_type != ImageCodecType::JpegEncoder || params.jpegoparams != 0 || params.qmode < 0 ||
        params.qmode > 1 || params.dctmode < 0 || params.dctmode > 3 || !isJpegEncodeMode(params.encmode))
        return ImageCodecError::Argument;
    // This also sets the colour space back to Yuv420 and the largest size to the new one;
    // processEncoder adjusts them again if the next picture needs it.
    return change(*encoderOf(handle), [&](jpg_enc_param& to) { take(params, to); });
}

int processEncoder(ichandle& handle, streamdata& stream, rawdata& picture) {
    constexpr std::uint32_t kLargest = std::numeric_limits<std::int32_t>::max();
    EncoderInstance& instance = *encoderOf(handle);
    int colourSpace = 0;
    int result = IC_FW_pixformat_jpegenccsp_map(picture.pixelFormat, colourSpace);
    // A reference, not a copy: after a change below it shows the new values.
    const jpg_enc_param& now = instance.params;
    if (result >= 0 &&
        (colourSpace != now.csp || picture.widths[0] > now.maxwidth || picture.heights[0] > now.maxheight)) {
        // Limits grow and don't shrink here: an encoder opened for 640 x 480 that gets a picture
        // of 800 x 400 goes to 800 x 480. Pictures within the limits and in the same colour space
        // skip this step.
        result = change(instance, [&](jpg_enc_param& to) {
            to.csp = colourSpace;
            to.maxwidth = std::max(to.maxwidth, picture.widths[0]);
            to.maxheight = std::max(to.maxheight, picture.heights[0]);
        });
    }
    // Catches both a pixel format without a colour space and a change that the encoder refused.
    if (result < 0) return result;
    // The first stride is passed as a signed number. As kiv_imagecodec_process wants strides[0] to
    // be at least widths[0], this bounds the width as well.
    if (picture.strides[0] > kLargest) return ImageCodecError::Argument;
    const jpg_enc_picture in{static_cast<std::int32_t>(picture.strides[0]),
                             picture.strides[1],
                             picture.strides[2],
                             picture.strides[3],
                             static_cast<std::int32_t>(picture.widths[0]),
                             static_cast<std::int32_t>(picture.heights[0]),
                             picture.planes[0],
                             picture.planes[1],
                             picture.planes[2],
                             picture.planes[3]};
    // A buffer larger than 2147483647 bytes is offered as one of that size, because the library
    // takes a signed length.
    const jpg_enc_stream out{stream.data, static_cast<std::int32_t>(std::min(stream.size, kLargest))};
    result = QZ_JPEGENC_Encode(instance.encoder, &in, &out);
    if (result < 0) return result;
    stream.result = static_cast<std::uint32_t>(result);
    stream.mode = now.encode_type;
    return result;
}

}  // namespace

// Searches the pairs in order and leaves colourSpace unchanged when none fits. Rgb24 and Bgr24
// share one colour space, so the result doesn't tell which of the two came in.
int IC_FW_pixformat_jpegenccsp_map(int pixelFormat, int& colourSpace) {
    static constexpr int kMap[][2] = {
        {PixelFormat::Yuv420, JpegColourSpace::Yuv420},
        {PixelFormat::Rgb24, JpegColourSpace::ComponentsToo},
        {PixelFormat::Bgr24, JpegColourSpace::ComponentsToo},
        {PixelFormat::Yuv422, JpegColourSpace::Yuv422},
        {PixelFormat::Yuv444, JpegColourSpace::Yuv444},
        {PixelFormat::Grey, JpegColourSpace::JPEG_PIX_TYPE_GRAY},
        {PixelFormat::Yuv420Full, JpegColourSpace::Yuv420Full},
        {PixelFormat::Yuv422Full, JpegColourSpace::Yuv422Full},
        {PixelFormat::Yuv444Full, JpegColourSpace::Yuv444Full},
        {PixelFormat::PackedComponents, JpegColourSpace::Packed},
        {PixelFormat::InterleavedUV, JpegColourSpace::InterleavedUV},
        {PixelFormat::InterleavedVU, JpegColourSpace::InterleavedVU},
    };
    for (const auto& [from, to] : kMap) {
        if (from != pixelFormat) continue;
        colourSpace = to;
        return 0;
    }
    // No handle is at hand here, so the message goes to standard error at level 0 and the log
    // settings of the handle don't apply.
    printCodecLog(stderr, MessageType::Error, 0, "%s, %d  jpegenc don't support %d pixpormat!\n", __func__,
                  __LINE__, pixelFormat);
    return ImageCodecError::Argument;
}

// The values go by position and must follow the order of fields in CodecDescriptor; process and
// probe have the same type, so the compiler wouldn't notice them swapped. The version has to equal
// what the decoder library reports, or opening fails.
const CodecDescriptor kJpegDecoder{ImageCodecType::JpegDecoder,
                                   "jpeg_dec",
                                   0x2020000,
                                   createDecoder,
                                   destroyDecoder,
                                   processDecoder,
                                   checkDecoderVersion,
                                   decoderVersionText,
                                   probeDecoder,
                                   nullptr};

// The extern declaration in CodecDescriptor.h is what makes this const object visible to the table
// of codecs; without it the name would be local to this unit.
const CodecDescriptor kJpegEncoder{ImageCodecType::JpegEncoder,
                                   "jpeg_enc",
                                   0x2000000,
                                   createEncoder,
                                   destroyEncoder,
                                   processEncoder,
                                   QZ_JPEGENC_CheckVersion,
                                   QZ_JPEGENC_GetVersion,
                                   nullptr,
                                   reconfigureEncoder};

}  // namespace codecs
