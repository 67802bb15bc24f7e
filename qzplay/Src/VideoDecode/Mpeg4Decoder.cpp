/*
 * Decodes MPEG-4 frames with codecs::Mpeg4Decoder until a key frame shows a picture that CanDecode
 * refuses; from then on an FFmpegDecoder gets the stream. Never more than one of decoder_ and
 * other_ exists, and the calls that deal with pictures ask other_ first. A reference picture waits
 * in held_ until the next one takes its place, so B pictures come out before it, and GetFrame
 * gives out the last one at the end.
 */
#include "qzplay/Src/VideoDecode/Mpeg4Decoder.h"

#include <span>

#include "codecs/video/mpeg4/Mpeg4Decoder.h"
#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\Mpeg4Decoder"};

// The limit is on samples, not on sides: 960 by 576 makes 552960, so 704 by 576 (405504) passes
// and 1280 by 720 (921600) does not. A width of 0 stands for the size the decoder already has; if
// that is 0 too, the answer is no.
bool CanDecode(const codecs::Mpeg4Decoder& decoder, std::span<const std::uint8_t> keyFrame) {
    constexpr int kMostSamples = 960 * 576;
    auto size = codecs::Mpeg4Decoder::sizeOf(keyFrame);
    if (size && size->width == 0) size = {decoder.vol().width, decoder.vol().height};
    return size && size->width > 0 && size->width * size->height <= kMostSamples;
}

}  // namespace

Mpeg4Decoder::Mpeg4Decoder() = default;
Mpeg4Decoder::~Mpeg4Decoder() { Close(); }

int Mpeg4Decoder::SetInt32(int id, int value) {
    if (id != PropertyId::DecodeThreads) return 0;
    threads_ = value;
    return 1;
}

int Mpeg4Decoder::Open(const VideoDecodeParams& params) {
    Close();
    params_ = params;
    decoder_ = std::make_unique<codecs::Mpeg4Decoder>();
    return 1;
}

int Mpeg4Decoder::Close() {
    held_.Drop();
    decoder_.reset();
    other_.reset();
    hasBPictures_ = false;
    pixelWidth_ = pixelHeight_ = 1;
    return 1;
}

int Mpeg4Decoder::GetInterface(int kind, void** out) {
    if (kind == IDecodeGetFrame::kKind) *out = static_cast<IDecodeGetFrame*>(this);
    if (kind == IThrowFrame::kKind) *out = static_cast<IThrowFrame*>(this);
    return 0;
}

int Mpeg4Decoder::LeaveToOther() {
    held_.Drop();
    decoder_.reset();
    other_ = std::make_unique<FFmpegDecoder>();
    other_->SetInt32(PropertyId::DecodeThreads, threads_);
    return other_->Open(params_);
}

int Mpeg4Decoder::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                         VideoDecodeOutput& output) {
    output = {};
    if (!input.reference || (!decoder_ && !other_)) return DecodeError::Failed;
    if (!input.payload || input.payloadLength <= 0) return 0;
    const std::span data = payloadOf(input);
    // Asked only at key frames and only while other_ is missing, so after a change of decoder the
    // stream stays there until Close.
    if (!other_ && isKeyFrame(frame) && !CanDecode(*decoder_, data) && LeaveToOther() < 0)
        return DecodeError::Failed;
    if (other_) return other_->Decode(frame, input, output);

    hasBPictures_ = hasBPictures_ || Quzon::StreamParser::HasMpeg4BPicture(data);
    if (const auto format = isKeyFrame(frame) ? Quzon::StreamParser::FindMpeg4Format(data) : std::nullopt) {
        pixelWidth_ = format->pixelWidth;
        pixelHeight_ = format->pixelHeight;
    }
    const codecs::Mpeg4Decoder::Result result = decoder_->decode(data);
    int hasPicture = 0;
    if (result.picture) {
        const codecs::mpeg4::Vol& vol = decoder_->vol();
        LentPicture now(*input.reference, result.picture, result.picture->frame(), vol.width, vol.height);
        now.Output().fullRange = vol.fullRange;
        now.Output().bt709 = vol.bt709;
        now.Output().setPixelShape(pixelWidth_, pixelHeight_);
        // Told with the picture itself: without one it would mean that none comes.
        now.Output().error = result.isWhole ? 0 : DecodeError::Damaged;
        // For I0 P3 B1 B2 P6, I0 only fills held_, P3 brings I0 out, B1 and B2 pass straight
        // through, and P6 brings P3 out. Flags and error are set before the swap, so they travel
        // with their own picture.
        if (result.isReference && !vol.lowDelay) std::swap(now, held_);
        hasPicture = now.HandOut(output);
    } else {
        *input.reference->state = RefState::Free;
    }
    if (!result.isWhole) QZ_LOG(kLog, LogLevel::Warn, "frame %d is damaged\n", frame.number);
    return hasPicture;
}

int Mpeg4Decoder::GetFrame(VideoDecodeOutput& output) {
    if (other_) return other_->GetFrame(output);
    output = {};
    if (decoder_) decoder_->forget();
    return held_.HandOut(output);
}

// Without B pictures nothing can come before the held picture, so it need not wait for the next
// reference.
int Mpeg4Decoder::GetFrameEarly(VideoDecodeOutput& output) {
    if (other_) return other_->GetFrameEarly(output);
    output = {};
    return hasBPictures_ ? 0 : held_.HandOut(output);
}

void Mpeg4Decoder::ThrowFrames() {
    if (other_) return other_->ThrowFrames();
    if (decoder_) decoder_->forget();
    held_.Drop();
}

}  // namespace qzplay
