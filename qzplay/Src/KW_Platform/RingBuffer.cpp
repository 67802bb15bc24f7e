/*
 * Keeps bytes in a circular array under one mutex: Write appends behind the waiting bytes, Read
 * takes the oldest, and both go on at the start of the storage when they reach its end. filled_
 * stays between 0 and capacity_. Until Create succeeds, and after Free, there is no storage and
 * both return 0.
 */
#include "qzplay/Src/KW_Platform/RingBuffer.h"

#include <algorithm>
#include <new>

namespace qzplay {

int CRingBuffer::Create(unsigned int capacity) {
    const CKWAutoMutexLock lock(mutex_);
    // Locks mutex_ a second time on this thread, so the mutex has to allow that.
    Free();
    storage_.reset(new (std::nothrow) std::uint8_t[capacity]);
    if (!storage_) return 0;
    capacity_ = capacity;
    return 1;
}

void CRingBuffer::Free() {
    const CKWAutoMutexLock lock(mutex_);
    storage_.reset();
    capacity_ = first_ = filled_ = 0;
}

int CRingBuffer::Write(const void* data, unsigned int length) {
    const CKWAutoMutexLock lock(mutex_);
    if (!storage_ || length > capacity_ - filled_) return 0;
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    std::size_t at = first_ + filled_;
    if (at >= capacity_) at -= capacity_;
    // With a capacity of 13, first_ at 10 and 1 byte waiting, 5 bytes go to 11 and 12 and then to
    // 0, 1 and 2.
    const std::size_t tail = std::min<std::size_t>(length, capacity_ - at);
    std::copy_n(bytes, tail, storage_.get() + at);
    std::copy_n(bytes + tail, length - tail, storage_.get());
    filled_ += length;
    return 1;
}

int CRingBuffer::Read(void* data, unsigned int length) {
    const CKWAutoMutexLock lock(mutex_);
    if (!storage_ || length > filled_) return 0;
    auto* bytes = static_cast<std::uint8_t*>(data);
    const std::size_t tail = std::min<std::size_t>(length, capacity_ - first_);
    std::copy_n(storage_.get() + first_, tail, bytes);
    std::copy_n(storage_.get(), length - tail, bytes + tail);
    first_ += length;
    if (first_ >= capacity_) first_ -= capacity_;
    filled_ -= length;
    return static_cast<int>(length);
}

}  // namespace qzplay
