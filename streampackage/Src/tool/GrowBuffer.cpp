#include "streampackage/Src/tool/GrowBuffer.h"

#include <cstring>
#include <new>

#include "streampackage/Src/StreamPackageAPI.h"

namespace Quzon::StreamPackage {

int CGrowBuffer::Reserve(std::size_t n) {
    storage_.reset();  // before the new block, so that two large ones never stand side by side
    storage_.reset(new (std::nothrow) std::uint8_t[n]());
    capacity_ = storage_ ? n : 0;
    length_ = 0;
    return storage_ ? SGResult::Ok : SGResult::OutOfMemory;
}

int CGrowBuffer::Append(const void* data, std::size_t n) {
    if (!data) return SGResult::NullArgument;
    if (!storage_ || n > capacity_ - length_) return SGResult::OutOfMemory;
    std::memcpy(storage_.get() + length_, data, n);
    length_ += n;
    return SGResult::Ok;
}

int CGrowBuffer::Grow() {
    if (capacity_ == 0) return Reserve(16384);
    const std::size_t capacity = capacity_ > 256000 ? capacity_ + 65536 : capacity_ * 2;
    std::unique_ptr<std::uint8_t[]> storage(new (std::nothrow) std::uint8_t[capacity]());
    if (!storage) return SGResult::OutOfMemory;
    std::memcpy(storage.get(), storage_.get(), length_);
    storage_ = std::move(storage);
    capacity_ = capacity;
    return SGResult::Ok;
}

int CGrowBuffer::AppendGrowing(const void* data, std::size_t n) {
    if (!data) return SGResult::NullArgument;
    while (n > capacity_ - length_)
        if (const int error = Grow()) return error;
    return n > 0 ? Append(data, n) : SGResult::Ok;
}

}  // namespace Quzon::StreamPackage
