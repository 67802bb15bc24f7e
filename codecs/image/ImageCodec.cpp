/*
 * Opens, runs and closes picture codecs through a table of descriptors, so that callers need three
 * functions and a handle. Open checks the parameters, copies them into a new handle, finds the
 * descriptor by type, lets it create its instance and compares versions. Process checks the stream
 * and the picture, then passes both to the codec that the handle points at. Close destroys the
 * instance before the handle. Codecs share the helpers here for logging, for describing packed
 * pictures and for keeping no state.
 */
#include "codecs/image/ImageCodec.h"

#include <algorithm>
#include <cstdarg>
#include <initializer_list>
#include <memory>
#include <new>

#include "codecs/image/CodecDescriptor.h"
#include "codecs/image/JpegPlugins.h"

namespace codecs {
namespace {

// Holds addresses alone, so the table doesn't depend on when the descriptors of other units are
// initialised. A type should stand here once, as findCodec takes the first match.
constexpr const CodecDescriptor* kCodecs[] = {&kTiffEncoder, &kTiffDecoder, &kPngEncoder,  &kPngDecoder,
                                              &kBmpEncoder,  &kBmpDecoder,  &kJpegEncoder, &kJpegDecoder};

// Writes one message, cut to 1023 characters by the buffer. At level 2 the types 0 to 2 are
// dropped and debug (3) passes; at level 3 none of the four passes. With a null sink the level
// isn't looked at.
void vprintCodecLog(std::FILE* sink, int type, int level, const char* format, std::va_list arguments) {
    static constexpr const char* kTypes[] = {"error", "warning", "info", "debug"};
    if (sink && level > 1 && type <= level) return;
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    if (!sink) std::fputs("file is null\n", stderr);
    std::fprintf(sink ? sink : stderr, "[%s] [%s]: %s", "kiv_icodec_framework",
                 type >= 0 && type < 4 ? kTypes[type] : "unknown", text);
    // Pushes the line out of the buffer of stdio, so that it isn't lost if the process ends
    // abruptly.
    if (sink) std::fflush(sink);
}

// What is wrong with a call of open is always written.
int refuse(int code, const char* format, ...) __attribute__((format(printf, 2, 3)));
// Level 0 and a fixed stream take the message past the filter, as there may be no handle yet whose
// log settings could be used.
int refuse(int code, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    vprintCodecLog(stderr, MessageType::Error, 0, format, arguments);
    va_end(arguments);
    return code;
}

// The two Npp types pass here although findCodec has no entry for them. Opening one therefore gets
// through the parameter check and fails in IC_FW_Open.
bool isKnown(int type) {
    return findCodec(type) || type == ImageCodecType::NppJpegEncoder ||
           type == ImageCodecType::NppJpegDecoder;
}

// Types without a case pass: decoders don't encode, and the modes of the JPEG encoder are checked
// with isJpegEncodeMode.
bool isEncodeMode(int type, int mode) {
    switch (type) {
        case ImageCodecType::BmpEncoder:
            return mode == ImageEncodeMode::Bmp;
        case ImageCodecType::PngEncoder:
            return mode == ImageEncodeMode::Png;
        case ImageCodecType::TiffEncoder:
            return mode == ImageEncodeMode::TiffPlain || mode == ImageEncodeMode::TiffLzw ||
                   mode == ImageEncodeMode::TiffDeflate;
        default:
            return true;
    }
}

// Stops at the first thing wrong and returns its code, else 0. Width, height and quality aren't
// looked at here.
int IC_FW_CheckOpenParams(const openparams& p) {
    constexpr int kBad = ImageCodecError::Argument;
    const bool isDctMode = p.dctmode >= 0 && p.dctmode <= 3;
    const bool isMemoryType = p.mem_type == 0 || p.mem_type == 1;
    if (p.loglevel < 0 || p.loglevel > 3 || p.logtype < 0 || p.logtype > 2 || (p.logtype == 2 && !p.logfile))
        return refuse(kBad, "%s, %d: logparams error!\n", __func__, __LINE__);
    if (!isKnown(p.ic_type)) return refuse(kBad, "%s, %d:  ic_type error!\n", __func__, __LINE__);
    if (p.ic_type == ImageCodecType::JpegEncoder &&
        (p.jpegoparams != 0 || !isDctMode || !isJpegEncodeMode(p.encmode)))
        return refuse(kBad, "%s, %d: JPEGENC jpegoparams or encmode error!\n", __func__, __LINE__);
    if (p.ic_type == ImageCodecType::JpegDecoder && !isDctMode)
        return refuse(kBad, "%s, %d: JPEGDEC jpegoparams dctmode error!\n", __func__, __LINE__);
    if (!isEncodeMode(p.ic_type, p.encmode))
        return refuse(kBad, "%s, %d:  PNG encmode or BMP encmode  or TIFF encmode error!\n", __func__,
                      __LINE__);
    if (p.ic_type == ImageCodecType::NppJpegEncoder && (p.jpegoparams != 0 || p.encmode != 0) &&
        !isMemoryType)
        return refuse(kBad, "%s, %d: NPPJPEGENC jpegoparams or encmode or mem_type error!\n", __func__,
                      __LINE__);
    if (p.ic_type == ImageCodecType::NppJpegDecoder && !isMemoryType)
        return refuse(kBad, "%s, %d: NPPJPEGDEC mem_type error!\n", __func__, __LINE__);
    if (p.potherinfoin) return refuse(kBad, "%s, %d:  don't support potherinfoin!\n", __func__, __LINE__);
    return 0;
}

// Needs handle.params and handle.log to be set, since create reads the first and failures are
// written to the second. After a failure the instance is destroyed, but the handle still belongs
// to the caller.
int IC_FW_Open(ichandle& handle) {
    handle.codec = findCodec(handle.params.ic_type);
    if (!handle.codec) return ImageCodecError::Argument;
    const CodecDescriptor& codec = *handle.codec;
    if (codec.create(handle) < 0 || !handle.instance) {
        failWith(handle, 0, "%s, %d:  %s handle open error!\n", __func__, __LINE__, codec.name);
        // Runs even when create left no instance, so a destroy function has to cope with a null
        // one.
        codec.destroy(handle);
        return ImageCodecError::Argument;
    }
    // Compares the version written in the descriptor with what the codec itself reports. Whatever
    // negative code comes back, the caller gets ImageCodecError::Version.
    if (codec.checkVersion(codec.version) < 0) {
        failWith(handle, 0, "%s, %d:  %s version is not match!\n", __func__, __LINE__, codec.name);
        codec.destroy(handle);
        return ImageCodecError::Version;
    }
    return 0;
}

// Null when the codec takes pictures of this format, else its name for the message.
const char* refusesFormat(int type, int format) {
    const auto unlessIn = [format](std::initializer_list<int> taken, const char* name) {
        return std::ranges::find(taken, format) == taken.end() ? name : nullptr;
    };
    using namespace PixelFormat;
    // The list for JPEG is narrower than the map in IC_FW_pixformat_jpegenccsp_map: Yuv444, for
    // example, is mapped there but refused here. Decoders fall to the default, because their pixel
    // format is an output.
    switch (type) {
        case ImageCodecType::TiffEncoder:
            return unlessIn({Rgb24, Bgr24}, "TIFFENC");
        case ImageCodecType::PngEncoder:
            return unlessIn({Rgb24, Bgr24, Grey}, "PNGENC");
        case ImageCodecType::BmpEncoder:
            return unlessIn({Rgb24, Bgr24}, "BMPENC");
        case ImageCodecType::JpegEncoder:
            return unlessIn({Yuv420, Yuv422, PackedComponents, InterleavedUV, InterleavedVU}, "JPEGENC");
        default:
            return nullptr;
    }
}

}  // namespace

const CodecDescriptor* findCodec(int type) {
    const auto found = std::ranges::find(kCodecs, type, &CodecDescriptor::ic_type);
    return found == std::end(kCodecs) ? nullptr : *found;
}

void printCodecLog(std::FILE* sink, int type, int level, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    vprintCodecLog(sink, type, level, format, arguments);
    va_end(arguments);
}

// At log levels 2 and 3 the message is dropped, but the code is returned all the same.
int failWith(const ichandle& handle, int code, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    vprintCodecLog(handle.log, MessageType::Error, handle.params.loglevel, format, arguments);
    va_end(arguments);
    return code;
}

// Any format not named here counts as three bytes, so a new format of another size needs its own
// case.
std::uint32_t pixelSize(int format) {
    return format == PixelFormat::Grey                                      ? 1
           : format == PixelFormat::Rgba32 || format == PixelFormat::Bgra32 ? 4
                                                                            : 3;
}

// Leaves the picture untouched when it returns false. Rows are set without padding: 100 pixels of
// Rgb24 give a stride of 300 bytes and a width of 100.
bool describePacked(const ichandle& handle, rawdata& picture, std::uint32_t width, std::uint32_t height,
                    int format) {
    const openparams& room = handle.params;
    // The signs are tested before the casts, as a negative limit would turn into a huge unsigned
    // one and let any size through.
    if (width == 0 || height == 0 || room.width <= 0 || room.height <= 0 ||
        width > static_cast<std::uint32_t>(room.width) || height > static_cast<std::uint32_t>(room.height))
        return false;
    // The plane belongs to the caller and has to outlive the reset of the record below.
    std::uint8_t* const plane = picture.planes[0];
    picture = {};
    picture.planes[0] = plane;
    picture.strides[0] = width * pixelSize(format);
    picture.widths[0] = width;
    picture.heights[0] = height;
    picture.pixelFormat = format;
    picture.planeCount = 1;
    picture.bits[0] = 8;
    return true;
}

int createStateless(ichandle& handle) {
    // IC_FW_Open takes a null instance for a failure, so there has to be some pointer here.
    handle.instance = &handle;
    return 0;
}
// Must not free the instance: it is the handle, which kiv_imagecodec_close deletes afterwards.
void destroyStateless(ichandle&) {}
int checkStillVersion(int version) { return version == kStillVersion ? 0 : -1; }

void noteOutputInfo(const ichandle& handle, const streamdata& stream) {
    if (!stream.outputInfo || *stream.outputInfo != 0) return;
    printCodecLog(handle.log, MessageType::Info, handle.params.loglevel,
                  "%s doesn't fill the output information\n", handle.codec->name);
}

int kiv_imagecodec_open(const openparams* params, ichandle** out) {
    // Cleared before any check, so that each failure below leaves the caller with null.
    if (out) *out = nullptr;
    if (!params || !out)
        return refuse(ImageCodecError::Argument, "open params pointer or handle pointer invalid!\n");
    if (const int result = IC_FW_CheckOpenParams(*params); result < 0) {
        return refuse(result, "open params invalid!\n");
    }
    std::unique_ptr<ichandle> handle(new (std::nothrow) ichandle);
    if (!handle) return refuse(ImageCodecError::Memory, "handle malloc error!\n");
    // The parameters are copied and the caller's may go, but a logfile is kept as a pointer: it
    // has to stay open as long as the handle, and closing the handle doesn't close it.
    handle->params = *params;
    handle->log = params->logtype == 0 ? stdout : params->logtype == 1 ? stderr : params->logfile;
    // On failure the unique_ptr frees the handle; IC_FW_Open has already destroyed the instance.
    if (const int result = IC_FW_Open(*handle); result < 0) return refuse(result, "IC_FW_Open error!\n");
    *out = handle.release();
    return 0;
}

int kiv_imagecodec_process(ichandle* handle, streamdata* stream, rawdata* picture) {
    constexpr int kBad = ImageCodecError::Argument;
    if (!handle) return refuse(kBad, "%s, %d pointer error!\n", __func__, __LINE__);
    if (!stream || !picture) return failWith(*handle, kBad, "%s, %d pointer error!\n", __func__, __LINE__);
    // For a decoder these fields are results and may hold anything on entry, so they are checked
    // for encoders alone.
    const bool isPicture =
        handle->isDecoder() || (picture->strides[0] >= picture->widths[0] && picture->widths[0] > 0 &&
                                picture->heights[0] > 0 && picture->bits[0] == 8);
    if (!stream->data || stream->size == 0 || !picture->planes[0] || !isPicture)
        return failWith(*handle, kBad, "%s, %d streamdata or rawdata error!\n", __func__, __LINE__);
    if (const char* codec = refusesFormat(handle->params.ic_type, picture->pixelFormat))
        return failWith(*handle, kBad, "%s, %d %s  pixFormat error!\n", __func__, __LINE__, codec);
    const int result = handle->codec->process(*handle, *stream, *picture);
    // Codecs may return a positive count, such as 5000 bytes; the caller gets 0 and finds the
    // count in stream.result.
    return result < 0 ? failWith(*handle, result, "%s, %d process error!\n", __func__, __LINE__) : 0;
}

int kiv_imagecodec_close(ichandle* handle) {
    if (!handle) return 0;
    // Has to come before the delete, since the codec finds its instance through the handle.
    handle->codec->destroy(*handle);
    delete handle;
    return 0;
}

}  // namespace codecs
