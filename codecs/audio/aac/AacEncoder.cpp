/*
 * Turns interleaved 16-bit samples into ADTS frames through libavcodec. setConfig opens an encoder
 * in a new Session; encode fills the Session's one frame piece by piece and, whenever it is full,
 * sends it off and appends a header and the packet to the caller's bytes. A call may end in the
 * middle of a frame, so the staged samples stay in the Session until the next one. Without a
 * successful setConfig, encode takes nothing.
 */
#include "codecs/audio/aac/AacEncoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <array>
#include <span>

#include "codecs/audio/aac/Bands.h"
#include "codecs/audio/aac/Headers.h"

namespace codecs {
namespace {

struct Free {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};

// The speakers that each channel configuration of AAC stands for.
constexpr std::array<std::uint64_t, 6> kSpeakers{AV_CH_LAYOUT_MONO,         AV_CH_LAYOUT_STEREO,
                                                 AV_CH_LAYOUT_SURROUND,     AV_CH_LAYOUT_4POINT0,
                                                 AV_CH_LAYOUT_5POINT0_BACK, AV_CH_LAYOUT_5POINT1_BACK};

}  // namespace

struct AacEncoder::Session {
    std::unique_ptr<AVCodecContext, Free> context;
    std::unique_ptr<AVFrame, Free> frame{av_frame_alloc()};
    std::unique_ptr<AVPacket, Free> packet{av_packet_alloc()};
    aac::Format format;
    int staged = 0;  // samples of each channel in the frame

    bool open(const AacEncoderConfig& config) {
        const int index = aac::rateIndexOf(config.sampleRate);
        const AVCodec* const codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
        context.reset(avcodec_alloc_context3(codec));
        if (index < 0 || !codec || !context || !frame || !packet) return false;
        format = {index, config.channels, config.flags >> 4 & 15};
        // The index relies on setConfig, which lets only 1 to 6 channels through.
        const std::uint64_t speakers = kSpeakers[static_cast<std::size_t>(config.channels - 1)];
        av_channel_layout_from_mask(&context->ch_layout, speakers);
        context->sample_rate = config.sampleRate;
        context->sample_fmt = AV_SAMPLE_FMT_FLTP;
        context->bit_rate = config.bitRate;
        context->log_level_offset = AV_LOG_MAX_OFFSET;  // it would tell on the terminal how well it did
        if (avcodec_open2(context.get(), codec, nullptr) != 0) return false;
        frame->nb_samples = kFrameSamples;
        frame->format = AV_SAMPLE_FMT_FLTP;
        if (av_channel_layout_copy(&frame->ch_layout, &context->ch_layout) != 0 ||
            av_frame_get_buffer(frame.get(), 0) != 0)
            return false;
        // Nothing comes out for the first frame: it is a silent one.
        for (int i = 0; i < config.channels; ++i) std::fill_n(samplesOf(i), kFrameSamples, 0.0f);
        // The encoder holds one frame back, so this first send must not yield a packet yet. From
        // here on encodeFrame counts on one packet for each frame; an encoder that behaves
        // otherwise is refused here.
        return avcodec_send_frame(context.get(), frame.get()) == 0 &&
               avcodec_receive_packet(context.get(), packet.get()) == AVERROR(EAGAIN);
    }

    float* samplesOf(int channel) { return reinterpret_cast<float*>(frame->extended_data[channel]); }

    // Takes as many samples of each channel as the frame has room for, and returns them.
    int stage(const std::uint8_t* pcm, int count) {
        // The encoder may still hold a reference to the buffer sent last; then the frame gets one
        // of its own. Asking at the first sample is enough, as the frame isn't sent again before
        // it is full.
        if (staged == 0 && av_frame_make_writable(frame.get()) != 0) return 0;
        count = std::min(count, kFrameSamples - staged);
        for (int channel = 0; channel < format.channels; ++channel) {
            float* const to = samplesOf(channel) + staged;
            // The input alternates between channels, the frame keeps them apart: with two
            // channels, channel 1 starts at byte 2 and moves on by 4. A sample of 16384 becomes
            // 0.5, and -32768 becomes -1.
            const std::uint8_t* from = pcm + 2 * channel;
            for (int i = 0; i < count; ++i, from += 2 * format.channels)
                to[i] =
                    static_cast<float>(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(from))) /
                    32768;
        }
        staged += count;
        return count;
    }

    bool encodeFrame(std::vector<std::uint8_t>& frames) {
        // Reset before anything can fail, so that after an error the next samples begin a frame
        // again.
        staged = 0;
        if (avcodec_send_frame(context.get(), frame.get()) != 0 ||
            avcodec_receive_packet(context.get(), packet.get()) != 0)
            return false;
        const std::span data(packet->data, static_cast<std::size_t>(packet->size));
        const auto header = aac::makeAdtsHeader(format, data.size());
        frames.insert(frames.end(), header.begin(), header.end());
        frames.insert(frames.end(), data.begin(), data.end());
        av_packet_unref(packet.get());
        return true;
    }
};

AacEncoder::AacEncoder() = default;
AacEncoder::~AacEncoder() = default;

int AacEncoder::setConfig(const AacEncoderConfig& config) {
    session_ = nullptr;
    if (config.channels < 1 || config.channels > static_cast<int>(kSpeakers.size())) return -8;
    constexpr int kScalableRate = 2, kLast = 3;
    const int profile = config.flags >> 4 & 15;
    if (profile == kScalableRate || profile > kLast) return -6;
    auto session = std::make_unique<Session>();
    if (!session->open(config)) return -1;
    // Kept only once it is open: after a failure session_ stays null and encode answers -8.
    session_ = std::move(session);
    return 0;
}

int AacEncoder::encode(const AudioCodecBuffer& in, std::vector<std::uint8_t>& frames) {
    if (!in.data) return -2;
    if (!session_ || in.channels != session_->format.channels) return -8;
    if (in.bits != 16) return -7;
    // Cannot be 0, as the channels were just found equal to the session's; the divisions below
    // need that.
    const int step = 2 * in.channels;
    if (in.length < 1 || in.length % step != 0) return -3;
    const std::uint8_t* pcm = in.data;
    // With nothing staged, 2500 samples a channel are taken as 1024, 1024 and 452: two frames come
    // out and 452 samples wait. When a later frame fails, those appended before it stay.
    for (int left = in.length / step; left > 0;) {
        const int taken = session_->stage(pcm, left);
        if (taken == 0) return -9;
        pcm += taken * step;
        left -= taken;
        if (session_->staged == kFrameSamples && !session_->encodeFrame(frames)) return -9;
    }
    return 0;
}

}  // namespace codecs
