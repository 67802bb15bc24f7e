/*
 * Turns the frames of one stream into pictures. After the headers it checks that the references a
 * picture needs are there, has the macroblocks decoded into a picture from the pool, or copies a
 * reference if nothing is coded, and then moves the references on.
 */
#include "codecs/video/mpeg4/Mpeg4Decoder.h"

#include <algorithm>

namespace codecs {

using mpeg4::Headers;
using mpeg4::VopType;

namespace {

// 1080 becomes 1088, 1920 stays.
int wholeMacroblocks(int length) { return (length + 15) & ~15; }

}  // namespace

std::optional<Mpeg4Decoder::Size> Mpeg4Decoder::sizeOf(std::span<const std::uint8_t> keyFrame) {
    mpeg4::BitReader reader(keyFrame);
    Headers headers;
    mpeg4::Vop vop;
    if (headers.parse(reader, vop) == Headers::Found::Unsupported) return std::nullopt;
    return Size{headers.vol().width, headers.vol().height};
}

Mpeg4Decoder::Result Mpeg4Decoder::decode(std::span<const std::uint8_t> frame) {
    mpeg4::BitReader reader(frame);
    mpeg4::Vop vop;
    if (headers_.parse(reader, vop) != Headers::Found::Vop) return {};
    const int width = wholeMacroblocks(vol().width), height = wholeMacroblocks(vol().height);
    if (references_[0] && (references_[0]->width() != width || references_[0]->height() != height)) forget();
    const bool isBidirectional = vop.type == VopType::Bidirectional;
    // The picture has to lie between its references. This also keeps trd above 0, by which direct
    // vectors are divided.
    if (isBidirectional && (!references_[1] || vop.trb < 0 || vop.trb >= vop.trd)) return {};
    if ((vop.type == VopType::Predicted || !vop.isCoded) && !references_[0]) return {};

    if (isBidirectional) headers_.countFields(vop);
    const auto picture = pool_.take({width, height});
    bool isWhole = true;
    if (vop.isCoded) {
        isWhole =
            pictures_.decode(headers_, vop, reader, {references_[0].get(), references_[1].get(), &colocated_},
                             *picture, infos_);
    } else {
        const Planes from = references_[isBidirectional ? 1 : 0]->frame(), to = picture->frame();
        for (std::size_t p = 0; p < 3; ++p)
            std::copy_n(from[p].data, from[p].stride * from[p].height, to[p].data);
        infos_.assign(colocated_.size(), {});
    }
    if (!isBidirectional) {
        references_[1] = std::exchange(references_[0], picture);
        // Bidirectional pictures that follow read the motion of this reference from colocated_;
        // the older vector is used again for the next picture.
        std::swap(infos_, colocated_);
    }
    return {picture, !isBidirectional, isWhole};
}

}  // namespace codecs
