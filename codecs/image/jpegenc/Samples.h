#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "codecs/image/jpeg/JpegTables.h"
#include "codecs/image/jpegenc/JpegEncoder.h"

// How the encoder sees a picture: by component, whatever planes its samples stand in.
namespace codecs {

// What each value becomes on the way from limited to full range.
using RangeTable = std::array<std::uint8_t, 256>;
extern const RangeTable kFullRangeLuma;
extern const RangeTable kFullRangeChroma;

struct Component {
    const std::uint8_t* first = nullptr;
    std::ptrdiff_t pitch = 0;
    int step = 1;  // from sample to sample
    int width = 0, height = 0;
    const RangeTable* range = nullptr;  // null: samples stay as they are

    std::uint8_t at(int x, int y) const {
        const std::uint8_t value = first[y * pitch + x * step];
        return range ? (*range)[value] : value;
    }
};

using SampleBlock = std::array<std::int16_t, kBlockSize>;

// The 8 x 8 samples from (x, y) on, less the level shift. Beyond the picture its last column and row go on.
void cutBlock(const Component& from, int x, int y, int levelShift, SampleBlock& to);

// What a colour space means for the file.
struct ColourLayout {
    int count;                 // components
    int horizontal, vertical;  // sampling factors of luma; the others have 1 and 1
    bool canConvertRange;
    bool hasJfif;
};
ColourLayout layoutOf(int colourSpace);

// The components of a picture. Its planes have been checked.
std::array<Component, 3> componentsOf(const jpg_enc_picture& picture, int colourSpace, bool convertRange);

}  // namespace codecs
