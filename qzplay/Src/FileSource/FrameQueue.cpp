/*
 * Holds the index of a file's frames and finds entries in it by number, time, date or position.
 * PushBack appends in the order of the file. A place is an index into entries_, and order_ keeps
 * the matching structure of groups and the reading position, so both have to grow and shrink
 * together. The methods that the indexing and reading threads call take mutex_ and then use the
 * searches Find, FindGroup, FindSecond and FindPart, which take no lock and expect it to be held.
 * Those searches also rely on at least one key frame being there, which their callers have to make
 * sure of.
 */
#include "qzplay/Src/FileSource/FrameQueue.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FrameQueue"};
constexpr std::int64_t kAtOnce = 2;  // s between pictures that follow each other, as their dates tell it
}  // namespace

// Sound and dependent pictures in front of the first key frame are dropped, as nothing could be
// decoded from them or shown with them; data entries stay. Pictures are numbered in the order of
// the file, other entries get -1.
void CFrameQueue::PushBack(FrameIndex entry) {
    const std::lock_guard lock(mutex_);
    const bool isPicture = entry.type == FrameType::Video;
    if (Keys().empty() && entry.type != FrameType::Data && !(isPicture && isKeySubType(entry.subType)))
        return;
    entry.number = isPicture ? frames_ : -1;
    // An entry without a date takes that of the entry before it, so that searches by date don't
    // meet a 0 in the middle.
    if (entry.absoluteTime == 0) entry.absoluteTime = lastAbsTime_;
    try {
        entries_.push_back(entry);
        order_.Add(entry.type, entry.subType);
    } catch (const std::bad_alloc&) {
        // The entry may be stored already when order_ fails to grow. Cutting entries_ back to what
        // order_ knows keeps places valid in both. frames_ hasn't moved yet, so the next picture
        // gets the number.
        entries_.resize(order_.End());
        QZ_LOG(kLog, LogLevel::Error,
               "ERROR:Unable to allocate memory for FileIndex! Video displayed may be error!\n\n");
        return;
    }
    // B pictures are a little older than what stands before them.
    constexpr std::uint32_t kReordered = 2;
    // Behind a date of 102 a picture of 100 passes as reordered, one of 99 means that the clock
    // was set back. That holds until Clear.
    if (isPicture && entry.absoluteTime + kReordered < lastAbsTime_) isRising_ = false;
    lastAbsTime_ = entry.absoluteTime;
    if (!isPicture) return;
    if (lastAbsTime_ != 0)
        dates_ = {std::min(dates_.first, lastAbsTime_), std::max(dates_.second, lastAbsTime_)};
    ++frames_;
    lastTime_ = std::max(lastTime_, entry.time);
    // newest_ is the last picture that isn't bidirectional, the one that the B pictures behind it
    // are shown before.
    if (entry.subType != VideoSubType::Bidirectional) {
        newest_ = entries_.size() - 1;
        return;
    }
    // With times of 0, 40, 80 and 120 for I, P, B, B, the first B swaps with P, giving P 80 and B
    // 40. The second swaps again, giving P 120 and B 80, so that P ends up behind both.
    reorders_ = true;
    // Time may be counted in the order of the file. Then the picture before which this one is shown has come
    // with a time that is too early.
    if (newest_ != kNone && entries_[newest_].time < entry.time)
        std::swap(entries_[newest_].time, entries_.back().time);
}

// Replaces the greatest time that PushBack has collected. Pictures pushed later can still raise
// it.
void CFrameQueue::SetLastTime(int time) {
    const std::lock_guard lock(mutex_);
    lastTime_ = time;
}

void CFrameQueue::Clear() {
    const std::lock_guard lock(mutex_);
    entries_.clear();
    order_ = {};
    lastAbsTime_ = 0;
    // The reversed pair lets the first dated picture set both the minimum and the maximum.
    dates_ = {UINT32_MAX, 0};
    frames_ = lastTime_ = 0;
    newest_ = kNone;
    reorders_ = false;
    isRising_ = true;
}

