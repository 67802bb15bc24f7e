#pragma once

#include <cstdint>
#include <list>
#include <memory>

#include "infra/Memory/FifoMemPool.h"
#include "infra/Records/FrameNode.h"
#include "infra/Records/Picture.h"
#include "infra/Records/Sound.h"
#include "qzplay/Src/Common/PlayModes.h"
#include "qzplay/Src/PlayMethod/BlockVirtualMemory.h"
#include "qzplay/Src/PlayMethod/RefFramePool.h"

// What waits in the play method, and what it keeps occupied while it waits. Both are counted and given back
// by the types themselves, whatever way an entry goes.

namespace qzplay {

class IPlayMethod;

// Where the play method keeps pictures and sound.
struct PlayMemory {
    PlayMemory(IPlayMethod& owner, BlockBudget& budget) : listener(owner), blocks(budget) {}

    IPlayMethod& listener;
    CRefFramePool pool;
    CBlockVirtualMemory blocks;
    CFIFOMemPool samples{65536};
};

// A decoded picture for as long as somebody may show it.
class HeldPicture {
public:
    HeldPicture() = default;
    // The decoder's own picture: the listener's ReleaseVideoBuffer gets it back. Empty when the pool has
    // become smaller and the picture's frame is no longer part of it; then it stays with the caller.
    HeldPicture(PlayMemory& memory, const VideoDecodeOutput& picture);
    // A picture in a block that was taken for it: copied there, or borrowed and still to be taken over. The
    // original's buffer can go back to the decoder.
    HeldPicture(PlayMemory& memory, const VideoDecodeOutput& picture, int block, bool borrowed);
    void TakeOver(int poolIndex);
    HeldPicture(HeldPicture&& other) noexcept { swap(other); }
    HeldPicture& operator=(HeldPicture&& other) noexcept {
        HeldPicture taken(std::move(other));
        swap(taken);
        return *this;
    }
    ~HeldPicture();

    // What a picture needs in a block; 0 for a picture that isn't in memory.
    static std::size_t BlockSize(const VideoDecodeOutput& picture);

    const VideoDecodeOutput* get() const { return memory_ ? &picture_ : nullptr; }
    bool IsInBlock() const { return block_ > 0; }
    void MarkShown() { shown_ = true; }

private:
    void swap(HeldPicture& other) noexcept;
    void CopyTo(std::uint8_t* to);

    PlayMemory* memory_ = nullptr;
    VideoDecodeOutput picture_;
    int block_ = 0;
    bool held_ = false;
    bool shown_ = false;
};

// Decoded sound with samples of its own.
class HeldSound {
public:
    HeldSound() = default;
    // Without samples when there is no memory for them.
    HeldSound(CFIFOMemPool& pool, const AudioDecodeOutput& sound);
    HeldSound(HeldSound&& other) noexcept { swap(other); }
    HeldSound& operator=(HeldSound&& other) noexcept {
        HeldSound taken(std::move(other));
        swap(taken);
        return *this;
    }
    ~HeldSound();

    const AudioDecodeOutput& get() const { return sound_; }

private:
    void swap(HeldSound& other) noexcept;

    CFIFOMemPool* pool_ = nullptr;
    AudioDecodeOutput sound_;
};

// How long a piece of sound lasts, in microseconds; 0 when its format makes no sense.
std::int64_t SoundTime(const AudioDecodeOutput& sound);

// What is known of an entry, whatever became of its picture.
struct PlayFrameRecord {
    enum class Kind { Video, Audio, End };

    Kind kind = Kind::Video;
    FrameNode node;
    // How long a picture stays, in microseconds at speed 1. That is a guess until the next one is there.
    int interval = 0;
    bool keyFrameOnly = false;  // as it was when the entry was added, like the following three
    float speed = 1;
    bool isLive = false;  // of a real-time stream
    int direction = PlayDirection::Forward;
};

struct PlayFrameEntry : PlayFrameRecord {
    HeldPicture picture;  // of a video entry; without one it keeps only its time
    HeldSound sound;      // of an audio entry
};

// Entries in order, with what they add up to.
class PlayFrameList {
public:
    using Iterator = std::list<PlayFrameEntry>::iterator;
    using ConstIterator = std::list<PlayFrameEntry>::const_iterator;

    struct Total {
        int videos = 0;
        int audios = 0;
        int ends = 0;
        int inBlocks = 0;            // pictures
        int missing = 0;             // entries without one
        int groups = 0;              // that wait for reverse play
        int singles = 0;             // pictures that stand alone and wait for reverse play
        std::int64_t videoTime = 0;  // microseconds at speed 1
        std::int64_t soundTime = 0;
    };

    bool empty() const { return entries_.empty(); }
    Iterator begin() { return entries_.begin(); }
    Iterator end() { return entries_.end(); }
    ConstIterator begin() const { return entries_.begin(); }
    ConstIterator end() const { return entries_.end(); }
    PlayFrameEntry& front() { return entries_.front(); }
    const PlayFrameEntry& front() const { return entries_.front(); }
    const Total& total() const { return total_; }

    void Append(PlayFrameEntry entry);
    void Append(PlayFrameList& other);
    void Take(Iterator entry, PlayFrameList& from);
    void SetInterval(Iterator picture, int interval);
    void Reverse() { entries_.reverse(); }

private:
    void Count(const PlayFrameEntry& entry, int sign);

    std::list<PlayFrameEntry> entries_;
    Total total_;
};

}  // namespace qzplay
