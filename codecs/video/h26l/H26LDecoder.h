#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/video/h26l/H26LPicture.h"

namespace codecs {

// Video of the draft that became H.264, as recorders of that time wrote it: progressive and interlaced, with
// up to two B pictures between two others. Pictures come in the order of the stream; each is whole
// macroblocks large, so that what isn't seen has to be cut off.
//
// One object decodes one stream. A picture stays as it is for as long as somebody keeps it.
class H26LDecoder {
public:
    using Picture = std::shared_ptr<codecs::Picture>;

    H26LDecoder(int width, int height) : width_(width), height_(height) {}

    // A packet holds the header of the recorder, 20 bytes, and one frame. `between`: how many B pictures
    // there are between two others. Null for what can't be decoded. After a B picture all goes on, after any
    // other the next one must be an intra picture.
    Picture decode(std::span<const std::uint8_t> packet, h26l::PictureType type, int between);
    // Only an intra picture can come next.
    void forget() { references_ = {}; }

private:
    bool decodeField(std::span<const std::uint8_t> data, h26l::PictureType type, int which, int& qp,
                     codecs::Picture& picture);
    void prepare(h26l::PictureType type, int which);

    const int width_, height_;
    bool hasStarted_ = false;
    // By the header of the first packet.
    std::uint32_t flags_ = 0;

    h26l::Field field_;
    std::array<std::vector<h26l::Vector>, 2> colocated_;  // of the last reference, by its fields
    PicturePool pool_;
    std::array<std::shared_ptr<codecs::Picture>, 2> references_;  // the last one first
    h26l::PictureType frameType_ = h26l::PictureType::Intra;
    int place_ = 0;     // of a B picture behind the reference before it
    int distance_ = 2;  // between the references
};

}  // namespace codecs
