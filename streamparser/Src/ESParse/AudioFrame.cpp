/*
 * Reads and builds the headers of AAC and MPEG audio frames, and with them finds, cuts, counts and
 * times frames. ReadMpegAudioHeader feeds the search in ParseMpegAudioHeader, on which
 * TakeAudioFrame rests for MP2; the two counters feed AudioFrameDurationMs. In the other
 * direction, WithAdtsHeader has BuildAdtsHeader turn a configuration into a header. Nothing is
 * kept between calls, and the frames cut out are views of the caller's data, while WithAdtsHeader
 * returns bytes of its own.
 */
#include "streamparser/Src/ESParse/AudioFrame.h"

#include <utility>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/BitWriter.h"

namespace Quzon::StreamParser {

namespace {

enum : int { kMpeg1 = 3, kMpeg25 = 0, kReservedVersion = 1 };
// The layer bits run backwards, which is why row layer - 1 of the MPEG-1 table begins with layer
// III.
enum : int { kReservedLayer = 0, kLayer3 = 1, kLayer2 = 2, kLayer1 = 3 };

// kbit/s by layer and index. The later versions share a table for layers II and III.
constexpr std::uint16_t kMpeg1Rates[3][16] = {
    {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},       // III
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},      // II
    {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448}};  // I
constexpr std::uint16_t kMpeg2Rates[2][16] = {
    {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},        // II, III
    {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256}};  // I

// The reserved values go first, as layer 0 would index row -1. The rows list 15 of 16 columns, so
// index 15 reads 0. Version 3, layer 2, index 8 gives 128.
int Bitrate(int version, int layer, int index) {
    if (version == kReservedVersion || layer == kReservedLayer) return 0;
    return version == kMpeg1 ? kMpeg1Rates[layer - 1][index] : kMpeg2Rates[layer == kLayer1][index];
}

struct MpegHeader {
    int version, layer, bitrateIndex, sampleRateIndex, padding, mode;
};
MpegHeader ReadMpegHeader(const std::uint8_t* at) {
    return {at[1] >> 3 & 3, at[1] >> 1 & 3, at[2] >> 4, at[2] >> 2 & 3, at[2] >> 1 & 1, at[3] >> 6};
}

// Needs two bytes. An ADTS start such as FF F1 passes too, but its layer bits are 0, which
// ReadMpegAudioHeader refuses.
bool IsMpegSync(Bytes data) { return data[0] == 0xFF && data[1] >= 0xE0; }

}  // namespace

int AacSampleRate(std::uint32_t index) {
    constexpr int kRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                              22050, 16000, 12000, 11025, 8000,  7350};
    return index < std::size(kRates) ? kRates[index] : 0;
}

std::size_t AdtsFrameLength(Bytes data) {
    if (data.size() < 6) return 0;
    // Thirteen bits spread over three bytes: 80 2E 7F gives 0 + 0x2E * 8 + 3 = 371.
    return std::size_t{data[3] & 3u} << 11 | std::size_t{data[4]} << 3 | data[5] >> 5;
}

bool IsAdtsHeader(Bytes data) {
    // The mask leaves out the version and checksum bits, so F0, F1, F8 and F9 all pass. The length
    // must exceed the header's own, so an accepted frame has at least 8 bytes.
    return data.size() >= kAdtsHeaderSize && data[0] == 0xFF && (data[1] & 0xF6) == 0xF0 &&
           AacSampleRate(data[2] >> 2 & 15) != 0 && AdtsFrameLength(data) > kAdtsHeaderSize;
}

int ParseAdtsHeader(Bytes data, SP_FRAME_INFO& frame) {
    if (data.size() < kAdtsHeaderSize) return 6;
    if (const int rate = AacSampleRate(data[2] >> 2 & 15)) frame.sampleRate = rate;
    frame.channels = (data[2] & 1) << 2 | data[3] >> 6;
    return 0;
}

int BuildAdtsHeader(Bytes config, std::size_t payloadLength,
                    std::array<std::uint8_t, kAdtsHeaderSize>& header) {
    constexpr std::size_t kLongest = 0x1FFF - kAdtsHeaderSize;
    // The 13-bit length field counts the header too, so a payload may have at most 8191 - 7 = 8184
    // bytes.
    if (config.size() < 2 || payloadLength > kLongest) return -1;
    CBitReader fields(config);
    const std::uint32_t objectType = fields.GetBits(5), rateIndex = fields.GetBits(4),
                        channels = fields.GetBits(4);
    PutBitWriter out(header);
    out.Put(12, 0xFFF);
    out.Put(4, 1);  // MPEG-4, no checksum
    // The two bits hold the type less one: low complexity, type 2, is written as 1.
    out.Put(2, objectType - 1);
    out.Put(4, rateIndex);
    out.Put(1, 0);
    out.Put(3, channels);
    out.Put(4, 0);
    out.Put(13, static_cast<std::uint32_t>(payloadLength + kAdtsHeaderSize));
    out.Put(11, 0x7FF);
    out.Put(2, 0);
    return 0;
}

