#pragma once

#include "platform/scratch.h"

namespace qzplay {

// platform::ScratchMemory for callers that go by numbers.
class CKWFileMemory {
public:
    virtual ~CKWFileMemory() = default;

    // With `reuse` the bytes of the block before stay, when there is one. No file appears in any folder: the
    // name is for callers that keep one.
    int Create(unsigned int size, const char* /*fileName*/, int reuse) {
        return reuse ? memory_.resize(size) : memory_.create(size);
    }
    // Null when the range isn't inside the block or doesn't begin on a page.
    void* Map(unsigned int offset, unsigned int bytes) { return memory_.map(offset, bytes); }
    void Unmap(void* view) { memory_.unmap(view); }
    void Close() { memory_.close(); }

private:
    platform::ScratchMemory memory_;
};

}  // namespace qzplay
