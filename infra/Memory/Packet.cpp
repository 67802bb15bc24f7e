/*
 * Handles share bytes through a counted header that lies in one allocation with the extra area
 * and, where the packet makes its own bytes, with those. Parts and callers' buffers allocate only
 * header and extra area and point to bytes elsewhere, which `parent` keeps alive or `release`
 * gives back. Each constructor that makes a packet goes through create(), and drop() frees it with
 * the last handle.
 */
#include "infra/Memory/Packet.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include "infra/Infra3/PrintLog.h"

namespace Quzon::Memory {

// Stands at the start of its block; the extra area and the packet's own bytes follow.
struct alignas(std::max_align_t) PacketInternal {
    std::atomic<std::uint32_t> references = 1;
    std::uint8_t* data = nullptr;
    std::size_t length = 0;
    std::size_t capacity = 0;
    std::size_t extraSize = 0;
    CPacket parent;            // of a part
    CPacket::Release release;  // of a caller's buffer

    // The struct's size is a multiple of its alignment, so the area behind it is aligned as well.
    std::uint8_t* extra() { return reinterpret_cast<std::uint8_t*>(this + 1); }
};

namespace {

constexpr std::size_t kAlignment = alignof(PacketInternal);

// Null when the sizes add up to more than there is.
PacketInternal* create(std::size_t size, std::size_t extraSize) {
    [[maybe_unused]] static const int told = Infra::PrintLogInfo("CPacketManager: System Policy\n");
    // Two sizes of at most this much and the header can't overflow the sum.
    constexpr std::size_t kMost = std::numeric_limits<std::ptrdiff_t>::max() / 4;
    if (size > kMost || extraSize > kMost) return nullptr;
    // Rounded up so that the bytes behind it are aligned like the block: at an alignment of 16, 5
    // take 16. extraSize keeps the 5.
    const std::size_t extraRoom = (extraSize + kAlignment - 1) / kAlignment * kAlignment;
    void* block = ::operator new(sizeof(PacketInternal) + extraRoom + size, std::nothrow);
    if (!block) return nullptr;
    auto* storage = new (block) PacketInternal;
    storage->data = storage->extra() + extraRoom;
    storage->length = storage->capacity = size;
    storage->extraSize = extraSize;
    return storage;
}

void drop(PacketInternal* storage) {
    // The old value 1 marks the last handle. The ordering makes what other threads did through
    // their handles visible before the bytes go.
    if (!storage || storage->references.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    // The capacity is still the length the caller gave, whatever setLength did since.
    if (storage->release) storage->release(storage->data, storage->capacity);
    // Also drops the handle to the whole, if this was a part.
    storage->~PacketInternal();
    ::operator delete(storage);
}

}  // namespace

CPacket::CPacket(std::size_t size, std::size_t extraSize) : storage_(create(size, extraSize)) {
    if (!storage_)
        Infra::PrintLogWarn("PacketInternal::create(): NO enough, need size:%zu ext:%zu\n", size, extraSize);
}

CPacket::CPacket(const CPacket& parent, std::size_t offset, std::size_t size, std::size_t extraSize) {
    const std::size_t whole = parent.length();
    // Subtracting avoids an overflow of offset + size: of 100 bytes, offset 90 with size 20 fails,
    // as 20 is above 10. An empty parent has length 0 and always fails, so its storage is there
    // below.
    if (offset >= whole || size > whole - offset) {
        Infra::PrintLogWarn(
            "PacketInternal::create() offset or size is invalid!! huge_size:%zu, offset:%zu, size:%zu\n",
            whole, offset, size);
        return;
    }
    storage_ = create(0, extraSize);
    if (!storage_) {
        Infra::PrintLogError("PacketInternal::create(): malloc failured! size:%zu\n", extraSize);
        return;
    }
    storage_->data = parent.data() + offset;
    // The capacity ends with the part, so append() can't write into the bytes behind it.
    storage_->length = storage_->capacity = size;
    // A part of a part holds the whole, so that cutting again and again builds no chain.
    storage_->parent = parent.storage_->parent ? parent.storage_->parent : parent;
}

CPacket::CPacket(std::uint8_t* buffer, std::size_t length, std::size_t extraSize, Release release)
    : storage_(create(0, extraSize)) {
    if (!storage_) {
        if (release) release(buffer, length);
        return;
    }
    storage_->data = buffer;
    storage_->length = storage_->capacity = length;
    storage_->release = std::move(release);
}

CPacket::CPacket(const CPacket& other) : storage_(other.storage_) {
    // Relaxed is enough, for `other` keeps the storage alive meanwhile.
    if (storage_) storage_->references.fetch_add(1, std::memory_order_relaxed);
}

// Taken by value, so it serves copies, moves and self-assignment; the old storage is dropped with
// the parameter.
CPacket& CPacket::operator=(CPacket other) noexcept {
    std::swap(storage_, other.storage_);
    return *this;
}

CPacket::~CPacket() { drop(storage_); }

std::uint8_t* CPacket::data() const { return storage_ ? storage_->data : nullptr; }
std::size_t CPacket::length() const { return storage_ ? storage_->length : 0; }
std::size_t CPacket::capacity() const { return storage_ ? storage_->capacity : 0; }

std::span<std::uint8_t> CPacket::extra() const {
    if (!storage_) return {};
    return {storage_->extra(), storage_->extraSize};
}

std::size_t CPacket::append(std::span<const std::uint8_t> bytes) {
    // With 90 of 100 bytes in use, 20 new ones give 10. An empty packet gives 0 and returns before
    // storage_ is used.
    const std::size_t count = std::min(bytes.size(), capacity() - length());
    if (count == 0) return 0;
    std::memcpy(storage_->data + storage_->length, bytes.data(), count);
    storage_->length += count;
    return count;
}

// Growing clears nothing: the bytes gained hold what was there before.
bool CPacket::setLength(std::size_t length) {
    if (!storage_ || length > storage_->capacity) return false;
    storage_->length = length;
    return true;
}

}  // namespace Quzon::Memory
