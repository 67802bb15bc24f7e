#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "infra/Records/Picture.h"

namespace qzplay {

namespace PictureFormat {
enum : int { Jpeg = 0, Bmp24 = 1, Bmp32 = 2, Tiff = 3 };
}

// Turns decoded pictures into the bytes of picture files, in the colours that windows show. One thread at a
// time uses an object; it keeps its memory from one picture to the next.
class CImageConvert {
public:
    // The file's picture has the size `width` x `height`, whatever that of the source is. Quality is for JPEG
    // and goes from 1 to 100. 1, or 0 when no such file can be made.
    int Convert(const VideoDecodeOutput& picture, int width, int height, int format, int quality);
    // The file made last.
    std::span<const std::uint8_t> Body() const { return body_; }

private:
    bool MakeJpeg(const VideoDecodeOutput& picture, int width, int height, int quality);
    bool MakeBmp(const VideoDecodeOutput& picture, int width, int height, int bits);
    bool MakeTiff(const VideoDecodeOutput& picture, int width, int height);

    std::vector<std::uint8_t> body_;
};

}  // namespace qzplay
