/*
 * Turns index bytes into FrameIndex entries and back. An exported index is a FileHeader followed
 * by entries of one fixed stride: CIndexWriter lays them out and ReadIndexData takes them apart at
 * the same offsets, so a change to one needs the same change in the other. Its times are seconds
 * of callers and are converted on the way. The block inside a record holds only positions and
 * packed times, from which ReadRecordIndex derives lengths and running times. Both readers refuse
 * the whole index at the first impossible entry rather than return a part.
 */
#include "qzplay/Src/FileSource/IndexData.h"

#include <algorithm>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileStreamSource"};

constexpr std::size_t kPlaceSize = 32;      // of an entry, before its frame record
constexpr std::uint32_t kLeastRecord = 12;  // what is always read of it
constexpr std::uint32_t kDatedRecord = 24;
static_assert(CIndexWriter::kShortEntrySize == kPlaceSize + kDatedRecord);

constexpr std::size_t kGroupSize = 84;
// 200 MiB. Lengths are held to this before they are narrowed to 32 bits.
constexpr std::int64_t kLongestGroup = 0xC800000;

std::uint32_t u32(std::int64_t value) { return static_cast<std::uint32_t>(value); }
std::uint16_t u16(int value) { return static_cast<std::uint16_t>(value); }

// The record of a frame can hold its date. The seconds of callers stand for two in one hour of the year.
std::uint32_t ReadTime(std::uint32_t callersSeconds, std::span<const std::uint8_t> record) {
    // The date takes bytes 12 to 23 of the record, so a shorter one can't have it and the seconds
    // alone must do.
    if (callersSeconds == 0 || record.size() < kDatedRecord) return FromCallersSeconds(callersSeconds);
    const auto at = [&record](std::size_t offset) { return int{getLe<std::uint16_t>(&record[offset])}; };
    const int time = MakeTime(at(12), at(14), at(16), at(18), at(20), at(22));
    return time != 0 ? u32(time) : FromCallersSeconds(callersSeconds);
}

// The length is checked before it is subtracted, and it is subtracted from the file size because
// position + length could overflow with a huge position. In a file of 1000 bytes a frame of 300
// may begin at 700, not at 701. Without `before` the order of positions isn't checked.
bool isPossible(const FrameIndex& entry, const FrameIndex* before, std::int64_t fileSize) {
    return entry.position >= 0 && entry.length > 0 && entry.length <= kLongestGroup &&
           entry.position <= fileSize - entry.length && entry.type >= FrameType::Video &&
           entry.type <= FrameType::Data && (!before || entry.position > before->position);
}

}  // namespace

void FileHeader::Write(std::uint8_t* to) const {
    std::size_t at = 0;
    for (const std::int64_t value : {size, complete, modified, created}) {
        putLe(to + at, static_cast<std::uint64_t>(value));
        at += 8;
    }
    putLe(to + at, ToCallersSeconds(startTime));
    // Without a start the end goes out unconverted; ReadIndexData leaves it alone in the same
    // case.
    putLe(to + at + 4, startTime != 0 ? ToCallersSeconds(endTime) : endTime);
}

// Leaves both times as callers have them: ReadIndexData still compares these raw seconds with
// those of the entries.
FileHeader FileHeader::Read(const std::uint8_t* from) {
    const auto at = [from](int offset) {
        return static_cast<std::int64_t>(getLe<std::uint64_t>(from + offset));
    };
    return {at(0), at(8), at(16), at(24), getLe<std::uint32_t>(from + 32), getLe<std::uint32_t>(from + 36)};
}

void CIndexWriter::Write(std::uint8_t* to, const FrameIndex& entry) {
    std::fill_n(to, entrySize_, std::uint8_t{0});
    putLe(to, static_cast<std::uint64_t>(entry.position));
    putLe(to + 8, u32(entry.headerLength));
    putLe(to + 12, u32(entry.length));
    // Frames of the same second share one conversion. The date must change together with time_, as
    // it is written below.
    if (entry.absoluteTime != time_) {
        time_ = entry.absoluteTime;
        callersTime_ = ToCallersSeconds(time_);
        date_.FromTime(time_);
    }
    putLe(to + 16, callersTime_);
    putLe(to + 20, u32(entry.number));
    putLe(to + 24, u32(entry.time));
    std::uint8_t* const record = to + kPlaceSize;
    putLe(record, static_cast<std::uint32_t>(entrySize_ - kPlaceSize));
    record[4] = entry.type;
    record[5] = entry.subType;
    putLe(record + 6, u16(streamType_));
    putLe(record + 8, u32(entry.frameLength));
    if (entry.absoluteTime == 0) return;
    std::size_t at = 12;
    for (const int field : {date_.year, date_.month, date_.day, date_.hour, date_.minute, date_.second}) {
        putLe(record + at, u16(field));
        at += 2;
    }
}

