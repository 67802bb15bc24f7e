/*
 * Owns decoded pictures and sound while they wait to be played, and keeps running totals of them.
 * HeldPicture either keeps the decoder's picture or sits in a block, and its destructor gives back
 * whichever it was; HeldSound does the same for copied samples. Moving swaps with an empty object,
 * so one owner at a time releases. PlayFrameList splices entries between lists and corrects the
 * totals through Count.
 */
#include "qzplay/Src/PlayMethod/PlayFrameList.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

constexpr std::size_t kRowAlignment = 64;

struct Plane {
    std::size_t row;  // bytes of picture in it
    std::size_t stride;
    std::size_t rows;
    std::size_t size() const { return stride * rows; }
};

// Without the borders that the decoder's picture has between its rows.
Plane CopiedPlane(const VideoDecodeOutput& picture, int plane) {
    const int sample = picture.bitDepth > 8 ? 2 : 1;
    // Never more than the source's stride, or the copy would run past a row. The new stride is
    // rounded up: 1000 bytes take 1024.
    const int row = std::min(picture.widths[plane] * sample, picture.strides[plane]);
    const auto bytes = static_cast<std::size_t>(std::max(row, 0));
    return {bytes, (bytes + kRowAlignment - 1) / kRowAlignment * kRowAlignment,
            static_cast<std::size_t>(std::max(picture.heights[plane], 0))};
}

}  // namespace

HeldPicture::HeldPicture(PlayMemory& memory, const VideoDecodeOutput& picture) : picture_(picture) {
    // memory_ is set only when the picture was taken; while it is null, get() returns null and the
    // destructor releases nothing. A poolIndex of 0 is taken even without a count.
    held_ = memory.pool.ChangeRefCount(picture.poolIndex, 1) > 0;
    if (held_ || picture.poolIndex == 0) memory_ = &memory;
}

HeldPicture::HeldPicture(PlayMemory& memory, const VideoDecodeOutput& picture, int block, bool borrowed)
    : memory_(&memory), picture_(picture), block_(block) {
    // A borrowed picture keeps its plane pointers. TakeOver has to be given the original
    // poolIndex, because it is overwritten here.
    if (!borrowed) CopyTo(memory.blocks.Map(block));
    picture_.poolIndex = block;
    picture_.bufferHandle = 0;
}

void HeldPicture::TakeOver(int poolIndex) {
    memory_->blocks.Keep(block_, memory_->pool.TakeBorrowed(poolIndex));
}

void HeldPicture::CopyTo(std::uint8_t* to) {
    // The loop overwrites strides that it still needs for reading, hence the copy. `to` runs on
    // through all three planes, so the block must have BlockSize bytes.
    const VideoDecodeOutput original = picture_;
    for (int i = 0; i < 3; ++i) {
        const Plane plane = CopiedPlane(original, i);
        picture_.planes[i] = to;
        picture_.strides[i] = static_cast<int>(plane.stride);
        const std::uint8_t* from = original.planes[i];
        for (std::size_t y = 0; y < plane.rows; ++y, from += original.strides[i], to += plane.stride) {
            std::memcpy(to, from, plane.row);
        }
    }
}

std::size_t HeldPicture::BlockSize(const VideoDecodeOutput& picture) {
    if (!picture.planes[0] || !picture.planes[1] || !picture.planes[2]) return 0;
    // For 1920x1080 in 8 bits with chroma of half the width and height: 1920 * 1080 + 2 * 960 *
    // 540 = 3,110,400 bytes.
    return CopiedPlane(picture, 0).size() + CopiedPlane(picture, 1).size() + CopiedPlane(picture, 2).size();
}

