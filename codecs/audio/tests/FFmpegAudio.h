/*
 * Runs sound through libavcodec, so that tests can hold our own decoders against it. For one
 * packet, decode opens a context, copies the bytes in, takes one frame back and returns its 16 bit
 * samples interleaved, whether the frame is planar or not. A test that needs state kept between
 * packets calls open alone and feeds the context itself. Contexts, packets and frames sit in
 * unique_ptrs with Free as deleter, so a throw on the way releases them.
 */
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <stdexcept>
#include <vector>

// The peer: FFmpeg's own codecs over one packet or one piece of sound, with a new context each time.
namespace ffmpeg {

// FFmpeg's free functions take the address of the pointer and null it. Here that is the operator's
// own copy, which nobody reads afterwards.
struct Free {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
};

inline std::unique_ptr<AVCodecContext, Free> open(const AVCodec* codec, int channels, int blockBytes) {
    std::unique_ptr<AVCodecContext, Free> context(avcodec_alloc_context3(codec));
    // Raw codecs have no header to tell these things, so they must be in the context before
    // avcodec_open2.
    av_channel_layout_default(&context->ch_layout, channels);
    context->sample_rate = 8000;
    context->sample_fmt = AV_SAMPLE_FMT_S16;
    context->block_align = blockBytes;
    context->bits_per_coded_sample = 4;  // ADPCM alone asks
    if (avcodec_open2(context.get(), codec, nullptr) != 0) throw std::runtime_error("codec does not open");
    return context;
}

// Interleaved.
inline std::vector<std::int16_t> decode(AVCodecID id, std::span<const std::uint8_t> bytes, int channels = 1) {
    av_log_set_level(AV_LOG_QUIET);  // it tells of every sample that random bytes drive too far
    const auto context = open(avcodec_find_decoder(id), channels, static_cast<int>(bytes.size()));
    const std::unique_ptr<AVPacket, Free> packet(av_packet_alloc());
    // Allocates the zeroed padding behind the payload too, which FFmpeg's readers may run into and
    // a span doesn't promise.
    av_new_packet(packet.get(), static_cast<int>(bytes.size()));
    std::memcpy(packet->data, bytes.data(), bytes.size());
    const std::unique_ptr<AVFrame, Free> frame(av_frame_alloc());
    if (avcodec_send_packet(context.get(), packet.get()) != 0 ||
        avcodec_receive_frame(context.get(), frame.get()) != 0)
        throw std::runtime_error("no sound in the packet");
    std::vector<std::int16_t> samples;
    for (int i = 0; i < frame->nb_samples; ++i) {
        for (int channel = 0; channel < channels; ++channel) {
            // A planar frame has sample i of a channel at data[channel][i]. Otherwise all lies in
            // data[0]: in stereo, sample 3 of channel 1 is at 3 * 2 + 1 = 7.
            const bool planar = av_sample_fmt_is_planar(static_cast<AVSampleFormat>(frame->format));
            samples.push_back(planar
                                  ? reinterpret_cast<std::int16_t*>(frame->data[channel])[i]
                                  : reinterpret_cast<std::int16_t*>(frame->data[0])[i * channels + channel]);
        }
    }
    return samples;
}

}  // namespace ffmpeg