// frames_ is the count and the next number in one: after BeginAt(500) the next picture gets 500,
// and FrameCount then says 501.
void CFrameQueue::BeginAt(int number) {
    const std::lock_guard lock(mutex_);
    frames_ = number;
}

std::size_t CFrameQueue::Count() const {
    const std::lock_guard lock(mutex_);
    return entries_.size();
}

bool CFrameQueue::Get(std::size_t place, FrameIndex& entry) const {
    const std::lock_guard lock(mutex_);
    if (place >= entries_.size()) return false;
    // A copy, since PushBack on another thread may move the entries as soon as the lock is gone.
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
    order_.ReadFrom(0);
}

bool CFrameQueue::Next(FrameNode& entry, int& mode) {
    const std::lock_guard lock(mutex_);
    const auto place = order_.Next(mode);
    // `entry` stays as it was when order_ has nothing more to read.
    if (place) CopyIndexToFrameIndex(&entry, &entries_[*place]);
    return place.has_value();
}

bool CFrameQueue::HasReadGroup() {
    const std::lock_guard lock(mutex_);
    return order_.HasReadGroup();
}

void CFrameQueue::ReadGroupAgain(int number, bool isEntry) {
    const std::lock_guard lock(mutex_);
    const Place found = Find(number, SeekKind::Frame);
    if (isEntry)
        order_.ReadAgain(found);
    else
        order_.ReadAgainBefore(found);
}

bool CFrameQueue::Seek(int direction, std::int64_t target, int kind) {
    const std::lock_guard lock(mutex_);
    if (Keys().empty() || (kind == SeekKind::AbsTime && lastAbsTime_ == 0)) return false;
    // Sound alone matters forwards; backwards the seek goes straight to a picture.
    const Place sound = direction == PlayDirection::Forward ? FindSoundAlone(target, kind) : kNone;
    if (sound == kNone) return order_.Seek(direction, Find(target, kind));
    // Decoding still needs a picture to begin with, so the seek goes to the last one in front of
    // the sound and reading then goes on behind the sound. The walk back ends, because
    // FindSoundAlone gives places that have a picture before them.
    Place picture = sound;
    while (!order_.IsPicture(picture)) --picture;
    if (!order_.Seek(direction, picture)) return false;
    order_.GoOnBehind(sound);
    return true;
}

bool CFrameQueue::HasSoundAlone(std::int64_t target, int kind) const {
    const std::lock_guard lock(mutex_);
    return !Keys().empty() && FindSoundAlone(target, kind) != kNone;
}

// The sound of a moment at which the camera took no picture, but others before.
CFrameQueue::Place CFrameQueue::FindSoundAlone(std::int64_t target, int kind) const {
    if (kind == SeekKind::AbsTime) return FindSoundAlone(target);
    if (kind == SeekKind::Frame) return kNone;
    constexpr int kGap = 1000;  // ms without pictures
    const Place picture = Find(target, kind);
    Place found = kNone;
    // Takes the last sound up to the target, before the next picture that is later than it. With
    // pictures at 4000 and 9000 ms and a target of 6500, sound at 6480 is found and lies 2480 ms
    // behind the picture, enough for a gap. At 4500 the distance is too short and the picture
    // counts.
    for (Place place = picture + 1; place < entries_.size(); ++place) {
        const FrameIndex& entry = entries_[place];
        const bool isReached = ValueOf(entry, kind) <= target;
        if (order_.IsPicture(place) && !isReached) break;
        if (entry.type == FrameType::Audio && isReached) found = place;
    }
    return found != kNone && entries_[found].time - entries_[picture].time >= kGap ? found : kNone;
}

