/*
 * Decodes JPEG frames with the codec of our own where it can and passes the others to a second
 * decoder, other_, built on libavcodec. Open sizes a buffer pool and decoder_ for the stream;
 * Decode tries DecodeHere first, and if that declines, checks the header's size against the
 * payload before other_ gets the frame. The pool buffer goes along with the pool frame, so nothing
 * is copied. One frame that fails after a good one goes to other_ alone, but a failure before
 * that, or two pictures in one frame, ends the use of decoder_ until the next Open.
 */
#include "qzplay/Src/VideoDecode/MjpegDecode.h"

#include <algorithm>
#include <cstddef>

#include "codecs/image/jpegdec/JpegDecoder.h"
#include "infra/Infra3/PrintLog.h"

extern "C" {
#include <libavutil/buffer.h>
}

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\MjpegDecode"};

// Gives back one reference to a pool buffer; with the last one the buffer returns to its pool for
// a later picture.
void FreePicture(void* picture) {
    auto* buffer = static_cast<AVBufferRef*>(picture);
    av_buffer_unref(&buffer);
}

// Searches the whole range, so bytes of padding between two pictures do no harm. An empty range
// gives false.
bool BeginsPicture(const std::uint8_t* data, const std::uint8_t* end) {
    static constexpr std::uint8_t kStart[] = {0xFF, 0xD8, 0xFF};
    return std::search(data, end, std::begin(kStart), std::end(kStart)) != end;
}

// Up to the next multiple of 16: 1080 becomes 1088, and 1088 stays.
int RoundUp(int size) { return (size + 15) / 16 * 16; }

// Each block takes a bit at least.
bool CanHold(const VideoDecodeInput& input, std::int64_t width, std::int64_t height) {
    constexpr int kBlock = 64;
    // 1920 x 1088 makes 32640 blocks, so a payload under 4080 bytes is refused. Chroma isn't
    // counted, which keeps this a lower bound.
    return width * height / kBlock <= std::int64_t{8} * input.payloadLength;
}

bool IsFullRange(int type) { return type % 2 == 1 || type == codecs::JpegPictureType::Grey; }

}  // namespace

MjpegDecode::MjpegDecode()
    : decoder_(nullptr, codecs::QZJPEG_DEC_Close), headers_(nullptr, codecs::QZJPEG_DEC_Close) {}
MjpegDecode::~MjpegDecode() { Close(); }

int MjpegDecode::Open(const VideoDecodeParams& params) {
    Close();
    params_ = params;
    constexpr std::int64_t kMostPixels = 1 << 28;  // libavcodec takes no more either
    if (params.width <= 0 || params.height <= 0 || std::int64_t{params.width} * params.height > kMostPixels)
        return 1;  // it finds out by itself
    // Some streams name the size that is shown, and their pictures have a few lines more.
    pitch_ = RoundUp(params.width);
    rows_ = RoundUp(params.height);
    // Three planes of 4:2:0 in one piece: 1920 x 1088 takes 2088960 bytes of luma and half as much
    // again for chroma, 3133440 in all. Both sides are multiples of 16, so the halving is exact.
    pictures_ = av_buffer_pool_init(
        static_cast<std::size_t>(pitch_) * static_cast<std::size_t>(rows_) / 2 * 3, nullptr);
    const codecs::JpegDecOpenParams size{pitch_, rows_};
    decoder_.reset(pictures_ ? codecs::QZJPEG_DEC_Open(&size) : nullptr);
    return 1;
}

int MjpegDecode::Close() {
    decoder_.reset();
    av_buffer_pool_uninit(&pictures_);  // goes with the last picture that is still shown
    hasPicture_ = false;
    other_.Close();
    isOtherOpen_ = false;
    return 1;
}

