/*
 * Wraps FFmpeg's AAC encoder and decoder for whole streams, so that tests can make input for one
 * side and check output of the other. Both use ADTS frames: encodeAac() puts a header before each
 * packet, and decodeAac() relies on those headers, as it sets no rate or channels itself. Samples
 * are interleaved on the outside and lie in one plane per channel inside FFmpeg. Errors on opening
 * a codec throw.
 */
#pragma once

extern "C" {
#include <libavutil/opt.h>
}

#include <algorithm>
#include <array>
#include <cmath>

#include "codecs/audio/tests/FFmpegAudio.h"

// The peer of the AAC codecs: whole streams through FFmpeg's encoder and decoder.
namespace ffmpeg {

using Bytes = std::vector<std::uint8_t>;

// Into an ADTS header, of the frame as it is.
inline void setAdtsLength(Bytes& frame) {
    // Call it once the payload is in place, as the length counts header and payload. It has 13
    // bits, so up to 8191 bytes. For 300 bytes the three parts are 0, 0x25 and 0x80; the other
    // bits of bytes 3 and 5 are kept.
    const std::size_t length = frame.size();
    frame[3] = static_cast<std::uint8_t>((frame[3] & 0xFC) | length >> 11);
    frame[4] = static_cast<std::uint8_t>(length >> 3);
    frame[5] = static_cast<std::uint8_t>((frame[5] & 0x1F) | length << 5);
}

struct AacStream {
    std::vector<Bytes> frames;  // with their headers
};

// Interleaved samples up to 1. Only with `hasNoise` may noise stand in place of bands.
inline AacStream encodeAac(const std::vector<float>& samples, int rate, int channels, int bitRate,
                           bool hasNoise = false) {
    av_log_set_level(AV_LOG_QUIET);
    const AVCodec* const codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
    const std::unique_ptr<AVCodecContext, Free> context(avcodec_alloc_context3(codec));
    av_channel_layout_default(&context->ch_layout, channels);
    context->sample_rate = rate;
    context->sample_fmt = AV_SAMPLE_FMT_FLTP;
    context->bit_rate = bitRate;
    av_opt_set_int(context->priv_data, "aac_pns", hasNoise, 0);
    if (avcodec_open2(context.get(), codec, nullptr) != 0) throw std::runtime_error("encoder does not open");

    // In the order of the ADTS rate index, so the place of a rate is its index: 44100 gives 4. The
    // rate must be one of these.
    constexpr std::array kRates{96000, 88200, 64000, 48000, 44100, 32000,
                                24000, 22050, 16000, 12000, 11025, 8000};
    const auto index = std::ranges::find(kRates, rate) - kRates.begin();
    AacStream stream;
    const std::unique_ptr<AVPacket, Free> packet(av_packet_alloc());
    const auto takePackets = [&] {
        for (; avcodec_receive_packet(context.get(), packet.get()) == 0; av_packet_unref(packet.get())) {
            // Sync word and no checksum, then the low-complexity profile with the rate index, 0x50
            // for 44100 Hz. The channel count fits its two bits here up to 3.
            Bytes frame = {0xFF,
                           0xF1,
                           static_cast<std::uint8_t>(0x40 | index << 2),
                           static_cast<std::uint8_t>(channels << 6),
                           0,
                           0x1F,
                           0xFC};
            frame.insert(frame.end(), packet->data, packet->data + packet->size);
            setAdtsLength(frame);
            stream.frames.push_back(std::move(frame));
        }
    };
    const std::unique_ptr<AVFrame, Free> frame(av_frame_alloc());
    const auto count = static_cast<std::size_t>(channels);
    // Goes by whole blocks of 1024 samples per channel; what is left over at the end is not
    // encoded.
    for (std::size_t at = 0; at + 1024 * count <= samples.size(); at += 1024 * count) {
        // The encoder may still hold the last block's buffer, so each block gets a new one instead
        // of writing over it.
        av_frame_unref(frame.get());
        frame->nb_samples = 1024;
        frame->format = AV_SAMPLE_FMT_FLTP;
        av_channel_layout_default(&frame->ch_layout, channels);
        av_frame_get_buffer(frame.get(), 0);
        for (std::size_t i = 0; i < 1024 * count; ++i)
            reinterpret_cast<float*>(frame->data[i % count])[i / count] = samples[at + i];
        avcodec_send_frame(context.get(), frame.get());
        takePackets();
    }
    // A null frame ends the input, and the encoder then hands out the packets it held back.
    // Without this the end of the sound would be missing.
    avcodec_send_frame(context.get(), nullptr);
    takePackets();
    return stream;
}

// Interleaved.
inline std::vector<std::int16_t> decodeAac(const std::vector<Bytes>& frames) {
    av_log_set_level(AV_LOG_QUIET);
    const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_AAC);
    const std::unique_ptr<AVCodecContext, Free> context(avcodec_alloc_context3(codec));
    if (avcodec_open2(context.get(), codec, nullptr) != 0) throw std::runtime_error("decoder does not open");
    const std::unique_ptr<AVPacket, Free> packet(av_packet_alloc());
    const std::unique_ptr<AVFrame, Free> frame(av_frame_alloc());
    std::vector<std::int16_t> samples;
    for (const Bytes& bytes : frames) {
        // Gives the packet its own memory with the padding FFmpeg wants behind the data, which the
        // caller's vector does not have.
        av_new_packet(packet.get(), static_cast<int>(bytes.size()));
        std::memcpy(packet->data, bytes.data(), bytes.size());
        avcodec_send_packet(context.get(), packet.get());
        av_packet_unref(packet.get());
        // One packet may give no frame or several, so this takes whatever is ready.
        while (avcodec_receive_frame(context.get(), frame.get()) == 0) {
            for (int i = 0; i < frame->nb_samples; ++i) {
                for (int channel = 0; channel < frame->ch_layout.nb_channels; ++channel) {
                    // Expects planar floats, which FFmpeg's own AAC decoder gives. A value of 1.0
                    // would become 32768 and is held at 32767.
                    const float value = reinterpret_cast<const float*>(frame->extended_data[channel])[i];
                    samples.push_back(
                        static_cast<std::int16_t>(std::clamp(std::lrint(value * 32768), -32768L, 32767L)));
                }
            }
        }
    }
    return samples;
}

}  // namespace ffmpeg
