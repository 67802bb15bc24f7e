#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "streampackage/Src/tool/StreamClock.h"

// What program and transport streams write alike.

namespace Quzon::StreamPackage {

// Fields one behind the other, the high bytes first.
class CStreamWriter {
public:
    template <std::unsigned_integral T>
    void Put(T value) {
        bytes_.resize(bytes_.size() + sizeof(T));
        Infra::putBe(&bytes_[bytes_.size() - sizeof(T)], value);
    }
    void Put(std::initializer_list<std::uint8_t> bytes) { bytes_.insert(bytes_.end(), bytes); }
    void Put(std::span<const std::uint8_t> bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
    void Fill(std::size_t count) { bytes_.resize(bytes_.size() + count, 0xFF); }

    // 33 bits behind four that say what time it is, with marker bits between.
    void PutTime(std::uint8_t kind, std::int64_t time);
    // The clock of a program stream, as its pack headers have it.
    void PutPackClock(std::int64_t time);

    void Clear() { bytes_.clear(); }
    std::size_t Length() const { return bytes_.size(); }
    std::uint8_t* At(std::size_t position) { return &bytes_[position]; }
    std::span<const std::uint8_t> Bytes() const { return bytes_; }

private:
    std::vector<std::uint8_t> bytes_;  // storage is kept from frame to frame
};

// What the maps of both name a codec by; 0 for one that they don't know.
std::uint8_t StreamTypeOf(const SGFrameInfo& frame);

// The header of a packet, with its times unless there are none.
struct PesHead {
    std::uint8_t id = 0;
    std::uint8_t flags = 0x80;
    std::optional<std::int64_t> display = {};
    std::optional<std::int64_t> decoding = {};
    std::size_t stuffing = 0;
    std::optional<std::uint8_t> marker = {};  // behind the times

    std::size_t Length() const;
    // Payloads too long for its length field make it 0, which only transport streams allow.
    void Write(std::size_t payload, CStreamWriter& out) const;
};

}  // namespace Quzon::StreamPackage
