#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace Quzon::StreamPackage {

// A JPEG picture as RTP packets carry it: what all pictures have in common stays out.
struct RtpJpeg {
    std::uint8_t type = 0;               // 0: 4:2:2, 1: 4:2:0; 64 more with restart markers
    std::uint8_t width = 0, height = 0;  // in blocks of 8 pixels
    std::uint16_t restartInterval = 0;
    std::uint8_t precision = 0;        // a bit for each table with 16 bits a value
    std::vector<std::uint8_t> tables;  // for brightness, then for colours
    std::span<const std::uint8_t> scan;
};
// Nothing for a damaged picture, or one that receivers could not put together again.
std::optional<RtpJpeg> ReadRtpJpeg(std::span<const std::uint8_t> picture);

}  // namespace Quzon::StreamPackage
