/*
 * Interprets the bytes of single tags and keeps no state between them. ReadFlvTag judges a head,
 * ReadFlvPicture and ReadFlvSound split the data into codec, flags and body, and the body then
 * goes to FlvHeader or FlvPayload, depending on isHeader. The caller holds the result of FlvHeader
 * and passes it in with each later payload.
 */
#include "streamparser/Src/StreamAnalzyer/FLV/FlvTag.h"

#include <algorithm>

#include "infra/Records/FrameRecord.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kLengthSize = 4;

std::uint32_t Read24(const std::uint8_t* at) { return std::uint32_t{at[0]} << 16 | at[1] << 8 | at[2]; }

int SoundCodecOf(int format, bool has16Bits) {
    switch (format) {
        case 0:
        case 3:
            return has16Bits ? AudioCodec::PCM16Other : AudioCodec::PCM8;
        case 7:
            return AudioCodec::G711a;
        case 8:
            return AudioCodec::G711uOther;
        case 10:
            return AudioCodec::AAC;
        default:
            // The format is not known.
            return 0;
    }
}

// Type and time of a packet stand before its data; without them it has no more than its codec.
void ReadPacket(Bytes data, FlvBody& body) {
    constexpr std::size_t kHead = 5;
    enum : int { kHeader = 0, kFrame = 1 };
    // Needs at least one byte behind the five. Other packet types, such as the end of a sequence,
    // leave the body empty, so no frame comes of them.
    if (data.size() <= kHead || data[1] > kFrame) return;
    // The offset has 24 bits and a sign. Moved to the top and back, the sign fills the upper byte:
    // FF FF D8 becomes -40.
    const auto shift = static_cast<std::int32_t>(Read24(&data[2]) << 8);
    body.isHeader = data[1] == kHeader;
    body.composition = shift >> 8;
    body.data = data.subspan(kHead);
}

// Whether the lengths lead from unit to unit up to the end; `hasSets`: some are parameter sets.
bool HasUnits(Bytes data, bool& hasSets) {
    hasSets = false;
    while (!data.empty()) {
        if (data.size() <= kLengthSize) return false;
        const std::size_t length = Infra::getBe<std::uint32_t>(data.data());
        data = data.subspan(kLengthSize);
        // Also ensures that the unit has a first byte to take its type from. 00 00 00 02 67 42 is
        // one unit of two bytes, and 0x67 & 0x1F = 7 makes it a sequence parameter set.
        if (length == 0 || length > data.size()) return false;
        const int type = data[0] & 0x1F;
        hasSets = hasSets || type == H264Unit::Sps || type == H264Unit::Pps;
        data = data.subspan(length);
    }
    return true;
}

}  // namespace

std::optional<FlvTag> ReadFlvTag(Bytes data) {
    // The time's highest byte stands behind its lower three: 00 00 10 01 is 0x01000010.
    const FlvTag tag{data[0], Read24(&data[4]) | std::uint32_t{data[7]} << 24, Read24(&data[1])};
    const bool isKnown =
        tag.type == FlvTagType::Sound || tag.type == FlvTagType::Picture || tag.type == FlvTagType::Script;
    // ParseData tries this at any offset, so chance matches must be few. The usual file header
    // ends in a 9 followed by four zero bytes: that looks like a picture tag, but its length of 0
    // rules it out.
    if (!isKnown || tag.length == 0 || Read24(&data[8]) != 0) return std::nullopt;
    return tag;
}

FlvBody ReadFlvPicture(Bytes data) {
    enum : int { kSorenson = 2, kAvc = 7, kMpeg4 = 9 };
    enum : int { kKey = 1, kCommand = 5 };
    FlvBody body;
    // The upper half of the byte is the kind, the lower the codec: 0x17 is a key frame in H.264,
    // 0x27 one that is not.
    const int kind = data[0] >> 4;
    if (kind == kCommand) return body;
    body.isKey = kind == kKey;
    switch (data[0] & 15) {
        case kSorenson:
            body.encodeType = VideoCodec::FLV1;
            body.data = data.subspan(1);
            break;
        case kAvc:
            body.encodeType = VideoCodec::H264High;
            body.hasUnits = true;
            ReadPacket(data, body);
            break;
        case kMpeg4:
            body.encodeType = VideoCodec::MPEG4;
            body.data = data.subspan(1);
            break;
        default:
            break;
    }
    return body;
}

FlvBody ReadFlvSound(Bytes data) {
    FlvBody body;
    // Unlike a picture, sound of an unknown format keeps its data and goes out with codec 0.
    body.encodeType = SoundCodecOf(data[0] >> 4, data[0] & 2);
    body.data = data.subspan(1);
    if (body.encodeType != AudioCodec::AAC || body.data.empty()) return body;
    // AAC has a second byte in front: 0 marks the configuration, anything else a frame.
    body.isHeader = body.data[0] == 0;
    body.data = body.data.subspan(1);
    return body;
}

std::vector<std::uint8_t> FlvHeader(const FlvBody& body) {
    if (body.hasUnits) return ReadAvcConfig(body.data);
    const auto config = ReadAacConfig(body.data);
    return config ? std::vector(config->plain.begin(), config->plain.end()) : std::vector<std::uint8_t>();
}

Bytes FlvPayload(const FlvBody& body, Bytes header, std::vector<std::uint8_t>& own) {
    if (body.encodeType == AudioCodec::AAC) {
        if (IsAdtsHeader(body.data)) return body.data;  // some writers leave it there
        own = WithAdtsHeader(header, body.data);
        // Without a usable configuration the bare AAC data goes out.
        return own.empty() ? body.data : Bytes(own);
    }
    if (!body.hasUnits) return body.data;
    const Bytes first = body.data.first(std::min(body.data.size(), kLengthSize));
    bool hasSets = false;
    // A length of 1 is taken for the start code 00 00 00 01. A three-byte start code makes an
    // impossible chain of lengths in most cases and is then found here; without either the body
    // counts as damaged.
    if (Infra::ByteReader(first).be<std::uint32_t>() == 1 || !HasUnits(body.data, hasSets))
        return FindStartCode(first) < first.size() ? body.data : Bytes();  // some writers keep start codes
    // Only a key frame that lacks parameter sets gets the held ones in front.
    if (!body.isKey || hasSets) header = {};
    own.clear();
    own.reserve(header.size() + body.data.size());
    own.assign(header.begin(), header.end());
    own.insert(own.end(), body.data.begin(), body.data.end());
    // The header already has start codes, so only the units behind it are converted. This works in
    // place, as a length and a start code both take four bytes.
    AvccToAnnexB(std::span(own).subspan(header.size()));
    return own;
}

}  // namespace Quzon::StreamParser
