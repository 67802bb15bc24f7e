#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>

#include "infra/Records/FrameNode.h"
#include "infra/Records/Picture.h"

namespace qzplay {

// Tells the pictures of a file apart. An index that a recorder wrote has one number for a whole group of
// pictures; then the stream's own numbers do.
struct PictureId {
    int number = -1;        // FrameNode::number
    int streamNumber = -1;  // SP_FRAME_INFO::number
    bool operator==(const PictureId&) const = default;
};
inline PictureId idOf(const FrameNode& node) { return {node.number, node.frame.number}; }

// A picture as the decoder made it. Its bytes change no more and stay as long as somebody has it.
struct DecodedPicture {
    FrameNode node;  // leads to no input
    VideoDecodeOutput picture;
    std::shared_ptr<void> bytes;
    int interval = 0;  // µs on the screen at speed 1

    std::size_t size() const;
};

// The pictures that a port has decoded last, in the order in which they are shown: a step back among them
// decodes nothing. The decoding thread adds, exported functions look: any thread may call.
class CPictureCache {
public:
    using Picture = std::shared_ptr<const DecodedPicture>;
    // For all ports together. A port that plays alone can keep a group of two seconds in 1080p several times.
    static constexpr std::size_t kMostBytes = std::size_t{512} << 20;

    CPictureCache() = default;
    ~CPictureCache() { Clear(); }
    CPictureCache(const CPictureCache&) = delete;
    CPictureCache& operator=(const CPictureCache&) = delete;

    // The picture that is shown after the one added last. The oldest ones give way.
    void Add(Picture picture);
    // The next picture doesn't follow those that are here.
    void Clear();

    // Null when it isn't here.
    Picture Before(const PictureId& id) const;
    Picture After(const PictureId& id) const;
    // Waits for one that is being decoded.
    Picture WaitForBefore(const PictureId& id, std::chrono::milliseconds time) const;
    // The first one before `until` for which isWanted(picture, the next one) is true.
    template <typename IsWanted>
    Picture Find(const PictureId& until, IsWanted isWanted) const;

private:
    using Pictures = std::deque<Picture>;
    Pictures::const_iterator Place(const PictureId& id) const;
    Picture FindBefore(const PictureId& id) const;

    static inline std::atomic<int> users_ = 0;  // that have pictures

    mutable std::mutex mutex_;
    mutable std::condition_variable added_;
    Pictures pictures_;
    std::size_t bytes_ = 0;
};

template <typename IsWanted>
CPictureCache::Picture CPictureCache::Find(const PictureId& until, IsWanted isWanted) const {
    const std::lock_guard lock(mutex_);
    const auto end = Place(until);
    if (end == pictures_.end()) return nullptr;
    for (auto picture = pictures_.begin(); picture != end; ++picture)
        if (isWanted(**picture, **std::next(picture))) return *picture;
    return nullptr;
}

}  // namespace qzplay
