/*
 * Keeps a port's recently decoded pictures in a list in order of arrival, each with the ids of the
 * pictures shown before and after it. Lookups by id, neighbour or time take the same mutex as Add
 * and hand out shared pointers, so a picture that has given way lives on with whoever still holds
 * it. The ports share one budget of bytes through a static count of the caches that have pictures.
 */
#include "qzplay/Src/PlayGraph/PictureCache.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace qzplay {

// With strides 1920, 960, 960 and heights 1080, 540, 540 this gives 2073600 + 2 * 518400 = 3110400
// bytes. Add and Drop both count with it, so a picture's strides and heights must not change while
// it is here.
std::size_t DecodedPicture::size() const {
    std::size_t bytes = 0;
    for (int i = 0; i < 3; ++i)
        bytes += static_cast<std::size_t>(std::max(picture.strides[i], 0)) *
                 static_cast<std::size_t>(std::max(picture.heights[i], 0));
    return bytes;
}

VideoDecodeOutput Lend(std::shared_ptr<const DecodedPicture> picture) {
    VideoDecodeOutput lent = picture->picture;
    lent.poolIndex = 0;
    // The handle owns a shared pointer on the heap, which keeps the bytes alive while the picture
    // is lent. Each lent picture has to go through TakeBack once, or that pointer is never freed.
    lent.bufferHandle = reinterpret_cast<std::intptr_t>(new CPictureCache::Picture(std::move(picture)));
    return lent;
}

bool TakeBack(VideoDecodeOutput& lent) {
    if (lent.kind != PictureKind::Memory || lent.poolIndex != 0) return false;
    delete reinterpret_cast<CPictureCache::Picture*>(std::exchange(lent.bufferHandle, 0));
    return true;
}

void CPictureCache::Add(Picture picture) {
    Entries dropped;  // let go without the lock
    {
        const std::lock_guard lock(mutex_);
        if (entries_.empty()) ++users_;
        const PictureId id = idOf(picture->node);
        Entry added{std::move(picture), {}, {}};
        const auto old =
            std::ranges::find(entries_, id, [](const Entry& e) { return idOf(e.picture->node); });
        // A picture that is decoded again moves to the end and keeps the neighbours that were
        // known. The list can't stay empty after this, so the count of users still holds.
        if (old != entries_.end()) {
            added.before = old->before;
            added.after = old->after;
            Drop(old, dropped);
        }
        // After Break or Clear this picture isn't linked to the last one, but the next one will be
        // linked to this.
        if (std::exchange(follows_, true) && !entries_.empty()) {
            added.before = idOf(entries_.back().picture->node);
            entries_.back().after = id;
        }
        // Has to come before the loop below, which may drop the very picture that DecodeBefore
        // waits for.
        if (awaited_ && awaited_->id == id) {
            awaited_->before = PictureOf(added.before);
            awaited_->hasCome = true;
        }
        bytes_ += added.picture->size();
        entries_.push_back(std::move(added));
        // Two ports with pictures get 256 MiB each, which is 86 pictures of 3110400 bytes. The
        // newest picture stays even if it alone is larger than the share.
        const std::size_t most = kMostBytes / static_cast<std::size_t>(std::max<int>(users_, 1));
        while (entries_.size() > 1 && (bytes_ > most || entries_.size() > kMostPictures))
            Drop(entries_.begin(), dropped);
    }
    added_.notify_all();
}

// Splicing only moves the entry: its picture is let go when the caller's list ends, after the
// lock.
void CPictureCache::Drop(Entries::iterator entry, Entries& dropped) {
    bytes_ -= entry->picture->size();
    dropped.splice(dropped.end(), entries_, entry);
}

void CPictureCache::Break() {
    const std::lock_guard lock(mutex_);
    follows_ = false;
}

void CPictureCache::Clear() {
    // Declared before the lock, so it is destroyed after the mutex has been released.
    Entries dropped;
    const std::lock_guard lock(mutex_);
    if (!entries_.empty()) --users_;
    dropped.swap(entries_);
    follows_ = false;
    bytes_ = 0;
}

// Callers hold the mutex, and may use the pointer only as long as they do.
const CPictureCache::Entry* CPictureCache::Get(const PictureId& id) const {
    const auto found =
        std::ranges::find(entries_, id, [](const Entry& entry) { return idOf(entry.picture->node); });
    return found == entries_.end() ? nullptr : &*found;
}

CPictureCache::Picture CPictureCache::PictureOf(const PictureId& id) const {
    const Entry* const entry = Get(id);
    return entry ? entry->picture : nullptr;
}

CPictureCache::Picture CPictureCache::Neighbour(const PictureId& id, PictureId Entry::*side) const {
    const Entry* const entry = Get(id);
    return entry ? PictureOf(entry->*side) : nullptr;
}

CPictureCache::Picture CPictureCache::FindAt(int time) const {
    const std::lock_guard lock(mutex_);
    const Entry* found = nullptr;
    // With pictures at 0, 40 and 80 ms, time 50 finds the one at 40, because the next begins at
    // 80. Time 90 finds the one at 80, which has no known successor, and the answer is null.
    for (const Entry& entry : entries_) {
        const int begin = entry.picture->node.time;
        if (begin <= time && (!found || begin > found->picture->node.time)) found = &entry;
    }
    const Entry* const next = found ? Get(found->after) : nullptr;
    // An index without single pictures has one time for a whole group.
    const bool isShown = next && next->picture->node.time > time && found->picture->node.entry >= 0;
    return isShown ? found->picture : nullptr;
}

CPictureCache::Picture CPictureCache::Before(const PictureId& id) const {
    const std::lock_guard lock(mutex_);
    return Neighbour(id, &Entry::before);
}

CPictureCache::Picture CPictureCache::After(const PictureId& id) const {
    const std::lock_guard lock(mutex_);
    return Neighbour(id, &Entry::after);
}

CPictureCache::Picture CPictureCache::DecodeBefore(const PictureId& id, const std::function<void()>& decode,
                                                   std::chrono::milliseconds time) const {
    Awaited awaited{id, {}};
    std::unique_lock lock(mutex_);
    // Set before decoding starts, so that Add can't miss it. The mutex is free during `decode`, as
    // Add needs it.
    awaited_ = &awaited;
    lock.unlock();
    decode();
    lock.lock();
    // Every Add wakes this and the time starts afresh, so it limits the gap between two pictures
    // and not the whole wait.
    while (!awaited.hasCome && added_.wait_for(lock, time) == std::cv_status::no_timeout) {
    }
    awaited_ = nullptr;
    return awaited.before;
}

}  // namespace qzplay
