#pragma once

#include <cstdint>
#include <memory>

#include "codecs/video/FramePool.h"
#include "codecs/video/Picture.h"

namespace codecs::svac2 {

struct FrameFormat {
    int width = 0;  // in luma samples, as the sequence header tells it
    int height = 0;
    bool isYuv422 = false;  // else 4:2:0; a sample takes a byte

    bool operator==(const FrameFormat&) const = default;
};

// A decoded picture. The decoder fills it; once it has been given out, nobody changes it any more. It lives
// for as long as somebody refers to it.
class Frame {
public:
    explicit Frame(const FrameFormat& format);

    const FrameFormat& format() const { return format_; }
    // Rows begin at multiples of 32 bytes. Around each plane there is memory that means nothing: 8 rows
    // above, 32 bytes to the left, and to the right and below enough for a block of 128x128 that begins in
    // the picture.
    const Plane& plane(int which) const { return planes_[static_cast<std::size_t>(which)]; }

    std::int64_t mark = 0;  // who gave the picture's header knows it by that
    int layer = 0;
    int order = 0;  // the picture order count: place among those shown since the last intra picture
    bool isIntra = false;
    bool isSound = true;  // not predicted from something that was missing

private:
    struct Free {
        void operator()(std::uint8_t* memory) const;
    };

    FrameFormat format_;
    Planes planes_{};
    std::unique_ptr<std::uint8_t[], Free> memory_;
};

using FramePool = codecs::FramePool<Frame>;

}  // namespace codecs::svac2
