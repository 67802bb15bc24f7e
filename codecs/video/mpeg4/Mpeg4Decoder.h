#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "codecs/video/mpeg4/VopDecoder.h"

namespace codecs {

// MPEG-4 part 2 video: progressive and interlaced, with bidirectional pictures and packets. Pictures come in
// the order of the stream; each is whole macroblocks large, so that what isn't seen has to be cut off. A
// damaged picture is shown as far as it can be.
//
// One object decodes one stream. A picture stays as it is for as long as somebody keeps it.
class Mpeg4Decoder {
public:
    struct Size {
        int width = 0;
        int height = 0;
    };
    // Of the pictures that begin with this frame; 0 where it has no headers. Nothing where they ask for a
    // tool that isn't here: quarters of a sample, partitions, sprites.
    static std::optional<Size> sizeOf(std::span<const std::uint8_t> keyFrame);

    struct Result {
        std::shared_ptr<Picture> picture;  // null: there is none to show
        bool isReference = false;          // bidirectional pictures that follow are shown before it
        bool isWhole = true;
    };
    Result decode(std::span<const std::uint8_t> frame);
    // Of width 0 before the first headers.
    const mpeg4::Vol& vol() const { return headers_.vol(); }
    // Only an intra picture can come next.
    void forget() { references_ = {}; }

private:
    mpeg4::Headers headers_;
    mpeg4::VopDecoder pictures_;
    PicturePool pool_;
    std::array<std::shared_ptr<Picture>, 2> references_;  // the last one first
    // Of the picture in work and of the last reference.
    std::vector<mpeg4::MacroblockInfo> infos_, colocated_;
};

}  // namespace codecs
