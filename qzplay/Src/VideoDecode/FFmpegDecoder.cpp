#include "qzplay/Src/VideoDecode/FFmpegDecoder.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\FFmpegDecoder"};

// A coded frame whose picture has not come after this many others, besides one a thread, has none: H.264
// and H.265 keep back at most 16 pictures, each of which can have come as two fields.
constexpr std::size_t kLongestDelay = 32;
// Each thread keeps a pool frame busy, and the pool has 85 for all that happens at once.
constexpr int kMostThreads = 32;

// The largest level of H.264 and H.265 allows pictures of so many samples.
constexpr std::int64_t kMostSamples = 35'651'584;
// A picture of the largest level has 600 slices, and cameras that cut theirs for the network some more. Each
// unit costs libavcodec kilobytes in each of its threads, however small it is.
constexpr int kMostUnits = 4096;

bool HasUnits(AVCodecID codec) { return codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC; }

bool HasTooManyUnits(std::span<const std::uint8_t> frame) {
    constexpr std::size_t kSmallest = 4;
    if (frame.size() <= kMostUnits * kSmallest) return false;
    int units = 0;
    while (Quzon::StreamParser::NextUnit(frame))
        if (++units > kMostUnits) return true;
    return false;
}

AVCodecID CodecOf(int encodeType) {
    static constexpr std::pair<int, AVCodecID> kCodecs[] = {
        {VideoCodec::MPEG4, AV_CODEC_ID_MPEG4},         {VideoCodec::MJPEG, AV_CODEC_ID_MJPEG},
        {VideoCodec::JPEG2000, AV_CODEC_ID_JPEG2000},   {VideoCodec::MPEG2, AV_CODEC_ID_MPEG2VIDEO},
        {VideoCodec::H265, AV_CODEC_ID_HEVC},           {VideoCodec::H263, AV_CODEC_ID_H263},
        {VideoCodec::MSMPEG4v1, AV_CODEC_ID_MSMPEG4V1}, {VideoCodec::MSMPEG4v2, AV_CODEC_ID_MSMPEG4V2},
        {VideoCodec::MSMPEG4v3, AV_CODEC_ID_MSMPEG4V3}, {VideoCodec::WMV1, AV_CODEC_ID_WMV1},
        {VideoCodec::WMV2, AV_CODEC_ID_WMV2},           {VideoCodec::Raw, AV_CODEC_ID_RAWVIDEO},
        {VideoCodec::H261, AV_CODEC_ID_H261},           {VideoCodec::FLV1, AV_CODEC_ID_FLV1},
    };
    if (isH264(encodeType)) return AV_CODEC_ID_H264;
    for (const auto& [type, codec] : kCodecs) {
        if (type == encodeType) return codec;
    }
    return AV_CODEC_ID_NONE;
}

// The record of a raw picture says only that it is raw; its length tells how.
AVPixelFormat RawFormat(const VideoDecodeParams& params, int length) {
    const std::int64_t pixels = std::int64_t{params.width} * params.height;
    if (pixels <= 0 || length < pixels * 3 / 2) return AV_PIX_FMT_NONE;
    if (length < pixels * 2) return AV_PIX_FMT_YUV420P;
    if (length < pixels * 3) return AV_PIX_FMT_YUYV422;
    return length < pixels * 4 ? AV_PIX_FMT_BGR24 : AV_PIX_FMT_BGRA;
}

// How the raw decoder is told that the last row comes first.
constexpr std::uint8_t kBottomUp[] = "BottomUp";

bool SetExtraData(AVCodecContext& context, std::span<const std::uint8_t> data) {
    if (data.empty()) return true;
    context.extradata = static_cast<std::uint8_t*>(av_mallocz(data.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context.extradata) return false;
    std::memcpy(context.extradata, data.data(), data.size());
    context.extradata_size = static_cast<int>(data.size());
    return true;
}

// The formats of JPEG say that luma goes from 0 to 255; libswscale would rather be told apart.
AVPixelFormat WithoutRange(AVPixelFormat format) {
    switch (format) {
        case AV_PIX_FMT_YUVJ420P:
            return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P:
            return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ444P:
            return AV_PIX_FMT_YUV444P;
        case AV_PIX_FMT_YUVJ440P:
            return AV_PIX_FMT_YUV440P;
        case AV_PIX_FMT_YUVJ411P:
            return AV_PIX_FMT_YUV411P;
        default:
            return format;
    }
}

bool IsGrey(AVPixelFormat format) {
    const AVPixFmtDescriptor* parts = av_pix_fmt_desc_get(format);
    return parts && parts->nb_components <= 2;
}

// RGB pictures get the limited range when they are converted. Grey ones without a range are still pictures.
bool IsFullRange(const AVFrame& picture) {
    const auto format = static_cast<AVPixelFormat>(picture.format);
    if (WithoutRange(format) != format) return true;
    if (IsGrey(format)) return picture.color_range != AVCOL_RANGE_MPEG;
    const AVPixFmtDescriptor* parts = av_pix_fmt_desc_get(format);
    return picture.color_range == AVCOL_RANGE_JPEG && parts && !(parts->flags & AV_PIX_FMT_FLAG_RGB);
}

void FreePicture(void* picture) {
    auto* frame = static_cast<AVFrame*>(picture);
    av_frame_free(&frame);
}

}  // namespace

