#pragma once

#include <atomic>
#include <chrono>
#include <compare>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <list>
#include <memory>
#include <mutex>

#include "infra/Records/FrameNode.h"
#include "infra/Records/Picture.h"

namespace qzplay {

// Tells the pictures of a file apart, in their order there. An index that a recorder wrote has one place for
// a whole group of pictures; then the stream's own numbers do.
struct PictureId {
    std::int64_t place = -1;
    int streamNumber = -1;  // SP_FRAME_INFO::number
    auto operator<=>(const PictureId&) const = default;
};
// In a recorder's record no two frames begin at one place, and their numbers can change while the index
// grows. Elsewhere several can be in one packet.
inline PictureId idOf(const FrameNode& node) {
    const int type = node.frame.streamType;
    const bool hasOwnPlace =
        node.position >= 0 && (type == StreamType::QZAV || type == StreamType::QZAVVariant);
    return {hasOwnPlace ? node.position : node.number, node.frame.number};
}

// A picture as the decoder made it. Its bytes change no more and stay as long as somebody has it.
struct DecodedPicture {
    FrameNode node;  // leads to no input
    VideoDecodeOutput picture;
    std::shared_ptr<void> bytes;
    int interval = 0;  // µs on the screen at speed 1

    std::size_t size() const;
};

// Makes it a picture that the play method takes without a pool frame. TakeBack ends that and tells whether it
// was one.
VideoDecodeOutput Lend(std::shared_ptr<const DecodedPicture> picture);
bool TakeBack(VideoDecodeOutput& lent);

// The pictures that a port has decoded last, and which of them follow each other on the screen: a step or a
// seek to one of them decodes nothing. The decoding thread adds, exported functions look: any thread may
// call.
class CPictureCache {
public:
    using Picture = std::shared_ptr<const DecodedPicture>;
    // For all ports together. A port that plays alone can keep a few groups of two seconds in 1080p.
    static constexpr std::size_t kMostBytes = std::size_t{512} << 20;
    static constexpr std::size_t kMostPictures = 500;  // of one port

    CPictureCache() = default;
    ~CPictureCache() { Clear(); }
    CPictureCache(const CPictureCache&) = delete;
    CPictureCache& operator=(const CPictureCache&) = delete;

    // Adds the picture that is shown after the one added last. The oldest ones give way.
    void Add(Picture picture);
    // The picture added next isn't the one that is shown after the last.
    void Break();
    void Clear();

    // Null when it isn't here.
    Picture Before(const PictureId& id) const;
    Picture After(const PictureId& id) const;
    // For a picture that isn't here: `decode` has it decoded with the one behind it. Waits until that one has
    // come, or no other one for so long: a group can be long. One thread at a time may call.
    Picture DecodeBefore(const PictureId& id, const std::function<void()>& decode,
                         std::chrono::milliseconds time) const;
    template <typename IsWanted>
    Picture Find(IsWanted isWanted) const;
    // The picture that is shown at that time, in ms. Only the next one tells how long it stays: null when
    // that isn't here.
    Picture FindAt(int time) const;

private:
    struct Entry {
        Picture picture;
        PictureId before, after;  // known neighbours, here or not
    };
    using Entries = std::list<Entry>;
    // Where there is little room, a picture can give way before anybody has looked for it.
    struct Awaited {
        PictureId id;
        Picture before;
        bool hasCome = false;
    };

    const Entry* Get(const PictureId& id) const;
    Picture PictureOf(const PictureId& id) const;
    Picture Neighbour(const PictureId& id, PictureId Entry::*side) const;
    void Drop(Entries::iterator entry, Entries& dropped);

    static inline std::atomic<int> users_ = 0;  // that have pictures

    mutable std::mutex mutex_;
    mutable std::condition_variable added_;
    mutable Awaited* awaited_ = nullptr;
    Entries entries_;  // in the order in which they were added
    bool follows_ = false;
    std::size_t bytes_ = 0;
};

template <typename IsWanted>
CPictureCache::Picture CPictureCache::Find(IsWanted isWanted) const {
    const std::lock_guard lock(mutex_);
    for (const Entry& entry : entries_)
        if (isWanted(*entry.picture)) return entry.picture;
    return nullptr;
}

}  // namespace qzplay
