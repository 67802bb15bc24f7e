#include "qzplay/Src/VideoDecode/FFmpegDecoder.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/PictureDelay.h"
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

void FFmpegDecoder::FreePacket::operator()(AVPacket* packet) const { av_packet_free(&packet); }

FFmpegDecoder::~FFmpegDecoder() { Close(); }

int FFmpegDecoder::SetInt32(int id, int value) {
    if (id != PropertyId::DecodeThreads) return 0;
    threads_ = std::clamp(value, 1, kMostThreads);
    return 1;
}

int FFmpegDecoder::Open(const VideoDecodeParams& params) {
    Close();
    params_ = params;
    if (params_.delay) params_.delay->Jump();
    received_ = av_frame_alloc();
    if (!received_) return DecodeError::Failed;
    if (params.encodeType == VideoCodec::Raw) return 1;  // opened once the length of a picture is known
    return OpenCodec(AV_PIX_FMT_NONE);
}

int FFmpegDecoder::OpenCodec(int pixelFormat) {
    const AVCodec* codec = avcodec_find_decoder(CodecOf(params_.encodeType));
    if (!codec) return DecodeError::Failed;
    const bool isTooLarge = std::int64_t{params_.width} * params_.height > kMostSamples;
    if (HasUnits(codec->id) && isTooLarge) return DecodeError::Failed;
    avcodec_free_context(&context_);
    context_ = avcodec_alloc_context3(codec);
    if (!context_) return DecodeError::Failed;
    context_->width = params_.width;
    context_->height = params_.height;
    context_->thread_count = threads_;
    // It would also keep back good pictures when it is drained soon after a key frame: file tells them apart.
    if (codec->id == AV_CODEC_ID_H264) context_->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    if (HasUnits(codec->id)) context_->max_pixels = kMostSamples;  // they can grow later
    context_->log_level_offset = AV_LOG_MAX_OFFSET;  // damage is ours to report, not for the console
    // Where a frame holds two fields, capture cards put the lower one first. Files of QuickTime don't.
    if (codec->id == AV_CODEC_ID_MJPEG && params_.streamType != StreamType::MP4)
        context_->codec_tag = MKTAG('M', 'J', 'P', 'G');
    if (codec->id == AV_CODEC_ID_RAWVIDEO) {
        context_->pix_fmt = static_cast<AVPixelFormat>(pixelFormat);
        const bool lastRowFirst = pixelFormat == AV_PIX_FMT_BGR24 || pixelFormat == AV_PIX_FMT_BGRA;
        if (lastRowFirst && !SetExtraData(*context_, kBottomUp)) return DecodeError::Failed;
    } else if (!SetExtraData(*context_, params_.codecData)) {
        return DecodeError::Failed;
    }
    return IsDelayKnown() ? Begin() : 1;
}

bool FFmpegDecoder::IsDelayKnown() const { return !params_.delay || params_.delay->IsCertain(); }

bool FFmpegDecoder::IsOpen() const { return context_ && avcodec_is_open(context_); }

// Several threads take the delay only now.
int FFmpegDecoder::Begin() {
    if (params_.delay) heldBack_ = context_->has_b_frames = params_.delay->Count();
    return avcodec_open2(context_, nullptr, nullptr) < 0 ? DecodeError::Failed : 1;
}

int FFmpegDecoder::Close() {
    waiting_.clear();
    BeginAnew();
    for (RefFrame* frame : std::exchange(ready_, {})) *frame->state = RefState::Free;
    avcodec_free_context(&context_);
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
    if (!context_) return DecodeError::Failed;

    if (isKeyFrame(frame) && ++groups_ == 2) heldBack_ = std::max(heldBack_, context_->has_b_frames);
    if (params_.delay) params_.delay->Add(frame);
    if (!Queue(input)) {
        output.error = DecodeError::Damaged;
        output.poolIndex = input.reference->index;
        return 0;
    }
    if (!IsOpen()) {
        output.poolIndex = kOldestFrame;
        if (!IsDelayKnown()) return 0;
        if (!params_.delay || Begin() < 0) return DecodeError::Failed;
    }
    const int result = Next(output);
    KeepDelay(frame);
    GiveUp(kLongestDelay + static_cast<std::size_t>(threads_));
    return result;
}

// Where the headers of H.264 don't tell how many pictures are to be held back, libavcodec learns it, and
// takes those behind a lost key frame for far earlier ones. It would hold back half a second of them for
// ever. What the first group has taught holds, unless two in a row say otherwise, or B pictures come.
void FFmpegDecoder::KeepDelay(const SP_FRAME_INFO& frame) {
    if (context_->codec_id != AV_CODEC_ID_H264) return;
    if (frame.subType == VideoSubType::Bidirectional) heldBack_ = std::max(heldBack_, 1);
    if (groups_ < 2 || context_->has_b_frames <= heldBack_) return;
    if (std::exchange(grewIn_, groups_) == groups_ - 1)
        heldBack_ = context_->has_b_frames;
    else
        context_->has_b_frames = heldBack_;
}

