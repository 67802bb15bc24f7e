/*
 * Cuts frames into transport stream packets of 188 bytes and puts the tables that describe the
 * stream between them. PutPicture and PutSound note the codec, write tables where they are due,
 * build the PES header in pes_ and leave the rest to PutPes. All packets gather in out_, which the
 * base class delivers. The flavour of the container decides on codecs, ids and whether the clock
 * goes with the first packet of each frame or in packets of its own, which CountPacket inserts.
 */
#include "streampackage/Src/tspacket/TsPacket.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "infra/Utils/Checksum.h"

namespace Quzon::StreamPackage {

// One row for each kind of container. The spans point into the constant lists below and own
// nothing.
struct TsFlavour {
    int container;
    std::span<const int> video, audio;
    std::uint8_t soundId, soundFlags;
    std::array<std::uint16_t, 5> pids;  // in the order of CTsPacket::Pid
    bool hasClockPackets = false;       // the clock has packets of its own
};

namespace {

constexpr std::size_t kPacket = 188;
// 900 ticks are 10 ms.
constexpr std::int64_t kAhead = 900;  // the clock, of decoding
// The length field of 16 bits also counts 8 bytes of header: three fixed ones and five for the
// display time.
constexpr std::size_t kLongestSound = UINT16_MAX - 8;
constexpr std::uint32_t kSoundsPerTable = 10;
constexpr std::uint64_t kPacketsPerClock = 100;
constexpr std::uint8_t kAac = 0x0F;  // such a map always names it
constexpr std::uint8_t kVideoId = 0xE0, kAligned = 0x84, kHasClock = 0x10;

// Without MPEG-4 the list ends one earlier.
constexpr int kVideo[] = {VideoCodec::H264,     VideoCodec::H265,      VideoCodec::MPEG2,
                          VideoCodec::H264High, VideoCodec::H264Other, VideoCodec::MPEG4};
constexpr int kAudio[] = {AudioCodec::AAC, AudioCodec::MP2, AudioCodec::G711a, AudioCodec::G711uOther};
constexpr std::array<std::uint16_t, 5> kPids{0x00, 0x10, 0x12, 0x13, 0x12};

// The first row also serves containers that aren't listed, so it has to stay the general one.
constexpr TsFlavour kFlavours[] = {
    {SGContainer::TS, kVideo, std::span(kAudio).first(2), 0xC0, kAligned, kPids},
    {SGContainer::CdjfTS, kVideo, kAudio, 0xC0, kAligned, kPids},
    {SGContainer::QzTS, kVideo, kAudio, 0xBD, 0x80, kPids},
    {SGContainer::TzdzTS,
     std::span(kVideo).first(5),
     std::span(kAudio).first(1),
     0xC0,
     kAligned,
     {0x00, 0x20, 0x21, 0x22, 0x23},
     true},
};

const TsFlavour& FlavourOf(int container) {
    const auto* const found = std::ranges::find(kFlavours, container, &TsFlavour::container);
    return found == std::end(kFlavours) ? kFlavours[0] : *found;
}

}  // namespace

CTsPacket::CTsPacket(const SGCallbacks& callbacks, int container)
    : CPesPackage(callbacks), flavour_(FlavourOf(container)) {
    // Set before sound comes, so the map needs no new version when it does.
    if (flavour_.hasClockPackets) audioType_ = kAac;
}

std::span<const int> CTsPacket::VideoTypes() const { return flavour_.video; }
std::span<const int> CTsPacket::AudioTypes() const { return flavour_.audio; }

bool CTsPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    if (frame.type != FrameType::Video && frame.type != FrameType::Audio) return false;
    return std::ranges::count(frame.type == FrameType::Video ? flavour_.video : flavour_.audio,
                              frame.encodeType) > 0;
}

// Writes nothing. Codecs known beforehand let the first map name both streams; those the flavour
// doesn't support leave the types as they are. Without a header the types come from the frames.
int CTsPacket::WriteHeader(const SGHeaderInfo* header) {
    if (!header) return SGResult::Ok;
    SGFrameInfo format;
    format.type = FrameType::Video;
    format.encodeType = header->videoEncodeType;
    if (IsFrameSupported(format)) videoType_ = StreamTypeOf(format);
    format.type = FrameType::Audio;
    format.encodeType = header->audioEncodeType;
    if (IsFrameSupported(format)) audioType_ = StreamTypeOf(format);
    start_ = header->startTime;
    return SGResult::Ok;
}

