/*
 * Finds AAC frames in a byte stream that comes in pieces, and writes their samples as interleaved
 * 16-bit PCM. decode() gathers bytes in buffer_, decodeHeld() takes frame after frame from it
 * through decodeAdts() or decodeAdif(), and State::decode() turns one raw block into sound. Each
 * step reports a result and how many bytes it used; unused ones move to the front and wait for
 * more. The container is settled once, by the first bytes, so one object serves one stream.
 */
#include "codecs/audio/aac/AacDecoder.h"

#include <algorithm>
#include <optional>

#include "codecs/audio/aac/Filterbank.h"
#include "codecs/audio/aac/Headers.h"
#include "codecs/audio/aac/Reconstruction.h"

namespace codecs {

using namespace aac;

namespace {

constexpr std::size_t kSyncSize = 2;
constexpr std::size_t kCrcSize = 2;
// 768 bytes are 6144 bits, the most that AAC allows a channel in one block.
constexpr std::size_t kLargestBlock = 768 * kMostChannels;

int bytesOf(const Format& format) { return kFrameLines * 2 * format.channels; }
bool fits(const Format& format, const AudioCodecBuffer& out) {
    return out.capacity - out.length >= bytesOf(format);
}

}  // namespace

struct AacDecoder::State {
    enum class Kind { Unknown, Adts, Adif } kind = Kind::Unknown;
    std::optional<Format> adif;  // of the whole stream, once its header was read
    RawBlock block;
    std::array<Filterbank, kMostChannels> filterbanks;
    std::uint32_t noise = 0;

    // A damaged block leaves everything as it was.
    bool decode(SoundBits& bits, const Format& format, AudioCodecBuffer& out) {
        const Rate& rate = rateOf(format.rateIndex);
        if (!readRawBlock(bits, rate, block)) return false;
        constexpr int kMainProfile = 0;
        reconstruct(block, rate, format.profile == kMainProfile ? 20 : 12, noise);
        // Nothing below looks at the capacity: callers must have asked fits() first.
        std::uint8_t* const pcm = out.data + out.length;
        // The header says how many there are; what is missing is silent.
        const int channels = std::min(format.channels, block.channelCount);
        // Channels are interleaved, so the whole frame is silenced first; a block of one channel
        // under a header of two then fills every other sample.
        if (channels < format.channels) std::fill_n(pcm, bytesOf(format), 0);
        for (int i = 0; i < channels; ++i) {
            const auto channel = static_cast<std::size_t>(i);
            filterbanks[channel].synthesize(block.channels[channel], pcm + 2 * i, 2 * format.channels);
        }
        out.length += bytesOf(format);
        out.sampleRate = rate.hertz;
        out.bits = 16;
        out.channels = format.channels;
        return true;
    }
};

AacDecoder::AacDecoder() : state_(std::make_unique<State>()) {}
AacDecoder::~AacDecoder() = default;

int AacDecoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!bytes || !out.data) return NullPointer;
    if (count <= 0) return Damaged;
    out.length = 0;
    // Only the last step counts: two whole frames and a good part of a third end in NeedsMore,
    // though out holds two.
    Result result = Decoded;
    for (Bytes input(bytes, static_cast<std::size_t>(count)); !input.empty();) {
        // buffer_ must be larger than the longest frame and than kLargestBlock: if it were full
        // and nothing used, part would be empty and the loop would not end.
        const Bytes part = input.first(std::min(input.size(), buffer_.size() - held_));
        std::ranges::copy(part, buffer_.begin() + held_);
        input = input.subspan(part.size());
        held_ += part.size();
        const std::size_t used = decodeHeld(Bytes(buffer_).first(held_), out, result);
        std::copy(buffer_.begin() + used, buffer_.begin() + held_, buffer_.begin());
        held_ -= used;
    }
    return result;
}

std::size_t AacDecoder::decodeHeld(Bytes data, AudioCodecBuffer& out, Result& result) {
    constexpr std::size_t kTooShort = 8;  // for any frame
    std::size_t at = 0;
    while (data.size() - at > kTooShort) {
        const Bytes rest = data.subspan(at);
        if (state_->kind == State::Kind::Unknown)
            state_->kind = isAdif(rest) ? State::Kind::Adif : State::Kind::Adts;
        const Step step = state_->kind == State::Kind::Adif ? decodeAdif(rest, out) : decodeAdts(rest, out);
        result = step.result;
        at += step.used;
        if (result == NeedsMore) break;
    }
    return at;
}

AacDecoder::Step AacDecoder::decodeAdts(Bytes data, AudioCodecBuffer& out) {
    // Bytes in front of a sync word count as used, even when the frame itself must wait.
    std::size_t at = 0;
    while (at + 1 < data.size() && !isAdtsSync(data.subspan(at))) ++at;
    const Bytes frame = data.subspan(at);  // at the end a last byte can begin a sync word
    if (frame.size() < AdtsHeader::kSize) return {NeedsMore, at};
    const std::optional<AdtsHeader> header = readAdtsHeader(frame);
    // Steps over this sync word only, so that a true one just behind it is still found.
    if (!header) return {Damaged, at + kSyncSize};
    // Some muxers put a second header in front.
    if (!header->hasCrc && isAdtsSync(frame.subspan(AdtsHeader::kSize)))
        return {Damaged, at + AdtsHeader::kSize};
    if (frame.size() < header->frameLength) return {NeedsMore, at};
    if (header->format.channels > kMostChannels) return {Refused, at + header->frameLength};

    std::size_t used = header->size();
    for (int i = 0; i < header->blocks; ++i) {
        if (!fits(header->format, out)) return {Refused, data.size()};
        SoundBits bits(frame.first(header->frameLength).subspan(std::min(used, header->frameLength)));
        if (!state_->decode(bits, header->format, out)) return {Damaged, at + kSyncSize};
        // Relies on each raw block ending at a whole byte, as the remainder is dropped.
        used += static_cast<std::size_t>(bits.used()) / 8;
        if (header->hasCrc && header->blocks > 1) used += kCrcSize;
    }
    return {Decoded, at + std::min(used, header->frameLength)};
}

// Nothing but the blocks themselves tells how long they are.
AacDecoder::Step AacDecoder::decodeAdif(Bytes data, AudioCodecBuffer& out) {
    SoundBits bits(data);
    if (!state_->adif) {
        const std::optional<Format> format = readAdifHeader(bits);
        // Asked before format is looked at: the zeros behind the end can make a cut-off header
        // seem wrong.
        if (bits.isBeyondEnd()) return {NeedsMore, 0};
        // A refused header is kept as an empty format, so that the bytes after it aren't read as
        // another header.
        state_->adif = format.value_or(Format{});
        return {format ? Decoded : Refused, static_cast<std::size_t>(bits.used()) / 8};
    }
    const Format& format = *state_->adif;
    if (format.channels < 1 || format.channels > kMostChannels || !fits(format, out))
        return {Refused, data.size()};
    if (state_->decode(bits, format, out)) return {Decoded, static_cast<std::size_t>(bits.used()) / 8};
    // A block cut short is tried again from its start when more bytes are there; from
    // kLargestBlock on, more would not help, and it counts as damaged.
    if (bits.isBeyondEnd() && data.size() < kLargestBlock) return {NeedsMore, 0};
    return {Damaged, kSyncSize};
}

}  // namespace codecs
