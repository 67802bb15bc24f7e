/*
 * Fills a track from one entry of "stsd" and rewrites samples from lengths to start codes. The
 * track's type, set beforehand, selects the layout of pictures or of sound. The codec comes from
 * the entry's four-character name at first; an object type in "esds" can then overrule it, since
 * one name may stand for several codecs. Decoder headers are taken from boxes behind the fixed
 * fields, and an entry too short for those fields leaves the track as it was.
 */
#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Box.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Movie.h"
#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

namespace {

using Infra::ByteReader;

// A name has exactly four characters and one space behind it, also where a literal goes on in the
// next line: CodecOf steps by five and would miss everything after a slip.
struct CodecNames {
    int encodeType;
    std::string_view names;
};
constexpr CodecNames kVideo[] = {
    {VideoCodec::MJPEG, "jpeg mjpa dmb1 mjpb"},
    {VideoCodec::MPEG4, "mp4v DIVX XVID 3IV2"},
    {VideoCodec::H263, "h263 s263 H263"},
    {VideoCodec::H265, "hev1 hvc1 dvhe dvh1"},
    {VideoCodec::H264High,
     "avc1 avc2 avc3 avc4 dva1 dvav ai5p ai5q ai52 ai53 ai55 ai56 ai1p ai1q ai12 ai13 ai15 ai16 AVin aivx "
     "rv64"},
    {VideoCodec::MPEG2,
     "m2v1 hdv1 hdv2 hdv3 hdv4 hdv5 hdv6 hdv7 hdv8 hdv9 hdva mx5n mx5p mx4n mx4p mx3n mx3p xd51 xd54 xd55 "
     "xd59 xd5a xd5b xd5c xd5d xd5e xd5f xdv1 xdv2 xdv3 xdv4 xdv5 xdv6 xdv7 xdv8 xdv9 xdva xdvb xdvc xdvd "
     "xdve xdvf xdhd xdh2 AVmp mp2v"},
    {VideoCodec::JPEG2000, "mjp2"},
    {VideoCodec::MSMPEG4v3, "3IVD"},
};
constexpr int kAc3 = 49;  // nothing decodes it
// "ima4" is missing: its blocks are others than those of the one ADPCM decoder. So is "sawb", wide-band AMR.
constexpr CodecNames kAudio[] = {
    {AudioCodec::AAC, "mp4a"}, {kAc3, "ac-3 sac3"},       {AudioCodec::AMR, "samr"},
    {AudioCodec::MP2, ".mp2"}, {AudioCodec::MP3, ".mp3"}, {AudioCodec::G711a, "alaw"},
};

// Compares at 0, 5, 10 and so on, with upper and lower case kept apart; 0 stands for an unknown
// name.
int CodecOf(std::span<const CodecNames> codecs, std::string_view name) {
    for (const CodecNames& codec : codecs)
        for (std::size_t at = 0; at < codec.names.size(); at += 5)
            if (codec.names.substr(at, 4) == name) return codec.encodeType;
    return 0;
}

int CodecOfWaveTag(int tag) {
    switch (tag) {
        case 0x0011:
        case 0x0069:
            return AudioCodec::ImaAdpcm;
        case 0x0050:
            return AudioCodec::MP2;
        case 0x0055:
            return AudioCodec::MP3;
        case 0x00FF:
        case 0x1600:
        case 0x4143:
        case 0x706D:
        case 0xA106:
            return AudioCodec::AAC;
        case 0x2000:
            return kAc3;
        default:
            return 0;
    }
}

// What a box behind the fields of an entry holds, however deep it lies.
Bytes FindInEntry(Bytes entry, std::string_view name) {
    const auto at = FindBoxType(entry, name);
    Mp4Box box;
    if (!at) return {};
    Bytes rest = entry.subspan(*at);
    return TakeBox(rest, box) ? box.content : Bytes();
}

struct StreamDescriptor {
    int objectType = 0;
    Bytes config;
};

// Lengths come in up to four bytes of 7 bits, the top bit saying that another follows: 0x81 0x05
// is 1 << 7 | 5 = 133. A length beyond the end is cut to what is left. The reader has moved past
// the tag even when it doesn't match.
std::optional<Bytes> TakeDescriptor(ByteReader& reader, int tag) {
    if (reader.u8() != tag) return std::nullopt;
    std::size_t length = 0;
    for (int i = 0; i < 4; ++i) {
        const std::uint8_t byte = reader.u8();
        length = length << 7 | (byte & 0x7F);
        if (!(byte & 0x80)) break;
    }
    return reader.take(std::min(length, reader.left()));
}

// The descriptors are nested: 3 holds 4, which holds 5 with the configuration. Without 5 the
// object type is still returned.
StreamDescriptor ReadDescriptor(Bytes box) {
    ByteReader reader(box);
    reader.skip(4);
    auto stream = TakeDescriptor(reader, 3);
    if (!stream) return {};
    ByteReader inner(*stream);
    inner.skip(2);
    const int flags = inner.u8();
    // The flags announce optional fields that have to be skipped in this order: the number of
    // another stream, an address with its length in front, and the number of a clock stream.
    if (flags & 0x80) inner.skip(2);
    if (flags & 0x40) inner.skip(inner.u8());
    if (flags & 0x20) inner.skip(2);
    const auto decoder = TakeDescriptor(inner, 4);
    if (!decoder) return {};
    ByteReader fields(*decoder);
    StreamDescriptor found{fields.u8(), {}};
    // Stream type, buffer size and two bit rates: 1 + 3 + 4 + 4 bytes.
    fields.skip(12);
    if (const auto config = TakeDescriptor(fields, 5)) found.config = *config;
    return found;
}

int VideoCodecOf(int objectType) {
    if (objectType >= 0x60 && objectType <= 0x65) return VideoCodec::MPEG2;
    switch (objectType) {
        case 0x20:
            return VideoCodec::MPEG4;
        case 0x21:
            return VideoCodec::H264High;
        case 0x6C:
        case 0x6E:
            return VideoCodec::MJPEG;
        default:
            return 0;
    }
}

void ReadVideoEntry(std::string_view name, Bytes content, Mp4Track& track) {
    constexpr std::size_t kFields = 78;
    if (content.size() < kFields) return;
    track.encodeType = CodecOf(kVideo, name);
    track.width = Infra::getBe<std::uint16_t>(&content[24]);
    track.height = Infra::getBe<std::uint16_t>(&content[26]);
    const Bytes boxes = content.subspan(kFields);
    const StreamDescriptor stream = ReadDescriptor(FindInEntry(boxes, "esds"));
    // The object type is more exact than the name: "mp4v" with 0x61 is MPEG-2. For 0 the codec
    // found by name stays.
    if (const int codec = VideoCodecOf(stream.objectType)) track.encodeType = codec;
    const auto readLengthSize = [&](Bytes config, std::size_t at) {
        // The low two bits hold the size less one, so 0xFF gives 3 + 1 = 4. Where the box is
        // missing, the track's default remains.
        if (at < config.size()) track.unitLengthSize = std::size_t{1} + (config[at] & 3);
    };
    if (track.encodeType == VideoCodec::H264High) {
        const Bytes config = FindInEntry(boxes, "avcC");
        track.codecData = ReadAvcConfig(config);
        readLengthSize(config, 4);
    } else if (track.encodeType == VideoCodec::H265) {
        const Bytes config = FindInEntry(boxes, "hvcC");
        track.codecData = ReadHevcConfig(config);
        readLengthSize(config, 21);
    } else {
        track.codecData.assign(stream.config.begin(), stream.config.end());
    }
}

void ReadAudioEntry(std::string_view name, Bytes content, Mp4Track& track) {
    constexpr std::size_t kFields = 28;
    if (content.size() < kFields) return;
    track.encodeType = CodecOf(kAudio, name);
    // The last two characters of such names are a WAVE format tag, high byte first: "ms" followed
    // by 0x00 0x55 is MP3. The casts keep bytes from 0x80 on from turning negative.
    if (track.encodeType == 0 && (name.starts_with("ms") || name.starts_with("TS")))
        track.encodeType =
            CodecOfWaveTag(static_cast<std::uint8_t>(name[2]) << 8 | static_cast<std::uint8_t>(name[3]));
    ByteReader reader(content);
    reader.skip(8);
    const int version = reader.be<std::uint16_t>();
    reader.skip(6);
    track.channels = reader.be<std::uint16_t>();
    track.bitsPerSample = reader.be<std::uint16_t>();
    reader.skip(4);
    // The rate is a fixed-point number with 16 bits on each side. Just the whole part is used,
    // which can't tell more than 65535 Hz.
    track.sampleRate = reader.be<std::uint16_t>();
    reader.skip(2);
    if (version == 1) {
        // At least 1, as CMp4Samples divides by it. Of the four numbers in version 1 the second,
        // bytes of a packet for one channel, is passed over in favour of the third, which covers
        // all channels.
        track.block.samples = std::max(reader.be<std::uint32_t>(), 1u);
        reader.skip(4);
        track.block.bytes = reader.be<std::uint32_t>();
    }
    if (track.encodeType != AudioCodec::AAC) return;
    const StreamDescriptor stream = ReadDescriptor(FindInEntry(content.subspan(kFields), "esds"));
    // "mp4a" may also carry MPEG audio, told by these object types. CMp4Walk::DescribeTrack later
    // looks at the first frame to find the layer.
    if (stream.objectType == 0x69 || stream.objectType == 0x6B) {
        track.encodeType = AudioCodec::MP2;  // or MP3, as its frames tell
    } else if (const auto config = ReadAacConfig(stream.config)) {
        track.codecData.assign(config->plain.begin(), config->plain.end());
        // The configuration goes before the fields of the entry, except where it gives 0.
        if (config->sampleRate > 0) track.sampleRate = config->sampleRate;
        if (config->channels > 0) track.channels = config->channels;
    }
}

}  // namespace