FFmpegDecoder::~FFmpegDecoder() { Close(); }

int FFmpegDecoder::SetInt32(int id, int value) {
    if (id != PropertyId::DecodeThreads) return 0;
    threads_ = std::clamp(value, 1, kMostThreads);
    return 1;
}

int FFmpegDecoder::Open(const VideoDecodeParams& params) {
    Close();
    params_ = params;
    if (params.encodeType == VideoCodec::Raw) return 1;  // opened once the length of a picture is known
    return OpenCodec(AV_PIX_FMT_NONE);
}

int FFmpegDecoder::OpenCodec(int pixelFormat) {
    const AVCodec* codec = avcodec_find_decoder(CodecOf(params_.encodeType));
    if (!codec) return DecodeError::Failed;
    const bool isTooLarge = std::int64_t{params_.width} * params_.height > kMostSamples;
    if (HasUnits(codec->id) && isTooLarge) return DecodeError::Failed;
    context_ = avcodec_alloc_context3(codec);
    packet_ = av_packet_alloc();
    received_ = av_frame_alloc();
    if (!context_ || !packet_ || !received_) return DecodeError::Failed;
    context_->width = params_.width;
    context_->height = params_.height;
    context_->thread_count = threads_;
    // It would also keep back good pictures when it is drained soon after a key frame: file tells them apart.
    if (codec->id == AV_CODEC_ID_H264) context_->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    if (HasUnits(codec->id)) context_->max_pixels = kMostSamples;  // they can grow later
    context_->log_level_offset = AV_LOG_MAX_OFFSET;  // damage is ours to report, not for the console
    if (codec->id == AV_CODEC_ID_RAWVIDEO) {
        context_->pix_fmt = static_cast<AVPixelFormat>(pixelFormat);
        const bool lastRowFirst = pixelFormat == AV_PIX_FMT_BGR24 || pixelFormat == AV_PIX_FMT_BGRA;
        if (lastRowFirst && !SetExtraData(*context_, kBottomUp)) return DecodeError::Failed;
    } else if (!SetExtraData(*context_, params_.codecData)) {
        return DecodeError::Failed;
    }
    return avcodec_open2(context_, codec, nullptr) < 0 ? DecodeError::Failed : 1;
}

int FFmpegDecoder::Close() {
    BeginAnew();
    for (RefFrame* frame : std::exchange(ready_, {})) *frame->state = RefState::Free;
    avcodec_free_context(&context_);
    av_packet_free(&packet_);
    av_frame_free(&received_);
    sws_freeContext(std::exchange(converter_, nullptr));
    hasBPictures_ = false;
    groups_ = heldBack_ = 0;
    grewIn_ = -1;
    return 1;
}

int FFmpegDecoder::GetInterface(int kind, void** out) {
    if (kind == IDecodeGetFrame::kKind) *out = static_cast<IDecodeGetFrame*>(this);
    if (kind == IThrowFrame::kKind) *out = static_cast<IThrowFrame*>(this);
    return 0;
}

