/*
 * Hands out numbered blocks for pictures and charges their sizes to a budget that several owners
 * can share. Alloc finds a block, reserves its size, maps memory and marks it used; Free leaves
 * that memory mapped for a later Alloc of the same size, or closes the block. Blocks for borrowed
 * pictures have a size but no memory. The owner's mutex is taken first and the budget's inside it.
 */
#include "qzplay/Src/PlayMethod/BlockVirtualMemory.h"

#include <unistd.h>

#include <algorithm>
#include <span>

namespace qzplay {

BlockBudget& BlockBudget::OfMachine() {
    // Dividing first rounds down to whole pages: 2,097,152 pages of 4096 bytes give 524,288 *
    // 4096, or 2 GiB of 8.
    static BlockBudget budget(static_cast<std::size_t>(::sysconf(_SC_PHYS_PAGES)) / 4 *
                              static_cast<std::size_t>(::sysconf(_SC_PAGESIZE)));
    return budget;
}

bool BlockBudget::Take(std::size_t bytes, bool always) {
    std::lock_guard lock(mutex_);
    const auto wanted = static_cast<std::int64_t>(bytes);
    if (!always && wanted > left_) return false;
    // With `always` this can fall below zero, hence the signed type: 10 left and 16 taken leave
    // -6, and others are refused until enough is given back.
    left_ -= wanted;
    return true;
}

void BlockBudget::GiveBack(std::size_t bytes) {
    std::lock_guard lock(mutex_);
    left_ += static_cast<std::int64_t>(bytes);
}

bool BlockBudget::IsShort() const {
    std::lock_guard lock(mutex_);
    return left_ < whole_ / 4;
}

void CBlockVirtualMemory::Init(int blocks) {
    // Before the lock, for Clear takes the same mutex, which isn't recursive.
    Clear();
    std::lock_guard lock(mutex_);
    // Number 0 counts too: 500 leaves 1 to 499 to give out.
    count_ = std::clamp(blocks, 1, kMostBlocks);
}

int CBlockVirtualMemory::Alloc(std::size_t bytes) {
    std::lock_guard lock(mutex_);
    Block* const block = FindFree(bytes);
    // Zero bytes would match an empty block and hand it out without memory.
    if (!block || bytes == 0) return -1;
    if (block->size == bytes) return Use(*block);
    if (!Reserve(*block, bytes)) return -1;
    block->memory = std::make_unique<platform::ScratchMemory>();
    if (block->memory->create(bytes)) block->view = block->memory->map(0, bytes);
    if (!block->view) {
        Close(*block);
        return -1;
    }
    // The view of the memory is all that is needed; hundreds of open files would be too many for a process.
    block->memory->close();
    return Use(*block);
}

int CBlockVirtualMemory::AllocToKeep(std::size_t bytes) {
    std::lock_guard lock(mutex_);
    // Size 0 prefers an empty block, so mapped ones stay for Alloc.
    Block* const block = FindFree(0);
    return block && Reserve(*block, bytes) ? Use(*block) : -1;
}

void CBlockVirtualMemory::Keep(int index, BorrowedPicture picture) {
    std::lock_guard lock(mutex_);
    if (Block* const block = Find(index)) block->picture = std::move(picture);
}

// A free block that fits as it is saves the system's work; else one of another size makes room for the new
// one.
CBlockVirtualMemory::Block* CBlockVirtualMemory::FindFree(std::size_t bytes) {
    Block* other = nullptr;
    for (Block& block : std::span(blocks_).subspan(1, static_cast<std::size_t>(std::max(count_ - 1, 0)))) {
        if (block.used) continue;
        if (block.size == bytes) return &block;
        if (!other || (other->size == 0 && block.size != 0)) other = &block;
    }
    return other;
}

int CBlockVirtualMemory::Use(Block& block) {
    block.used = true;
    ++used_;
    return static_cast<int>(&block - blocks_.data());
}

bool CBlockVirtualMemory::Reserve(Block& block, std::size_t bytes) {
    // Closed first, so that its bytes can pay for the new ones. When the budget refuses, the block
    // stays empty.
    Close(block);
    if (!budget_.Take(bytes, reserved_ < kAlways)) return false;
    block.size = bytes;
    ++reserved_;
    return true;
}

void CBlockVirtualMemory::Close(Block& block) {
    if (block.size == 0) return;
    budget_.GiveBack(block.size);
    --reserved_;
    block = {};
}

int CBlockVirtualMemory::Free(int index) {
    BorrowedPicture last;  // let go without the lock: it can take a while
    std::lock_guard lock(mutex_);
    Block* const block = Find(index);
    if (!block) return -1;
    last = std::move(block->picture);
    block->used = false;
    --used_;
    // Kept only if there is memory to reuse, no Clear came in between and the budget isn't short.
    if (!block->view || block->expiring || budget_.IsShort()) Close(*block);
    return 1;
}

std::uint8_t* CBlockVirtualMemory::Map(int index) {
    std::lock_guard lock(mutex_);
    Block* const block = Find(index);
    return block ? block->view : nullptr;
}

int CBlockVirtualMemory::GetFreeCount() const {
    std::lock_guard lock(mutex_);
    return std::max(count_ - 1 - used_, 0);
}

void CBlockVirtualMemory::Clear() {
    std::lock_guard lock(mutex_);
    for (Block& block : blocks_) {
        if (block.used) {
            block.expiring = true;
        } else {
            Close(block);
        }
    }
}

CBlockVirtualMemory::Block* CBlockVirtualMemory::Find(int block) {
    // Checked against the array and not count_: a block taken before a smaller Init can still be
    // freed.
    if (block < 1 || block >= kMostBlocks) return nullptr;
    Block& found = blocks_[static_cast<std::size_t>(block)];
    return found.used ? &found : nullptr;
}

}  // namespace qzplay
