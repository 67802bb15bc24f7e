/*
 * Reads the header of one packet and tells where its payload begins, which time stamps it has and
 * whether a marker byte follows them. The two top bits behind the length field decide between the
 * MPEG-2 layout and the older MPEG-1 one. Lengths are checked before the bytes they cover are
 * read.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PESParser.h"

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kTimeStamp = 5;

// The marker bits between the parts aren't tested: some recorders leave them out.
std::int64_t ReadTimeStamp(Bytes at) {
    // The 33 bits come in parts of 3, 15 and 15: 21 00 05 BF 21 gives 0, 2 << 15 and 24464,
    // together 90000 or one second.
    return std::int64_t{at[0] >> 1 & 7} << 30 | std::int64_t{Infra::getBe<std::uint16_t>(&at[1]) >> 1} << 15 |
           Infra::getBe<std::uint16_t>(&at[3]) >> 1;
}

PesTimes ReadTimes(Bytes at, bool hasDecoding) {
    const std::int64_t display = ReadTimeStamp(at);
    return {display, hasDecoding ? ReadTimeStamp(at.subspan(kTimeStamp)) : display};
}

std::optional<PesHeader> ReadMpeg1Header(Bytes packet) {
    constexpr std::size_t kMostStuffing = 16;
    PesHeader header;
    std::size_t at = kPesStart;
    while (at < packet.size() && packet[at] == 0xFF && at < kPesStart + kMostStuffing) ++at;
    if (at < packet.size() && packet[at] >> 6 == 1) at += 2;  // size of the decoder's buffer
    // Skipping the buffer size may have led past the end.
    if (at >= packet.size()) return std::nullopt;
    const int kind = packet[at] >> 4;
    const bool hasStamp = kind == 2 || kind == 3;
    header.length = at + (kind == 3 ? 2 * kTimeStamp : kind == 2 ? kTimeStamp : 1);
    if (header.length > packet.size()) return std::nullopt;
    if (hasStamp) header.times = ReadTimes(packet.subspan(at), kind == 3);
    return header;
}

}  // namespace

std::optional<PesHeader> ReadPesHeader(Bytes packet) {
    constexpr std::size_t kFixed = 9;
    if (packet.size() <= kPesStart) return std::nullopt;
    if (packet[6] >> 6 != 2) return ReadMpeg1Header(packet);
    if (packet.size() < kFixed || packet.size() < kFixed + packet[8]) return std::nullopt;
    const std::size_t optional = packet[8];
    const int stamps = packet[7] >> 6;  // 2: of display, 3: of decoding as well, 1: forbidden
    PesHeader header;
    header.length = kFixed + optional;
    header.hasPriority = (packet[6] & 8) != 0;
    const std::size_t stampBytes = stamps >= 2 ? (stamps - 1) * kTimeStamp : 0;
    // A header that announces both stamps but has room for one still gives its display time, which
    // then serves for decoding too.
    if (stamps >= 2 && optional >= kTimeStamp)
        header.times = ReadTimes(packet.subspan(kFixed), stamps == 3 && optional >= stampBytes);
    // The last optional byte counts if there are more than the stamps need: with one stamp and 6
    // bytes, a last byte of 0xFE gives 0x82, so this packet isn't the first.
    if (stamps != 1 && optional > stampBytes)
        header.marker = PesMarker::Exists | (packet[header.length - 1] & 3);
    return header;
}

}  // namespace Quzon::StreamParser
