#include "qzplay/Src/FileSource/FrameQueue.h"

#include <algorithm>
#include <new>
#include <utility>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FrameQueue"};
}  // namespace

void CFrameQueue::PushBack(FrameIndex entry) {
    const std::lock_guard lock(mutex_);
    const bool isPicture = entry.type == FrameType::Video;
    const bool isKey = isPicture && isKeySubType(entry.subType);
    if (keys_.empty() && !isKey && entry.type != FrameType::Data) return;
    entry.number = isPicture ? frames_ : -1;
    if (entry.absoluteTime == 0) entry.absoluteTime = lastAbsTime_;
    try {
        entries_.push_back(entry);
        lastAbsTime_ = entry.absoluteTime;
        if (isPicture) {
            ++frames_;
            lastTime_ = entry.time;
        }
        if (isPicture && entry.subType == VideoSubType::Bidirectional) reorders_ = true;
        if (isKey) keys_.push_back(entries_.size() - 1);
    } catch (const std::bad_alloc&) {
        QZ_LOG(kLog, LogLevel::Error,
               "ERROR:Unable to allocate memory for FileIndex! Video displayed may be error!\n\n");
    }
}

void CFrameQueue::SetLastTime(int time) {
    const std::lock_guard lock(mutex_);
    lastTime_ = time;
}

void CFrameQueue::Clear() {
    {
        const std::lock_guard lock(mutex_);
        entries_.clear();
        keys_.clear();
        lastAbsTime_ = 0;
        frames_ = lastTime_ = 0;
        reorders_ = false;
    }
    Rewind();
}

std::size_t CFrameQueue::Count() const {
    const std::lock_guard lock(mutex_);
    return entries_.size();
}

bool CFrameQueue::Get(std::size_t place, FrameIndex& entry) const {
    const std::lock_guard lock(mutex_);
    if (place >= entries_.size()) return false;
    entry = entries_[place];
    return true;
}

int CFrameQueue::FrameCount() const {
    const std::lock_guard lock(mutex_);
    return frames_;
}

int CFrameQueue::LastTime() const {
    const std::lock_guard lock(mutex_);
    return lastTime_;
}

void CFrameQueue::Rewind() {
    const std::lock_guard lock(mutex_);
    direction_ = PlayDirection::Forward;
    next_ = 0;
    end_ = rangeEnd_ = target_ = jumpTo_ = kNone;
    hasReadGroup_ = false;
}

bool CFrameQueue::Next(FrameNode& entry, int& mode) {
    const std::lock_guard lock(mutex_);
    const bool isBackward = direction_ == PlayDirection::Backward;
    if (isBackward && next_ >= end_) {
        if (from_ <= keys_.front()) return false;
        // Others may need less memory by now.
        if (mostPictures_ < entries_.size()) mostPictures_ += mostPictures_ / 64 + 1;
        ReadBefore(from_, GroupOf(from_ - 1));
    }
    if (next_ >= std::min(end_, entries_.size())) return false;
    CopyIndexToFrameIndex(&entry, &entries_[next_]);
    mode = ModeOf(next_);
    if (mode == FrameMode::Target) target_ = kNone;
    const Place jump = std::exchange(jumpTo_, kNone);
    next_ = jump == kNone ? next_ + 1 : jump;
    hasReadGroup_ = isBackward && next_ >= end_;
    return true;
}

int CFrameQueue::ModeOf(Place place) const {
    if (place == target_) return FrameMode::Target;
    const bool isShown =
        direction_ == PlayDirection::Backward ? place >= from_ && place != shown_ : target_ == kNone;
    return isShown ? FrameMode::Play : FrameMode::Decode;
}

// Of the pictures that are shown before the one at this place some can follow it: behind the last of them.
// Others that stand before a bidirectional one are shown after it, which only the decoder tells.
CFrameQueue::Place CFrameQueue::EndOfShownBefore(Place place) const {
    constexpr int kMostReordered = 16;
    Place end = place < entries_.size() && IsBidirectional(place) ? place + 1 : place;
    int pictures = 0;
    for (Place next = place + 1; next < entries_.size() && pictures < kMostReordered; ++next) {
        if (!IsPicture(next)) continue;
        if (!IsBidirectional(next)) break;
        end = next + 1;
        ++pictures;
    }
    return end;
}

void CFrameQueue::ReadBefore(Place place, std::size_t group) {
    target_ = kNone;
    shown_ = place;
    end_ = EndOfShownBefore(place);
    ReadGroup(group);
}

