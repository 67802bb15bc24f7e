#include "qzplay/Src/PlayGraph/PictureCache.h"

#include <algorithm>
#include <utility>

namespace qzplay {

std::size_t DecodedPicture::size() const {
    std::size_t bytes = 0;
    for (int i = 0; i < 3; ++i)
        bytes += static_cast<std::size_t>(std::max(picture.strides[i], 0)) *
                 static_cast<std::size_t>(std::max(picture.heights[i], 0));
    return bytes;
}

void CPictureCache::Add(Picture picture) {
    Pictures dropped;  // let go without the lock
    {
        const std::lock_guard lock(mutex_);
        if (pictures_.empty()) ++users_;
        bytes_ += picture->size();
        pictures_.push_back(std::move(picture));
        const std::size_t most = kMostBytes / static_cast<std::size_t>(std::max<int>(users_, 1));
        while (bytes_ > most && pictures_.size() > 1) {
            bytes_ -= pictures_.front()->size();
            dropped.push_back(std::move(pictures_.front()));
            pictures_.pop_front();
        }
    }
    added_.notify_all();
}

void CPictureCache::Clear() {
    Pictures dropped;
    const std::lock_guard lock(mutex_);
    if (!pictures_.empty()) --users_;
    dropped.swap(pictures_);
    bytes_ = 0;
}

// The newest one: that is where play is.
CPictureCache::Pictures::const_iterator CPictureCache::Place(const PictureId& id) const {
    const auto found = std::find_if(pictures_.rbegin(), pictures_.rend(),
                                    [&](const Picture& picture) { return idOf(picture->node) == id; });
    return found == pictures_.rend() ? pictures_.end() : std::prev(found.base());
}

CPictureCache::Picture CPictureCache::FindBefore(const PictureId& id) const {
    const auto found = Place(id);
    return found == pictures_.end() || found == pictures_.begin() ? nullptr : *std::prev(found);
}

CPictureCache::Picture CPictureCache::Before(const PictureId& id) const {
    const std::lock_guard lock(mutex_);
    return FindBefore(id);
}

CPictureCache::Picture CPictureCache::After(const PictureId& id) const {
    const std::lock_guard lock(mutex_);
    const auto found = Place(id);
    return found == pictures_.end() || std::next(found) == pictures_.end() ? nullptr : *std::next(found);
}

CPictureCache::Picture CPictureCache::WaitForBefore(const PictureId& id,
                                                    std::chrono::milliseconds time) const {
    std::unique_lock lock(mutex_);
    Picture found;
    added_.wait_for(lock, time, [&] { return (found = FindBefore(id)) != nullptr; });
    return found;
}

}  // namespace qzplay
