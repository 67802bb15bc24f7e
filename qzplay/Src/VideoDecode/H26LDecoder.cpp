/*
 * Turns each coded frame into one picture and puts the pictures in the order in which they are
 * shown. Decode wraps a decoded picture in a LentPicture, which marks the pool frame as held by
 * the decoder until it is handed out. A B picture leaves at once, while a reference picture
 * changes places with the one in held_. GetFrame empties held_ at the end of a run, ThrowFrames
 * discards it, and both make the decoder forget its references.
 */
#include "qzplay/Src/VideoDecode/H26LDecoder.h"

#include <algorithm>

#include "codecs/video/h26l/H26LDecoder.h"
#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\H26LDecoder"};
constexpr int kLargestSide = 8192;

using codecs::h26l::PictureType;

PictureType TypeOf(const SP_FRAME_INFO& frame) {
    if (isKeyFrame(frame)) return PictureType::Intra;
    return frame.subType == VideoSubType::Bidirectional ? PictureType::Bidirectional : PictureType::Predicted;
}

}  // namespace

H26LDecoder::H26LDecoder() = default;
H26LDecoder::~H26LDecoder() { Close(); }

int H26LDecoder::Open(const VideoDecodeParams& params) {
    Close();
    const bool isPossible =
        params.width > 0 && params.height > 0 && std::max(params.width, params.height) <= kLargestSide;
    if (!isPossible) return DecodeError::Failed;
    params_ = params;
    decoder_ = std::make_unique<codecs::H26LDecoder>(params.width, params.height);
    return 1;
}

int H26LDecoder::Close() {
    held_.Drop();
    decoder_.reset();
    references_ = 0;
    return 1;
}

int H26LDecoder::GetInterface(int kind, void** out) {
    if (kind == IDecodeGetFrame::kKind) *out = static_cast<IDecodeGetFrame*>(this);
    if (kind == IThrowFrame::kKind) *out = static_cast<IThrowFrame*>(this);
    return 0;
}

int H26LDecoder::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                        VideoDecodeOutput& output) {
    output = {};
    if (!decoder_ || !input.reference) return DecodeError::Failed;
    if (!input.payload || input.payloadLength <= 0) return 0;
    const PictureType type = TypeOf(frame);
    const bool isBetween = type == PictureType::Bidirectional;
    // A B picture needs a reference on either side, so it is skipped without an error until two
    // have been decoded.
    if (isBetween && references_ < 2) {  // as behind a key frame where decoding begins
        *input.reference->state = RefState::Free;
        return 0;
    }
    const std::span packet(input.payload, static_cast<std::size_t>(input.payloadLength));
    const codecs::H26LDecoder::Picture picture = decoder_->decode(packet, type, std::max(input.bPictures, 1));
    // A damaged B picture costs just itself, hence 0; a damaged reference would spoil those built
    // on it, so that ends in Failed.
    if (!picture) {
        *input.reference->state = RefState::Free;
        QZ_LOG(kLog, LogLevel::Warn, "frame %d is damaged\n", frame.number);
        output.error = DecodeError::Damaged;
        output.poolIndex = input.reference->index;
        return isBetween ? 0 : DecodeError::Failed;
    }

    LentPicture now(*input.reference, picture, picture->frame(), params_.width, params_.height);
    if (!isBetween) {
        // After the swap, now is the previous reference, or empty for the first one, which makes
        // HandOut return 0. Coded I P B gives nothing, then I, then B; P stays held.
        std::swap(now, held_);
        ++references_;
    }
    return now.HandOut(output);
}

int H26LDecoder::GetFrame(VideoDecodeOutput& output) {
    output = {};
    Forget();
    return held_.HandOut(output);
}

void H26LDecoder::ThrowFrames() {
    Forget();
    held_.Drop();
}

void H26LDecoder::Forget() {
    if (decoder_) decoder_->forget();
    references_ = 0;
}

}  // namespace qzplay
