#pragma once

#include <cstdio>

#include "codecs/image/ImageCodec.h"

// What a codec brings to stand behind the calls of ImageCodec.h.
namespace codecs {

struct CodecDescriptor {
    int ic_type;
    const char* name;
    int version;

    // Stores the codec in handle.instance. 0 or a negative code.
    int (*create)(ichandle& handle);
    void (*destroy)(ichandle& handle);
    int (*process)(ichandle& handle, streamdata& stream, rawdata& picture);
    int (*checkVersion)(int version);
    const char* (*versionText)();
    // Fills the picture record from the headers of a file; null for encoders.
    int (*probe)(ichandle& handle, streamdata& stream, rawdata& picture);
    // New parameters for an open codec; null where there is none.
    int (*reconfigure)(ichandle& handle, const openparams& params);
};

extern const CodecDescriptor kJpegEncoder, kJpegDecoder, kBmpEncoder, kBmpDecoder, kPngEncoder, kPngDecoder,
    kTiffEncoder, kTiffDecoder;

// Null when there is no such codec.
const CodecDescriptor* findCodec(int type);

struct ichandle {
    openparams params;
    const CodecDescriptor* codec = nullptr;
    void* instance = nullptr;
    std::FILE* log = nullptr;

    bool isDecoder() const { return params.ic_type & 1; }
};

namespace MessageType {
enum : int { Error = 0, Warning = 1, Info = 2, Debug = 3 };
}

// Without a sink the line goes to standard error.
void printCodecLog(std::FILE* sink, int type, int level, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

// An error in the log of the handle; returns `code`.
int failWith(const ichandle& handle, int code, const char* format, ...) __attribute__((format(printf, 3, 4)));

// For a picture of one packed plane that a decoder is about to fill: whether it has the room. Then all but
// the samples is set.
bool describePacked(const ichandle& handle, rawdata& picture, std::uint32_t width, std::uint32_t height,
                    int format);
// Bytes of a pixel.
std::uint32_t pixelSize(int format);

// Codecs that keep nothing between pictures have the handle itself for an instance.
int createStateless(ichandle& handle);
void destroyStateless(ichandle& handle);
constexpr int kStillVersion = 0x1000000;
int checkStillVersion(int version);
// What their encoders say when they are asked for more than the file.
void noteOutputInfo(const ichandle& handle, const streamdata& stream);

}  // namespace codecs
