/*
 * Encodes decoded pictures as MPEG-4, one packet per picture. Encode keeps a Session with the
 * codec and its buffers for as long as the parameters stay equal; Take converts the picture into
 * the session's frame, which then goes to libavcodec.
 */
#include "qzplay/Src/VideoEncode/MPEG4Encoder.h"

#include <cstddef>

#include "codecs/image/jpeg/LibavOwned.h"
#include "platform/surface.h"
#include "qzplay/Src/ImageProcessor/PicturePixels.h"

namespace qzplay {

using codecs::LibavOwned;

struct CMPEG4Encoder::Session {
    explicit Session(const Params& wanted) : params(wanted) {}

    bool Open();
    bool Take(const VideoDecodeOutput& picture);

    const Params params;
    const LibavOwned<AVPacket> packet{av_packet_alloc()};
    const LibavOwned<AVFrame> frame{av_frame_alloc()};
    LibavOwned<AVCodecContext> context;
    platform::Blitter blitter;
};

bool CMPEG4Encoder::Session::Open() {
    if (!CanEncode(params.width, params.height) || params.frameRate <= 0 || !packet || !frame) return false;
    const AVCodec* const codec = avcodec_find_encoder(AV_CODEC_ID_MPEG4);
    context.reset(avcodec_alloc_context3(codec));
    if (!codec || !context) return false;
    context->width = params.width;
    context->height = params.height;
    context->pix_fmt = AV_PIX_FMT_YUV420P;
    // Time is counted in pictures, so Encode can simply add 1 to pts.
    context->time_base = {1, params.frameRate};
    context->framerate = {params.frameRate, 1};
    context->bit_rate = params.bitRate;
    context->gop_size = params.keyDistance;
    // Without B pictures nothing waits for a later picture, so Encode can fetch the packet right
    // after sending.
    context->max_b_frames = 0;
    constexpr int kFinest = 255;  // there are 8 bits for each side
    AVRational& shape = context->sample_aspect_ratio;
    // Shortens the ratio, 128:90 to 64:45 for example, and approximates it if a side would still
    // exceed 255.
    av_reduce(&shape.num, &shape.den, params.pixelWidth, params.pixelHeight, kFinest);
    if (avcodec_open2(context.get(), codec, nullptr) < 0) return false;

    frame->width = params.width;
    frame->height = params.height;
    frame->format = context->pix_fmt;
    // Encode counts up before sending, so the first picture gets 0.
    frame->pts = -1;
    return av_frame_get_buffer(frame.get(), 0) == 0;
}

// The stream doesn't tell its colours: players take the limited range of BT.601 for granted.
bool CMPEG4Encoder::Session::Take(const VideoDecodeOutput& picture) {
    // The encoder may still refer to the buffer. This can replace it, so the plane pointers are
    // taken afterwards.
    if (av_frame_make_writable(frame.get()) < 0) return false;
    platform::Pixels pixels{
        .format = platform::PixelFormat::YV12, .width = params.width, .height = params.height};
    for (int i = 0; i < 3; ++i) {
        pixels.planes[i] = frame->data[i];
        pixels.pitches[i] = frame->linesize[i];
    }
    const platform::Pixels source = pixelsOf(picture);
    return blitter.blit(source, whole(source), pixels, whole(pixels));
}

CMPEG4Encoder::CMPEG4Encoder() = default;
CMPEG4Encoder::~CMPEG4Encoder() = default;

CMPEG4Encoder::Frame CMPEG4Encoder::Encode(const VideoDecodeOutput& picture, const Params& params,
                                           bool asKey) {
    if (!session_ || session_->params != params) {
        auto session = std::make_unique<Session>(params);
        if (!session->Open()) return {};
        // Stored only once open: after a failure the former session stays.
        session_ = std::move(session);
    }
    AVFrame& frame = *session_->frame;
    AVPacket& packet = *session_->packet;
    if (!session_->Take(picture)) return {};
    ++frame.pts;
    // The frame is reused, so a key request must be reset.
    frame.pict_type = asKey ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    if (avcodec_send_frame(session_->context.get(), &frame) < 0 ||
        avcodec_receive_packet(session_->context.get(), &packet) < 0)
        return {};
    // The key flag comes from the packet, as keyDistance also brings key frames. The next receive
    // releases this packet's data.
    return {{packet.data, static_cast<std::size_t>(packet.size)}, (packet.flags & AV_PKT_FLAG_KEY) != 0};
}

}  // namespace qzplay
