#include "qzplay/Src/FileSource/RawAudioManager.h"

#include <algorithm>

#include "qzplay/Src/FileSource/SeekKind.h"

namespace qzplay {

namespace {
// A record may begin with some sound. After so many pieces of it, which are seconds, no picture is waited
// for.
constexpr std::size_t kEnough = 500;
}  // namespace

void CRawAudioManager::PushBack(const FrameIndex& entry) {
    if (entry.type == FrameType::Video) return Deactivate();
    const std::lock_guard lock(mutex_);
    if (!active_ || entry.type != FrameType::Audio) return;
    entries_.push_back(entry);
    entries_.back().number = static_cast<int>(entries_.size()) - 1;
}

void CRawAudioManager::Deactivate() {
    const std::lock_guard lock(mutex_);
    active_ = false;
    entries_.clear();
}

void CRawAudioManager::Clear() {
    const std::lock_guard lock(mutex_);
    active_ = true;
    entries_.clear();
    next_ = 0;
}

bool CRawAudioManager::IsActive(bool isWhole) const {
    const std::lock_guard lock(mutex_);
    return active_ && (isWhole ? !entries_.empty() : entries_.size() >= kEnough);
}

int CRawAudioManager::LastTime() const {
    const std::lock_guard lock(mutex_);
    return entries_.empty() ? 0 : entries_.back().time;
}

bool CRawAudioManager::Next(FrameNode& entry) {
    const std::lock_guard lock(mutex_);
    if (next_ >= entries_.size()) return false;
    CopyIndexToFrameIndex(&entry, &entries_[next_++]);
    return true;
}

bool CRawAudioManager::Seek(std::int64_t target, int kind) {
    const std::lock_guard lock(mutex_);
    if (entries_.empty()) return false;
    const auto later = std::ranges::upper_bound(
        entries_, target, {}, [kind](const FrameIndex& entry) { return ValueOf(entry, kind); });
    next_ = later == entries_.begin() ? 0 : static_cast<std::size_t>(later - entries_.begin()) - 1;
    return true;
}

void CRawAudioManager::Rewind() {
    const std::lock_guard lock(mutex_);
    next_ = 0;
}

}  // namespace qzplay