std::int64_t CTsPacket::StartTime(const SGFrameInfo& frame) const {
    // Milliseconds become ticks: 2000 give 180'000. A negative start means that the first frame's
    // stamp is taken, widened first because the product can exceed 32 bits.
    return (start_ >= 0 ? start_ : std::int64_t{frame.timeStamp}) * 90;
}

bool CTsPacket::TakesTables(const SGFrameInfo& picture) const {
    if (isKeySubType(picture.subType)) return true;
    // At 25 pictures a second every third one brings tables, which is every 120 ms; below 11 each
    // one does.
    return flavour_.hasClockPackets && pictures_ % (frameRate_ < 11 ? 1 : frameRate_ < 20 ? 2 : 3) == 0;
}

bool CTsPacket::PutPicture(const SGFrameInfo& frame, const Times& times) {
    videoType_ = StreamTypeOf(frame);
    if (frame.frameRate != 0) frameRate_ = frame.frameRate;
    if (TakesTables(frame)) PutTables();
    ++pictures_;

    const Bytes payload = payloadOf(frame);
    constexpr std::array<std::uint8_t, 4> kStartCode{0, 0, 0, 1};
    constexpr std::array<std::uint8_t, 6> kDelimiter{0, 0, 0, 1, 9, 0xF0};
    // An H.264 picture in a transport stream is to begin with an access unit delimiter, type 9.
    // One that begins with 0x67 has type 0x67 & 0x1F = 7 and gets one put before it. The size is
    // checked first, as payload[4] is read.
    const bool lacksDelimiter = isH264(frame.encodeType) && payload.size() > 4 &&
                                std::ranges::equal(payload.first(4), kStartCode) && (payload[4] & 0x1F) != 9;
    const std::size_t added = lacksDelimiter ? kDelimiter.size() : 0;
    pes_.Clear();
    // The delimiter counts as payload in the length field, though it travels behind the header in
    // pes_. So the picture needn't be copied to put it in front.
    PesHead{.id = kVideoId, .flags = kAligned, .display = times.display, .decoding = times.decoding}.Write(
        added + payload.size(), pes_);
    if (lacksDelimiter) pes_.Add(kDelimiter);
    PutPes(Video, payload, times.decoding);
    return true;
}

bool CTsPacket::PutSound(const SGFrameInfo& frame, const Times& times) {
    const Bytes payload = payloadOf(frame);
    if (payload.size() > kLongestSound) return false;
    audioType_ = StreamTypeOf(frame);
    // Sound without pictures has no key frames to bring the tables, so it brings them itself,
    // beginning with its first frame.
    if (flavour_.hasClockPackets || sounds_ % kSoundsPerTable == 0) PutTables();
    ++sounds_;
    pes_.Clear();
    PesHead{.id = flavour_.soundId, .flags = flavour_.soundFlags, .display = times.display}.Write(
        payload.size(), pes_);
    PutPes(Sound, payload, times.decoding);
    return true;
}

void CTsPacket::PutPacketHead(Pid pid, bool begins) {
    const std::uint16_t id = flavour_.pids[pid];
    // The id has 13 bits, the upper five beside the flag for a beginning: 0x21 gives 47 40 21.
    out_.Put({0x47, static_cast<std::uint8_t>((begins ? 0x40 : 0) | id >> 8), static_cast<std::uint8_t>(id)});
}

void CTsPacket::PutTables() {
    section_.Clear();
    // 13 bytes follow the length: five of header, four for the only program and four of checksum.
    section_.Put({0x00, 0xB0, 13, 0, 1, 0xC1, 0, 0, 0, 1});
    section_.Put({static_cast<std::uint16_t>(0xE000 | flavour_.pids[Map])});
    PutTable(List, section_.Bytes());

    const int types = videoType_ << 8 | audioType_;
    // A new version tells receivers to read the map again. It has five bits, so 0 follows 31.
    if (mapTypes_ != 0 && types != mapTypes_) mapVersion_ = (mapVersion_ + 1) % 32;
    mapTypes_ = types;
    constexpr std::uint16_t kNoClock = 0xFFFF;
    // The map names the packets that carry the clock. Without pictures and without clock packets
    // these are the sound's.
    const std::uint16_t clock = videoType_ != 0            ? 0xE000 | flavour_.pids[Clock]
                                : flavour_.hasClockPackets ? kNoClock
                                                           : 0xE000 | flavour_.pids[Sound];
    const int entries = (videoType_ != 0) + (audioType_ != 0);
    section_.Clear();
    // Nine fixed bytes, four of checksum and five for each stream: 23 with both.
    section_.Put({0x02, 0xB0, static_cast<std::uint8_t>(13 + 5 * entries), 0, 1,
                  static_cast<std::uint8_t>(0xC1 | mapVersion_ << 1), 0, 0});
    section_.Put({clock});
    section_.Put({0xF0, 0});
    const auto putEntry = [&](std::uint8_t type, Pid pid) {
        if (type == 0) return;
        section_.Put({type});
        section_.Put({static_cast<std::uint16_t>(0xE000 | flavour_.pids[pid])});
        section_.Put({0xF0, 0});
    };
    putEntry(videoType_, Video);
    putEntry(audioType_, Sound);
    PutTable(Map, section_.Bytes());
}