// The same for a second of the recorder's clock.
CFrameQueue::Place CFrameQueue::FindSoundAlone(std::int64_t second) const {
    // A picture in that very second takes precedence over its sound.
    if (SecondOf(FindSecond(second, SeekKind::AbsTime), SeekKind::AbsTime) == second) return kNone;
    for (std::size_t group = 0; group < Keys().size(); ++group) {
        const Place end = order_.GroupEnd(group);
        // Only a group that begins before the second and reaches it can hold its sound. Between
        // pictures of 100 and 110, the first sound dated 105 is the answer for 105.
        if (TimeOf(group) >= second || entries_[end - 1].absoluteTime < second) continue;
        for (Place place = Keys()[group]; place < end; ++place)
            if (entries_[place].type == FrameType::Audio && entries_[place].absoluteTime == second)
                return place;
    }
    return kNone;
}

std::optional<int> CFrameQueue::FindInGroup(std::int64_t target, int kind) const {
    const std::lock_guard lock(mutex_);
    if (Keys().empty() || FindSoundAlone(target, kind) != kNone) return std::nullopt;
    const Place found = Find(target, kind);
    // An entry that came with the record can hold many pictures under one number.
    if (!order_.IsInGroup(found) || entries_[found].entry < 0) return std::nullopt;
    return entries_[found].number;
}

void CFrameQueue::GoOnTo(int number) {
    const std::lock_guard lock(mutex_);
    order_.GoOnTo(Find(number, SeekKind::Frame));
}

bool CFrameQueue::IsRising() const {
    const std::lock_guard lock(mutex_);
    return isRising_;
}

std::optional<std::pair<std::uint32_t, std::uint32_t>> CFrameQueue::GetSetBackDates() const {
    const std::lock_guard lock(mutex_);
    // After the clock was set back the first and last entries don't bound the dates any more,
    // hence the smallest and greatest of all pictures.
    return isRising_ ? std::nullopt : std::optional(dates_);
}

bool CFrameQueue::GoOnFrom(std::int64_t position) {
    const std::lock_guard lock(mutex_);
    // The key frame at `position` is accepted once a later one is known. With key frames at 0,
    // 5000 and 9000, 5000 will do; 9000 is refused, and so is 5100, where none begins.
    if (Keys().empty() || entries_[Keys().back()].position <= position) return false;
    const Place key = Keys()[FindGroup(position, SeekKind::Position)];
    if (entries_[key].position == position) order_.GoOnFrom(key);
    return entries_[key].position == position;
}

bool CFrameQueue::GetAt(std::int64_t position, FrameNode& entry) const {
    const std::lock_guard lock(mutex_);
    // The binary search relies on entries standing in the order of their positions, as they do in
    // the file.
    const auto found = std::ranges::lower_bound(entries_, position, {}, &FrameIndex::position);
    if (found == entries_.end() || found->position != position) return false;
    CopyIndexToFrameIndex(&entry, &*found);
    return true;
}

bool CFrameQueue::Reaches(std::int64_t target, int kind, std::uint32_t lastDate) const {
    const std::lock_guard lock(mutex_);
    if (Keys().empty()) return false;
    switch (kind) {
        case SeekKind::Frame:
            return target < frames_;
        case SeekKind::Time:
            return target <= lastTime_;
        case SeekKind::AbsTime: {
            if (lastAbsTime_ == 0) return true;  // there are none to come
            // Behind the last date FindSecond falls back to the last picture. With pictures up to
            // 90 and a target of 100 it gives 90, so the answer is no.
            const std::int64_t found = SecondOf(FindSecond(target, kind), kind);
            // What follows a gap may only be there because the clock was wrong for a while.
            return found == target || (found > target && isRising_ && found <= lastDate);
        }
        default:
            return target <= entries_.back().position;
    }
}

std::int64_t CFrameQueue::SecondOf(Place place, int kind) const {
    const std::int64_t value = ValueOf(entries_[place], kind);
    // Time is in milliseconds, dates are in seconds already: 2999 ms belong to second 2.
    return kind == SeekKind::Time ? value / 1000 : value;
}

