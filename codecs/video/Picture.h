/*
 * Keeps the three planes of a picture in one block of memory and hands out views of them, either
 * as a whole frame or as one of two interleaved fields. A view is only pointers and sizes, so it
 * is valid no longer than its picture. The format is fixed at construction, which lets the pool
 * reuse a picture by comparing formats.
 */
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "codecs/video/FramePool.h"

namespace codecs {

struct Plane {
    std::uint8_t* data = nullptr;
    std::ptrdiff_t stride = 0;
    int width = 0;
    int height = 0;

    // Gives writable samples even from a const view, since the view doesn't own them.
    std::uint8_t* at(int x, int y) const { return data + y * stride + x; }
};
using Planes = std::array<Plane, 3>;  // luma, Cb, Cr

// A frame of whole macroblocks in 4:2:0. The fields of an interlaced one lie in it row by row in turn. Its
// memory comes as it is.
class Picture {
public:
    struct Format {
        int width = 0;
        int height = 0;
        bool operator==(const Format&) const = default;
    };
    explicit Picture(const Format& format)
        : format_(format),
          samples_(std::make_unique_for_overwrite<std::uint8_t[]>(std::size_t(format.width) * format.height *
                                                                  3 / 2)) {}

    const Format& format() const { return format_; }
    int width() const { return format_.width; }
    int height() const { return format_.height; }
    Planes frame() const { return planes(0, 1); }
    Planes field(int which) const { return planes(which, 2); }

private:
    // A field starts at its own row and steps over the other's. In a 32 by 32 picture, field 1 has
    // luma from offset 32 with stride 64 and 16 rows, and Cb from 1024 + 16 with stride 32 and 8
    // rows.
    Planes planes(int firstRow, int step) const {
        Planes planes;
        std::uint8_t* data = samples_.get();
        for (std::size_t i = 0; i < 3; ++i) {
            const int width = i == 0 ? format_.width : format_.width / 2,
                      height = i == 0 ? format_.height : format_.height / 2;
            planes[i] = {data + std::ptrdiff_t{firstRow} * width, std::ptrdiff_t{step} * width, width,
                         height / step};
            data += std::ptrdiff_t{width} * height;
        }
        return planes;
    }

    const Format format_;
    const std::unique_ptr<std::uint8_t[]> samples_;
};

using PicturePool = FramePool<Picture>;

}  // namespace codecs
