#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

#include "infra/Records/Picture.h"
#include "platform/scratch.h"

namespace qzplay {

// What all ports together may keep in blocks. Nothing else stops them: where memory ends, the system ends the
// program.
class BlockBudget {
public:
    explicit BlockBudget(std::size_t bytes) : whole_(static_cast<std::int64_t>(bytes)), left_(whole_) {}
    // A quarter of the machine's memory.
    static BlockBudget& OfMachine();

    // `always` takes what isn't there, too; the others then wait until it is back.
    bool Take(std::size_t bytes, bool always);
    void GiveBack(std::size_t bytes);
    // Less than a quarter is left: nobody should keep what he doesn't use.
    bool IsShort() const;

private:
    mutable std::mutex mutex_;
    const std::int64_t whole_;
    std::int64_t left_;
};

// The pictures of reverse play wait here, outside the heap: a whole group of them is decoded forward before
// the newest can be shown. Blocks have numbers from 1. Any thread may call.
class CBlockVirtualMemory {
public:
    static constexpr int kMostBlocks = 512;
    static constexpr int kAlways = 16;  // blocks that a port gets whatever the others use

    explicit CBlockVirtualMemory(BlockBudget& budget = BlockBudget::OfMachine()) : budget_(budget) {}
    CBlockVirtualMemory(const CBlockVirtualMemory&) = delete;
    CBlockVirtualMemory& operator=(const CBlockVirtualMemory&) = delete;
    ~CBlockVirtualMemory() { Clear(); }

    void Init(int blocks);
    // The number of a block of that size, or -1.
    int Alloc(std::size_t bytes);
    // The same for a picture that stays in its decoder's memory: Keep brings it. Copying it would cost more
    // than all else that reverse play does.
    int AllocToKeep(std::size_t bytes);
    void Keep(int block, BorrowedPicture picture);
    // 1, or -1 for a block that isn't in use.
    int Free(int block);
    // Valid until the block is freed; null for one without memory of its own.
    std::uint8_t* Map(int block);
    int GetFreeCount() const;
    // Gives all memory back. A block still in use follows when it is freed.
    void Clear();

private:
    struct Block {
        std::unique_ptr<platform::ScratchMemory> memory;
        std::uint8_t* view = nullptr;
        BorrowedPicture picture;
        std::size_t size = 0;  // taken from the budget
        bool used = false;
        bool expiring = false;
    };

    Block* Find(int block);
    Block* FindFree(std::size_t bytes);
    int Use(Block& block);
    bool Reserve(Block& block, std::size_t bytes);
    void Close(Block& block);

    BlockBudget& budget_;
    mutable std::mutex mutex_;
    std::array<Block, kMostBlocks> blocks_;  // the first one is never used
    int count_ = 0;
    int used_ = 0;
    int reserved_ = 0;
};

}  // namespace qzplay