int FFmpegDecoder::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                          VideoDecodeOutput& output) {
    output = {};
    if (!input.reference) return DecodeError::Failed;
    if (!input.payload || input.payloadLength <= 0) return 0;
    if (!context_ && params_.encodeType == VideoCodec::Raw) {
        const AVPixelFormat format = RawFormat(params_, input.payloadLength);
        if (format == AV_PIX_FMT_NONE || OpenCodec(format) < 0) return DecodeError::Failed;
    }
    if (!context_ || !avcodec_is_open(context_)) return DecodeError::Failed;

    if (isKeyFrame(frame) && ++groups_ == 2) heldBack_ = context_->has_b_frames;
    const int sent = Send(input);
    const bool isWhole = Collect() && sent >= 0;
    KeepDelay();
    GiveUp(kLongestDelay + static_cast<std::size_t>(threads_));
    if (sent < 0) {
        QZ_LOG(kLog, LogLevel::Warn, "frame %d is damaged, encodeType:%d, nRet:%d\n", frame.number,
               params_.encodeType, sent);
    }
    const bool hasPicture = !ready_.empty() && Take(output) > 0;
    if (!isWhole) output.error = DecodeError::Damaged;
    if (hasPicture) return 1;
    output.poolIndex = kOldestFrame;
    // Damage costs this picture, and the decoder goes on with the next one as it can: a new decoder would
    // have to wait for the next key frame.
    return sent >= 0 || sent == AVERROR_INVALIDDATA ? 0 : DecodeError::Failed;
}

// Where the headers of H.264 don't tell how many pictures are to be held back, libavcodec learns it, and
// takes those behind a lost key frame for far earlier ones. It would hold back half a second of them for
// ever. What the first group has taught holds, unless two in a row say otherwise.
void FFmpegDecoder::KeepDelay() {
    if (context_->codec_id != AV_CODEC_ID_H264 || groups_ < 2 || context_->has_b_frames <= heldBack_) return;
    if (std::exchange(grewIn_, groups_) == groups_ - 1)
        heldBack_ = context_->has_b_frames;
    else
        context_->has_b_frames = heldBack_;
}

int FFmpegDecoder::Send(const VideoDecodeInput& input) {
    const std::int64_t number = sent_++;
    const std::span frame(input.payload, static_cast<std::size_t>(input.payloadLength));
    if (HasUnits(context_->codec_id) && HasTooManyUnits(frame)) return AVERROR_INVALIDDATA;
    const bool isMpeg4 = context_->codec_id == AV_CODEC_ID_MPEG4;
    hasBPictures_ = hasBPictures_ || (isMpeg4 && Quzon::StreamParser::HasMpeg4BPicture(frame));
    const int made = av_new_packet(packet_, input.payloadLength);  // a copy: libavcodec reads past the end
    if (made < 0) return made;
    std::ranges::copy(frame, packet_->data);
    packet_->pts = number;
    *input.reference->state = RefState::HeldByDecoder;
    held_.push_back({packet_->pts, input.reference});

    int result = avcodec_send_packet(context_, packet_);
    if (result == AVERROR(EAGAIN)) {  // it wants to get rid of pictures first
        Collect();
        result = avcodec_send_packet(context_, packet_);
    }
    av_packet_unref(packet_);
    return result;
}

// False when a coded frame has failed.
bool FFmpegDecoder::Collect() {
    // It stands before the pictures of those behind it.
    std::size_t failures = 0;
    while (failures <= held_.size()) {
        const int result = avcodec_receive_frame(context_, received_);
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) break;
        if (result >= 0)
            File(received_);
        else
            ++failures;
    }
    return failures == 0;
}

// Gives the picture to the pool frame of its own coded frame.
void FFmpegDecoder::File(AVFrame* picture) {
    const auto own = std::find_if(held_.begin(), held_.end(),
                                  [&](const Held& held) { return held.number == picture->pts; });
    isIntact_ = isIntact_ || picture->pts == begin_ || !(picture->flags & AV_FRAME_FLAG_CORRUPT);
    AVFrame* kept = own == held_.end() || !isIntact_ ? nullptr : ToYuv420(picture);
    av_frame_unref(picture);
    if (!kept) return;
    const std::uint8_t* first = kept->data[0];
    own->frame->borrowed =
        BorrowedPicture(kept, FreePicture, first, first + std::ptrdiff_t{kept->linesize[0]} * kept->height);
    ready_.push_back(own->frame);
    held_.erase(own);
}

