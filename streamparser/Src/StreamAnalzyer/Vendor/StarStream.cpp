/*
 * Splits a stream in which an index block lists the lengths, times and codecs of the frames that
 * follow it. ReadIndex turns the block into entries_, and BuildFrame then uses up one entry for
 * each frame, since the frames have no marks of their own. Pictures that are streams of another
 * make go through nested_ to get at the real picture. When something doesn't fit, the entries are
 * dropped and the search for the next index begins.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/StarStream.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::uint32_t kMark = 0x46474746;  // "FGGF"
constexpr std::size_t kHead = 20, kEntry = 20;

// An encodeType of 0 leaves the codec to the nested stream; a streamType of 0 leaves its make to
// the first bytes of the frame.
struct Codec {
    std::uint32_t tag;
    int encodeType, streamType;
};
constexpr Codec kCodecs[] = {
    {0x58323634, VideoCodec::H264High, StreamType::Star},  // "X264"
    {0x48323634, VideoCodec::H264High, StreamType::Star},  // "H264"
    {0x53564D34, VideoCodec::MPEG4, StreamType::Star},     // "SVM4"
    {0x4D345332, VideoCodec::MPEG4, StreamType::Star},     // "M4S2"
    {0x484B4834, 0, 0},                                    // "HKH4": the frame tells
    {0x515A4D34, 0, StreamType::QZAV},                     // "QZM4"
    {0x515A4834, 0, StreamType::QZAV},                     // "QZH4"
    {0x53564834, 0, StreamType::Liyuan},                   // "SVH4"
};

const Codec* FindCodec(const CHeaderFields& entry) {
    std::array<std::uint8_t, 4> tag;
    // Letters are made upper case before the search, so "h264" is found as "H264". An unknown tag
    // gives null.
    Infra::putBe(tag.data(), entry.be32(8));
    StrToUpper(tag);
    const auto found = std::ranges::find(kCodecs, Infra::getBe<std::uint32_t>(tag.data()), &Codec::tag);
    return found == std::end(kCodecs) ? nullptr : found;
}

bool IsKeyKind(int kind) { return kind == 3 || kind == 11; }
bool IsPicture(int kind) { return IsKeyKind(kind) || kind == 2 || kind == 10; }

// The end of the first entry that proves an index, by the codec of a picture: sound can come first. 0
// without. Indexes that begin by chance can lie over each other: none of their entries is read twice.
std::size_t FindProof(Bytes data) {
    std::array<std::size_t, kEntry> read{};  // up to here, of those whose places leave this rest
    for (std::size_t at = 0; at + kHead + kEntry <= data.size(); ++at) {
        // Only places with the first byte of the mark are looked at, which skips most other bytes
        // quickly.
        const void* const found = std::memchr(&data[at], 'F', data.size() - at);
        if (!found) break;
        at = static_cast<std::size_t>(static_cast<const std::uint8_t*>(found) - data.data());
        const CHeaderFields index(data.subspan(at));
        if (index.be32(0) != kMark) continue;
        // An index that is cut off at the end of the data still counts with the entries that are
        // there.
        const std::size_t end = std::min(at + kHead + kEntry * std::size_t{index.le16(16)}, data.size());
        // Indexes whose places leave the same rest by 20 share their entries. One at 7 with four
        // entries has been read up to 107, so one at 47 begins at 107 and not at 67.
        std::size_t& entry = read[at % kEntry];
        for (entry = std::max(entry, at + kHead); entry + kEntry <= end; entry += kEntry)
            if (FindCodec(CHeaderFields(data.subspan(entry, kEntry)))) return entry + kEntry;
    }
    return 0;
}

}  // namespace

void CStarStream::Reset() {
    CStreamParseBase::Reset();
    entries_.clear();
}

// Frames behind an index have no mark, so while entries are left any place counts as a start.
bool CStarStream::IsStartCode(std::uint32_t window) { return !entries_.empty() || window == kMark; }

bool CStarStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const CHeaderFields fields(input.All().subspan(start));
    // A new index is looked for first, even with entries left; ReadIndex then drops the old ones.
    if (fields.be32(0) == kMark) {
        // Three entries make a block of 20 + 3 * 20 = 80 bytes. The count lies within the head, so
        // it means something only once 20 bytes are there.
        const std::size_t length = kHead + kEntry * fields.le16(16);
        const Bytes index = input.GetData(start, length);
        if (input.Size() - start < kHead || index.empty()) return false;
        ReadIndex(index);
        // Only the length is filled in, and DeliverFrame passes over what has no frame pointer.
        frame.frameLength = static_cast<int>(length);
        return true;
    }
    // This is a copy, because the entry is still needed after pop_front.
    const Entry entry = entries_.front();
    if (!TakeFrame(input, start, 0, entry.length, frame)) {
        if (input.Ended()) entries_.clear();  // nothing behind is one of these
        return false;
    }
    // Where bytes are missing, the next index stands within a frame: there the group ends.
    if (FindProof({frame.frame, static_cast<std::size_t>(frame.frameLength)}) != 0)
        frame.status = FrameStatus::Damaged;
    if (frame.status != FrameStatus::Ok) {
        // The lengths that are left can't be relied on any more; without entries only the mark of
        // an index is a start.
        entries_.clear();
        return true;
    }
    entries_.pop_front();
    frame.type = entry.type;
    frame.subType = entry.subType;
    frame.encodeType = entry.encodeType;
    frame.streamType = entry.streamType;
    frame.timeStamp = entry.timeStamp;
    frame.frameRate = entry.frameRate;
    // The index tells nothing about the format of sound, so it is fixed here. Sound has a count of
    // its own, apart from the pictures.
    if (entry.type == FrameType::Audio) {
        frame.sampleRate = 8000;
        frame.channels = 1;
        frame.bitsPerSample = 16;
        frame.number = ++sounds_;
        return true;
    }
    frame.width = entry.width;
    frame.height = entry.height;
    // A picture that can't be taken out is passed over, but its entry is used up and its length
    // still leads to the next frame.
    if (!DescribePicture(frame)) frame.frame = nullptr;
    return true;
}

bool CStarStream::DescribePicture(SP_FRAME_INFO& frame) {
    const Bytes bytes(frame.frame, static_cast<std::size_t>(frame.frameLength));
    if (frame.streamType == 0) frame.streamType = CNestedFrame::FindType(bytes);
    if (frame.streamType != StreamType::Star) {
        // The picture taken out is a new vector, kept in buffers_ for the payload to point at.
        // When it is empty, the return comes before pictures_ is raised, so the numbers have no
        // gap.
        const Bytes picture = buffers_.Push(nested_.Open(frame.streamType, frame));
        if (picture.empty()) return false;
        frame.payload = picture.data();
        frame.payloadLength = static_cast<int>(picture.size());
    }
    frame.interlace = ScanMode::Progressive;
    frame.number = ++pictures_;
    keyFrame_.FillFrameInfo(frame);
    return true;
}

void CStarStream::ReadIndex(Bytes index) {
    entries_.clear();
    const CHeaderFields head(index);
    int pictures = 0;
    std::uint32_t first = 0, last = 0;
    for (Bytes rest = index.subspan(kHead); !rest.empty(); rest = rest.subspan(kEntry)) {
        const CHeaderFields fields(rest);
        const int kind = fields.le16(18);
        // The time of an entry counts from the one in the head: 5000 there and 40 here give 5040.
        Entry entry{.length = fields.le32(0), .timeStamp = head.le32(8) + fields.le32(4)};
        // An entry without bytes stands for no frame and must not take a place in the queue.
        if (entry.length == 0) continue;
        entry.type = IsPicture(kind) ? FrameType::Video : FrameType::Audio;
        if (IsPicture(kind)) {
            entry.subType = IsKeyKind(kind) ? VideoSubType::Key : VideoSubType::Predicted;
            entry.width = fields.le16(14);
            entry.height = fields.le16(16);
            last = fields.le32(4);
            if (pictures++ == 0) first = last;
        }
        entry.streamType = StreamType::Star;
        // For sound, or a picture with an unknown tag, encodeType stays 0 and the stream type
        // stays Star.
        if (const Codec* const codec = FindCodec(fields); codec && IsPicture(kind)) {
            entry.encodeType = codec->encodeType;
            entry.streamType = codec->streamType;
        }
        entries_.push_back(entry);
    }
    // One picture, or times that don't rise, give no rate, and frameRate stays 0.
    const int passed = static_cast<int>(last - first);
    if (passed <= 0) return;
    // There is one step less than there are pictures: 26 pictures over 1000 ms give 25 * 1000 /
    // 1000 = 25. The 64 bits keep the product from overflowing.
    const auto rate = static_cast<int>(std::int64_t{pictures - 1} * 1000 / passed);
    for (Entry& entry : entries_) entry.frameRate = rate;
}

std::size_t CStarStream::Detect(Bytes data) { return FindProof(data); }

}  // namespace Quzon::StreamParser
