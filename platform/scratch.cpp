/*
 * Keeps a block in an anonymous memory file, which has no addresses until map shows a range of it.
 * views_ remembers the length of each view, because munmap needs it. A view doesn't depend on the
 * descriptor, so close leaves views alone and the destructor unmaps the rest.
 */
#include "platform/scratch.h"

#include <sys/mman.h>
#include <unistd.h>

namespace platform {

ScratchMemory::~ScratchMemory() {
    close();
    for (const auto& [view, bytes] : views_) ::munmap(const_cast<void*>(view), bytes);
}

bool ScratchMemory::create(std::size_t bytes) {
    close();
    return resize(bytes);
}

bool ScratchMemory::resize(std::size_t bytes) {
    if (bytes == 0) return false;
    const bool isNew = file_ < 0;
    if (isNew) file_ = ::memfd_create("scratch", MFD_CLOEXEC);
    if (file_ < 0) return false;
    // A shorter block just lowers size_: cutting the file would make a view of its end fault with
    // SIGBUS.
    if (bytes > fileSize_) {
        if (::ftruncate(file_, static_cast<off_t>(bytes)) != 0) {
            // Without this a failed start would leave an open file that passes for a block.
            if (isNew) close();
            return false;
        }
        fileSize_ = bytes;
    }
    size_ = bytes;
    return true;
}

std::uint8_t* ScratchMemory::map(std::size_t offset, std::size_t bytes) {
    if (bytes == 0 || offset > size_ || bytes > size_ - offset) return nullptr;
    // Whoever maps a range uses all of it at once: one call brings in its pages faster than a fault for each.
    void* view = ::mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_POPULATE, file_,
                        static_cast<off_t>(offset));
    if (view == MAP_FAILED) return nullptr;
    views_[view] = bytes;
    return static_cast<std::uint8_t*>(view);
}

void ScratchMemory::unmap(const void* view) {
    const auto found = views_.find(view);
    if (found == views_.end()) return;
    ::munmap(const_cast<void*>(view), found->second);
    views_.erase(found);
}

void ScratchMemory::close() {
    if (file_ >= 0) ::close(file_);
    file_ = -1;
    size_ = fileSize_ = 0;
}

}  // namespace platform
