/*
 * Finds the packets of a transport stream and reads what they carry. NextTSPacket goes by the sync
 * byte and steps over damage and arrival times; ReadPayload then takes out the piece of an
 * elementary stream, while SectionOf and ReadTSProgram read the tables. CTSTables keeps the latest
 * program list and the raw table packets since, which GoWith puts before a packet. Packets and
 * payloads are views into the input or into kept_, so they hold while those stay unchanged.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSPackets.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

// Begins a packet but can also stand within one, so a match counts for more when another follows
// one packet on.
constexpr std::uint8_t kSync = 0x47;
constexpr std::size_t kArrival = 4;  // cameras put the time before each packet
// Stands at the end of a section and is part of its length, so it must be taken off before the
// entries are read.
constexpr std::size_t kChecksum = 4;
enum : int { kProgramList = 0, kProgram = 2 };  // table ids

// Gives the size of the data where there is none, also for a start behind the end.
std::size_t FindSync(Bytes data, std::size_t from) {
    if (from < data.size() && data[from] == kSync) return from;  // as nearly always
    const void* found = from < data.size() ? std::memchr(&data[from], kSync, data.size() - from) : nullptr;
    return found ? static_cast<std::size_t>(static_cast<const std::uint8_t*>(found) - data.data())
                 : data.size();
}

// Where a packet is followed by no other, it lacks bytes: another one begins within it.
std::size_t FindNext(Bytes data, std::size_t at) {
    const std::size_t end = std::min(at + kTSPacket, data.size());
    // Where 8 bytes are lost, the next packet begins 180 behind this one and has its follower at
    // 368. Without a follower in the data nothing is proved, and `at` comes back as the sign for
    // none.
    for (std::size_t next = FindSync(data, at + 1); next < end; next = FindSync(data, next + 1))
        if (next + kTSPacket < data.size() && data[next + kTSPacket] == kSync) return next;
    return at;
}

// Whether what begins here is the time before the next packet, and goes on like that.
bool IsArrival(Bytes data, std::size_t at) {
    // With `at` at 188, the sync byte must be at 192 and the next at 384. Where the data ends
    // before that, the first is enough.
    const std::size_t packet = at + kArrival, next = packet + kTSPacket + kArrival;
    return packet < data.size() && data[packet] == kSync && (next >= data.size() || data[next] == kSync);
}

void ReadPacket(TSPacket& packet) {
    const Bytes bytes = packet.bytes;
    packet.pid = Infra::getBe<std::uint16_t>(&bytes[1]) & 0x1FFF;
    packet.begins = (bytes[1] & 0x40) != 0;
    // The caller may use one TSPacket again and again, so the payload of the last one must go.
    packet.payload = {};
    const bool isReadable = (bytes[1] & 0x80) == 0 && (bytes[3] & 0xC0) == 0;  // sound and not scrambled
    // With the bit 0x20 an adaptation field comes first, and byte 4 has its length: 7 puts the
    // payload at 12. A field that fills the packet leaves no payload.
    const std::size_t header = bytes[3] & 0x20 ? 5 + std::size_t{bytes[4]} : 4;
    if (isReadable && (bytes[3] & 0x10) && header < bytes.size()) packet.payload = bytes.subspan(header);
}

// The part of a table behind its fixed fields. Tables of more than a packet are read as far as that goes.
Bytes EntriesOf(Bytes section, int table, std::size_t fixed) {
    if (section.size() < fixed || section[0] != table) return {};
    // The length counts from byte 3: 13 gives an end of 16, and without the checksum 12, which
    // leaves one entry of 4 bytes behind 8 fixed ones.
    const std::size_t end = 3 + (Infra::getBe<std::uint16_t>(&section[1]) & 0xFFF);
    if (end < fixed + kChecksum) return {};
    return section.first(std::min(end - kChecksum, section.size())).subspan(fixed);
}

std::vector<TSProgramPlace> ReadProgramList(Bytes section) {
    constexpr std::size_t kFixed = 8, kEntry = 4;
    std::vector<TSProgramPlace> programs;
    for (Bytes rest = EntriesOf(section, kProgramList, kFixed); rest.size() >= kEntry;
         rest = rest.subspan(kEntry)) {
        const int number = Infra::getBe<std::uint16_t>(&rest[0]);
        // Number 0 stands for the network information and is no programme.
        if (number != 0) programs.push_back({number, Infra::getBe<std::uint16_t>(&rest[2]) & 0x1FFF});
    }
    return programs;
}

// A long list comes in several sections, each of which has some of the programmes.
bool IsWholeList(Bytes section) {
    // Holds the number of the last section, counted from 0, so 0 means that this one is the whole
    // list.
    constexpr std::size_t kLastSection = 7;
    return section.size() > kLastSection && section[kLastSection] == 0;
}

// Whether the descriptors of a program say that it keeps to the format of video discs. Camcorders write it.
bool IsDiscProgram(Bytes descriptors) {
    constexpr std::string_view kFormat = "HDMV";
    constexpr std::uint8_t kRegistration = 5;
    Infra::ByteReader reader(descriptors);
    while (reader.left() > 0) {
        const std::uint8_t tag = reader.u8();
        const Bytes content = reader.take(reader.u8());
        // Bytes behind the four letters don't matter, as a registration may have more of them.
        if (tag == kRegistration && content.size() >= kFormat.size() &&
            std::ranges::equal(content.first(kFormat.size()), kFormat))
            return true;
    }
    return false;
}

// Subtitles and menus there. Recorders have sound by these numbers.
constexpr bool IsDiscText(int streamType) { return streamType >= 0x90 && streamType <= 0x92; }

}  // namespace

bool NextTSPacket(const PacketInput& input, std::size_t& at, TSPacket& packet) {
    const Bytes data = input.data;
    for (;;) {
        at = FindSync(data, at);
        const std::size_t end = at + kTSPacket;
        std::size_t behind = end;
        // A packet that ends with the data waits for more input, as the byte behind it tells
        // whether it is whole. At the end of the input it is taken as it is.
        if (end > data.size() || (end == data.size() && !input.hasEnded)) break;
        if (end < data.size() && data[end] != kSync) {
            // IsArrival looks at a byte this far behind. With less data it would say yes for want
            // of proof, so the decision waits.
            if (!input.hasEnded && data.size() <= end + kArrival + kTSPacket + kArrival) break;
            if (IsArrival(data, end)) {
                behind += kArrival;
            } else if (const std::size_t next = FindNext(data, at); next != at) {
                // The packet here is short and is left out; the search goes on with the one that
                // begins within it. If none is found there, this one is handed out although no
                // sync byte follows.
                at = next;
                continue;
            }
        }
        packet.bytes = data.subspan(at, kTSPacket);
        packet.position = input.offset + static_cast<std::int64_t>(at);
        ReadPacket(packet);
        at = behind;
        return true;
    }
    // What is left can't become a packet any more. Before the end, `at` stays where the next call
    // has to start.
    if (input.hasEnded) at = data.size();
    return false;
}

Bytes SectionOf(const TSPacket& packet) {
    if (!packet.begins || packet.payload.empty()) return {};
    // The first byte tells how much of an older section comes before the new one: 0 means that it
    // begins right behind this byte. A packet in which no section begins gives nothing.
    const std::size_t start = 1 + std::size_t{packet.payload[0]};
    return start < packet.payload.size() ? packet.payload.subspan(start) : Bytes();
}

bool ReadPayload(const TSPacket& packet, PesHeader& header, StreamPacket& payload) {
    payload.packet = packet.bytes;
    payload.payload = packet.payload;
    payload.position = packet.position;
    if (packet.begins) {
        const auto found = ReadPesHeader(packet.payload);
        if (!found || FindStartCode(packet.payload.first(3)) != 0) return false;
        header = *found;
        // Points at the caller's header, which must live as long as the payload is used.
        payload.begins = &header;
        payload.payload = packet.payload.subspan(header.length);
        // The field counts what follows kPesStart, the rest of the header included. Where it is 0,
        // length isn't above that of the header, and pesLength becomes 0 for not told.
        const std::size_t length = kPesStart + Infra::getBe<std::uint16_t>(&packet.payload[4]);
        payload.pesLength = length > header.length ? length - header.length : 0;
        constexpr std::size_t kCode = 3;
        // A start code of three bytes right at the front may have had a fourth before it, in the
        // packet before. It matters where there is a time to give.
        payload.takesZeroBefore = header.times && payload.payload.size() >= kCode &&
                                  FindStartCode(payload.payload.first(kCode)) == 0;
    }
    // The payload is the end of the packet, so its place is counted from there.
    payload.payloadPosition =
        packet.position + static_cast<std::int64_t>(packet.bytes.size() - payload.payload.size());
    return true;
}

bool CTSTables::Add(const TSPacket& packet) {
    constexpr int kProgramListPid = 0;
    if (packet.pid == kProgramListPid) {
        programs_ = ReadProgramList(SectionOf(packet));
        isWholeList_ = IsWholeList(SectionOf(packet));
        // A new list makes the older tables void, and position_ becomes the place of the new one,
        // from where the kept packets count.
        kept_.clear();
        position_ = packet.position;
    } else if (std::ranges::count(programs_, packet.pid, &TSProgramPlace::mapPid) == 0) {
        return false;
    }
    const bool isListed = packet.pid == kProgramListPid || !kept_.empty();
    // Packets that go on with a map have its pid and are kept too. The limit is asked before the
    // packet goes in, so the last one may pass it.
    if (isListed && kept_.size() < kMost) kept_.insert(kept_.end(), packet.bytes.begin(), packet.bytes.end());
    return true;
}

bool CTSTables::Lists(int program) const {
    // While the list isn't known as a whole, a programme missing from it may be in another
    // section, so the answer is yes.
    return !isWholeList_ || std::ranges::count(programs_, program, &TSProgramPlace::number) > 0;
}

void CTSTables::GoWith(StreamPacket& packet) const {
    if (kept_.empty()) return;
    // A view of kept_, which the next table changes, so the packet must be used before that.
    packet.headers = kept_;
    packet.position = position_;
}

std::optional<TSProgram> ReadTSProgram(Bytes section) {
    constexpr std::size_t kFixed = 12, kEntry = 5, kTime = 8;
    Bytes rest = EntriesOf(section, kProgram, kFixed);
    const std::size_t info = section.size() >= kFixed ? Infra::getBe<std::uint16_t>(&section[10]) & 0xFFF : 0;
    // Also keeps first(info) and subspan(info) below within the data.
    if (rest.empty() || info > rest.size()) return std::nullopt;
    TSProgram program;
    program.number = Infra::getBe<std::uint16_t>(&section[3]);
    // A first descriptor with tag 0xFF and 6 bytes is read as the date, with the year counted from
    // 2000: 24 gives 2024.
    if (info >= kTime && rest[0] == 0xFF && rest[1] == 6)
        program.time = SP_TIME{2000 + rest[2], rest[3], rest[4], rest[5], rest[6], rest[7], 0};
    const bool isDisc = IsDiscProgram(rest.first(info));
    rest = rest.subspan(info);
    while (rest.size() >= kEntry) {
        if (!isDisc || !IsDiscText(rest[0]))
            program.streams.push_back({Infra::getBe<std::uint16_t>(&rest[1]) & 0x1FFF, rest[0]});
        // Descriptors of the stream follow its 5 bytes: 6 bytes of them make an entry of 11. One
        // that runs over the end is cut there and ends the loop.
        const std::size_t entry = kEntry + (Infra::getBe<std::uint16_t>(&rest[3]) & 0xFFF);
        rest = rest.subspan(std::min(entry, rest.size()));
    }
    return program;
}

}  // namespace Quzon::StreamParser
