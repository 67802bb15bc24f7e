#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace Quzon::StreamPackage {

// Where a muxer puts a piece of output together. Storage is kept from piece to piece. Results are SGResult;
// nothing throws.
class CGrowBuffer {
public:
    // Room for exactly n bytes, all zero; what was there is gone.
    int Reserve(std::size_t n);
    // Only into the room there is.
    int Append(const void* data, std::size_t n);
    // Makes room first: 16 KiB, then twice as much, above 256,000 bytes 64 KiB more each time.
    int AppendGrowing(const void* data, std::size_t n);
    int Grow();
    void Clear() { length_ = 0; }

    std::size_t Capacity() const { return capacity_; }
    std::size_t Length() const { return length_; }
    std::span<std::uint8_t> Data() { return {storage_.get(), length_}; }
    std::span<const std::uint8_t> Data() const { return {storage_.get(), length_}; }

private:
    std::unique_ptr<std::uint8_t[]> storage_;
    std::size_t capacity_ = 0;
    std::size_t length_ = 0;
};

}  // namespace Quzon::StreamPackage
