/*
 * Cuts a stream of MPEG audio into frames and hands them to libavcodec one at a time. decode fills
 * gathered_, whose first byte is the place under test; measure tells how long the frame there is,
 * decodeFrame turns it into interleaved 16-bit samples, and what was used moves out of the front.
 * Bytes left at the end of a call stay for the next one, as does the length found for the free
 * format. decodeFrame relies on measure having accepted the same bytes just before.
 */
#include "codecs/audio/mpeg/Mp2Decoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cstring>

namespace codecs {

Mp2Decoder::Mp2Decoder() : packet_(av_packet_alloc()), frame_(av_frame_alloc()) {
    // The one with whole numbers: its samples are the same on every machine.
    const AVCodec* const codec = avcodec_find_decoder_by_name("mp2");
    context_ = avcodec_alloc_context3(codec);
    // avcodec_free_context also sets the pointer to null, and that is what decodeFrame tests
    // before it uses it.
    if (context_ && avcodec_open2(context_, codec, nullptr) != 0) avcodec_free_context(&context_);
}

Mp2Decoder::~Mp2Decoder() {
    avcodec_free_context(&context_);
    av_packet_free(&packet_);
    av_frame_free(&frame_);
}

int Mp2Decoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!bytes || !out.data) return -2;
    if (count < 1) return -10;
    out.length = 0;
    const std::uint8_t* const end = bytes + count;
    while (true) {
        const std::size_t taken = std::min(static_cast<std::size_t>(end - bytes), gathered_.size() - count_);
        std::copy_n(bytes, taken, gathered_.begin() + static_cast<std::ptrdiff_t>(count_));
        count_ += taken;
        bytes += taken;
        if (count_ < 4) return 0;
        std::size_t length = measure();
        if (length > count_) {
            // The rest of the frame may come with the next call. Once the buffer is full no more
            // can be gathered, so nothing begins at this byte.
            if (bytes == end && count_ < gathered_.size()) return 0;
            length = 0;
        }
        if (length > 0) decodeFrame(length, out);
        // At least one byte goes in each pass, so the loop comes to an end.
        const std::size_t gone = std::max<std::size_t>(length, 1);
        std::copy(gathered_.begin() + static_cast<std::ptrdiff_t>(gone),
                  gathered_.begin() + static_cast<std::ptrdiff_t>(count_), gathered_.begin());
        count_ -= gone;
    }
}

std::size_t Mp2Decoder::measure() {
    constexpr std::uint32_t kVaries = 0x000003F0;  // padding, private bit, kind of stereo
    const auto header = readMpegHeader(gathered_.data());
    if (!header || header->layer == 4) return 0;
    if (const std::size_t length = header->frameLength()) return length <= kLongest ? length : 0;
    const std::size_t padding = header->isPadded ? (header->layer == 1 ? 4 : 1) : 0;
    const auto wordAt = [this](std::size_t at) {
        return Quzon::Infra::getBe<std::uint32_t>(&gathered_[at]) & ~kVaries;
    };
    // Sound can look like a header: a length holds as long as the next frame begins there.
    if (const std::size_t length = freeLength_ + padding;
        freeLength_ && (count_ < length + 4 || wordAt(length) == wordAt(0)))
        return length;
    // The first match wins. A padded layer II frame with the next header at 418 leaves 417, which
    // then serves frames with and without padding.
    for (std::size_t at = 4; at + 4 <= count_; ++at) {
        if (wordAt(at) != wordAt(0)) continue;
        freeLength_ = at - padding;
        return at;
    }
    // More than was gathered makes decode wait; a full buffer without a match holds no frame at
    // its front.
    return count_ < gathered_.size() ? gathered_.size() : 0;
}

void Mp2Decoder::decodeFrame(std::size_t length, AudioCodecBuffer& out) {
    MpegHeader header = *readMpegHeader(gathered_.data());
    std::size_t size = length;
    if (header.bitRateIndex == 0) {
        // libavcodec refuses the free format: the frame gets the smallest rate that has room for it, and
        // zeros behind it. Below these rates the bits would mean something else.
        const int least = header.version == MpegHeader::Version::Mpeg1 ? 96'000 * header.channels() : 0;
        // An unpadded layer II stereo frame of 700 bytes in MPEG-1 at 44,100 Hz passes 192,000
        // bit/s, which has room for 626 bytes, and stops at 224,000 with 731.
        do {
            if (++header.bitRateIndex == 15) return;
        } while (header.bitRate() < least || header.frameLength() < length);
        size = header.frameLength();
    }
    if (!context_ || !packet_ || !frame_ || av_new_packet(packet_, static_cast<int>(size)) != 0) return;
    std::copy_n(gathered_.begin(), length, packet_->data);
    std::fill(packet_->data + length, packet_->data + size, std::uint8_t{0});
    // The header has to name the rate that gives the packet its size. Frames not of the free
    // format get back the index they had.
    packet_->data[2] = static_cast<std::uint8_t>((packet_->data[2] & 15) | header.bitRateIndex << 4);
    const bool isDecoded =
        avcodec_send_packet(context_, packet_) == 0 && avcodec_receive_frame(context_, frame_) == 0;
    av_packet_unref(packet_);
    if (!isDecoded || frame_->format != AV_SAMPLE_FMT_S16P) return;
    const int channels = frame_->ch_layout.nb_channels;
    // In bytes: 1152 samples of two channels take 4608. A frame goes out whole or not at all.
    if (out.capacity - out.length < frame_->nb_samples * channels * 2) return;
    for (int i = 0; i < frame_->nb_samples; ++i) {
        for (int channel = 0; channel < channels; ++channel) {
            std::int16_t sample;
            std::memcpy(&sample, frame_->extended_data[channel] + 2 * i, 2);
            out.put(sample);
        }
    }
    out.sampleRate = frame_->sample_rate;
    out.bits = 16;
    out.channels = channels;
}

}  // namespace codecs
