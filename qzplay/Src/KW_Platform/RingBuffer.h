#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "qzplay/Src/KW_Platform/KWMutex.h"

namespace qzplay {

// Bytes on their way from a writer to a reader: all of a piece goes in or out, or nothing. Both may be
// threads of their own.
class CRingBuffer {
public:
    // Empties the buffer. 0 when there is no memory.
    int Create(unsigned int capacity);
    void Free();

    // 1, or 0 when there is no room for all of it.
    int Write(const void* data, unsigned int length);
    // `length`, or 0 when fewer bytes wait.
    int Read(void* data, unsigned int length);

private:
    CKWMutex mutex_;
    std::unique_ptr<std::uint8_t[]> storage_;
    std::size_t capacity_ = 0;
    std::size_t first_ = 0;  // where the oldest byte stands
    std::size_t filled_ = 0;
};

}  // namespace qzplay
