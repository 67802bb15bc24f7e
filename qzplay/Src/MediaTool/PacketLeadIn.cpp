/*
 * Builds the bytes that have to stand before a key frame of a transport or program stream so that
 * decoding can begin there. Both builders read the packets of the frame, let MissingIn find what
 * these lack of the picture or its headers, and wrap that in packets modelled on the first one of
 * the pictures. Tables of the container go in front where needed. An empty answer means that
 * nothing has to be added or that the packets couldn't be read.
 */
#include "qzplay/Src/MediaTool/PacketLeadIn.h"

#include <algorithm>
#include <array>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSPackets.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSPackets.h"

namespace qzplay {

using namespace Quzon::StreamParser;

namespace {

using Stream = std::vector<std::uint8_t>;

void Append(Stream& to, Bytes bytes) { to.insert(to.end(), bytes.begin(), bytes.end()); }

PacketInput PacketsOf(const SP_FRAME_INFO& key) {
    // A negative length counts as an empty frame.
    return {{key.frame, static_cast<std::size_t>(std::max(key.frameLength, 0))}, 0};
}

// What the packets of the frame lack. `first`: the payload that they begin with.
Stream MissingIn(const SP_FRAME_INFO& key, Bytes first, bool isNext) {
    constexpr std::size_t kEnough = 64;  // to be found again
    // The start of the picture stands in a packet that belongs to what came before. The first
    // bytes of the frame's own packets are looked up in the whole payload, and all before them is
    // missing: found at 300, the first 300 bytes are returned.
    if (isNext && key.sharesPacket) {
        const Bytes payload = payloadOf(key), own = first.first(std::min(first.size(), kEnough));
        return {payload.begin(), std::ranges::search(payload, own).begin()};
    }
    // Where other frames come between, the start of this picture is no use to them, and only
    // headers count.
    if (!key.lacksHeaders) return {};
    CStreamHeaders known;
    known.ReadPayload(key);
    return known.All();
}

// A PES packet with the header of another one.
void AppendPes(Bytes header, Bytes payload, std::size_t length, Stream& to) {
    // `to` may hold packets already, so the length field is found from where this one begins.
    const std::size_t at = to.size();
    Append(to, header);
    Append(to, payload);
    // The copied header tells the length of its old packet. The field is the two bytes before
    // kPesStart.
    Quzon::Infra::putBe(&to[at + kPesStart - 2], static_cast<std::uint16_t>(length));
}

// In packets of the stream to which `next` belongs, which follows them. The last one is filled up.
void AppendPackets(const TSPacket& next, Bytes pes, Stream& to) {
    constexpr std::size_t kHead = 4, kRoom = kTSPacket - kHead;
    constexpr std::uint8_t kBegins = 0x40, kHasPayload = 0x10, kIsFilled = 0x20, kFiller = 0xFF;
    // Rounded up: 400 bytes need three packets with 184 each, and the last holds 32.
    std::size_t left = (pes.size() + kRoom - 1) / kRoom;
    for (std::uint8_t begins = kBegins; left > 0; --left, begins = 0) {
        const Bytes part = pes.first(std::min(pes.size(), kRoom));
        pes = pes.subspan(part.size());
        const std::size_t filled = kRoom - part.size();
        const auto flags = static_cast<std::uint8_t>(kHasPayload | (filled > 0 ? kIsFilled : 0));
        // The counter in the low four bits runs up to `next` without a gap: if that has 5 and
        // three packets are made, they get 2, 3 and 4. A gap would look like lost packets.
        to.insert(to.end(), {next.bytes[0], static_cast<std::uint8_t>(begins | next.pid >> 8),
                             static_cast<std::uint8_t>(next.pid),
                             static_cast<std::uint8_t>(flags | ((next.bytes[3] - left) & 15))});
        // Room left over goes to an adaptation field in front of the payload. Its first byte
        // counts those behind it, so one spare byte is just a 0. For 152 there are the length 151,
        // the flags and 150 fillers.
        if (filled > 0) to.push_back(static_cast<std::uint8_t>(filled - 1));
        if (filled > 1) to.push_back(0);
        if (filled > 2) to.insert(to.end(), filled - 2, kFiller);
        Append(to, part);
    }
}

}  // namespace

std::vector<std::uint8_t> TransportLeadIn(const SP_FRAME_INFO& key, bool isNext) {
    constexpr int kTables = 0;  // the packet with which they begin
    const PacketInput input = PacketsOf(key);
    bool hasTables = false;
    std::size_t at = 0;
    TSPacket first, packet;  // of the pictures: behind the tables, if there are some
    while (NextTSPacket(input, at, packet)) {
        hasTables = hasTables || packet.pid == kTables;
        // Taken anew when the packet id changes, so in the end it is the first packet of the last
        // run of one id.
        if (first.pid != packet.pid) first = packet;
    }
    if (first.payload.empty()) return {};

    // A picture that begins within a PES packet goes on without a header.
    constexpr std::array<std::uint8_t, 9> kPlainHeader{0, 0, 1, PsCode::FirstVideo, 0, 0, 0x80, 0, 0};
    PesHeader header;
    StreamPacket payload;
    const bool hasHeader = first.begins && ReadPayload(first, header, payload);
    // A header that is there is used again, with its time stamps. The plain one has none and no
    // length.
    const Bytes pesHeader = hasHeader ? first.payload.first(header.length) : Bytes(kPlainHeader);
    // The PES header must not be part of what is searched for, as the payload of the key frame
    // doesn't contain it.
    const Stream missing = MissingIn(key, hasHeader ? payload.payload : first.payload, isNext);
    Stream leadIn, pes;
    // Even if the frame has tables, they would stand behind the packets added here, which can't be
    // understood without them.
    if (!hasTables || !missing.empty()) leadIn.assign(key.tables, key.tables + key.tablesLength);
    if (missing.empty()) return leadIn;
    AppendPes(pesHeader, missing, 0, pes);  // the picture may go on in it
    AppendPackets(first, pes, leadIn);
    return leadIn;
}

std::vector<std::uint8_t> ProgramLeadIn(const SP_FRAME_INFO& key, bool isNext) {
    const PacketInput input = PacketsOf(key);
    std::size_t at = 0;
    PSPacket first;
    PesHeader header;
    StreamPacket payload;
    if (!CPSPackets().Next(input, at, first) || !ReadPayload(first, input, header, payload)) return {};
    const Stream missing = MissingIn(key, payload.payload, isNext);
    // Without known tables there is nothing to add, so that counts as having a map.
    const bool hasMap = !first.map.empty() || key.tablesLength == 0;
    if (hasMap && missing.empty()) return {};
    // The headers before the first packet are repeated in front, also when only the map is
    // missing.
    Stream leadIn(first.headers.begin(), first.headers.end());
    if (!hasMap) Append(leadIn, {key.tables, static_cast<std::size_t>(key.tablesLength)});
    const Bytes pesHeader = first.packet.first(header.length);
    // The length field has 16 bits and counts what follows it, the rest of the header included.
    // With a header of 14 bytes, 65527 bytes fit, which gives exactly 65535.
    const std::size_t most = UINT16_MAX + kPesStart - pesHeader.size();
    // Longer data is split over several packets, each with the same header. If only the map is
    // missing, none is made.
    for (Bytes rest = missing; !rest.empty(); rest = rest.subspan(std::min(rest.size(), most))) {
        const Bytes part = rest.first(std::min(rest.size(), most));
        // Unlike in a transport stream, the length can't be left at 0 here: readers need it to
        // find the next packet.
        AppendPes(pesHeader, part, pesHeader.size() + part.size() - kPesStart, leadIn);
    }
    return leadIn;
}

}  // namespace qzplay
