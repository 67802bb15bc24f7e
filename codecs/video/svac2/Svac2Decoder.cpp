#include "codecs/video/svac2/Svac2Decoder.h"

#include <algorithm>

#include "codecs/video/svac/Payload.h"

namespace codecs {

using svac2::Result;

namespace {

// Others aren't needed, or are slices of layers that no decoder gets to see.
namespace UnitType {
enum : int { Slice = 1, IdrSlice = 2, Scene = 5, Sequence = 7, Picture = 8 };
}

}  // namespace

Svac2Decoder::Svac2Decoder(SceneReader* scene, bool hasWorker, const PictureLimit& limit,
                           platform::Processor processor)
    : scene_(scene), headers_(messages_, limit), pictures_(headers_, messages_, hasWorker, processor) {}

int Svac2Decoder::decode(std::span<const std::uint8_t> packet, std::int64_t mark) {
    bool hasPicture = false;
    std::size_t at = 0;
    while (at + 3 < packet.size()) {
        if (packet[at] != 0 || packet[at + 1] != 0 || packet[at + 2] != 1) {
            ++at;
            continue;
        }
        if (hasPicture) return static_cast<int>(at);
        const std::uint8_t header = packet[at + 3];
        at += 4;
        at += svac::copyPayload(packet.subspan(at), payload_);
        if ((header >> 1 & 1) != 0) {
            messages_.tell("encrypted streams aren't decoded");
            return static_cast<int>(Result::Encrypted);
        }
        const int type = header >> 2 & 15;
        const Result result = read(type, mark);
        if (failed(result)) return static_cast<int>(result);
        hasPicture = (type == UnitType::Slice || type == UnitType::IdrSlice) && result == Result::Done;
    }
    return static_cast<int>(packet.size());
}

Result Svac2Decoder::read(int type, std::int64_t mark) {
    if (type == UnitType::Scene) {
        const std::size_t bits = payload_.empty() ? 0 : svac::payloadBits(payload_);
        svac::BitReader scene(payload_, bits);
        if (scene_ && bits > 0) scene_->readScene(scene);
        return Result::Done;
    }
    const bool isSlice = type == UnitType::Slice || type == UnitType::IdrSlice;
    if (!isSlice && type != UnitType::Sequence && type != UnitType::Picture) return Result::Done;
    if (payload_.empty()) return Result::Invalid;
    const std::span<const std::uint8_t> data(payload_.data(), (svac::payloadBits(payload_) + 7) / 8);
    if (isSlice) return pictures_.decodeSlice(data, type == UnitType::IdrSlice);
    // Headers may end without a stop bit: all their bits count.
    svac::BitReader reader(payload_, 8 * payload_.size());
    if (type == UnitType::Sequence) {
        const Result result = headers_.readSequence(reader);
        if (!failed(result)) pictures_.beginSequence();
        return result;
    }
    if (!headers_.sequence()) return Result::Done;
    const Result result = headers_.readPicture(reader);
    if (!failed(result))
        return pictures_.beginPicture(data.subspan(std::min((reader.at() + 7) / 8, data.size())), mark);
    pictures_.giveUpPicture();
    return result;
}

}  // namespace codecs
