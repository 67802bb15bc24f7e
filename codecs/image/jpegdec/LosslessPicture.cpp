/*
 * Decodes a lossless or JPEG-LS picture with libavcodec and copies the result into the output
 * planes. decode() makes one frame out of the whole picture, and decodeLossless() copies it after
 * its size, pixel format and sampling have proved to match the frame header. The planes were
 * opened by that header, so a mismatch is refused before anything is written.
 */
#include "codecs/image/jpegdec/LosslessPicture.h"

#include <cstring>
#include <utility>

#include "codecs/image/jpeg/LibavOwned.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace codecs {
namespace {

// Returns null whichever step fails, and the caller reports them all as one error.
LibavOwned<AVFrame> decode(std::span<const std::uint8_t> picture) {
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    if (!codec) return nullptr;
    const LibavOwned<AVCodecContext> context(avcodec_alloc_context3(codec));
    const LibavOwned<AVPacket> packet(av_packet_alloc());
    LibavOwned<AVFrame> frame(av_frame_alloc());
    if (!context || !packet || !frame) return nullptr;
    context->log_level_offset = AV_LOG_MAX_OFFSET;  // damage is ours to report
    context->thread_count = 1;
    // A copy, since libavcodec reads past the end.
    if (av_new_packet(packet.get(), static_cast<int>(picture.size())) < 0) return nullptr;
    // av_new_packet() has put zeroed padding behind the requested size, so just the picture itself
    // is copied.
    std::memcpy(packet->data, picture.data(), picture.size());
    const bool isDecoded = avcodec_open2(context.get(), codec, nullptr) >= 0 &&
                           avcodec_send_packet(context.get(), packet.get()) >= 0 &&
                           avcodec_receive_frame(context.get(), frame.get()) >= 0;
    return isDecoded ? std::move(frame) : nullptr;
}

// Whether libavcodec gives the components the size that the frame header gives them.
bool isSampledAs(const FrameHeader& frame, const AVPixFmtDescriptor& format) {
    // A component's factor, shifted up by the subsampling of the pixel format, has to reach the
    // maximum. With 4:2:0, luma has 2 and chroma 1 << 1 = 2. The first component is never shifted,
    // so it must have the full size.
    for (std::size_t i = 0; i < static_cast<std::size_t>(frame.count); ++i) {
        const FrameComponent& component = frame.components[i];
        const bool isChroma = i > 0;
        if (component.horizontal << (isChroma ? format.log2_chroma_w : 0) != frame.maxHorizontal ||
            component.vertical << (isChroma ? format.log2_chroma_h : 0) != frame.maxVertical)
            return false;
    }
    return true;
}

}  // namespace

int decodeLossless(const FrameHeader& frame, std::span<const std::uint8_t> picture, OutputPlanes& planes) {
    const auto refuse = [] {
        return kDecoderConsole.error(JpegDecError::Combination,
                                     "Unsupported coding and pixel format combination\n");
    };
    const LibavOwned<AVFrame> decoded = decode(picture);
    if (!decoded || decoded->width != frame.width || decoded->height != frame.height) return refuse();
    // Packed pictures have their components interleaved in plane 0, so the checks for separate
    // planes further down don't apply to them.
    const bool isPacked =
        frame.type == JpegPictureType::PackedRgb || frame.type == JpegPictureType::PackedJpegLs;
    if (isPacked) {
        if (decoded->format != AV_PIX_FMT_BGR24 && decoded->format != AV_PIX_FMT_RGB24) return refuse();
        // The last argument says that blue comes first in the decoded pixels.
        planes.copyPacked(decoded->data[0], decoded->linesize[0], decoded->format == AV_PIX_FMT_BGR24);
        return 0;
    }
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(decoded->format));
    // One plane for each component rules out formats such as NV12, which has three components in
    // two planes and couldn't be copied plane by plane.
    const bool isPlanar = format && format->nb_components == frame.count && format->comp[0].depth == 8 &&
                          av_pix_fmt_count_planes(static_cast<AVPixelFormat>(decoded->format)) == frame.count;
    if (!isPlanar || !isSampledAs(frame, *format)) return refuse();
    for (int i = 0; i < frame.count; ++i) planes.copy(i, decoded->data[i], decoded->linesize[i]);
    // No count of bytes: the caller needs just the sign and finds the end of the picture by
    // walking on to the EOI.
    return 0;
}

}  // namespace codecs