std::optional<ImportedIndex> ReadIndexData(std::span<const std::uint8_t> data) {
    if (data.size() <= FileHeader::kSize + kPlaceSize + kLeastRecord) return std::nullopt;
    ImportedIndex index;
    index.header = FileHeader::Read(data.data());
    if (index.header.size <= 0) return std::nullopt;
    FileHeader& header = index.header;
    const std::uint32_t start = header.startTime, end = header.endTime;
    header.startTime = FromCallersSeconds(start);
    if (start != 0) header.endTime = FromCallersSeconds(end);
    std::uint32_t callersTime = 0, time = 0;  // of the last entry
    bool isStartDated = false;                // else it holds in the time zone where the index was made
    data = data.subspan(FileHeader::kSize);
    const std::uint32_t recordSize = getLe<std::uint32_t>(&data[kPlaceSize]);
    const std::size_t stride = std::size_t{recordSize} + kPlaceSize;
    // Every entry has the stride of the first: a record of 24 bytes gives 56, so 112 bytes are two
    // entries. A stride larger than the data leaves a remainder and fails here, too. From here on
    // the reads up to byte 44 of an entry stay inside it.
    if (recordSize < kLeastRecord || data.size() % stride != 0) return std::nullopt;
    index.entries.reserve(data.size() / stride);
    for (; !data.empty(); data = data.subspan(stride)) {
        const std::uint8_t* const record = &data[kPlaceSize];
        if (getLe<std::uint32_t>(record) != recordSize) return std::nullopt;
        const auto at = [&](int offset) {
            return static_cast<std::int32_t>(getLe<std::uint32_t>(&data[offset]));
        };
        FrameIndex entry;
        entry.position = static_cast<std::int64_t>(getLe<std::uint64_t>(data.data()));
        entry.headerLength = at(8);
        entry.length = at(12);
        if (const auto seconds = getLe<std::uint32_t>(&data[16]); seconds != callersTime) {
            callersTime = seconds;
            time = ReadTime(seconds, data.subspan(kPlaceSize, recordSize));
            // The header has no date of its own, so an entry with the same raw seconds lends its
            // time. The first such entry replaces the converted value; if those seconds come again
            // with another date, the earlier one stays the start. For the end the last match
            // counts.
            if (seconds == start) {
                header.startTime = isStartDated ? std::min(header.startTime, time) : time;
                isStartDated = true;
            }
            if (seconds == end && start != 0) header.endTime = time;
        }
        entry.absoluteTime = time;
        entry.time = std::max(at(24), 0);  // all count from the first picture
        entry.type = record[4];
        entry.subType = record[5];
        entry.frameLength = at(kPlaceSize + 8);
        index.streamType = getLe<std::uint16_t>(record + 6);
        // Only records are read by it. Elsewhere frames can share a place, and sound stand before its
        // pictures.
        const bool isRecord =
            index.streamType == StreamType::QZAV || index.streamType == StreamType::QZAVVariant;
        const FrameIndex* before = index.entries.empty() || !isRecord ? nullptr : &index.entries.back();
        if (!isPossible(entry, before, index.header.size)) return std::nullopt;
        index.entries.push_back(entry);
    }
    return index;
}

// A group's length is known only from where the next begins, so each pass completes the entry
// before it, and the last one takes what is left of the record. A tail shorter than 84 bytes is
// ignored.
std::optional<std::vector<FrameIndex>> ReadRecordIndex(std::span<const std::uint8_t> block,
                                                       std::uint64_t recordSize) {
    std::vector<FrameIndex> groups;
    groups.reserve(block.size() / kGroupSize);
    for (; block.size() >= kGroupSize; block = block.subspan(kGroupSize)) {
        const std::uint32_t packed = getLe<std::uint32_t>(&block[8]);
        FrameIndex group;
        group.position = getLe<std::uint32_t>(block.data());
        // Both must be zero: a group at position 0 that has a time is a real one.
        if (group.position == 0 && packed == 0) break;
        group.type = FrameType::Video;
        group.absoluteTime = SecondsOf(unpackTime(packed));
        group.time = 0;
        if (!groups.empty()) {
            FrameIndex& before = groups.back();
            const std::int64_t length = group.position - before.position;
            if (length <= 0) {
                QZ_LOG(kLog, LogLevel::Error, "IndexInfo.filePos Is Error!\n");
                return std::nullopt;
            }
            if (length > kLongestGroup) return std::nullopt;
            before.length = before.frameLength = static_cast<std::int32_t>(length);
            const std::int64_t passed = std::int64_t{group.absoluteTime} - before.absoluteTime;
            // Time never runs back, even if the recorder's clock did: after a group at 5000 ms,
            // one dated 3 seconds later gets 8000, one dated a minute earlier gets 5000 again.
            group.time = static_cast<std::int32_t>(
                std::clamp<std::int64_t>(before.time + passed * 1000, before.time, INT32_MAX));
        }
        groups.push_back(group);
    }
    if (groups.empty()) return std::nullopt;
    const std::int64_t rest = static_cast<std::int64_t>(recordSize) - groups.back().position;
    // The last group must begin inside the record, or the index isn't its own.
    if (rest <= 0 || rest > kLongestGroup) return std::nullopt;
    groups.back().length = groups.back().frameLength = static_cast<std::int32_t>(rest);
    return groups;
}

}  // namespace qzplay