CFrameQueue::Place CFrameQueue::Find(std::int64_t target, int kind) const {
    if (kind == SeekKind::AbsTime) return FindSecond(target, kind);
    // Starts from the key frame and takes the picture with the greatest value that isn't above the
    // target. For pictures at 0, 120, 40 and 80 in file order, a target of 100 gives the one at
    // 80. A target before the first key frame gives that key frame.
    const std::size_t group = FindGroup(target, kind);
    Place found = Keys()[group];
    // Pictures behind the next key frame can be shown before it.
    const Place end = order_.EndOfShownBefore(order_.GroupEnd(group));
    for (Place place = found; place < end; ++place) {
        const std::int64_t value = ValueOf(entries_[place], kind);
        if (order_.IsPicture(place) && value <= target && value >= ValueOf(entries_[found], kind))
            found = place;
    }
    return found;
}

std::size_t CFrameQueue::FindGroup(std::int64_t target, int kind) const {
    // The group of the last key frame that isn't above the target: with 0, 50 and 100, 50 gives
    // group 1 and 49 group 0. Values have to rise from key to key, so dates go through FindSecond
    // instead.
    const auto later = std::ranges::upper_bound(Keys(), target, {},
                                                [&](Place place) { return ValueOf(entries_[place], kind); });
    return later == Keys().begin() ? 0 : static_cast<std::size_t>(later - Keys().begin()) - 1;
}

// The first picture of that second, or what follows a gap in the recording. A clock that was set back makes
// later groups the earlier ones, so that all of them are asked.
CFrameQueue::Place CFrameQueue::FindSecond(std::int64_t second, int kind) const {
    Place found = kNone;
    // Keeps the earliest second that isn't before the wanted one; among equals the first in the
    // file stays.
    const auto offer = [&](Place place) {
        const std::int64_t at = SecondOf(place, kind);
        if (at >= second && (found == kNone || at < SecondOf(found, kind))) found = place;
    };
    for (std::size_t group = 0; group < Keys().size(); ++group) {
        const std::int64_t begin = SecondOf(Keys()[group], kind);
        const std::int64_t next = group + 1 < Keys().size() ? SecondOf(Keys()[group + 1], kind) : INT64_MAX;
        offer(Keys()[group]);
        // Where the clock runs forward, a group needs no closer look if its key frame is late
        // enough already or the next one is still too early. For second 25 and key frames at 10,
        // 20 and 30, only the pictures of the group at 20 are gone through. If the next key frame
        // is older than this one, the group is searched in full.
        if (next >= begin && (begin >= second || next < second)) continue;
        for (Place place = Keys()[group]; place < order_.GroupEnd(group); ++place)
            if (order_.IsPicture(place)) offer(place);
    }
    if (found == kNone)
        for (found = entries_.size() - 1; !order_.IsPicture(found);) --found;
    // That second may begin among the pictures of the entry before.
    const std::size_t group = order_.GroupOf(found);
    // An entry that stands for a whole group shows only its beginning. With such entries at 10 and
    // 20, both 15 and 20 lead to the one at 10, as its pictures may reach into second 20.
    const bool isBefore =
        group > 0 && HoldsGroup(entries_[Keys()[group - 1]]) && SecondOf(Keys()[group - 1], kind) < second;
    return isBefore && SecondOf(Keys()[group], kind) >= second ? Keys()[group - 1] : found;
}

CFrameQueue::Place CFrameQueue::FindPart(const FilePart& part) const {
    if (Keys().empty()) return kNone;
    const Place begin = FindSecond(part.from, part.kind);
    const FrameIndex& first = entries_[begin];
    const std::int64_t second = SecondOf(begin, part.kind);
    // An entry that holds a group may last up to the end of the file. For a part from 100 to 200
    // and a last entry at 90, a single picture misses the part, while a group with 30 s left
    // reaches 120 and counts.
    const std::int64_t length = HoldsGroup(first) ? (lastTime_ - first.time) / 1000 : 0;
    return second > part.to || second + length < part.from ? kNone : begin;
}