HeldPicture::~HeldPicture() {
    if (!memory_) return;
    if (IsInBlock()) {
        memory_->blocks.Free(block_);
        // After Free, so that a thread woken here finds the block free.
        memory_->pool.Wake();
        return;
    }
    // This calls the listener, so a picture mustn't be let go under a lock that the listener
    // needs. The count falls only after the call.
    memory_->listener.ReleaseVideoBuffer(&picture_, shown_);
    if (held_) memory_->pool.ChangeRefCount(picture_.poolIndex, 0);
}

void HeldPicture::swap(HeldPicture& other) noexcept {
    std::swap(memory_, other.memory_);
    std::swap(picture_, other.picture_);
    std::swap(block_, other.block_);
    std::swap(held_, other.held_);
    std::swap(shown_, other.shown_);
}

HeldSound::HeldSound(CFIFOMemPool& pool, const AudioDecodeOutput& sound) : pool_(&pool), sound_(sound) {
    if (sound.length <= 0 || !sound.pcm) {
        sound_.length = 0;
        sound_.pcm = nullptr;
        return;
    }
    sound_.capacity = sound.length;
    sound_.pcm = pool.Alloc(static_cast<std::size_t>(sound.length));
    // Without memory the length stays, so SoundTime still counts the piece.
    if (sound_.pcm) std::memcpy(sound_.pcm, sound.pcm, static_cast<std::size_t>(sound.length));
}

HeldSound::~HeldSound() {
    if (pool_ && sound_.pcm) pool_->Free(sound_.pcm);
}

void HeldSound::swap(HeldSound& other) noexcept {
    std::swap(pool_, other.pool_);
    std::swap(sound_, other.sound_);
}

std::int64_t SoundTime(const AudioDecodeOutput& sound) {
    const std::int64_t bitsPerSecond = std::int64_t{sound.sampleRate} * sound.bits * sound.channels;
    // 320 bytes at 8000 Hz, 16 bits, mono: 320 * 8,000,000 / 128,000 = 20,000 µs.
    return bitsPerSecond > 0 ? std::int64_t{sound.length} * 8'000'000 / bitsPerSecond : 0;
}

void PlayFrameList::Append(PlayFrameEntry entry) {
    entries_.push_back(std::move(entry));
    Count(entries_.back(), 1);
}

void PlayFrameList::Append(PlayFrameList& other) {
    for (const PlayFrameEntry& entry : other.entries_) Count(entry, 1);
    entries_.splice(entries_.end(), other.entries_);
    other.total_ = {};
}

void PlayFrameList::Take(Iterator entry, PlayFrameList& from) {
    from.Count(*entry, -1);
    Count(*entry, 1);
    // The node itself moves, so `entry` stays valid and now belongs to this list.
    entries_.splice(entries_.end(), from.entries_, entry);
}

void PlayFrameList::SetInterval(Iterator picture, int interval) {
    Count(*picture, -1);
    picture->interval = interval;
    Count(*picture, 1);
}

// Subtracting uses the entry's present values, so what is counted here mustn't change while it is
// in a list; SetInterval takes the old value out first.
void PlayFrameList::Count(const PlayFrameEntry& entry, int sign) {
    if (entry.kind == PlayFrameEntry::Kind::Audio) {
        total_.audios += sign;
        total_.soundTime += sign * SoundTime(entry.sound.get());
    }
    if (entry.kind == PlayFrameEntry::Kind::End) total_.ends += sign;
    if (entry.kind != PlayFrameEntry::Kind::Video) return;
    total_.videos += sign;
    total_.videoTime += sign * std::int64_t{entry.interval};
    total_.inBlocks += entry.picture.IsInBlock() ? sign : 0;
    total_.missing += entry.picture.get() ? 0 : sign;
    if (entry.direction == PlayDirection::Forward) return;
    switch (entry.node.frame.subType) {
        case VideoSubType::Key:
        case VideoSubType::KeySmart:
        case VideoSubType::ReferencePredicted:
            total_.groups += sign;
            break;
        case VideoSubType::KeyJpeg:
            total_.singles += sign;
            break;
        default:
            break;
    }
}

}  // namespace qzplay
