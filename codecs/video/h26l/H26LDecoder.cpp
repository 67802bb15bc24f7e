/*
 * Turns packets into pictures, one whole frame or two fields at a time. A packet is checked first,
 * then each field has its arrays prepared, its macroblocks read and reconstructed one after
 * another, and its edges filtered. References, motion vectors and the flags of the stream carry
 * over between calls, so packets must come in decoding order. A picture becomes a reference only
 * after all of it was decoded.
 */
#include "codecs/video/h26l/H26LDecoder.h"

#include <algorithm>

#include "codecs/video/h26l/MacroblockReader.h"
#include "codecs/video/h26l/Reconstruction.h"
#include "infra/Utils/ByteReader.h"

namespace codecs {

using namespace h26l;

namespace {

constexpr std::size_t kHeader = 20;
constexpr std::size_t kLongest = 2 * 1024 * 1024 - 160;

namespace Flag {
enum : std::uint32_t { Any = 3, Quarters = 2, LargeTransform = 8, Interlaced = 32 };
}

// Rounds up to whole units: 100 with size 16 gives 112.
int wholeMacroblocks(int length, int size) { return (length + size - 1) / size * size; }

}  // namespace

// Returns null when the packet is out of bounds, a needed reference is missing or the data can't
// be decoded. The references then stay as they were.
H26LDecoder::Picture H26LDecoder::decode(std::span<const std::uint8_t> packet, PictureType type,
                                         int between) {
    if (packet.size() < kHeader || packet.size() > kLongest || width_ <= 0 || height_ <= 0) return nullptr;
    // Flags are taken from the packet that starts the stream; later ones don't change them.
    if (!hasStarted_) flags_ = Quzon::Infra::getLe<std::uint32_t>(&packet[8]);
    hasStarted_ = true;
    const bool isInterlaced = flags_ & Flag::Interlaced;
    const std::span<const std::uint8_t> payload = packet.subspan(kHeader);
    // Only fields need what the header tells of their lengths.
    const std::size_t told = Quzon::Infra::getLe<std::uint32_t>(&packet[16]);
    const auto data = isInterlaced ? payload.first(std::min(told, payload.size())) : payload;

    frameType_ = type;
    if (type == PictureType::Bidirectional) {
        if (!references_[0] || !references_[1]) return nullptr;
        ++place_;
        // Keeps the distance above the place even when `between` is too small. With between = 2
        // the places 1 and 2 both get distance 3; an unannounced third picture gets place 3 and
        // distance 4.
        distance_ = std::max({between + 1, place_ + 1, 2});
    } else {
        if (type == PictureType::Predicted && !references_[0]) return nullptr;
        place_ = 0;
    }
    // Interlaced heights are rounded to 32 so that each field has whole macroblock rows: 100
    // becomes 128, two fields of 64, instead of 112.
    const auto picture =
        pool_.take({wholeMacroblocks(width_, 16), wholeMacroblocks(height_, isInterlaced ? 32 : 16)});
    // The byte is signed: 0xF8 means -8, the lowest value decodeField accepts.
    int qp = static_cast<std::int8_t>(packet[12]);
    bool isWhole;
    if (isInterlaced) {
        std::size_t first = Quzon::Infra::getLe<std::uint32_t>(&packet[4]);
        // A first length beyond the data can't be used, so the data is split in the middle.
        if (first > data.size()) first = data.size() / 2;
        // The second field of an intra frame is predicted from the first one.
        const PictureType second = type == PictureType::Intra ? PictureType::Predicted : type;
        isWhole = decodeField(data.first(first), type, 0, qp, *picture) &&
                  decodeField(data.subspan(first), second, 1, qp, *picture);
    } else {
        isWhole = decodeField(data, type, 0, qp, *picture);
    }
    if (!isWhole) return nullptr;
    // Entry 0 is the newest reference and entry 1 the one before. The caller shares the picture
    // with them, so writing into it would spoil later predictions.
    if (type != PictureType::Bidirectional) {
        references_[1] = std::move(references_[0]);
        references_[0] = picture;
    }
    return picture;
}

// Motion is cleared to zero vectors and reference -1 for 16 entries a macroblock, while
// macroblocks and direct are just resized and may hold old values.
void H26LDecoder::prepare(PictureType type, int which) {
    const bool isInterlaced = flags_ & Flag::Interlaced;
    field_.type = type;
    field_.columns = wholeMacroblocks(width_, 16) / 16;
    field_.rows = wholeMacroblocks(height_, isInterlaced ? 32 : 16) / (isInterlaced ? 32 : 16);
    field_.hasLargeTransform = flags_ & Flag::LargeTransform;
    const auto count = static_cast<std::size_t>(field_.columns * field_.rows);
    field_.macroblocks.resize(count);
    const std::size_t passes = type == PictureType::Bidirectional ? 2 : 1;
    for (std::size_t pass = 0; pass < passes; ++pass) {
        field_.motion[pass].vectors.assign(count * 16, {});
        field_.motion[pass].references.assign(count * 16, -1);
        field_.direct[pass].resize(count * 16);
    }
    auto& colocated = colocated_[static_cast<std::size_t>(which)];
    // Cleared only when the size changes, because bidirectional pictures still need the vectors of
    // the last reference.
    if (colocated.size() != count * 16) colocated.assign(count * 16, {});
}

bool H26LDecoder::decodeField(std::span<const std::uint8_t> data, PictureType type, int which, int& qp,
                              codecs::Picture& picture) {
    if (qp < -8 || qp > 39) return false;
    prepare(type, which);
    const bool isInterlaced = flags_ & Flag::Interlaced;
    const auto planesOf = [&](codecs::Picture& of, int field) {
        return isInterlaced ? of.field(field) : of.frame();
    };
    const Planes to = planesOf(picture, which);

    References references;
    // The second field of an intra frame arrives here as Predicted too; frameType_ tells it apart
    // and points it to field 0 of the same picture. Otherwise the field of the same parity in the
    // newest reference is used.
    if (type == PictureType::Predicted)
        references.planes[0] =
            frameType_ == PictureType::Intra ? planesOf(picture, 0) : planesOf(*references_[0], which);
    // The older reference goes first, the newer one second.
    if (type == PictureType::Bidirectional)
        references.planes = {planesOf(*references_[1], which), planesOf(*references_[0], which)};
    references.colocated = &colocated_[static_cast<std::size_t>(which)];
    references.place = place_;
    references.distance = distance_;
    references.hasQuarters = flags_ & Flag::Quarters;
    references.roundsDirect = !(flags_ & Flag::Any);

    MacroblockReader reader(data, field_, qp);
    Residual residual;
    for (int row = 0; row < field_.rows; ++row)
        for (int column = 0; column < field_.columns; ++column)
            if (!reader.read(column, row, residual) ||
                !reconstruct(field_, column, row, residual, references, to))
                return false;
    // Filtering waits for the last macroblock, so reconstruct works on unfiltered neighbours
    // within the field.
    filterEdges(field_, to);
    // B pictures go by the vectors of the reference behind them.
    if (type != PictureType::Bidirectional)
        colocated_[static_cast<std::size_t>(which)] = field_.motion[0].vectors;
    return true;
}

}  // namespace codecs