bool CFrameQueue::HasPictures(const FilePart& part) const {
    const std::lock_guard lock(mutex_);
    return FindPart(part) != kNone;
}

bool CFrameQueue::Covers(std::uint32_t absoluteTime) const {
    const std::lock_guard lock(mutex_);
    // Something has to lie at or before the moment, and something at or behind it. With a picture
    // each second up to 101 and again from 160, 130 isn't covered, because 160 comes after a
    // pause.
    if (lastAbsTime_ == 0 || FindPart({1, absoluteTime, SeekKind::AbsTime}) == kNone) return false;
    const Place found = FindPart({absoluteTime, UINT32_MAX, SeekKind::AbsTime});
    return found != kNone && (entries_[found].absoluteTime <= absoluteTime || !IsBehindPause(found));
}

std::optional<std::uint32_t> CFrameQueue::GetShownAt(std::uint32_t absoluteTime) const {
    const std::lock_guard lock(mutex_);
    // The binary search below needs dates that rise, and the walk back needs a first key frame
    // that isn't later than the moment, or it would find no end.
    if (Keys().empty() || !isRising_ || TimeOf(0) == 0 || TimeOf(0) > absoluteTime) return std::nullopt;
    const auto later = std::ranges::upper_bound(Keys(), absoluteTime, {},
                                                [this](Place key) { return entries_[key].absoluteTime; });
    Place before = later == Keys().end() ? entries_.size() : *later;
    do before = NextPicture(before, -1);
    while (entries_[before].absoluteTime > absoluteTime);
    // The dates of the single pictures in such an entry aren't known, so there is no telling which
    // one was shown.
    if (HoldsGroup(entries_[before])) return std::nullopt;
    const std::uint32_t shown = entries_[before].absoluteTime;
    const Place behind = NextPicture(before, 1);
    // Behind the last picture the distance is counted up to the moment itself.
    const std::int64_t next = behind < entries_.size() ? entries_[behind].absoluteTime : absoluteTime;
    // Between pictures of 100 and 102, 101 counts as shown. With a picture every 5 s, 108 gives
    // 105, the one that still stood then.
    if (shown == absoluteTime || next - shown <= kAtOnce) return absoluteTime;
    return IsPause(before, behind, next - shown) ? std::nullopt : std::optional(shown);
}

// One behind the last, or before the first, is no place.
CFrameQueue::Place CFrameQueue::NextPicture(Place place, int step) const {
    // A step back from the first place wraps round to a value beyond entries_.size(), so one
    // comparison ends the walk in both directions. Starting from entries_.size(), a step back
    // arrives at the last entry.
    do place += static_cast<Place>(step);
    while (place < entries_.size() && !order_.IsPicture(place));
    return place;
}

// Whether so much time between two neighbours is far more than between those around them. Cameras may take a
// picture every few seconds.
bool CFrameQueue::IsPause(Place before, Place behind, std::int64_t seconds) const {
    constexpr int kAround = 3;  // pictures on each side
    // Empty means that there was no neighbour to compare with, which isn't the same as 0 for
    // pictures within one second.
    std::optional<std::int64_t> usual;
    for (const auto& [begin, step] : {std::pair(before, -1), std::pair(behind, 1)}) {
        Place from = begin;
        for (int i = 0; i < kAround && from < entries_.size(); ++i) {
            const Place to = NextPicture(from, step);
            if (to >= entries_.size()) break;
            const std::int64_t passed = std::int64_t{entries_[to].absoluteTime} - entries_[from].absoluteTime;
            // The greatest distance counts, and without its sign, as a clock that was set back
            // makes it negative.
            usual = std::max(usual.value_or(0), std::abs(passed));
            from = to;
        }
    }
    if (!usual) return behind >= entries_.size() && seconds > kAtOnce;
    // With a picture every 5 s, 15 s still pass and 16 are a pause. Where all neighbours share one
    // second, anything above kAtOnce is one.
    return seconds > std::max(kAtOnce, 3 * *usual);
}

