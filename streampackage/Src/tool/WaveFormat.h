#pragma once

#include <cstddef>
#include <cstdint>

#include "streampackage/Src/StreamPackageAPI.h"

namespace Quzon::StreamPackage {

// What the "fmt " and "strf" chunks of RIFF files say about sound, as the frame's format is stored in them.
struct WaveFormat {
    explicit WaveFormat(const SGFrameInfo& frame);
    static constexpr std::uint32_t kSize = 16;
    std::size_t Write(std::uint8_t* at) const;

    std::uint16_t tag = 0;
    std::uint16_t channels = 0;
    std::uint32_t sampleRate = 0;
    std::uint32_t bytesPerSecond = 0;
    std::uint16_t blockAlign = 0;  // of AAC: the most that one frame can take
    std::uint16_t bitsPerSample = 0;
};

}  // namespace Quzon::StreamPackage