// False for a frame that nobody shall decode.
bool FFmpegDecoder::Queue(const VideoDecodeInput& input) {
    const std::int64_t number = sent_++;
    const std::span frame(input.payload, static_cast<std::size_t>(input.payloadLength));
    if (HasUnits(context_->codec_id) && HasTooManyUnits(frame)) return false;
    if (context_->codec_id == AV_CODEC_ID_MPEG4 && !hasBPictures_) {
        const auto format = Quzon::StreamParser::FindMpeg4Format(frame);
        hasBPictures_ = (format && format->reordered > 0) || Quzon::StreamParser::HasMpeg4BPicture(frame);
    }
    Packet packet(av_packet_alloc());
    // A copy: libavcodec reads past the end.
    if (!packet || av_new_packet(packet.get(), input.payloadLength) < 0) return false;
    std::ranges::copy(frame, packet->data);
    packet->pts = number;
    *input.reference->state = RefState::HeldByDecoder;
    held_.push_back({number, input.reference});
    waiting_.push_back(std::move(packet));
    return true;
}

// Sends what waits, until a picture comes out or a frame fails: many at once would need much memory.
int FFmpegDecoder::Next(VideoDecodeOutput& output) {
    int sent = 0;
    bool isWhole = true;
    for (; !waiting_.empty() && ready_.empty() && isWhole; waiting_.pop_front()) {
        sent = avcodec_send_packet(context_, waiting_.front().get());
        if (sent == AVERROR(EAGAIN)) {  // it wants to get rid of pictures first
            Collect();
            sent = avcodec_send_packet(context_, waiting_.front().get());
        }
        isWhole = Collect() && sent >= 0;
    }
    if (sent < 0)
        QZ_LOG(kLog, LogLevel::Warn, "a frame is damaged, encodeType:%d, nRet:%d\n", params_.encodeType,
               sent);
    const bool hasPicture = !ready_.empty() && Take(output) > 0;
    if (!isWhole) output.error = DecodeError::Damaged;
    if (hasPicture) return 1;
    output.poolIndex = kOldestFrame;
    // Damage costs this picture, and the decoder goes on with the next one as it can: a new decoder would
    // have to wait for the next key frame.
    return sent >= 0 || sent == AVERROR_INVALIDDATA ? 0 : DecodeError::Failed;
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
    if (!ready_.empty()) return Take(output);
    if (held_.empty() || !context_) return 0;
    if (!IsOpen() && Begin() < 0) return 0;  // the stream, or a part of it, was too short to tell its delay
    while (!waiting_.empty())
        if (Next(output) > 0) return 1;
    const RefFrame* const begin =
        !isIntact_ && held_.front().number == begin_ ? held_.front().frame : nullptr;
    avcodec_send_packet(context_, nullptr);  // can already fail for the first frame held back
    Collect();
    // Those that are shown before the key frame lack what they need. Here they aren't marked as damaged.
    if (context_->codec_id == AV_CODEC_ID_H264) DropBefore(begin);
    ThrowHeld();
    return ready_.empty() ? 0 : Take(output);
}

int FFmpegDecoder::GetFrameBeside(VideoDecodeOutput& output) {
    output = {};
    return ready_.empty() && (waiting_.empty() || !IsOpen()) ? 0 : std::max(Next(output), 0);
}

// Each thread hands out its picture when it gets the next frame, with newer libraries only once all have got
// one. A packet without one, but with something else in it, is no end of the stream and serves as well.
// Streams whose pictures can change their order would lose it, and those of MPEG-4 the picture that the next
// ones build on.
int FFmpegDecoder::GetFrameEarly(VideoDecodeOutput& output) {
    output = {};
    if (!ready_.empty()) return Take(output);
    if (held_.empty() || !IsOpen() || context_->has_b_frames != 0 || hasBPictures_) return 0;
    const Packet nothing(av_packet_alloc());
    if (!nothing || !av_packet_new_side_data(nothing.get(), AV_PKT_DATA_CPB_PROPERTIES, 1)) return 0;
    for (int thread = 0; thread < threads_ && ready_.empty(); ++thread) {
        avcodec_send_packet(context_, nothing.get());
        Collect();
    }
    return ready_.empty() ? 0 : Take(output);
}

void FFmpegDecoder::DropBefore(const RefFrame* frame) {
    if (std::find(ready_.begin(), ready_.end(), frame) == ready_.end()) return;
    for (; ready_.front() != frame; ready_.pop_front()) *ready_.front()->state = RefState::Free;
}

void FFmpegDecoder::ThrowFrames() {
    ThrowHeld();
    for (RefFrame* frame : std::exchange(ready_, {})) *frame->state = RefState::Free;
}

// Ready for a new start.
void FFmpegDecoder::ThrowHeld() {
    waiting_.clear();
    if (params_.delay) params_.delay->Jump();
    if (!IsDelayKnown())
        OpenCodec(AV_PIX_FMT_NONE);  // it may have to hold back more than so far
    else if (IsOpen())
        avcodec_flush_buffers(context_);
    BeginAnew();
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