void PutStartCodes(std::vector<std::uint8_t>& sample, std::size_t lengthSize) {
    if (lengthSize == 4) return AvccToAnnexB(sample);
    // A start code has four bytes, so with shorter lengths the units grow and need a new buffer.
    // With a size of 2, 00 03 aa bb cc becomes 00 00 00 01 aa bb cc.
    std::vector<std::uint8_t> whole;
    whole.reserve(sample.size() + 64);
    for (Bytes rest = sample; rest.size() > lengthSize;) {
        std::size_t length = 0;
        for (const std::uint8_t byte : rest.first(lengthSize)) length = length << 8 | byte;
        rest = rest.subspan(lengthSize);
        // A length of 0 ends the sample; whatever follows is dropped.
        if (length == 0) break;
        // The last unit may be cut, as callers also pass just the beginning of a sample.
        const Bytes unit = rest.first(std::min(length, rest.size()));
        whole.insert(whole.end(), {0, 0, 0, 1});
        whole.insert(whole.end(), unit.begin(), unit.end());
        rest = rest.subspan(unit.size());
    }
    // Replaced at the very end, because the loop reads from the old bytes.
    sample = std::move(whole);
}

void ReadMp4SampleEntry(std::string_view name, Bytes content, Mp4Track& track) {
    if (track.type == FrameType::Video) ReadVideoEntry(name, content, track);
    if (track.type == FrameType::Audio) ReadAudioEntry(name, content, track);
}

}  // namespace Quzon::StreamParser
