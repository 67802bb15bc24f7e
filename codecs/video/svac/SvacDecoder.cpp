/*
 * Cuts a packet into units at the byte sequence 0, 0, 1, decrypts those whose header asks for it
 * and hands each to the reader for its type. Sequence, parameter and security units change state
 * that lasts across packets, so they must come before the slices that need them. Slices go to one
 * of two layer decoders, the larger layer also getting the smaller one. A finished picture waits
 * in picture_ until it is taken or the next decode clears it.
 */
#include "codecs/video/svac/SvacDecoder.h"

#include "codecs/video/svac/Payload.h"

namespace codecs {

using svac::BitReader;
using svac::Result;

namespace {

namespace UnitType {
enum : int {
    Slice = 1,
    IdrSlice = 2,
    LargerSlice = 3,
    LargerIdrSlice = 4,
    Scene = 5,
    Sequence = 7,
    PictureParameters = 8,
    Security = 9,
};
}

}  // namespace

struct SvacDecoder::Unit {
    // Bits 2 to 5 hold the type: 0x1E gives 7, a sequence, with the encryption bit set and the
    // signature bit clear.
    explicit Unit(std::uint8_t header) : type(header >> 2 & 15) {}

    int type;
    int layer() const { return type >= UnitType::LargerSlice && type <= UnitType::LargerIdrSlice; }
    bool isIdr() const { return type == UnitType::IdrSlice || type == UnitType::LargerIdrSlice; }
};

// messages_ is declared ahead of the members that are given it here, so it is built before them
// and outlives them.
SvacDecoder::SvacDecoder(SceneReader* scene, const PictureLimit& limit, platform::Processor processor)
    : scene_(scene),
      headers_(messages_, limit),
      security_(messages_),
      layers_{svac::LayerDecoder(processor, messages_), svac::LayerDecoder(processor, messages_)} {}

int SvacDecoder::decode(std::span<const std::uint8_t> packet, std::int64_t mark) {
    picture_ = nullptr;
    std::size_t at = 0;
    while (at + 3 < packet.size()) {
        if (packet[at] != 0 || packet[at + 1] != 0 || packet[at + 2] != 1) {
            ++at;
            continue;
        }
        // Checked only at the next start code, so the count returned leaves that unit whole for
        // the next call.
        if (picture_) break;
        const std::uint8_t header = packet[at + 3];
        const bool isEncrypted = header >> 1 & 1, isSigned = header & 1;
        const std::size_t begin = at + 4 + isSigned;
        if (begin > packet.size()) return static_cast<int>(at);
        at = begin + svac::copyPayload(packet.subspan(begin), payload_);
        if (payload_.empty()) continue;
        if (isEncrypted) security_.decrypt(payload_);
        const Result result = read(Unit(header), mark);
        if (failed(result)) return static_cast<int>(result);
    }
    // Fewer than four bytes can't hold a start code and a header, so such a tail counts as used.
    return static_cast<int>(at + 3 < packet.size() ? at : packet.size());
}

Result SvacDecoder::read(const Unit& unit, std::int64_t mark) {
    BitReader reader(payload_, svac::payloadBits(payload_));
    switch (unit.type) {
        case UnitType::Slice:
        case UnitType::IdrSlice:
        case UnitType::LargerSlice:
        case UnitType::LargerIdrSlice:
            return readSlice(unit, reader, mark);
        case UnitType::Scene:
            if (scene_) scene_->readScene(reader);
            return Result::Done;
        case UnitType::Sequence:
            return headers_.readSequence(reader);
        case UnitType::PictureParameters:
            return headers_.readParameters(reader);
        case UnitType::Security:
            return security_.readParameters(reader);
        default:
            return Result::Done;
    }
}

Result SvacDecoder::readSlice(const Unit& unit, BitReader& reader, std::int64_t mark) {
    const auto which = static_cast<std::size_t>(unit.layer());
    svac::HeaderReader::Slice slice;
    lastType_ = svac::PictureType::I;  // what a damaged header hides may be needed by others
    const Result read = headers_.readSlice(reader, unit.layer(), unit.isIdr(), slice);
    // An IDR slice starts its layer even with a damaged header, and its error is then reported.
    // Before that, other slices with damaged headers are passed over as Done.
    const bool isStart = unit.isIdr() || (!failed(read) && slice.header.type == svac::PictureType::I);
    if (!hasStarted_[which] && !isStart) return Result::Done;  // nothing to predict it from
    hasStarted_[which] = true;
    if (failed(read)) return read;
    svac::LayerDecoder& layer = layers_[which];
    const Result result = layer.decode({.sequence = *slice.sequence,
                                        .parameters = *slice.parameters,
                                        .header = slice.header,
                                        .data = reader,
                                        .mark = mark,
                                        .smaller = which > 0 ? &layers_[0] : nullptr});
    // Set even when decoding failed.
    lastType_ = layer.type();
    if (result == Result::Done) picture_ = layer.takeOutput();
    return result;
}

bool SvacDecoder::hasLargerPicture(std::span<const std::uint8_t> packet) {
    for (std::size_t at = 0; at + 3 < packet.size(); ++at)
        if (packet[at] == 0 && packet[at + 1] == 0 && packet[at + 2] == 1 && Unit(packet[at + 3]).layer() > 0)
            return true;
    return false;
}

// Moving leaves picture_ null, so a second call gives nothing.
std::shared_ptr<const svac::Frame> SvacDecoder::takePicture() { return std::move(picture_); }

// Layer 0 is asked first each time; layer 1 gets its turn only when that has none left.
std::shared_ptr<const svac::Frame> SvacDecoder::takeLast() {
    for (svac::LayerDecoder& layer : layers_)
        if (auto picture = layer.takeLast()) return picture;
    return nullptr;
}

// The headers read so far and the key stay in force.
void SvacDecoder::forget() {
    for (svac::LayerDecoder& layer : layers_) layer.forget();
    picture_ = nullptr;
}

}  // namespace codecs