bool CFrameQueue::IsBehindPause(Place picture) const {
    const Place before = NextPicture(picture, -1);
    if (HoldsGroup(entries_[picture]) || before >= entries_.size()) return false;
    const std::int64_t passed = std::int64_t{entries_[picture].absoluteTime} - entries_[before].absoluteTime;
    return IsPause(before, picture, std::abs(passed));
}

std::optional<CFrameQueue::Range> CFrameQueue::SetRange(const FilePart& part) {
    const std::lock_guard lock(mutex_);
    const Place begin = FindPart(part);
    if (begin == kNone) return std::nullopt;
    // The range in the file begins at the key frame of this group, even if the part begins later
    // in it, since its pictures decode from there.
    const std::size_t group = order_.GroupOf(begin);
    std::size_t next = group + 1;
    while (next < Keys().size() && SecondOf(Keys()[next], part.kind) <= part.to) ++next;
    // Up to the last picture in it, and the sound behind that.
    Place end = order_.GroupEnd(next - 1);
    // Goes back over pictures that are too late and ends the range at the first of them. With key
    // frames at 10, 20 and 30 and a part up to 24, the group at 20 is the last one, and the range
    // stops before its first picture of second 25.
    for (Place place = end; --place > begin;) {
        if (!order_.IsPicture(place)) continue;
        if (SecondOf(place, part.kind) <= part.to) break;
        end = place;
    }
    order_.SetRangeEnd(end);
    rangeEnd_ = part.to;
    const FrameIndex& last = entries_[end - 1];
    return Range{entries_[Keys()[group]].position, last.position + last.length};
}

bool CFrameQueue::IsBehindRange(std::uint32_t absoluteTime) const {
    const std::lock_guard lock(mutex_);
    return order_.IsInRange() && absoluteTime > rangeEnd_;
}

void CFrameQueue::EndRange() {
    const std::lock_guard lock(mutex_);
    order_.EndRange();
}

int CFrameQueue::FrameAt(int time) const {
    const std::lock_guard lock(mutex_);
    // A time before the first key frame gives that one's number; -1 stands for an index without
    // key frames.
    return Keys().empty() ? -1 : entries_[Find(time, SeekKind::Time)].number;
}

bool CFrameQueue::GetKeyFrame(std::int64_t value, int kind, bool next, FrameNode& entry) const {
    const std::lock_guard lock(mutex_);
    if (Keys().empty() || (kind != SeekKind::Frame && kind != SeekKind::Time)) return false;
    return CopyKey(FindGroup(value, kind), next, entry);
}

bool CFrameQueue::GetKeyFrameByAbsTime(std::uint32_t time, bool next, FrameNode& entry) const {
    const std::lock_guard lock(mutex_);
    // The number of groups stands for nothing found. Dates may fall after the clock was set back,
    // so each group is asked: with 100, 110 and 105, a time of 107 gives the key frame at 105.
    std::size_t found = Keys().size();
    for (std::size_t group = 0; group < Keys().size(); ++group)
        if (TimeOf(group) <= time && (found == Keys().size() || TimeOf(group) > TimeOf(found))) found = group;
    return found < Keys().size() && CopyKey(found, next, entry);
}

std::uint32_t CFrameQueue::GetFrameDate(int number) const {
    const std::lock_guard lock(mutex_);
    return number < frames_ ? entries_[Find(number, SeekKind::Frame)].absoluteTime : 0;
}

bool CFrameQueue::CopyKey(std::size_t group, bool next, FrameNode& entry) const {
    // The last group has none behind it, so its own key frame is given again and the answer stays
    // true.
    if (next && group + 1 < Keys().size()) ++group;
    CopyIndexToFrameIndex(&entry, &entries_[Keys()[group]]);
    return true;
}

}  // namespace qzplay
