#pragma once

#include <memory>
#include <utility>

#include "codecs/video/Picture.h"
#include "qzplay/Src/VideoDecode/IVideoDecode.h"

namespace qzplay {

// A picture of one of our own decoders on its way out. Nothing is copied: the pool frame that came with the
// coded frame lends its place to it.
class LentPicture {
public:
    LentPicture() = default;
    // Only the upper left part of the planes, so large, is seen. `memory` keeps them.
    LentPicture(RefFrame& frame, std::shared_ptr<void> memory, const codecs::Planes& planes, int width,
                int height)
        : frame_(&frame) {
        for (std::size_t i = 0; i < planes.size(); ++i) {
            output_.planes[i] = planes[i].data;
            output_.strides[i] = static_cast<int>(planes[i].stride);
            output_.widths[i] = i == 0 ? width : (width + 1) / 2;
            output_.heights[i] = i == 0 ? height : (height + 1) / 2;
        }
        output_.kind = PictureKind::Memory;
        output_.poolIndex = frame.index;
        frame.borrowed =
            BorrowedPicture(std::move(memory), planes[0].data, planes[0].data + planes[0].stride * height);
        *frame.state = RefState::HeldByDecoder;
    }

    VideoDecodeOutput& Output() { return output_; }

    // 1, or 0 where there is none. It is gone then.
    int HandOut(VideoDecodeOutput& output) {
        if (!frame_) return 0;
        output = output_;
        Drop();
        return 1;
    }
    void Drop() {
        if (frame_) *frame_->state = RefState::Free;
        frame_ = nullptr;
    }

private:
    RefFrame* frame_ = nullptr;
    VideoDecodeOutput output_;
};

}  // namespace qzplay
