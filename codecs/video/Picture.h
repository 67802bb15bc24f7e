#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace codecs {

struct Plane {
    std::uint8_t* data = nullptr;
    std::ptrdiff_t stride = 0;
    int width = 0;
    int height = 0;

    std::uint8_t* at(int x, int y) const { return data + y * stride + x; }
};
using Planes = std::array<Plane, 3>;  // luma, Cb, Cr

// A frame of whole macroblocks in 4:2:0. The fields of an interlaced one lie in it row by row in turn. Its
// memory comes as it is.
class Picture {
public:
    Picture(int width, int height)
        : width_(width),
          height_(height),
          samples_(std::make_unique_for_overwrite<std::uint8_t[]>(std::size_t(width) * height * 3 / 2)) {}

    int width() const { return width_; }
    int height() const { return height_; }
    Planes frame() const { return planes(0, 1); }
    Planes field(int which) const { return planes(which, 2); }

private:
    Planes planes(int firstRow, int step) const {
        Planes planes;
        std::uint8_t* data = samples_.get();
        for (std::size_t i = 0; i < 3; ++i) {
            const int width = i == 0 ? width_ : width_ / 2, height = i == 0 ? height_ : height_ / 2;
            planes[i] = {data + std::ptrdiff_t{firstRow} * width, std::ptrdiff_t{step} * width, width,
                         height / step};
            data += std::ptrdiff_t{width} * height;
        }
        return planes;
    }

    const int width_, height_;
    const std::unique_ptr<std::uint8_t[]> samples_;
};

// Gives out pictures and takes back the memory of those that nobody holds any more, on any thread. They may
// outlive the pool.
class PicturePool {
public:
    std::shared_ptr<Picture> take(int width, int height) {
        std::unique_ptr<Picture> picture;
        {
            const std::lock_guard lock(free_->mutex);
            auto& pictures = free_->pictures;
            if (!pictures.empty() && (pictures[0]->width() != width || pictures[0]->height() != height))
                pictures.clear();
            if (!pictures.empty()) {
                picture = std::move(pictures.back());
                pictures.pop_back();
            }
        }
        if (!picture) picture = std::make_unique<Picture>(width, height);
        return {picture.release(), [free = free_](Picture* used) {
                    constexpr std::size_t kMost = 4;
                    std::unique_ptr<Picture> owned(used);
                    const std::lock_guard lock(free->mutex);
                    if (free->pictures.size() < kMost) free->pictures.push_back(std::move(owned));
                }};
    }

private:
    struct Free {
        std::mutex mutex;
        std::vector<std::unique_ptr<Picture>> pictures;
    };
    const std::shared_ptr<Free> free_ = std::make_shared<Free>();
};

}  // namespace codecs