// The picture moved into a frame of its own, converted where it is not 8-bit 4:2:0. Null without memory.
AVFrame* FFmpegDecoder::ToYuv420(AVFrame* picture) {
    AVFrame* kept = av_frame_alloc();
    if (!kept) return nullptr;
    const AVPixelFormat source = WithoutRange(static_cast<AVPixelFormat>(picture->format));
    if (source == AV_PIX_FMT_YUV420P && picture->linesize[0] > 0) {
        av_frame_move_ref(kept, picture);
        return kept;
    }
    av_frame_copy_props(kept, picture);
    kept->format = AV_PIX_FMT_YUV420P;
    kept->width = picture->width;
    kept->height = picture->height;
    kept->color_range = IsFullRange(*picture) ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    // libswscale takes every grey picture for one of full range: from luma to luma it leaves the values
    // alone.
    const AVPixelFormat target = IsGrey(source) ? AV_PIX_FMT_GRAY8 : AV_PIX_FMT_YUV420P;
    converter_ = sws_getCachedContext(converter_, kept->width, kept->height, source, kept->width,
                                      kept->height, target, SWS_BILINEAR, nullptr, nullptr, nullptr);
    if (!converter_ || av_frame_get_buffer(kept, 0) < 0 ||
        sws_scale(converter_, picture->data, picture->linesize, 0, picture->height, kept->data,
                  kept->linesize) <= 0) {
        av_frame_free(&kept);
        return nullptr;
    }
    const std::size_t chroma = static_cast<std::size_t>(kept->linesize[1]) * ((kept->height + 1) / 2);
    if (target == AV_PIX_FMT_GRAY8)
        for (int i = 1; i < 3; ++i) std::memset(kept->data[i], 128, chroma);
    return kept;
}

int FFmpegDecoder::Take(VideoDecodeOutput& output) {
    RefFrame* frame = ready_.front();
    ready_.pop_front();
    const auto* picture = static_cast<const AVFrame*>(frame->borrowed.get());
    for (int i = 0; i < 3; ++i) {
        output.planes[i] = picture->data[i];
        output.strides[i] = picture->linesize[i];
        output.widths[i] = i ? (picture->width + 1) / 2 : picture->width;
        output.heights[i] = i ? (picture->height + 1) / 2 : picture->height;
    }
    output.kind = PictureKind::Memory;
    output.poolIndex = frame->index;
    output.fullRange = IsFullRange(*picture);
    output.bt709 = picture->colorspace == AVCOL_SPC_BT709;
    output.setPixelShape(picture->sample_aspect_ratio.num, picture->sample_aspect_ratio.den);
    output.error = picture->decode_error_flags != 0 ? DecodeError::Damaged : 0;
    *frame->state = RefState::Free;
    return 1;
}

int FFmpegDecoder::GetFrame(VideoDecodeOutput& output) {
    output = {};
    if (ready_.empty() && !held_.empty() && context_) {
        const RefFrame* const begin =
            !isIntact_ && held_.front().number == begin_ ? held_.front().frame : nullptr;
        avcodec_send_packet(context_, nullptr);  // can already fail for the first frame held back
        Collect();
        // Those that are shown before the key frame lack what they need. Here they aren't marked as damaged.
        if (context_->codec_id == AV_CODEC_ID_H264) DropBefore(begin);
        avcodec_flush_buffers(context_);  // ready for a new start
        BeginAnew();
    }
    return ready_.empty() ? 0 : Take(output);
}

// Each thread hands out its picture when it gets the next frame. A packet without one, but with something
// else in it, is no end of the stream and serves as well. Streams whose pictures change their order would
// lose it.
int FFmpegDecoder::GetFrameEarly(VideoDecodeOutput& output) {
    output = {};
    if (ready_.empty() && !held_.empty() && context_ && context_->has_b_frames == 0 && !hasBPictures_) {
        if (av_packet_new_side_data(packet_, AV_PKT_DATA_CPB_PROPERTIES, 1))
            avcodec_send_packet(context_, packet_);
        av_packet_unref(packet_);
        Collect();
    }
    return ready_.empty() ? 0 : Take(output);
}

void FFmpegDecoder::DropBefore(const RefFrame* frame) {
    if (std::find(ready_.begin(), ready_.end(), frame) == ready_.end()) return;
    for (; ready_.front() != frame; ready_.pop_front()) *ready_.front()->state = RefState::Free;
}

void FFmpegDecoder::ThrowFrames() {
    if (context_) avcodec_flush_buffers(context_);
    BeginAnew();
    for (RefFrame* frame : std::exchange(ready_, {})) *frame->state = RefState::Free;
}

// The next frame is a key frame.
void FFmpegDecoder::BeginAnew() {
    GiveUp(0);
    begin_ = sent_;
    isIntact_ = false;
}

// Frees the pool frames of all but the newest coded frames: no picture will come for the others.
void FFmpegDecoder::GiveUp(std::size_t keep) {
    for (; held_.size() > keep; held_.pop_front()) *held_.front().frame->state = RefState::Free;
}

}  // namespace qzplay
