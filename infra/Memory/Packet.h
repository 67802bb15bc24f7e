#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

namespace Quzon::Memory {

struct PacketInternal;

// A handle to bytes that demultiplexers and muxers pass on without copying. Copies share the bytes, and the
// last handle to go gives them back. Handles may be copied and dropped on any thread; the bytes are filled
// by one thread before they are shared.
//
// A packet is empty when it was made so, and when there was no memory or the range asked for is not there.
// Each packet can carry an extra area of its own, for what its maker has to say about the bytes.
class CPacket {
public:
    using Release = std::function<void(std::uint8_t* buffer, std::size_t length)>;

    CPacket() = default;
    // New bytes, not cleared. All of them count as used: setLength(0) comes before a first append().
    explicit CPacket(std::size_t size, std::size_t extraSize = 0);
    // A part of another packet, which lives on as long as this one.
    CPacket(const CPacket& parent, std::size_t offset, std::size_t size, std::size_t extraSize = 0);
    // The caller's bytes. `release` is called once in any case, at once when there is no memory for the
    // packet.
    CPacket(std::uint8_t* buffer, std::size_t length, std::size_t extraSize, Release release);

    CPacket(const CPacket& other);
    CPacket(CPacket&& other) noexcept : storage_(other.storage_) { other.storage_ = nullptr; }
    CPacket& operator=(CPacket other) noexcept;
    ~CPacket();

    explicit operator bool() const { return storage_ != nullptr; }
    std::uint8_t* data() const;
    std::size_t length() const;
    std::size_t capacity() const;
    std::span<std::uint8_t> extra() const;

    // Copies what fits behind the bytes in use and returns how many that were.
    std::size_t append(std::span<const std::uint8_t> bytes);
    // False, and nothing changes, above the capacity.
    bool setLength(std::size_t length);

private:
    PacketInternal* storage_ = nullptr;
};

}  // namespace Quzon::Memory
