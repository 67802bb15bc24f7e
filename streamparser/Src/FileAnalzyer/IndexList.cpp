#include "streamparser/Src/FileAnalzyer/IndexList.h"

#include <algorithm>

namespace Quzon::StreamParser {

namespace {

constexpr int kTimeBits[] = {14, 4, 5, 5, 6, 6, 10};
constexpr int SP_TIME::*kTimeFields[] = {&SP_TIME::year,       &SP_TIME::month,  &SP_TIME::day,
                                         &SP_TIME::hour,       &SP_TIME::minute, &SP_TIME::second,
                                         &SP_TIME::millisecond};

std::uint64_t Pack(const SP_TIME& time) {
    std::uint64_t packed = 0;
    for (int i = 0; i < 7; ++i)
        packed = packed << kTimeBits[i] |
                 (static_cast<std::uint64_t>(time.*kTimeFields[i]) & ((1u << kTimeBits[i]) - 1));
    return packed;
}

SP_TIME Unpack(std::uint64_t packed) {
    SP_TIME time;
    for (int i = 6; i >= 0; --i) {
        time.*kTimeFields[i] = static_cast<int>(packed & ((1u << kTimeBits[i]) - 1));
        packed >>= kTimeBits[i];
    }
    return time;
}

bool IsPlayable(int status) {
    return status == FrameStatus::Ok || status == FrameStatus::PayloadChecksum ||
           status == FrameStatus::AttachmentDamaged || status == FrameStatus::DecryptionFailed;
}

bool Matches(int filter, int type, int subType) {
    if (filter == IndexFilter::All) return true;
    if (type == FrameType::Audio) return filter & IndexFilter::Audio;
    if (type == FrameType::Data) return filter & IndexFilter::Data;
    return type == FrameType::Video && subType >= 0 && subType <= 2 &&
           (filter & (IndexFilter::Key << subType));
}

}  // namespace

int CIndexList::AddFrame(SP_INDEX_INFO& index, const SP_FRAME_INFO& frame) {
    if (!IsPlayable(frame.status)) return ParserResult::BadArgument;
    const std::lock_guard lock(mutex_);
    index.entry = static_cast<std::int64_t>(entries_.size());
    entries_.push_back({.frameOffset = index.frameOffset,
                        .payloadOffset = index.payloadOffset,
                        .frameLength = frame.frameLength,
                        .payloadLength = frame.payloadLength,
                        .number = frame.number,
                        .timeStamp = frame.timeStamp,
                        .encryptionOffset = frame.encryption.offset,
                        .encryptionLength = frame.encryption.length,
                        .time = Pack(frame.time),
                        .format = formats_.Add(frame),
                        .subType = static_cast<std::int16_t>(frame.subType),
                        .type = static_cast<std::uint8_t>(frame.type),
                        .status = static_cast<std::uint8_t>(frame.status)});
    return ParserResult::Ok;
}

IndexedFrame CIndexList::Read(std::size_t number) const {
    const Entry& entry = entries_[number];
    IndexedFrame result;
    result.index = {entry.payloadOffset, entry.frameOffset, static_cast<std::int64_t>(number)};
    SP_FRAME_INFO& frame = result.frame;
    formats_.Restore(entry.format, frame);
    frame.type = entry.type;
    frame.subType = entry.subType;
    frame.status = entry.status;
    frame.frameLength = entry.frameLength;
    frame.payloadLength = entry.payloadLength;
    frame.number = entry.number;
    frame.timeStamp = entry.timeStamp;
    frame.time = Unpack(entry.time);
    frame.encryption.offset = entry.encryptionOffset;
    frame.encryption.length = entry.encryptionLength;
    frame.framePosition = entry.frameOffset;
    frame.payloadPosition = entry.payloadOffset;
    return result;
}

int CIndexList::GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) const {
    const std::lock_guard lock(mutex_);
    if (entries_.empty()) return ParserResult::Empty;
    if (entry < 0 || entry >= static_cast<std::int64_t>(entries_.size())) return ParserResult::OutOfRange;
    const IndexedFrame found = Read(static_cast<std::size_t>(entry));
    index = found.index;
    frame = found.frame;
    return ParserResult::Ok;
}

std::int64_t CIndexList::FindKeyFrame(std::int64_t begin, std::int64_t end) const {
    const std::lock_guard lock(mutex_);
    const auto last = std::min(end, static_cast<std::int64_t>(entries_.size()));
    for (; begin < last; ++begin) {
        const Entry& entry = entries_[static_cast<std::size_t>(begin)];
        if (entry.type == FrameType::Video && isKeySubType(entry.subType)) return begin;
    }
    return end;
}

std::int64_t CIndexList::GetCount(int filter) const {
    const std::lock_guard lock(mutex_);
    if (filter == IndexFilter::All) return static_cast<std::int64_t>(entries_.size());
    return std::ranges::count_if(entries_,
                                 [filter](const Entry& e) { return Matches(filter, e.type, e.subType); });
}

std::vector<IndexedFrame> CIndexList::GetIndexInfo(int filter, std::size_t max) const {
    const std::lock_guard lock(mutex_);
    std::vector<IndexedFrame> list;
    for (std::size_t i = 0; i < entries_.size() && list.size() < max; ++i)
        if (Matches(filter, entries_[i].type, entries_[i].subType)) list.push_back(Read(i));
    return list;
}

}  // namespace Quzon::StreamParser
