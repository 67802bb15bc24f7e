/*
 * Stores the records of a file's frames in packed form and builds them up again on request.
 * AddFrame splits a record: fields shared by many frames go to the format table, which answers
 * with a number, and the rest goes into a packed frame beside that number. Describe joins the two
 * again for the lookups. All public methods take the same mutex, since one thread adds while
 * another one reads, and results are copied out before it is released.
 */
#include "streamparser/Src/FileAnalzyer/IndexList.h"

#include <algorithm>

namespace Quzon::StreamParser {

namespace {

// Together 50 bits, so that a date fits into one 64-bit number; the year may reach 16383 and the
// milliseconds 1023.
constexpr int kTimeBits[] = {14, 4, 5, 5, 6, 6, 10};
constexpr int SP_TIME::*kTimeFields[] = {&SP_TIME::year,       &SP_TIME::month,  &SP_TIME::day,
                                         &SP_TIME::hour,       &SP_TIME::minute, &SP_TIME::second,
                                         &SP_TIME::millisecond};

// The year ends up highest and the milliseconds lowest. Each field is cut to its width, so that a
// value out of range cannot spill into its neighbours: second 2 and millisecond 5 end as 2 << 10 |
// 5 = 2053.
std::uint64_t Pack(const SP_TIME& time) {
    std::uint64_t packed = 0;
    for (int i = 0; i < 7; ++i)
        packed = packed << kTimeBits[i] |
                 (static_cast<std::uint64_t>(time.*kTimeFields[i]) & ((1u << kTimeBits[i]) - 1));
    return packed;
}

// Runs backwards, as the field packed last lies lowest: 2053 & 1023 gives millisecond 5, and 2053
// >> 10 leaves second 2.
SP_TIME Unpack(std::uint64_t packed) {
    SP_TIME time;
    for (int i = 6; i >= 0; --i) {
        time.*kTimeFields[i] = static_cast<int>(packed & ((1u << kTimeBits[i]) - 1));
        packed >>= kTimeBits[i];
    }
    return time;
}

// The playable statuses don't use this bit: status 13 with a hole is kept as 0x8D, and Describe
// takes the two apart again.
constexpr std::uint8_t kHasHole = 0x80;  // beside the status

bool IsPlayable(int status) {
    return status == FrameStatus::Ok || status == FrameStatus::PayloadChecksum ||
           status == FrameStatus::AttachmentDamaged || status == FrameStatus::DecryptionFailed;
}

bool Matches(int filter, int type, int subType) {
    if (filter == IndexFilter::All) return true;
    if (type == FrameType::Audio) return filter & IndexFilter::Audio;
    if (type == FrameType::Data) return filter & IndexFilter::Data;
    // The subtype picks the bit: 0 gives Key, 1 Predicted (1 << 1 = 2) and 2 Bidirectional (1 << 2
    // = 4). Video of another subtype passes only with All; the range check also keeps the shift
    // valid.
    return type == FrameType::Video && subType >= 0 && subType <= 2 &&
           (filter & (IndexFilter::Key << subType));
}

}  // namespace

int CIndexList::AddFrame(SP_INDEX_INFO& index, const SP_FRAME_INFO& frame) {
    if (!IsPlayable(frame.status)) return ParserResult::BadArgument;
    const std::lock_guard lock(mutex_);
    // The count before adding is the number of the new frame. A refused frame has returned
    // earlier, so that it uses up no number.
    index.entry = static_cast<std::int64_t>(frames_.Count());
    frames_.Add({.type = static_cast<std::uint8_t>(frame.type),
                 .status = static_cast<std::uint8_t>(frame.status | (frame.hasHole ? kHasHole : 0)),
                 .subType = static_cast<std::int16_t>(frame.subType),
                 .format = formats_.Add(frame),
                 .position = index.frameOffset,
                 .length = frame.frameLength,
                 .headerLength = static_cast<std::int32_t>(index.payloadOffset - index.frameOffset),
                 .payloadLength = frame.payloadLength,
                 .number = frame.number,
                 .timeStamp = frame.timeStamp,
                 .time = Pack(frame.time),
                 .encryptionOffset = frame.encryption.offset,
                 .encryptionLength = frame.encryption.length});
    return ParserResult::Ok;
}

// The caller holds the mutex. Positions of the payload aren't stored but summed up: a frame at
// 1000 with a header of 40 bytes has its payload at 1040.
IndexedFrame CIndexList::Describe(std::size_t entry, const CPackedFrames::Frame& packed) const {
    IndexedFrame result;
    const std::int64_t payload = packed.position + packed.headerLength;
    result.index = {payload, packed.position, static_cast<std::int64_t>(entry)};
    SP_FRAME_INFO& frame = result.frame;
    formats_.Restore(packed.format, frame);
    frame.type = packed.type;
    frame.subType = packed.subType;
    frame.status = packed.status & ~kHasHole;
    frame.hasHole = (packed.status & kHasHole) != 0;
    frame.frameLength = packed.length;
    frame.payloadLength = packed.payloadLength;
    frame.number = packed.number;
    frame.timeStamp = packed.timeStamp;
    frame.time = Unpack(packed.time);
    frame.encryption.offset = packed.encryptionOffset;
    frame.encryption.length = packed.encryptionLength;
    frame.framePosition = packed.position;
    frame.payloadPosition = payload;
    return result;
}

int CIndexList::GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) const {
    const std::lock_guard lock(mutex_);
    const auto number = static_cast<std::size_t>(entry);
    if (frames_.Count() == 0) return ParserResult::Empty;
    // A negative entry is a huge number once it is unsigned, so the signed value is tested too. On
    // failure both records stay as they were.
    if (entry < 0 || number >= frames_.Count()) return ParserResult::OutOfRange;
    const IndexedFrame found = Describe(number, frames_.Read(number));
    index = found.index;
    frame = found.frame;
    return ParserResult::Ok;
}

std::int64_t CIndexList::FindKeyFrame(std::int64_t begin, std::int64_t end) const {
    const std::lock_guard lock(mutex_);
    std::int64_t found = end;
    // The visitor answers false to end the visit, either at the limit or at the first hit. `begin`
    // must not be negative, because it becomes unsigned here.
    frames_.Visit(static_cast<std::size_t>(begin), [&](std::size_t entry, const CPackedFrames::Frame& frame) {
        const auto number = static_cast<std::int64_t>(entry);
        if (number >= end) return false;
        if (frame.type != FrameType::Video || !isKeySubType(frame.subType)) return true;
        found = number;
        return false;
    });
    return found;
}

std::int64_t CIndexList::GetCount(int filter) const {
    const std::lock_guard lock(mutex_);
    // The total is known without a visit; any other filter looks at every frame while the lock
    // keeps AddFrame waiting.
    if (filter == IndexFilter::All) return static_cast<std::int64_t>(frames_.Count());
    std::int64_t count = 0;
    frames_.Visit(0, [&](std::size_t, const CPackedFrames::Frame& frame) {
        count += Matches(filter, frame.type, frame.subType);
        return true;
    });
    return count;
}

std::vector<IndexedFrame> CIndexList::GetIndexInfo(int filter, std::size_t max) const {
    const std::lock_guard lock(mutex_);
    std::vector<IndexedFrame> list;
    frames_.Visit(0, [&](std::size_t entry, const CPackedFrames::Frame& frame) {
        // Tested before adding as well, so that a `max` of 0 gives an empty list.
        if (list.size() < max && Matches(filter, frame.type, frame.subType))
            list.push_back(Describe(entry, frame));
        return list.size() < max;
    });
    return list;
}

}  // namespace Quzon::StreamParser