// Up to end_.
void CFrameQueue::ReadGroup(std::size_t group) {
    group_ = group;
    next_ = from_ = keys_[group];
    jumpTo_ = kNone;
    Place first = kNone;  // of the pictures for which there is room
    std::size_t pictures = 0;
    for (Place place = std::min(end_, shown_); --place > next_ && jumpTo_ == kNone;) {
        pictures += IsPicture(place);
        if (!IsPicture(place) || IsBidirectional(place)) continue;
        if (pictures > mostPictures_ && first != kNone && from_ == next_) from_ = first;
        first = place;
        // It is predicted from the key frame alone.
        if (entries_[place].subType == VideoSubType::ReferencePredicted) jumpTo_ = place;
    }
    if (jumpTo_ != kNone) from_ = std::max(from_, jumpTo_);
}

bool CFrameQueue::HasReadGroup() {
    const std::lock_guard lock(mutex_);
    return std::exchange(hasReadGroup_, false);
}

void CFrameQueue::ReadGroupAgain(int number, bool isEntry) {
    const std::lock_guard lock(mutex_);
    const Place found = Find(number, SeekKind::Frame);
    if (isEntry) return ReadBefore(found + 1, GroupOf(found));
    if (found == shown_ || found <= keys_[group_]) return;
    std::size_t pictures = 0;
    for (Place place = found; place < std::min(end_, shown_); ++place) pictures += IsPicture(place);
    // With all of the memory in use, the next part would be ready only after this one was shown.
    mostPictures_ = pictures * 7 / 8;
    ReadBefore(found, group_);
}

bool CFrameQueue::IsBidirectional(Place place) const {
    return IsPicture(place) && entries_[place].subType == VideoSubType::Bidirectional;
}

// Whether it follows its key frame, but is shown before it: then it needs the group before, too.
bool CFrameQueue::IsLeading(Place place) const {
    const Place key = keys_[GroupOf(place)];
    if (place == key) return false;
    while (place > key && (IsBidirectional(place) || !IsPicture(place))) --place;
    return place == key;
}

bool CFrameQueue::Seek(int direction, std::int64_t target, int kind) {
    const std::lock_guard lock(mutex_);
    if (keys_.empty() || (kind == SeekKind::AbsTime && lastAbsTime_ == 0)) return false;
    const Place found = Find(target, kind);
    std::size_t group = GroupOf(found);
    if (group > 0 && IsLeading(found)) --group;
    direction_ = direction;
    target_ = found;
    hasReadGroup_ = false;
    if (direction == PlayDirection::Backward) {
        shown_ = mostPictures_ = kNone;
        end_ = std::max(found + 1, EndOfShownBefore(found));
        ReadGroup(group);
        return true;
    }
    next_ = keys_[group];
    jumpTo_ = kNone;
    KeepRangeAt(found);
    // These are predicted from the key frame alone, so that nothing in between is needed.
    for (Place place = found; place > next_ && jumpTo_ == kNone; --place)
        if (IsPicture(place) && entries_[place].subType == VideoSubType::ReferencePredicted) jumpTo_ = place;
    return true;
}

std::optional<int> CFrameQueue::FindInGroup(std::int64_t target, int kind) const {
    const std::lock_guard lock(mutex_);
    if (keys_.empty() || direction_ != PlayDirection::Forward || next_ <= keys_.front()) return std::nullopt;
    const Place found = Find(target, kind);
    if (GroupOf(found) != GroupOf(next_ - 1) || found >= end_ || IsLeading(found)) return std::nullopt;
    // An entry that came with the record can hold many pictures under one number.
    return entries_[found].entry >= 0 ? std::optional(entries_[found].number) : std::nullopt;
}

void CFrameQueue::GoOnTo(int number) {
    const std::lock_guard lock(mutex_);
    const Place found = Find(number, SeekKind::Frame);
    jumpTo_ = kNone;
    KeepRangeAt(found);
    target_ = found >= next_ ? found : kNone;
}

bool CFrameQueue::Reaches(std::int64_t target, int kind) const {
    const std::lock_guard lock(mutex_);
    if (keys_.empty()) return false;
    switch (kind) {
        case SeekKind::Frame:
            return target < frames_;
        case SeekKind::Time:
            return target <= lastTime_;
        case SeekKind::AbsTime:
            return target <= lastAbsTime_;
        default:
            return target <= entries_.back().position;
    }
}

// Of a place at or behind the first key frame.
std::size_t CFrameQueue::GroupOf(Place place) const {
    return static_cast<std::size_t>(std::ranges::upper_bound(keys_, place) - keys_.begin()) - 1;
}

CFrameQueue::Place CFrameQueue::GroupEnd(std::size_t group) const {
    return group + 1 < keys_.size() ? keys_[group + 1] : entries_.size();
}

