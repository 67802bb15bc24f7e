/*
 * Lends out single sectors of a device from memory blocks of 16 sectors that many devices share
 * through one pool. A cache asks the pool for the block around a sector, reads it from its own
 * device unless that is done already, and gives out pointers into it. Uses are counted in three
 * steps: by sector handle, by block within a cache, and by block within the pool; a count that
 * falls to zero takes one from the next. A changed sector that waits for Flush holds a use of its
 * own handle, so its block can't be given to other sectors meanwhile.
 */
#include "qzfs/SectorCache.h"

#include <algorithm>

namespace Quzon::QZFS {
namespace {

constexpr std::uint64_t BlockOf(std::uint64_t sector) {
    return sector - sector % CSectorCachePool::kBlockSectors;
}

}  // namespace

CSectorCachePool& CSectorCachePool::Instance() {
    // Never destroyed: what a program leaves open is closed at its very end.
    static CSectorCachePool& pool = *new CSectorCachePool;
    return pool;
}

void CSectorCachePool::Allocate(std::size_t bytes) {
    // Rounds down to whole blocks. The least size, 2 MiB, gives 256 blocks of 8 KiB.
    const std::size_t count = std::max(bytes, kLeastBytes) / kBlockBytes;
    blocks_.clear();
    for (Chain& chain : chains_) chain.clear();
    cursor_ = 0;
    memory_ = std::make_unique<std::uint8_t[]>(count * kBlockBytes);
    for (std::size_t i = 0; i < count; ++i) {
        blocks_.push_back(std::make_unique<Block>());
        blocks_.back()->memory = memory_.get() + i * kBlockBytes;
    }
}

bool CSectorCachePool::SetSize(std::size_t bytes) {
    std::lock_guard lock(mutex_);
    if (std::max(bytes, kLeastBytes) / kBlockBytes == blocks_.size()) return true;
    // Handles point straight into the blocks' memory, which Allocate frees.
    if (std::ranges::any_of(blocks_, [](const auto& block) { return block->uses > 0; })) return false;
    Allocate(bytes);
    return true;
}

CSectorCachePool::Block* CSectorCachePool::Take(const std::string& name, std::uint64_t first) {
    std::lock_guard lock(mutex_);
    // Blocks of different devices and places share a chain, so both are compared: first sectors 16
    // and 4112 both fall into chain 1, as 4112 / 16 = 257 and 257 % 256 = 1.
    for (Block* block : ChainOf(first)) {
        if (block->first != first || block->name != name) continue;
        ++block->uses;
        return block;
    }
    // Goes round the blocks once at most, from behind the one taken last, so that a block just
    // released tends to keep its contents for a while.
    for (std::size_t tried = 0; tried < blocks_.size(); ++tried) {
        Block& block = *blocks_[cursor_];
        cursor_ = (cursor_ + 1) % blocks_.size();
        if (block.uses > 0) continue;
        // Comes before the new name and place are set, since it finds the old chain by the old
        // place.
        Forget(block);
        block.name = name;
        block.first = first;
        block.uses = 1;
        ChainOf(first).push_back(&block);
        return &block;
    }
    return nullptr;
}

void CSectorCachePool::Release(Block* block) {
    std::lock_guard lock(mutex_);
    // The name and the contents stay: the next Take for the same place finds the block without
    // reading the disk.
    --block->uses;
}

void CSectorCachePool::Forget(Block& block) {
    if (!block.name.empty()) std::erase(ChainOf(block.first), &block);
    block.name.clear();
    block.isLoaded = false;  // nobody uses it, so nobody loads it
}

void CSectorCachePool::DropUnused(const std::string& name) {
    std::lock_guard lock(mutex_);
    for (const auto& block : blocks_)
        if (block->uses == 0 && block->name == name) Forget(*block);
}

bool CSectorCachePool::Holds(const std::string& name) const {
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(blocks_, [&](const auto& block) { return block->name == name; });
}

CSectorCache::CSectorCache(std::string name, IFileOperator& device, std::function<void(int)> onError,
                           CSectorCachePool& pool)
    : name_(std::move(name)), device_(device), onError_(std::move(onError)), pool_(pool) {}

CSectorCache::~CSectorCache() {
    for (const auto& [first, use] : blocks_) pool_.Release(use.block);
    // Changes that were never written must not come back as the disk's own sectors.
    pool_.DropUnused(name_);
}

void CSectorCache::Report(int error) const {
    if (onError_) onError_(error);
}

// The last block of a device may be shorter than the others.
IFileOperator::Data CSectorCache::Contents(const CSectorCachePool::Block& block) const {
    const std::uint64_t size = device_.Sectors();
    // On a device of 40 sectors the block at 32 has 8 sectors, and one at 48 has none.
    const std::uint64_t sectors =
        block.first < size ? std::min<std::uint64_t>(CSectorCachePool::kBlockSectors, size - block.first) : 0;
    return {block.memory, static_cast<std::size_t>(sectors) * kSectorSize};
}

bool CSectorCache::Load(CSectorCachePool::Block& block) {
    // Locks this block alone, so the pool goes on serving others during a slow read. A second user
    // of the block waits here and then finds it loaded. After a failure the next user tries again.
    std::lock_guard lock(block.loading);
    if (block.isLoaded) return true;
    const std::size_t bytes = Contents(block).size();
    return block.isLoaded = bytes > 0 && device_.Read(block.first, {block.memory, bytes});
}

CSectorCachePool::Block* CSectorCache::UseBlock(std::uint64_t first) {
    const auto known = blocks_.find(first);
    if (known != blocks_.end()) {
        ++known->second.sectors;
        return known->second.block;
    }
    CSectorCachePool::Block* block = pool_.Take(name_, first);
    if (!block) return nullptr;
    if (!Load(*block)) {
        pool_.Release(block);
        Report(ReadFailed);
        return nullptr;
    }
    blocks_[first] = {block, 1};
    return block;
}

void CSectorCache::LeaveBlock(std::uint64_t first) {
    const auto known = blocks_.find(first);
    if (--known->second.sectors > 0) return;
    pool_.Release(known->second.block);
    blocks_.erase(known);
}

CSectorCache::SectorHandle* CSectorCache::GetSector(std::uint64_t sector) {
    const auto known = handles_.find(sector);
    if (known != handles_.end()) {
        ++known->second.uses;
        return &known->second;
    }
    CSectorCachePool::Block* block = UseBlock(BlockOf(sector));
    // A sector past the device's end may still fall into its short last block.
    if (!block || (sector - block->first) * kSectorSize >= Contents(*block).size()) {
        if (block) LeaveBlock(block->first);
        return nullptr;
    }
    return &(handles_[sector] = {block->memory + (sector - block->first) * kSectorSize, block, 1});
}

void CSectorCache::Drop(std::uint64_t sector) {
    const auto known = handles_.find(sector);
    if (--known->second.uses > 0) return;
    handles_.erase(known);
    LeaveBlock(BlockOf(sector));
}

bool CSectorCache::ReleaseSector(std::uint64_t sector, bool isChanged, bool writeNow) {
    const auto known = handles_.find(sector);
    if (known == handles_.end()) return false;
    bool isWritten = true;
    // The whole block goes out, with whatever else has changed in it. Other waiting sectors of the
    // block stay in the list and are written once more by Flush.
    if (isChanged && writeNow) isWritten = Write(BlockOf(sector), {Contents(*known->second.block)});
    if (isChanged && (!writeNow || !isWritten)) {
        // However often a sector changes, waiting takes one use of its handle.
        if (waiting_.insert(sector).second) ++known->second.uses;
    } else if (isChanged && waiting_.erase(sector) > 0) {
        // The write just made covers the earlier change too, so the use held for waiting ends
        // here, and the caller's own below.
        Drop(sector);
    }
    Drop(sector);
    return isWritten;
}

bool CSectorCache::Write(std::uint64_t first, const std::vector<IFileOperator::Data>& run) {
    if (device_.Write(first, run)) return true;
    Report(WriteFailed);
    return false;
}

bool CSectorCache::Flush() {
    bool isAllWritten = true;
    const std::vector<std::uint64_t> sectors(waiting_.begin(), waiting_.end());
    for (auto at = sectors.begin(); at != sectors.end();) {
        // Blocks that follow one another go out together.
        const std::uint64_t first = BlockOf(*at);
        std::vector<IFileOperator::Data> run;
        auto end = at;
        // Sectors 3, 5, 17 and 70 lie in blocks 0, 0, 16 and 64: the first three make a run of two
        // blocks, and 70 begins another, since 32 is missing between them.
        for (; end != sectors.end(); ++end) {
            const std::uint64_t next = first + run.size() * CSectorCachePool::kBlockSectors;
            if (BlockOf(*end) > next) break;
            if (BlockOf(*end) == next) run.push_back(Contents(*handles_.at(*end).block));
        }
        const bool isWritten = Write(first, run);
        isAllWritten &= isWritten;
        for (; at != end; ++at) {
            // Sectors of a failed run keep waiting, and the runs after it are still tried.
            if (!isWritten) continue;
            waiting_.erase(*at);
            Drop(*at);
        }
    }
    return isAllWritten;
}

bool CSectorCache::FlushAndDrop() {
    const bool isWritten = Flush();
    pool_.DropUnused(name_);
    return isWritten;
}

}  // namespace Quzon::QZFS
