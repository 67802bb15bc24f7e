/*
 * Lays out a picture's planes in one block of memory and finds the samples of a macroblock in
 * them. The constructor first adds up strides and offsets, then allocates once and turns the
 * offsets into pointers. MacroblockSamples keeps such pointers and owns nothing, so the frame has
 * to outlive it.
 */
#include "codecs/video/svac/Frame.h"

#include <new>

namespace codecs::svac {

namespace {

constexpr std::size_t kAlignment = 32;  // of rows; as many bytes stand between them and around the planes
constexpr std::size_t kRowsAround = 4;

}  // namespace

// Memory from an aligned new has to go back through the delete for the same alignment.
void Frame::Free::operator()(std::uint8_t* memory) const {
    ::operator delete[](memory, std::align_val_t{kAlignment});
}

Frame::Frame(const FrameFormat& format) : format_(format) {
    std::size_t size = kAlignment;
    std::array<std::size_t, 3> origins{};
    for (std::size_t i = 0; i < static_cast<std::size_t>(planeCount()); ++i) {
        Plane& plane = planes_[i];
        plane.width = i == 0 ? format.width : format.width / 2;
        plane.height = i > 0 && format.chroma == Chroma::Yuv420 ? format.height / 2 : format.height;
        const std::size_t row = static_cast<std::size_t>(plane.width) * format.sampleSize();
        // Rounded up, with at least 32 bytes to spare: a row of 1920 gives 1952.
        const std::size_t stride = (row + 2 * kAlignment - 1) / kAlignment * kAlignment;
        plane.stride = static_cast<std::ptrdiff_t>(stride);
        origins[i] = size + kRowsAround * stride;
        size += (static_cast<std::size_t>(plane.height) + 2 * kRowsAround) * stride;
    }
    // The bytes aren't initialised: they mean nothing before a picture is decoded into them.
    memory_.reset(new (std::align_val_t{kAlignment}) std::uint8_t[size + kAlignment]);
    for (std::size_t i = 0; i < static_cast<std::size_t>(planeCount()); ++i)
        planes_[i].data = memory_.get() + origins[i];
    motion.resize(static_cast<std::size_t>(format.width / 16) * (format.height / 16) * 4);
}

MacroblockSamples::MacroblockSamples(const Frame& frame, int column, int row)
    : isWide_(frame.format().sampleSize() > 1) {
    const auto part = [&](int which, int columns, int rows) {
        const Plane& plane = frame.plane(which);
        // Doubled for samples of two bytes: 16 columns are 32 bytes then.
        const std::ptrdiff_t width = std::ptrdiff_t{columns} << isWide_;
        return Part{plane.data + column * width + row * rows * plane.stride, plane.stride, width};
    };
    parts_.fill(part(0, 16, 16));  // nobody looks at chroma that isn't there
    const int rows = frame.format().chroma == Chroma::Yuv420 ? 8 : 16;
    for (int i = 1; i < frame.planeCount(); ++i) parts_[static_cast<std::size_t>(i)] = part(i, 8, rows);
}

}  // namespace codecs::svac
