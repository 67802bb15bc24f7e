#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "codecs/video/svac2/Frame.h"
#include "codecs/video/svac2/Headers.h"
#include "codecs/video/svac2/ModeInfo.h"
#include "platform/processor.h"

namespace codecs::svac2 {

// A picture that others are predicted from, and how its size compares with theirs.
struct Reference {
    static constexpr int kSameSize = 1 << 14;

    std::shared_ptr<const Frame> frame;
    int scaleX = kSameSize;  // at most twice, at least a sixteenth
    int scaleY = kSameSize;
    bool isSound = true;  // it is the right one, and was itself predicted from nothing else
};

// Sample adaptive offset of one plane of an LCU.
struct SaoParameters {
    enum Type : std::uint8_t { Horizontal, Vertical, Diagonal135, Diagonal45, Bands };

    bool isOn = false;
    Type type = Horizontal;
    std::array<std::int8_t, 32> offsets{};  // by category (0 to 4) or by band
};

// The picture in work. The slice decoder fills it LCU by LCU; filters follow it, perhaps on another thread,
// and read what belongs to the LCUs that are behind it.
struct PictureState {
    platform::Processor processor = platform::Processor::Any;  // that all arithmetic on samples is chosen for
    PictureHeader header;
    std::shared_ptr<Frame> frame;
    std::array<Reference, 6> references;  // by kind, 1 to 5; those that the header counts have a frame

    // Sizes count units of 8x8 luma samples where nothing else is said.
    int columns = 0;
    int rows = 0;
    int lcuLog = 3;  // of the side of an LCU: 3 (64 samples) or 4 (128)
    int lcuColumns = 0;
    int lcuRows = 0;
    int chromaShiftY = 1;  // horizontally there are always half as many chroma samples

    ModeGrid modes;
    std::array<std::vector<SaoParameters>, 3> sao;  // [plane][LCU]
    std::array<std::vector<std::uint8_t>, 3> alf;   // [plane][LCU]: filtered or not
    // Where tiles begin, and the end of the picture: by LCU column, by LCU row.
    std::vector<std::uint8_t> beginsTileColumn, beginsTileRow;

    // The last row of each LCU as intra prediction below it needs it: unfiltered. [parity of its row][plane]
    std::array<std::array<std::vector<std::uint8_t>, 3>, 2> lastRows;

    int lcuSize() const { return 1 << lcuLog; }
    int lcuIndex(int lcuRow, int lcuColumn) const { return lcuRow * lcuColumns + lcuColumn; }
    int shiftX(int plane) const { return plane > 0 ? 1 : 0; }
    int shiftY(int plane) const { return plane > 0 ? chromaShiftY : 0; }
};

// The block in work.
struct Block {
    ModeInfo& info;
    BlockSize size;  // that of the record, or 8x8 for smaller ones: their parts are predicted together
    int row;         // in units of 8x8 luma samples
    int column;
    bool hasAbove;  // neighbours in the same tile
    bool hasLeft;
};

}  // namespace codecs::svac2