void CTsPacket::PutTable(Pid pid, Bytes section) {
    // Taken before the head is written, so that stuffing fills exactly one packet. Head, section
    // and checksum must fit into it.
    const std::size_t end = out_.Length() + kPacket;
    PutPacketHead(pid, true);
    // Each id has its own counter of four bits, by which receivers notice lost packets. The 0 says
    // that the section begins right behind it.
    out_.Put({static_cast<std::uint8_t>(0x10 | (counters_[pid]++ & 15)), 0});
    out_.Add(section);
    out_.Put({Infra::crc32Mpeg2(section)});
    out_.Fill(end - out_.Length(), kStuffing);
    CountPacket();
}

// A last packet that isn't full gets a longer adaptation field.
void CTsPacket::PutPes(Pid pid, Bytes payload, std::int64_t decoding) {
    constexpr std::size_t kHead = 6, kClockField = 6;  // up to the flags of the adaptation field
    const std::int64_t from = std::exchange(lastDecoding_, decoding);
    // A view into pes_, which must not change before the loop ends.
    Bytes head = pes_.Bytes();
    const std::size_t whole = head.size() + payload.size();
    while (!head.empty() || !payload.empty()) {
        const std::size_t left = head.size() + payload.size();
        const bool isFirst = left == whole, hasClock = isFirst && !flavour_.hasClockPackets;
        // Leaves 182 bytes, or 176 beside a clock.
        const std::size_t room = kPacket - kHead - (hasClock ? kClockField : 0);
        std::size_t taken = std::min(left, room);
        PutPacketHead(pid, isFirst);
        // Each packet has an adaptation field, if only for its flags. With 100 bytes left its
        // length is 188 - 5 - 100 = 83: the flags and 82 bytes of stuffing.
        out_.Put({static_cast<std::uint8_t>(0x30 | (counters_[pid]++ & 15)),
                  static_cast<std::uint8_t>(kPacket - 5 - taken),
                  static_cast<std::uint8_t>(hasClock ? kHasClock : 0)});
        if (hasClock) PutClock(decoding);
        out_.Fill(room - taken, kStuffing);
        for (Bytes* part : {&head, &payload}) {
            const std::size_t length = std::min(part->size(), taken);
            out_.Add(part->first(length));
            *part = part->subspan(length);
            taken -= length;
        }
        // A large picture takes its time to arrive.
        const auto there = static_cast<std::int64_t>(whole - head.size() - payload.size());
        // Time passes with the share of bytes written: from 9000 to 12'600, half of the frame
        // gives 10'800.
        const std::int64_t passed =
            from < 0 ? 0 : (decoding - from) * there / static_cast<std::int64_t>(whole);
        // Sound and pictures take turns and their times can overlap, but the clock must not go
        // back.
        time_ = std::max(time_, (from < 0 ? decoding : from) + passed);
        CountPacket();
    }
}

void CTsPacket::PutClock(std::int64_t decoding) {
    // The clock stays behind decoding, so that a frame has arrived when its time comes.
    const auto time = static_cast<std::uint64_t>(std::max<std::int64_t>(decoding - kAhead, 0));
    // The upper 32 of 33 bits. The last one leads the next number, before six reserved bits and an
    // extension of 0.
    out_.Put({static_cast<std::uint32_t>(time >> 1)});
    out_.Put({static_cast<std::uint16_t>((time & 1) << 15 | 0x7E00)});
}

// Has to follow each packet of a table or frame. Clock packets aren't counted themselves, so 100
// others lie between two of them.
void CTsPacket::CountPacket() {
    if (!flavour_.hasClockPackets || ++packets_ % kPacketsPerClock != 0) return;
    const std::size_t end = out_.Length() + kPacket;
    PutPacketHead(Clock, true);
    out_.Put({static_cast<std::uint8_t>(0x30 | (counters_[Clock]++ & 15)), kPacket - 5, kHasClock});
    PutClock(time_);
    out_.Fill(end - out_.Length(), kStuffing);
}

}  // namespace Quzon::StreamPackage
