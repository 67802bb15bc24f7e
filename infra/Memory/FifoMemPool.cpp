/*
 * Memory is handed out as ranges that run round circular blocks, each of which lists its ranges in
 * the order they were taken. CFIFOMemPool tries its blocks in turn under one mutex and adds
 * another when none has room; Free asks them until one knows the address.
 */
#include "infra/Memory/FifoMemPool.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

namespace qzplay {

bool CSignalFIFOMemPool::init(std::size_t size) {
    storage_.reset(new (std::nothrow) std::uint8_t[size]);
    size_ = storage_ ? size : 0;
    next_ = 0;
    ranges_.clear();
    return storage_ != nullptr;
}

std::uint8_t* CSignalFIFOMemPool::Alloc(std::size_t length) {
    // Live ranges lie between the oldest one and next_, or around the end of the storage.
    const bool empty = ranges_.empty();
    // One past the size lets a request for the whole of an empty block pass the strict test below.
    const std::size_t oldest = empty ? size_ + 1 : ranges_.front().begin;
    const bool wrapped = !empty && next_ < oldest;
    std::size_t begin = next_;
    // With size 100, oldest 30 and next_ 80, a length of 25 doesn't fit behind 80 and goes to 0;
    // 30 would reach the oldest and is refused.
    if (wrapped || length > size_ - begin) {
        if (!wrapped) begin = 0;
        if (length >= oldest - begin) return nullptr;  // never up to the oldest: that would look unwrapped
    }
    next_ = begin + length;
    ranges_.push_back({begin, next_, false});
    return storage_.get() + begin;
}

bool CSignalFIFOMemPool::Free(const std::uint8_t* address) {
    const auto range = std::find_if(ranges_.begin(), ranges_.end(), [&](const Range& candidate) {
        return !candidate.free && storage_.get() + candidate.begin == address;
    });
    if (range == ranges_.end()) return false;
    range->free = true;
    while (!ranges_.empty() && ranges_.front().free) ranges_.pop_front();
    while (!ranges_.empty() && ranges_.back().free) ranges_.pop_back();
    if (!ranges_.empty()) next_ = ranges_.back().end;
    return true;
}

std::uint8_t* CFIFOMemPool::Alloc(std::size_t length) {
    constexpr std::size_t kAlignment = 16;
    // Keeps the rounding and the doubling below from overflowing.
    if (length > std::numeric_limits<std::size_t>::max() / 4) return nullptr;
    // 1 becomes 16 and 17 becomes 32; 0 takes 16, too, so that live addresses differ.
    length = (std::max<std::size_t>(length, 1) + kAlignment - 1) / kAlignment * kAlignment;

    std::lock_guard lock(mutex_);
    for (auto& block : blocks_)
        if (auto* address = block.Alloc(length)) return address;
    blockSize_ = std::max(blockSize_, 2 * length);
    CSignalFIFOMemPool block;
    if (!block.init(blockSize_)) return nullptr;
    // A growing vector moves the blocks but not their storage, so addresses handed out stay valid.
    return blocks_.emplace_back(std::move(block)).Alloc(length);
}

void CFIFOMemPool::Free(const std::uint8_t* address) {
    std::lock_guard lock(mutex_);
    for (auto& block : blocks_)
        if (block.Free(address)) return;
}

}  // namespace qzplay
