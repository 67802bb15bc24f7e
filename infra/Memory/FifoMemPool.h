#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

namespace qzplay {

// One circular block of a CFIFOMemPool, which guards it.
class CSignalFIFOMemPool {
public:
    // False when there is no memory.
    bool init(std::size_t size);

    std::uint8_t* Alloc(std::size_t length);  // null when there is no room
    bool Free(const std::uint8_t* address);   // false when the address is not from here

private:
    struct Range {
        std::size_t begin;
        std::size_t end;
        bool free;
    };

    std::unique_ptr<std::uint8_t[]> storage_;
    std::size_t size_ = 0;
    std::size_t next_ = 0;      // where the next range goes
    std::deque<Range> ranges_;  // oldest first; neither end of the list is free
};

// Memory for what waits in a queue: taken behind the bytes taken before and mostly given back in the same
// order, so that a few large blocks serve a stream without the heap. What comes back out of order is used
// again once its older or its newer neighbours are back, too. Any thread may call.
class CFIFOMemPool {
public:
    explicit CFIFOMemPool(std::size_t blockSize) : blockSize_(blockSize) {}

    // Aligned for any sample or pixel; null when the system has no memory left.
    std::uint8_t* Alloc(std::size_t length);
    // Addresses that are not from Alloc, or were given back already, are ignored.
    void Free(const std::uint8_t* address);

private:
    std::mutex mutex_;
    std::size_t blockSize_;
    std::vector<CSignalFIFOMemPool> blocks_;
};

}  // namespace qzplay
