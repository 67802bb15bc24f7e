#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

namespace platform {

// Memory outside the heap that takes up address space only while it is mapped, for hundreds of megabytes that
// wait their turn. The system may move it to its swap space. One thread at a time uses the object.
//
// The system reserves nothing in advance: callers keep their blocks within a budget.
class ScratchMemory {
public:
    ScratchMemory() = default;
    ScratchMemory(const ScratchMemory&) = delete;
    ScratchMemory& operator=(const ScratchMemory&) = delete;
    ~ScratchMemory();

    // `bytes` zeros. What was there before is let go.
    bool create(std::size_t bytes);
    // The same bytes with another length; without a block this is `create`.
    bool resize(std::size_t bytes);
    // Null when the range isn't inside the block or doesn't begin on a page. Views may overlap.
    std::uint8_t* map(std::size_t offset, std::size_t bytes);
    void unmap(const void* view);
    // Views that are still mapped stay valid until they are unmapped or this object goes.
    void close();

private:
    int file_ = -1;
    std::size_t size_ = 0;
    std::size_t fileSize_ = 0;  // never shrinks: views may still show its end
    std::map<const void*, std::size_t> views_;
};

}  // namespace platform