int MjpegDecode::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                        VideoDecodeOutput& output) {
    output = {};
    if (!input.reference) return DecodeError::Failed;
    if (!input.payload || input.payloadLength <= 0) return 0;
    if (decoder_ && DecodeHere(input, output)) return 1;
    if (ClaimsTooMuch(input)) {
        output.error = DecodeError::Damaged;
        return 0;
    }
    // Opened at the first frame that needs it; a stream that decoder_ copes with doesn't pay for
    // it. If opening fails, the next such frame tries again.
    if (!isOtherOpen_ && other_.Open(params_) < 0) return DecodeError::Failed;
    isOtherOpen_ = true;
    return other_.Decode(frame, input, output);
}

// libavcodec would take the memory for a picture that can't be there, up to gigabytes for a few bytes.
bool MjpegDecode::ClaimsTooMuch(const VideoDecodeInput& input) {
    // JPEG stores its sides in 16 bits, so no header can name a larger size.
    constexpr codecs::JpegDecOpenParams kAnySize{0xFFFF, 0xFFFF};
    if (!headers_) headers_.reset(codecs::QZJPEG_DEC_Open(&kAnySize));
    codecs::JpegDecPicture picture{};
    const codecs::JpegDecInput coded{input.payload, input.payloadLength, codecs::JpegDecFormat::Own, 0};
    // A header that can't be read claims nothing, and the frame still goes to libavcodec.
    return codecs::QZJPEG_DEC_ReadHeader(headers_.get(), &coded, &picture) > 0 &&
           !CanHold(input, picture.width, picture.height);
}

// False when it is a frame for libavcodec.
bool MjpegDecode::DecodeHere(const VideoDecodeInput& input, VideoDecodeOutput& output) {
    if (!CanHold(input, pitch_, rows_)) return false;
    AVBufferRef* const buffer = av_buffer_pool_get(pictures_);
    if (!buffer) return false;
    const int luma = pitch_ * rows_;
    // From here on memory owns the buffer, so the early returns below give it back to the pool.
    BorrowedPicture memory(buffer, FreePicture, buffer->data, buffer->data + luma);

    codecs::JpegDecPicture picture{};
    picture.planes[0] = buffer->data;
    picture.planes[1] = buffer->data + luma;
    picture.planes[2] = buffer->data + luma + luma / 4;
    picture.planeSizes[0] = luma;
    picture.planeSizes[1] = picture.planeSizes[2] = luma / 4;
    const codecs::JpegDecInput coded{input.payload, input.payloadLength, codecs::JpegDecFormat::Yuv420,
                                     codecs::JpegIdct::JPEG_IDCT_QZ_DEFAULT};
    const int taken = codecs::QZJPEG_DEC_Decode(decoder_.get(), &coded, &picture);
    if (taken < 0) QZ_LOG(kLog, LogLevel::Warn, "JPEG decode failed nRet:%d\n", taken);
    // On success taken is the number of bytes used, so the search starts behind the first picture.
    // A second one there means that the frame holds a pair.
    const bool isPair =
        taken >= 0 && BeginsPicture(input.payload + taken, input.payload + input.payloadLength);
    if (taken < 0 || isPair) {
        // The frames of a stream are all of one kind; but one that is only damaged leaves the others alone.
        if (isPair || !hasPicture_) decoder_.reset();
        return false;
    }
    hasPicture_ = true;

    for (int i = 0; i < 3; ++i) {
        output.planes[i] = picture.planes[i];
        output.strides[i] = picture.strides[i];
        // Odd sizes round up, so that the last column has its chroma: 1919 gives 960.
        output.widths[i] = i ? (picture.width + 1) / 2 : picture.width;
        output.heights[i] = i ? (picture.height + 1) / 2 : picture.height;
    }
    output.kind = PictureKind::Memory;
    output.poolIndex = input.reference->index;
    output.fullRange = IsFullRange(picture.type);
    // Without this move the buffer would return to the pool at the end of the call, while output
    // still points into it.
    input.reference->borrowed = std::move(memory);
    *input.reference->state = RefState::Free;
    return true;
}

}  // namespace qzplay
