#pragma once

#include <cstdint>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

// What an MP4 file says about the format of a track: the box in its "stsd", with all that a decoder needs
// before the first frame.

namespace Quzon::StreamPackage {

struct PictureEntry {
    std::vector<std::uint8_t> box;
    bool isComplete = true;  // false: the frame lacks headers that belong in there
};
PictureEntry DescribePictures(const SGFrameInfo& key);
// `aacConfig`: the AudioSpecificConfig, for AAC alone.
std::vector<std::uint8_t> DescribeSound(const SGFrameInfo& sound, std::uint16_t aacConfig, bool isQuickTime);

}  // namespace Quzon::StreamPackage
