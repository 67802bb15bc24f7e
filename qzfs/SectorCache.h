#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"

// Tables of a partition are read and written here and there, a sector at a time: they pass through this
// cache. Long runs, such as the data of records, go past it.
namespace Quzon::QZFS {

// Memory blocks of 16 sectors that all partitions share. Any thread may call.
class CSectorCachePool {
public:
    static constexpr std::size_t kBlockSectors = 16;
    static constexpr std::size_t kBlockBytes = kBlockSectors * kSectorSize;
    static constexpr std::size_t kLeastBytes = 2 << 20;

    struct Block {
        std::uint8_t* memory = nullptr;
        std::string name;         // whose sectors they are; empty when free
        std::uint64_t first = 0;  // a multiple of 16
        int uses = 0;
        std::mutex loading;     // held while the block is read from its device
        bool isLoaded = false;  // guarded by `loading`
    };

    explicit CSectorCachePool(std::size_t bytes = kLeastBytes) { Allocate(bytes); }
    static CSectorCachePool& Instance();

    // False when blocks are in use: the size then stays.
    bool SetSize(std::size_t bytes);
    // Null when every block is in use.
    Block* Take(const std::string& name, std::uint64_t first);
    void Release(Block* block);
    void DropUnused(const std::string& name);
    bool Holds(const std::string& name) const;

private:
    using Chain = std::vector<Block*>;
    Chain& ChainOf(std::uint64_t first) { return chains_[first / kBlockSectors % chains_.size()]; }
    void Allocate(std::size_t bytes);
    void Forget(Block& block);

    mutable std::mutex mutex_;
    std::unique_ptr<std::uint8_t[]> memory_;
    std::vector<std::unique_ptr<Block>> blocks_;
    std::array<Chain, 256> chains_;
    std::size_t cursor_ = 0;  // where the search for a free block begins
};

// The sectors of one device that its owner works on. The owner calls from one thread at a time.
class CSectorCache {
public:
    struct SectorHandle {
        std::uint8_t* data;
        CSectorCachePool::Block* block;
        int uses;
    };
    enum Error : int { ReadFailed = 3, WriteFailed = 4 };

    // `name` tells this device's sectors from all others in the pool.
    CSectorCache(std::string name, IFileOperator& device, std::function<void(int)> onError = {},
                 CSectorCachePool& pool = CSectorCachePool::Instance());
    // What wasn't flushed is lost.
    ~CSectorCache();
    CSectorCache(const CSectorCache&) = delete;
    CSectorCache& operator=(const CSectorCache&) = delete;

    // Null when it can't be read or the pool has no room. Each get needs its own release.
    SectorHandle* GetSector(std::uint64_t sector);
    // A changed sector is written now, or waits for the next flush. False when writing failed: it then waits.
    bool ReleaseSector(std::uint64_t sector, bool isChanged = false, bool writeNow = false);
    // Writes what waits. What can't be written goes on waiting, and the result is false.
    bool Flush();
    // Flushes and lets go of this device's blocks in the pool.
    bool FlushAndDrop();

private:
    struct BlockUse {
        CSectorCachePool::Block* block;
        int sectors;
    };

    CSectorCachePool::Block* UseBlock(std::uint64_t first);
    void LeaveBlock(std::uint64_t first);
    bool Load(CSectorCachePool::Block& block);
    IFileOperator::Data Contents(const CSectorCachePool::Block& block) const;
    bool Write(std::uint64_t first, const std::vector<IFileOperator::Data>& run);
    void Drop(std::uint64_t sector);
    void Report(int error) const;

    const std::string name_;
    IFileOperator& device_;
    const std::function<void(int)> onError_;
    CSectorCachePool& pool_;
    std::map<std::uint64_t, SectorHandle> handles_;  // given out or waiting, by sector
    std::map<std::uint64_t, BlockUse> blocks_;       // by first sector
    std::set<std::uint64_t> waiting_;                // each holds one use of its handle
};

}  // namespace Quzon::QZFS