std::vector<std::uint8_t> WithAdtsHeader(Bytes config, Bytes payload) {
    std::array<std::uint8_t, kAdtsHeaderSize> header;
    if (BuildAdtsHeader(config, payload.size(), header) != 0) return {};
    std::vector<std::uint8_t> frame;
    frame.reserve(header.size() + payload.size());
    frame.assign(header.begin(), header.end());
    frame.insert(frame.end(), payload.begin(), payload.end());
    return frame;
}

std::optional<AacConfig> ReadAacConfig(Bytes config) {
    constexpr std::uint32_t kSpelledOut = 15, kReplicated = 5, kParametric = 29;
    CBitReader bits(config);
    std::uint32_t profile = bits.GetBits(5);
    const std::uint32_t rate = bits.GetBits(4);
    if (rate == kSpelledOut) return std::nullopt;
    const std::uint32_t channels = bits.GetBits(4);
    if (profile == kReplicated || profile == kParametric) {
        // The extended rate is dropped and the first one kept. Where it is spelled out, its 24
        // bits must be passed over to reach the inner profile.
        if (bits.GetBits(4) == kSpelledOut) bits.GetBits(24);
        profile = bits.GetBits(5);
    }
    // One check at the end is enough, since the reader hands out 1 bits behind the data.
    if (!bits.Ok()) return std::nullopt;
    AacConfig result{AacSampleRate(rate), static_cast<int>(channels == 7 ? 8 : channels), {}};
    // The channel code goes in as it was read, so 7 stays 7 here while the result says 8. Bytes 12
    // 10 come back unchanged: profile 2, rate index 4, two channels.
    Infra::putBe(result.plain.data(), static_cast<std::uint16_t>(profile << 11 | rate << 7 | channels << 3));
    return result;
}

std::uint16_t PlainAacConfig(int sampleRate, int channels) {
    constexpr std::uint32_t kLowComplexity = 2, kUsualRate = 11;
    std::uint32_t rate = 0;
    while (AacSampleRate(rate) != 0 && AacSampleRate(rate) != sampleRate) ++rate;
    // A rate outside the table is written as index 11, 8000 Hz. A known one keeps its own: 16000
    // Hz with one channel gives 2 << 11 | 8 << 7 | 1 << 3 = 0x1408.
    if (AacSampleRate(rate) == 0) rate = kUsualRate;
    return static_cast<std::uint16_t>(kLowComplexity << 11 | rate << 7 |
                                      (static_cast<std::uint32_t>(channels) & 15) << 3);
}

int MpegAudioSamplesPerFrame(int version, int layer) {
    if (version == kReservedVersion) return 0;
    switch (layer) {
        case kLayer1:
            return 384;
        case kLayer2:
            return 1152;
        case kLayer3:
            return version == kMpeg1 ? 1152 : 576;
        default:
            return 0;
    }
}

int MpegLayer2Bitrate(int version, int layer, int index) {
    return layer == kLayer2 && version >= 0 && version <= 3 && index > 0 && index < 15
               ? Bitrate(version, layer, index)
               : 0;
}

std::optional<MpegAudioHeader> ReadMpegAudioHeader(Bytes data) {
    constexpr int kRates[] = {44100, 48000, 32000};
    if (data.size() < 4 || !IsMpegSync(data)) return std::nullopt;
    const MpegHeader header = ReadMpegHeader(data.data());
    if (header.version == kReservedVersion || header.layer == kReservedLayer || header.bitrateIndex == 15 ||
        header.sampleRateIndex == 3)
        return std::nullopt;
    const int shift = header.version == kMpeg1 ? 0 : header.version == kMpeg25 ? 2 : 1;
    const int rate = kRates[header.sampleRateIndex] >> shift;
    const int kbits = Bitrate(header.version, header.layer, header.bitrateIndex);
    // For 1152 samples, 128 kbit/s and 44100 Hz the length below is 144 * 1000 * 128 / 44100 =
    // 417, or 418 with padding: the fraction is cut before the padding is added.
    const int samples = MpegAudioSamplesPerFrame(header.version, header.layer);
    // Layer I counts in slots of four bytes.
    const int length = header.bitrateIndex == 0  ? 0
                       : header.layer == kLayer1 ? 4 * (12000 * kbits / rate + header.padding)
                                                 : samples / 8 * 1000 * kbits / rate + header.padding;
    return MpegAudioHeader{static_cast<std::size_t>(length), samples, rate, kbits * 1000,
                           header.mode == 3 ? 1 : 2};
}

