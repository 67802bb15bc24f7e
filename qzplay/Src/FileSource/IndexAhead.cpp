#include "qzplay/Src/FileSource/IndexAhead.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/PlayedAfter.h"
#include "qzplay/Src/FileSource/MomentSearch.h"

namespace qzplay {
namespace {

constexpr std::int64_t kStepBack = 1024 * 1024;     // a group of pictures, mostly
constexpr std::int64_t kFarthest = 64 * kStepBack;  // nobody waits for more: by then the index has come

// Those that the index of a file takes.
bool isIndexed(int status) {
    return status == FrameStatus::Ok || status == FrameStatus::PayloadChecksum ||
           status == FrameStatus::AttachmentDamaged || status == FrameStatus::DecryptionFailed;
}

// A key-distribution frame.
bool BringsKeys(const FrameIndex& entry) { return entry.type == FrameType::Data && entry.subType == 25; }

// How long after the first picture of a record another one is shown, in ms. Nothing where its stamps have
// begun anew in between, or its clock was set: then all frames between the two have to be asked.
std::optional<double> passedSince(const SP_FRAME_INFO& first, const SP_FRAME_INFO& picture) {
    constexpr double kTurn = 65'536, kMostApart = 2000;  // dates are whole seconds
    const auto seconds = secondsBetween(first.time, picture.time);
    if (!seconds) return std::nullopt;
    const double byDate = static_cast<double>(*seconds) * 1000, stamps = StampDifference(picture, first);
    const double passed = stamps + std::round((byDate - stamps) / kTurn) * kTurn;
    return std::abs(passed - byDate) <= kMostApart ? std::optional(passed) : std::nullopt;
}

}  // namespace

bool CIndexAhead::Find(const Ends& ends, std::int64_t target, int kind) {
    first_ = KeyHeaders(ends.first.frame);
    begin_ = ends.first;
    forgetInput(begin_.frame);
    isRising_ = ends.isRising;
    VEXO_FileStat stat{};
    if (!record_.IsOpen()) record_.Close();
    if ((!record_.IsOpen() && !record_.Open(ends.path.c_str(), 1)) || !record_.GetStat(&stat)) return false;
    size_ = stat.size;

    const std::int64_t begin = ends.first.position;
    CMomentSearch search(record_, goesOn_);
    std::optional<std::int64_t> place = std::clamp(target - kStepBack, begin, std::max(size_, begin));
    if (kind != SeekKind::Position) {
        // Stamps and dates of pictures can lie so much apart.
        constexpr std::int64_t kApart = 2;
        const std::int64_t date =
            kind == SeekKind::AbsTime ? target : ends.first.absoluteTime + target / 1000 - kApart;
        place =
            search.FindBefore(static_cast<std::uint32_t>(std::clamp<std::int64_t>(date, 0, ends.lastDate)),
                              {begin, ends.first.absoluteTime}, {size_, ends.lastDate});
    }
    Found found = Found::no;
    for (std::int64_t back = kStepBack; place; back *= 2) {
        const auto next = *place == begin ? CMomentSearch::Place{begin, 0} : search.ReadNext(*place, size_);
        found = Found::tooLate;
        if (next) {
            Begin(next->position);
            found = ReadTo(target, kind);
            // Without the group before, a picture may lack what it refers to: only its time tells otherwise.
            if (kind == SeekKind::Position && !hasGroupBefore_ && *place != begin && found == Found::yes)
                found = Found::tooLate;
        }
        // The group of pictures begins before that.
        if (found != Found::tooLate || *place == begin || back > kFarthest) break;
        place = std::max(*place - back, begin);
    }
    if (found != Found::yes) {
        Clear();
        return false;
    }
    queue_.BeginAt(number_);
    for (const FrameIndex& entry : std::exchange(found_, {})) queue_.PushBack(entry);
    return true;
}

void CIndexAhead::Clear() {
    frames_.reset();
    found_.clear();
    keyFrames_.clear();
    queue_.Clear();
}

void CIndexAhead::Close() {
    Clear();
    record_.Close();
}

void CIndexAhead::Begin(std::int64_t position) {
    Clear();
    frames_ = std::make_unique<CRecordFrames>(record_, position, goesOn_, &keys_);
    picture_.reset();
    bursts_ = {};
    passed_ = 0;
}

// Up to the picture that was sought, and as far as a later one can still be shown before it.
CIndexAhead::Found CIndexAhead::ReadTo(std::int64_t target, int kind) {
    std::size_t key = 0;  // where the last group begins
    bool hasExact = false;
    hasGroupBefore_ = false;
    while (const auto entry = Read()) {
        const std::int64_t value = ValueOf(*entry, kind);
        const bool isKey = entry->type == FrameType::Video && isKeySubType(entry->subType);
        const bool isBefore = kind == SeekKind::AbsTime ? value < target : value <= target;
        if (isKey && found_.empty() && !isBefore) return Found::tooLate;
        if (isKey && kind == SeekKind::Time && !isTimeKnown_) return Found::no;
        if (isKey && isBefore) {
            Forget(key);  // but not the group before this one: pictures behind a key frame can need it
            key = found_.size();
            hasGroupBefore_ = key > 0;
        }
        found_.push_back(*entry);
        hasExact =
            hasExact || (kind == SeekKind::AbsTime && entry->type == FrameType::Video && value == target);
        if (hasExact || IsSettled(target, kind, *entry)) break;
    }
    if (!goesOn_()) return Found::no;
    if (found_.empty()) return Found::tooLate;
    // A clock that was set may show that second later.
    const bool isSure = kind != SeekKind::AbsTime || hasExact || isRising_;
    return isSure ? Found::yes : Found::no;
}

// So many of the entries that were found first.
void CIndexAhead::Forget(std::size_t count) {
    const auto end = found_.begin() + static_cast<std::ptrdiff_t>(count);
    number_ += static_cast<int>(std::count_if(
        found_.begin(), end, [](const FrameIndex& entry) { return entry.type == FrameType::Video; }));
    found_.erase(found_.begin(), end);
}

// Pictures behind the sought one can be shown before it, but not behind two that others refer to.
bool CIndexAhead::IsSettled(std::int64_t target, int kind, const FrameIndex& entry) {
    const bool isReference = entry.type == FrameType::Video && entry.subType != VideoSubType::Bidirectional;
    if (isReference && ValueOf(entry, kind) > target) ++passed_;
    return passed_ > 1;
}

// The next frame that an index has. Nothing at the end, and after a stop.
std::optional<FrameIndex> CIndexAhead::Read() {
    SP_FRAME_INFO frame;
    while (frames_->Next(frame)) {
        if (!isIndexed(frame.status)) continue;
        const bool isPicture = frame.type == FrameType::Video;
        FrameIndex entry = EntryOf(frame);
        if (BringsKeys(entry)) keyFrames_.push_back(entry);
        if (!picture_ && !isKeyFrame(frame)) continue;
        if (isPicture) {
            if (picture_)
                time_ += bursts_.After(*picture_, frame, shownAfter(*picture_, frame));
            else
                BeginTime(frame);
            picture_ = frame;
            forgetInput(*picture_);
        }
        const double time = frame.type == FrameType::Audio ? timeOfSound(frame, *picture_, time_) : time_;
        entry.time = static_cast<int>(std::clamp<double>(time, 0, INT32_MAX));
        return entry;
    }
    return std::nullopt;
}

FrameIndex CIndexAhead::EntryOf(const SP_FRAME_INFO& frame) {
    FrameIndex entry;
    entry.position = frame.framePosition;
    entry.length = entry.frameLength = frame.frameLength;
    entry.headerLength = static_cast<int>(frame.payloadPosition - frame.framePosition);
    entry.absoluteTime = dates_.Read(frame.time);
    entry.type = static_cast<std::uint8_t>(frame.type);
    entry.subType = static_cast<std::uint8_t>(frame.subType);
    return entry;
}

void CIndexAhead::FindKeyFrames(std::int64_t before) {
    constexpr std::int64_t kFar = 8 * 1024 * 1024;  // recorders repeat them every few seconds, or never
    const std::int64_t begin = std::max(before - kFar, begin_.position);
    const auto first = CMomentSearch(record_, goesOn_).ReadNext(begin, before);
    if (!first) return;
    keyFrames_.clear();
    CRecordFrames frames(record_, first->position, goesOn_, &keys_);
    for (SP_FRAME_INFO frame; frames.Next(frame) && frame.framePosition < before;)
        if (const FrameIndex entry = EntryOf(frame); BringsKeys(entry)) keyFrames_.push_back(entry);
}

void CIndexAhead::BeginTime(const SP_FRAME_INFO& key) {
    const SP_FRAME_INFO& first = begin_.frame;
    const auto passed = passedSince(first, key);
    isTimeKnown_ = passed.has_value();
    time_ = passed.value_or(static_cast<double>(secondsBetween(first.time, key.time).value_or(0)) * 1000);
    // As many as there are when none is missing. Nothing comes before number 0, and those behind count on.
    const std::int64_t number = std::int64_t{key.number} - first.number;
    number_ = static_cast<int>(std::clamp<std::int64_t>(number, 1, INT32_MAX / 2));
}

bool CIndexAhead::Next(FrameNode& entry, int& mode) {
    while (!queue_.Next(entry, mode)) {
        const auto next = Read();
        if (!next) return false;
        queue_.PushBack(*next);
    }
    return true;
}

}  // namespace qzplay
