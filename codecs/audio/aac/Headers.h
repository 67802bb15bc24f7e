#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "codecs/audio/SoundBits.h"

namespace codecs::aac {

struct Format {
    int rateIndex = 0;
    int channels = 0;
    int profile = 0;
};

// The header that each frame of an ADTS stream has.
struct AdtsHeader {
    static constexpr std::size_t kSize = 7;  // without a CRC

    Format format;
    bool hasCrc = false;
    std::size_t frameLength = 0;  // from the header's first byte on
    int blocks = 0;               // of sound, one after another

    // With the CRC, in front of which stands where the blocks begin.
    std::size_t size() const { return kSize + (hasCrc ? 2 * static_cast<std::size_t>(blocks) : 0); }
};

// Whether a header can begin here, as far as two bytes tell.
bool isAdtsSync(std::span<const std::uint8_t> data);
// Nothing for a header that no stream has. The data holds kSize bytes.
std::optional<AdtsHeader> readAdtsHeader(std::span<const std::uint8_t> data);
// For a frame with one block of so many bytes.
std::array<std::uint8_t, AdtsHeader::kSize> makeAdtsHeader(const Format& format, std::size_t blockSize);

// The one header of an ADIF stream, which begins with these letters. Nothing when it is wrong; ask the bits
// whether they were enough.
bool isAdif(std::span<const std::uint8_t> data);
std::optional<Format> readAdifHeader(SoundBits& bits);

}  // namespace codecs::aac
