#include "codecs/video/svac2/Frame.h"

#include <array>
#include <new>

namespace codecs::svac2 {

namespace {

constexpr int kAlignment = 64;
constexpr int kRowsAbove = 8;
constexpr int kOverhang = 128;  // to the right and below

}  // namespace

void Frame::Free::operator()(std::uint8_t* memory) const {
    ::operator delete[](memory, std::align_val_t{kAlignment});
}

Frame::Frame(const FrameFormat& format) : format_(format) {
    std::size_t size = kAlignment;
    std::array<std::size_t, 3> origins{};
    for (std::size_t i = 0; i < planes_.size(); ++i) {
        Plane& plane = planes_[i];
        plane.width = i == 0 ? format.width : format.width / 2;
        plane.height = i > 0 && !format.isYuv422 ? format.height / 2 : format.height;
        // What is to the right of a row is also to the left of the next one.
        plane.stride = (plane.width + kOverhang + 2 * kAlignment - 1) / kAlignment * kAlignment;
        const auto stride = static_cast<std::size_t>(plane.stride);
        origins[i] = size + kRowsAbove * stride;
        size += (static_cast<std::size_t>(plane.height) + kRowsAbove + kOverhang) * stride;
    }
    memory_.reset(new (std::align_val_t{kAlignment}) std::uint8_t[size + kAlignment]);
    for (std::size_t i = 0; i < planes_.size(); ++i) planes_[i].data = memory_.get() + origins[i];
}

}  // namespace codecs::svac2