CFrameQueue::Place CFrameQueue::Find(std::int64_t target, int kind) const {
    if (kind == SeekKind::AbsTime)
        return FindAbsTime(static_cast<std::uint32_t>(std::clamp<std::int64_t>(target, 0, UINT32_MAX)));
    const auto later = std::ranges::upper_bound(keys_, target, {},
                                                [&](Place place) { return ValueOf(entries_[place], kind); });
    const std::size_t group =
        later == keys_.begin() ? 0 : static_cast<std::size_t>(later - keys_.begin()) - 1;
    Place found = keys_[group];
    for (Place place = found; place < GroupEnd(group); ++place)
        if (IsPicture(place) && ValueOf(entries_[place], kind) <= target) found = place;
    return found;
}

// The first picture of that second, or what follows a gap in the recording. A clock that was set back makes
// later groups the earlier ones, so that all of them are asked.
CFrameQueue::Place CFrameQueue::FindAbsTime(std::uint32_t time) const {
    Place found = kNone;
    const auto offer = [&](Place place) {
        const std::uint32_t at = entries_[place].absoluteTime;
        if (at >= time && (found == kNone || at < entries_[found].absoluteTime)) found = place;
    };
    for (std::size_t group = 0; group < keys_.size(); ++group) {
        const std::uint32_t begin = TimeOf(group);
        const std::uint32_t next = group + 1 < keys_.size() ? TimeOf(group + 1) : UINT32_MAX;
        offer(keys_[group]);
        if (next >= begin && (begin >= time || next < time)) continue;
        for (Place place = keys_[group]; place < GroupEnd(group); ++place)
            if (IsPicture(place)) offer(place);
    }
    if (found == kNone)
        for (found = entries_.size() - 1; !IsPicture(found);) --found;
    // That second may begin among the pictures of the entry before.
    const std::size_t group = GroupOf(found);
    const bool isBefore = group > 0 && HoldsGroup(entries_[keys_[group - 1]]) && TimeOf(group - 1) < time;
    return isBefore && TimeOf(group) >= time ? keys_[group - 1] : found;
}

CFrameQueue::Place CFrameQueue::FindRange(std::uint32_t from, std::uint32_t to) const {
    if (keys_.empty()) return kNone;
    const Place begin = FindAbsTime(from);
    const FrameIndex& first = entries_[begin];
    return first.absoluteTime > to || (first.absoluteTime < from && !HoldsGroup(first)) ? kNone : begin;
}

bool CFrameQueue::HasPictures(std::uint32_t from, std::uint32_t to) const {
    const std::lock_guard lock(mutex_);
    return FindRange(from, to) != kNone;
}

std::optional<CFrameQueue::Range> CFrameQueue::SetRange(std::uint32_t from, std::uint32_t to) {
    const std::lock_guard lock(mutex_);
    const Place begin = FindRange(from, to);
    if (begin == kNone) return std::nullopt;
    const std::size_t group = GroupOf(begin);
    std::size_t next = group + 1;
    while (next < keys_.size() && TimeOf(next) <= to) ++next;
    rangeEnd_ = GroupEnd(next - 1);
    const FrameIndex& last = entries_[rangeEnd_ - 1];
    return Range{entries_[keys_[group]].position, last.position + last.length};
}

void CFrameQueue::KeepRangeAt(Place place) {
    if (place >= rangeEnd_) rangeEnd_ = kNone;
    end_ = rangeEnd_;
}

void CFrameQueue::EndRange() {
    const std::lock_guard lock(mutex_);
    rangeEnd_ = kNone;
    if (direction_ == PlayDirection::Forward) end_ = kNone;
}

bool CFrameQueue::GetKeyFrame(std::int64_t value, int kind, bool next, FrameNode& entry) const {
    const std::lock_guard lock(mutex_);
    if (keys_.empty() || (kind != SeekKind::Frame && kind != SeekKind::Time)) return false;
    return CopyKey(GroupOf(Find(value, kind)), next, entry);
}

bool CFrameQueue::GetKeyFrameByAbsTime(std::uint32_t time, bool next, FrameNode& entry) const {
    const std::lock_guard lock(mutex_);
    std::size_t found = keys_.size();
    for (std::size_t group = 0; group < keys_.size(); ++group)
        if (TimeOf(group) <= time && (found == keys_.size() || TimeOf(group) > TimeOf(found))) found = group;
    return found < keys_.size() && CopyKey(found, next, entry);
}

bool CFrameQueue::CopyKey(std::size_t group, bool next, FrameNode& entry) const {
    if (next && group + 1 < keys_.size()) ++group;
    CopyIndexToFrameIndex(&entry, &entries_[keys_[group]]);
    return true;
}

}  // namespace qzplay
