#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "codecs/video/FramePool.h"
#include "codecs/video/Picture.h"

namespace codecs::svac {

enum class Chroma : std::uint8_t { None, Yuv420, Yuv422 };  // as the sequence header codes it
enum class PictureType : std::uint8_t { P, B, I };          // as slice headers code it

struct FrameFormat {
    int width = 0;  // in samples, whole macroblocks
    int height = 0;
    Chroma chroma = Chroma::None;
    int bitDepth = 8;  // 8: a byte for each sample; 10: two

    int sampleSize() const { return bitDepth > 8 ? 2 : 1; }
    bool operator==(const FrameFormat&) const = default;
};

// Where an 8x8 block of an I or P picture came from, in quarters of a sample.
struct ColocatedMotion {
    std::int16_t x = 0;
    std::int16_t y = 0;
    std::int8_t reference = -1;  // 0 the newer one, 1 the older one; -1: intra
    bool operator==(const ColocatedMotion&) const = default;
};

// A decoded picture, and what later ones need to know about how it was made. The picture decoder fills it;
// once it has been given out, nobody changes it any more. It lives for as long as somebody refers to it.
class Frame {
public:
    explicit Frame(const FrameFormat& format);

    const FrameFormat& format() const { return format_; }
    int planeCount() const { return format_.chroma == Chroma::None ? 1 : 3; }
    // Width and height count samples, the stride bytes. Rows begin at multiples of 32 bytes. Around each
    // plane there is memory to read (4 rows, 32 bytes) that means nothing.
    const Plane& plane(int which) const { return planes_[static_cast<std::size_t>(which)]; }

    std::int64_t mark = 0;  // who gave the picture's first slice knows it by that
    int layer = 0;          // 1: the larger one
    int distance = 0;       // place in display order: twice the number of the slice header

    // For B pictures that are predicted from it. Four blocks for each macroblock.
    std::vector<ColocatedMotion> motion;
    std::array<int, 2> inverseDistances{};  // 16384 / distance of its references

private:
    struct Free {
        void operator()(std::uint8_t* memory) const;
    };

    FrameFormat format_;
    Planes planes_{};
    std::unique_ptr<std::uint8_t[], Free> memory_;
};

// The samples of one macroblock.
class MacroblockSamples {
public:
    MacroblockSamples() = default;
    MacroblockSamples(const Frame& frame, int column, int row);
    void moveRight() {
        for (Part& part : parts_) part.first += part.width;
    }

    // `x` and `y` count samples of the plane.
    std::uint8_t* at(int plane, int x, int y) const {
        const Part& part = parts_[static_cast<std::size_t>(plane)];
        return part.first + (std::ptrdiff_t{x} << isWide_) + y * part.stride;
    }
    std::ptrdiff_t stride(int plane) const { return parts_[static_cast<std::size_t>(plane)].stride; }

private:
    struct Part {
        std::uint8_t* first = nullptr;
        std::ptrdiff_t stride = 0;
        std::ptrdiff_t width = 0;  // in bytes
    };
    std::array<Part, 3> parts_;
    bool isWide_ = false;
};

using FramePool = codecs::FramePool<Frame>;

}  // namespace codecs::svac
