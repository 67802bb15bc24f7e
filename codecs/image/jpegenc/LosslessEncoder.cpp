/*
 * Codes one picture without loss by handing it to libavcodec as a single frame and passing on the
 * single packet that comes back. Colour space and encode type together pick the pixel format, the
 * samples are copied into a frame that libavcodec allocates, and the packet goes to the
 * OutputBuffer. Context, frame and packet live for one call, so nothing is kept between pictures.
 */
#include "codecs/image/jpegenc/LosslessEncoder.h"

#include <algorithm>

#include "codecs/image/jpeg/LibavOwned.h"

extern "C" {
#include <libavutil/opt.h>
}

namespace codecs {
namespace {

// AV_PIX_FMT_NONE marks a pair that encodeLossless refuses: JPEG-LS is left with packed and grey
// pictures, lossless JPEG with packed and planar YUV ones.
AVPixelFormat formatOf(int colourSpace, bool isJpegLs) {
    switch (colourSpace) {
        case JpegColourSpace::Packed:
            return isJpegLs ? AV_PIX_FMT_RGB24 : AV_PIX_FMT_BGR24;
        case JpegColourSpace::JPEG_PIX_TYPE_GRAY:
            return isJpegLs ? AV_PIX_FMT_GRAY8 : AV_PIX_FMT_NONE;
        case JpegColourSpace::Yuv420:
        case JpegColourSpace::Yuv420Full:
            return isJpegLs ? AV_PIX_FMT_NONE : AV_PIX_FMT_YUVJ420P;
        case JpegColourSpace::Yuv422:
        case JpegColourSpace::Yuv422Full:
            return isJpegLs ? AV_PIX_FMT_NONE : AV_PIX_FMT_YUVJ422P;
        case JpegColourSpace::Yuv444:
        case JpegColourSpace::Yuv444Full:
            return isJpegLs ? AV_PIX_FMT_NONE : AV_PIX_FMT_YUVJ444P;
        default:
            return AV_PIX_FMT_NONE;
    }
}

void copy(const Component& from, AVFrame& to, int plane) {
    for (int y = 0; y < from.height; ++y) {
        std::uint8_t* const line = to.data[plane] + std::ptrdiff_t{y} * to.linesize[plane];
        for (int x = 0; x < from.width; ++x) line[x] = from.at(x, y);
    }
}

// Takes the bytes straight from the plane, three to a pixel, so step and range play no part. With
// asBgr a pixel 10, 20, 30 is stored as 30, 20, 10.
void copyPacked(const Component& from, AVFrame& to, bool asBgr) {
    for (int y = 0; y < from.height; ++y) {
        const std::uint8_t* in = from.first + y * from.pitch;
        std::uint8_t* out = to.data[0] + std::ptrdiff_t{y} * to.linesize[0];
        for (int x = 0; x < from.width; ++x, in += 3, out += 3) {
            out[0] = in[asBgr ? 2 : 0];
            out[1] = in[1];
            out[2] = in[asBgr ? 0 : 2];
        }
    }
}

}  // namespace

int encodeLossless(const jpg_enc_param& params, const std::array<Component, 3>& components,
                   OutputBuffer& out) {
    const bool isJpegLs = params.encode_type == JpegEncodeType::JpegLs;
    const AVPixelFormat format = formatOf(params.csp, isJpegLs);
    const AVCodec* codec = avcodec_find_encoder(isJpegLs ? AV_CODEC_ID_JPEGLS : AV_CODEC_ID_LJPEG);
    if (format == AV_PIX_FMT_NONE || !codec) return JpegEncError::Unsupported;
    const LibavOwned<AVCodecContext> context(avcodec_alloc_context3(codec));
    const LibavOwned<AVFrame> frame(av_frame_alloc());
    const LibavOwned<AVPacket> packet(av_packet_alloc());
    if (!context || !frame || !packet) return JpegEncError::Memory;

    frame->format = context->pix_fmt = format;
    frame->width = context->width = components[0].width;
    frame->height = context->height = components[0].height;
    context->time_base = {1, 1};
    context->thread_count = 1;
    context->log_level_offset = AV_LOG_MAX_OFFSET;
    // Predictor 0 is none. Who leaves it out means the usual one.
    const std::uint32_t predictor =
        isJpegLs ? params.jpegLsParameter : std::max<std::uint32_t>(params.losslessPredictor, 1);
    // The predictor is an option private to the codec and has to be set before avcodec_open2 sets
    // the encoder up.
    if (av_opt_set_int(context->priv_data, "pred", predictor, 0) < 0 ||
        avcodec_open2(context.get(), codec, nullptr) < 0)
        return JpegEncError::Unsupported;
    // Format and size must stand in the frame by now, as the buffer is laid out from them. Its
    // lines may be longer than the picture is wide, hence the copies by linesize.
    if (av_frame_get_buffer(frame.get(), 0) < 0) return JpegEncError::Memory;
    if (params.csp == JpegColourSpace::Packed) {
        copyPacked(components[0], *frame, !isJpegLs);
    } else {
        for (int i = 0; i < layoutOf(params.csp).count; ++i)
            copy(components[static_cast<std::size_t>(i)], *frame, i);
    }
    if (avcodec_send_frame(context.get(), frame.get()) < 0 ||
        avcodec_receive_packet(context.get(), packet.get()) < 0)
        return JpegEncError::Unsupported;
    // What does not fit is dropped without an error here, so the size of the packet is a valid
    // result only if isFull says no afterwards.
    out.put({packet->data, static_cast<std::size_t>(packet->size)});
    return out.isFull() ? int{JpegEncError::NoRoom} : packet->size;
}

}  // namespace codecs
