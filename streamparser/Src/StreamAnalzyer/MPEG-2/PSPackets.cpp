/*
 * Cuts a program stream into packets, each with the pack header, system header and map that stand
 * before it. Next walks from element to element, asks LengthOf for the size of each and returns at
 * the first that isn't a header. When an element isn't whole, `at` goes back to the first of the
 * headers, so the caller has to keep the bytes from there and call again with more. FindEnd
 * remembers between calls how far it searched; ReadPayload then splits a packet that was found.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSPackets.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kCode = 4;
constexpr std::size_t kLongestHeaders = 128 * 1024;  // more is damage

// Needs 4 bytes in `code`.
bool IsElement(Bytes code) { return FindStartCode(code.first(3)) == 0 && code[3] >= PsCode::End; }

// The next element at or behind `from`; the end of the data when there is none.
std::size_t FindElement(Bytes data, std::size_t from) {
    for (std::size_t at = FindStartCode(data, from); at + kCode <= data.size();
         at = FindStartCode(data, at + 3))
        if (data[at + 3] >= PsCode::End) return at;
    return data.size();
}

bool IsHeader(int code) {
    return code == PsCode::Pack || code == PsCode::SystemHeader || code == PsCode::Map;
}

// Between packets there may be zeros.
bool IsFollowed(Bytes rest) {
    return rest.size() < kCode || IsElement(rest) || std::ranges::count(rest.first(3), 0) == 3;
}

}  // namespace

bool CPSPackets::Next(const PacketInput& input, std::size_t& at, PSPacket& packet) {
    const Bytes data = input.data;
    std::size_t from = FindElement(data, at);  // of the headers before the packet
    packet = {};
    for (std::size_t next = from;;) {
        if (next + kCode > data.size()) {
            // The last bytes may begin a start code.
            const bool hasHeaders = next > from;
            // Waiting headers are kept whole for the next call. Without them 3 bytes stay: of 100
            // bytes `at` becomes 97, but it never goes back.
            at = input.hasEnded ? data.size()
                 : hasHeaders   ? from
                                : std::max(at, data.size() - std::min(data.size(), kCode - 1));
            return false;
        }
        const Bytes rest = data.subspan(next);
        if (!IsElement(rest) || next - from > kLongestHeaders) {
            // The headers gathered so far are dropped with their map. If they were merely too
            // long, the element found is the one at `next`, and gathering starts anew there.
            from = next = FindElement(data, next);
            packet.map = {};
            continue;
        }
        const int code = rest[3];
        if (code == PsCode::Pack) {
            // A new pack makes earlier headers obsolete, so those of a packet begin with the last
            // pack.
            from = next;
            packet.map = {};
        }
        const std::size_t length =
            LengthOf(rest, input.offset + static_cast<std::int64_t>(next), input.hasEnded);
        if (length == 0) {
            at = from;
            return false;
        }
        const Bytes element = rest.first(length);
        if (code == PsCode::Map) packet.map = element;
        next += length;
        if (IsHeader(code)) continue;
        if (code == PsCode::End) {
            from = next;
            continue;
        }
        packet.id = code;
        // `next` is already behind the packet, so its length is taken off again.
        packet.headers = data.subspan(from, next - length - from);
        packet.packet = element;
        at = next;
        return true;
    }
}

std::size_t CPSPackets::LengthOf(Bytes data, std::int64_t offset, bool ended) {
    constexpr std::size_t kMpeg1Pack = 12, kPack = 14;
    const auto whole = [&](std::size_t length) {
        // 0 asks for more input; at the end of the stream, what is there has to do.
        return data.size() >= length ? length : ended ? data.size() : 0;
    };
    if (data[3] == PsCode::End) return kCode;
    if (data[3] == PsCode::Pack) {
        if (data.size() <= kCode) return whole(kPack);
        if (data[4] >> 6 != 1) return whole(data[4] >> 4 == 2 ? kMpeg1Pack : kCode);
        // The low 3 bits of byte 13 count stuffing bytes: 0xFE there means 6, so 20 in all.
        return data.size() < kPack ? whole(kPack) : whole(kPack + (data[kPack - 1] & 7));
    }
    if (data.size() < kPesStart) return whole(kPesStart);
    const std::size_t length = Infra::getBe<std::uint16_t>(&data[4]);
    // Video packets may leave their length at 0: they run to the next element.
    if (length == 0 && PsCode::IsVideo(data[3])) return FindEnd(data, offset, ended);
    const std::size_t end = kPesStart + length;
    // The 4 bytes behind are needed to prove the length: with 100 written, the end is 106 and 110
    // bytes have to be there.
    if (!ended && data.size() < end + kCode) return 0;
    if (end <= data.size() && IsFollowed(data.subspan(end))) return end;
    // The length wasn't confirmed. An element inside cuts the packet short, say at 600 of 1000;
    // without one the written length holds, as far as there is data.
    const std::size_t inside = FindElement(data.first(std::min(end, data.size())), kPesStart);
    return std::min(inside, std::min(end, data.size()));
}

std::size_t CPSPackets::FindEnd(Bytes data, std::int64_t offset, bool ended) {
    // Another packet than last time: the search starts behind its start code and length.
    if (open_ != offset) {
        open_ = offset;
        searched_ = offset + static_cast<std::int64_t>(kPesStart);
    }
    const std::size_t end = FindElement(data, static_cast<std::size_t>(searched_ - offset));
    // Beyond kLargestFrame the packet is closed with what has come, so that waiting has a limit.
    if (end < data.size() || ended || data.size() > kLargestFrame) return end;
    // The next search starts 3 bytes before the end, where a start code may have been cut in two.
    searched_ = std::max(searched_, offset + static_cast<std::int64_t>(data.size() - (kCode - 1)));
    return 0;
}

bool ReadPayload(const PSPacket& packet, const PacketInput& input, PesHeader& header, StreamPacket& payload) {
    const auto found = ReadPesHeader(packet.packet);
    // A packet that is all header has no payload to give.
    if (!found || found->length >= packet.packet.size()) return false;
    header = *found;
    const auto offsetOf = [&](const std::uint8_t* at) { return input.offset + (at - input.data.data()); };
    payload.headers = packet.headers;
    payload.packet = packet.packet;
    // The headers stand directly before the packet, so their size leads back to the first.
    payload.position = offsetOf(packet.packet.data()) - static_cast<std::int64_t>(packet.headers.size());
    payload.payload = packet.packet.subspan(header.length);
    payload.payloadPosition = offsetOf(payload.payload.data());
    // Points to the caller's `header`, which has to live as long as `payload` is used.
    payload.begins = &header;
    payload.pesLength = payload.payload.size();
    payload.followsMap = !packet.map.empty();
    return true;
}

}  // namespace Quzon::StreamParser
