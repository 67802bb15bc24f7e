/*
 * Turns Vorbis data into interleaved 16-bit samples with Tremor. VorbisDecoder checks the
 * arguments, empties the output and hands the bytes to its Stream, which looks at the first four
 * to tell Ogg pages from packets with lengths. Both ways end in takePacket: the first three
 * packets are headers and set up the synthesis, later ones yield sound. What is incomplete at the
 * end of a call is kept for the next, in libogg or in input_.
 */
#include "codecs/audio/vorbis/VorbisDecoder.h"

#include <ogg/ogg.h>
#include <tremor/ivorbiscodec.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

namespace codecs {

class VorbisDecoder::Stream {
public:
    Stream() {
        ogg_sync_init(&pages_);
        vorbis_info_init(&info_);
        vorbis_comment_init(&comment_);
    }
    // Block and synthesis are cleared only if the third header set them up, and before info_, to
    // which the synthesis keeps a pointer.
    ~Stream() {
        if (headers_ == kAllHeaders) {
            vorbis_block_clear(&block_);
            vorbis_dsp_clear(&synthesis_);
        }
        vorbis_comment_clear(&comment_);
        vorbis_info_clear(&info_);
        if (hasPackets_) ogg_stream_clear(&packets_);
        ogg_sync_clear(&pages_);
    }
    // The Tremor structures point to one another, so a copied Stream would refer to the members of
    // the old one.
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    int decode(const std::uint8_t* bytes, std::size_t count, AudioCodecBuffer& out) {
        constexpr std::string_view kPage = "OggS";
        if (framing_ == Framing::Unknown || framing_ == Framing::Lengths) {
            input_.insert(input_.end(), bytes, bytes + count);
            // Too little to tell the framing: the bytes wait in input_, and the call succeeds
            // without output.
            if (input_.size() < kPage.size()) return 0;
            if (framing_ == Framing::Unknown)
                framing_ = std::memcmp(input_.data(), kPage.data(), kPage.size()) ? Framing::Lengths
                                                                                  : Framing::Pages;
            if (framing_ == Framing::Lengths) return takePackets(out);
            // Hands over what was gathered, perhaps over several calls, in one piece. From the
            // next call on, pages bypass input_.
            const std::vector<std::uint8_t> first = std::move(input_);
            return takePages(first.data(), first.size(), out);
        }
        return takePages(bytes, count, out);
    }

private:
    enum class Framing : std::uint8_t { Unknown, Pages, Lengths };
    static constexpr int kAllHeaders = 3;

    int takePages(const std::uint8_t* bytes, std::size_t count, AudioCodecBuffer& out) {
        // libogg owns this space; the bytes count only once ogg_sync_wrote reports them.
        char* const to = ogg_sync_buffer(&pages_, static_cast<long>(count));
        if (!to) return -1;
        std::memcpy(to, bytes, count);
        ogg_sync_wrote(&pages_, static_cast<long>(count));
        ogg_page page;
        while (const int found = ogg_sync_pageout(&pages_, &page)) {
            if (found < 0) continue;  // bytes between two pages
            // The first page found fixes the serial number; pages with another one are refused by
            // ogg_stream_pagein.
            if (!hasPackets_) hasPackets_ = ogg_stream_init(&packets_, ogg_page_serialno(&page)) == 0;
            if (ogg_stream_pagein(&packets_, &page) != 0) continue;  // of another stream
            ogg_packet packet;
            // A negative value marks a gap in the packets. It counts as result 0, so the loop goes
            // on behind it.
            while (const int taken = ogg_stream_packetout(&packets_, &packet))
                if (const int result = taken > 0 ? takePacket(packet, out) : 0) return result;
        }
        return 0;
    }

    int takePackets(AudioCodecBuffer& out) {
        std::size_t at = 0;
        int result = 0;
        while (result == 0 && input_.size() - at >= 2) {
            const std::size_t length = Quzon::Infra::getLe<std::uint16_t>(&input_[at]);
            // The rest of this packet is still to come; its length and first bytes stay in input_.
            if (input_.size() - at - 2 < length) break;
            ogg_packet packet{};
            packet.packet = input_.data() + at + 2;
            packet.bytes = static_cast<long>(length);
            // Tremor takes the identification header only from a packet marked as the beginning of
            // a stream. This framing has no such mark, so each packet gets it.
            packet.b_o_s = 1;
            packet.granulepos = -1;
            packet.packetno = number_++;
            result = length ? takePacket(packet, out) : 0;
            // Also steps over a packet that failed, so the next call does not meet it again. A
            // packet of 5 bytes moves this by 7.
            at += 2 + length;
        }
        input_.erase(input_.begin(), input_.begin() + static_cast<std::ptrdiff_t>(at));
        return result;
    }

    int takePacket(ogg_packet& packet, AudioCodecBuffer& out) {
        if (headers_ < kAllHeaders) {
            if (vorbis_synthesis_headerin(&info_, &comment_, &packet) != 0) return headers_ == 0 ? -7 : -8;
            if (++headers_ < kAllHeaders) return 0;
            // Resetting the count keeps the destructor from clearing a synthesis and a block that
            // were not set up.
            if (vorbis_synthesis_init(&synthesis_, &info_) != 0) {
                headers_ = 0;
                return -8;
            }
            vorbis_block_init(&synthesis_, &block_);
            return 0;
        }
        if (vorbis_synthesis(&block_, &packet) == 0) vorbis_synthesis_blockin(&synthesis_, &block_);
        out.sampleRate = static_cast<int>(info_.rate);
        out.bits = 16;
        out.channels = info_.channels;
        ogg_int32_t** sound = nullptr;
        while (const int samples = vorbis_synthesis_pcmout(&synthesis_, &sound)) {
            // Room is needed for the whole run: 1024 stereo samples take 4096 bytes. The shift by
            // 9 brings Tremor's fixed point to 16 bits: 2^24 becomes 32768, which is clamped to
            // 32767.
            if (out.capacity - out.length >= samples * info_.channels * 2)
                for (int i = 0; i < samples; ++i)
                    for (int channel = 0; channel < info_.channels; ++channel)
                        out.put(std::clamp(sound[channel][i] >> 9, -32768, 32767));
            // Needed even if nothing was written: otherwise pcmout would report the same samples
            // again and the loop would not end.
            vorbis_synthesis_read(&synthesis_, samples);
        }
        return 0;
    }

    Framing framing_ = Framing::Unknown;
    std::vector<std::uint8_t> input_;  // of packets with their lengths
    ogg_sync_state pages_{};
    ogg_stream_state packets_{};
    bool hasPackets_ = false;
    ogg_int64_t number_ = 0;

    int headers_ = 0;  // taken so far; with all of them synthesis and block exist
    vorbis_info info_{};
    vorbis_comment comment_{};
    vorbis_dsp_state synthesis_{};
    vorbis_block block_{};
};

VorbisDecoder::VorbisDecoder() : stream_(std::make_unique<Stream>()) {}
VorbisDecoder::~VorbisDecoder() = default;

int VorbisDecoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!bytes || !out.data) return -2;
    if (count < 1) return -3;
    // Comes after the checks, so a refused call leaves the old length.
    out.length = 0;
    return stream_->decode(bytes, static_cast<std::size_t>(count), out);
}

}  // namespace codecs