std::size_t ParseMpegAudioHeader(Bytes data, MpegAudioInfo& info) {
    for (std::size_t at = 0; at + 4 <= data.size();) {
        const auto header = ReadMpegAudioHeader(data.subspan(at));
        if (!header || header->length == 0) {
            at += header ? 4 : 1;
            continue;
        }
        info.sampleRate = header->sampleRate;
        info.bitRate = header->bitRate;
        info.channels = header->channels;
        info.bitsPerSample = 16;
        info.durationMs = header->samples * 1000.0 / header->sampleRate;
        // A cut frame ends the search: later bytes are not tried, and info.frame keeps what the
        // caller had in it.
        if (header->length > data.size() - at) break;
        info.frame = data.subspan(at, header->length);
        info.error = 0;
        return at + info.frame.size();
    }
    info.error = -1;
    return data.size();
}

bool TakeAudioFrame(Bytes& rest, int encodeType, Bytes& frame) {
    // Emptied first, so a call that finds no frame leaves nothing behind and a caller's loop ends.
    const Bytes data = std::exchange(rest, {});
    if (encodeType == AudioCodec::MP2) {
        MpegAudioInfo info;
        rest = data.subspan(ParseMpegAudioHeader(data, info));
        frame = info.frame;
        return info.error == 0 && !frame.empty();
    }
    if (encodeType != AudioCodec::AAC) {
        frame = data;
        return !frame.empty();
    }
    for (std::size_t at = 0; at + kAdtsHeaderSize <= data.size(); ++at) {
        const std::size_t length = AdtsFrameLength(data.subspan(at));
        // Unlike with MP2, a header that claims more bytes than are left does not end the search;
        // it goes on at the next byte.
        if (!IsAdtsHeader(data.subspan(at)) || length > data.size() - at) continue;
        frame = data.subspan(at, length);
        rest = data.subspan(at + length);
        return true;
    }
    return false;
}

int CountMpegAudioFrames(Bytes data, int sampleRate) {
    if (sampleRate <= 0) return 0;
    int count = 0;
    while (data.size() >= 3 && IsMpegSync(data)) {
        // Counted before the length is known, so a cut last frame, or one without a rate, still
        // counts. At 192 kbit/s and 48000 Hz a frame has 576 bytes, and 1152 bytes give 2.
        ++count;
        const int version = data[1] >> 3 & 3, layer = data[1] >> 1 & 3;
        const std::int64_t kbits = MpegLayer2Bitrate(version, layer, data[2] >> 4);
        if (kbits == 0) break;
        const std::int64_t length =
            MpegAudioSamplesPerFrame(version, layer) / 8 * kbits * 1000 / sampleRate + (data[2] >> 1 & 1);
        if (length == 0 || static_cast<std::uint64_t>(length) >= data.size()) break;
        data = data.subspan(static_cast<std::size_t>(length));
    }
    return count;
}

int CountAdtsFrames(Bytes data) {
    int count = 0;
    // Takes FF F1 alone, the start that BuildAdtsHeader writes; any other start ends the count.
    while (data.size() >= kAdtsHeaderSize && data[0] == 0xFF && data[1] == 0xF1) {
        const std::size_t length = AdtsFrameLength(data);
        if (length == 0) break;
        ++count;
        if (length >= data.size()) break;
        data = data.subspan(length);
    }
    return count;
}

// Uncompressed bytes are counted as one channel: 160 bytes of G.711 at 8000 Hz last 20 ms. Two AAC
// frames at 16000 Hz last 2048 * 1000 / 16000 = 128 ms.
double AudioFrameDurationMs(const SP_FRAME_INFO& frame) {
    if (frame.sampleRate <= 0 || !frame.payload || frame.payloadLength <= 0) return 0;
    const Bytes payload = payloadOf(frame);
    double samples = 0;
    switch (frame.encodeType) {
        case AudioCodec::MP2:
            if (payload.size() < 2) return 0;
            samples = MpegAudioSamplesPerFrame(payload[1] >> 3 & 3, payload[1] >> 1 & 3) *
                      static_cast<double>(CountMpegAudioFrames(payload, frame.sampleRate));
            break;
        case AudioCodec::AAC:
            samples = 1024.0 * CountAdtsFrames(payload);
            break;
        case AudioCodec::PCM16Other:
            samples = frame.payloadLength / 2.0;
            break;
        case AudioCodec::G711a:
        case AudioCodec::G711uOther:
        case AudioCodec::PCM8:
            samples = frame.payloadLength;
            break;
        default:
            break;
    }
    return samples * 1000 / frame.sampleRate;
}

}  // namespace Quzon::StreamParser
