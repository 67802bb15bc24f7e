#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <numeric>
#include <span>
#include <utility>

// Pictures between decoders, the presentation clock, image algorithms and renderers.

namespace qzplay {

// A picture in memory of its own, most often the decoder's, that stands in for the planes of a pool frame:
// nothing is copied. The pool lets go of it when it hands the frame out again; whoever has shared it keeps
// it.
class BorrowedPicture {
public:
    using Release = void (*)(void* picture);

    BorrowedPicture() = default;
    BorrowedPicture(std::shared_ptr<void> picture, const std::uint8_t* first, const std::uint8_t* end)
        : picture_(std::move(picture)), first_(first), end_(end) {}
    BorrowedPicture(void* picture, Release release, const std::uint8_t* first, const std::uint8_t* end)
        : BorrowedPicture(std::shared_ptr<void>(picture, release), first, end) {}
    BorrowedPicture(BorrowedPicture&&) noexcept = default;
    BorrowedPicture& operator=(BorrowedPicture&&) noexcept = default;

    void reset() { picture_.reset(); }
    void* get() const { return picture_.get(); }
    std::shared_ptr<void> share() const { return picture_; }
    // Whether this address lies in the picture's luma plane.
    bool contains(const void* address) const {
        return picture_ && address && address >= first_ && address < end_;
    }

private:
    std::shared_ptr<void> picture_;
    const std::uint8_t* first_ = nullptr;
    const std::uint8_t* end_ = nullptr;
};

namespace RefState {
enum : int { Unused = 0, HeldByDecoder = 1, Free = 2 };
}

// One frame of the reference pool, as decoders see it. The planes have borders: `widths` are the bytes
// from row to row, and planes point at the first byte of the border, not of the picture.
struct RefFrame {
    std::uint8_t* planes[3] = {};
    int widths[3] = {};
    int heights[3] = {};
    std::atomic<int>* state = nullptr;  // RefState, written by the decoder
    int index = 0;
    std::uint8_t* quantTable = nullptr;  // one byte a macroblock, where a decoder is asked for it
    BorrowedPicture borrowed;
};

// Where decoders get their picture buffers. GetRefFrame may wait until presentation gives one back, so it
// is never called under a lock that the presentation needs.
class IGetRefFrame {
public:
    virtual ~IGetRefFrame() = default;
    // 1, or -1 for a size of 0 or less.
    virtual int SetFrameSize(int width, int height) = 0;
    // Null when there is none and waiting is over. The frame that holds the address `inUse` is never given;
    // without `allocate` the frame may come without memory, for decoders that bring their own.
    virtual RefFrame* GetRefFrame(const void* inUse, int allocate) = 0;
    virtual void ReleaseAllRefs() = 0;
};

struct VideoDecodeInput {
    RefFrame* reference = nullptr;  // receives the picture; the decoder owner asks for one when null
    const std::uint8_t* payload = nullptr;
    int payloadLength = 0;
    int notH265 = 0;
    int decodeMode = 0;
    std::uint32_t options = 0;
    int bPictures = 0;  // between two others, as far as the owner knows; 0: it doesn't
};

inline std::span<const std::uint8_t> payloadOf(const VideoDecodeInput& input) {
    return {input.payload, static_cast<std::size_t>(input.payload ? std::max(input.payloadLength, 0) : 0)};
}

namespace PictureKind {
enum : int { None = 0, Memory = 1, HardwareSurface = 3, PresentedByDecoder = 4 };
}

// A decoded picture on its way to the screen: always 4:2:0. It owns nothing; poolIndex says which pool
// frame or block keeps its bytes.
struct VideoDecodeOutput {
    std::uint8_t* planes[3] = {};
    int strides[3] = {};
    int widths[3] = {};
    int heights[3] = {};
    int kind = PictureKind::None;
    int poolIndex = 0;
    std::intptr_t hardware[7] = {};
    std::intptr_t bufferHandle = 0;  // nonzero: a decoder buffer that must be released
    int bitDepth = 8;
    bool fullRange = false;  // luma from 0 to 255, not from 16 to 235
    bool bt709 = false;      // the colour matrix of high definition, not that of BT.601
    // How wide and high all of it is to be shown, in whatever measure, where the stream says that its pixels
    // aren't square. 0: it doesn't.
    int shapeWidth = 0;
    int shapeHeight = 0;
    bool hasMosaic = false;  // what nobody shall recognise is hidden in it
    int error = 0;           // below 0: the picture, or a frame on the way to it, is damaged

    // By the shape of one pixel, once the picture has its size.
    void setPixelShape(std::int64_t width, std::int64_t height) {
        const bool isTold = width > 0 && height > 0 && width != height;
        const std::int64_t across = isTold ? width * widths[0] : 0, down = isTold ? height * heights[0] : 0;
        const std::int64_t common = std::max<std::int64_t>(std::gcd(across, down), 1);
        shapeWidth = static_cast<int>(across / common);
        shapeHeight = static_cast<int>(down / common);
    }
};

}  // namespace qzplay
