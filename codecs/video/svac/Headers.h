#pragma once

#include <vector>

#include "codecs/video/svac/Frame.h"

namespace codecs::svac {

// What the headers of a stream say, as far as pictures depend on it. Who reads the headers checks and fills
// these records; picture decoding relies on the limits that are named here.

struct SequenceHeader {
    int chromaFormat = 0;     // as coded, 0 to 3; 3 doesn't exist and is refused with the first slice
    int lumaDepthAbove8 = 0;  // as coded; pictures need both alike, and 0 or 2
    int chromaDepthAbove8 = 0;
    bool isProgressive = true;
    bool hasRegions = false;
    bool hasLargerLayer = false;
    int columns = 0;  // of macroblocks in the smaller layer, 1 to 512
    int rows = 0;
};

// A rectangle of macroblocks, the last column and row included.
struct Region {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    bool has(int column, int row) const {
        return column >= left && column <= right && row >= top && row <= bottom;
    }
    bool operator==(const Region&) const = default;
    Region enlarged() const { return {2 * left, 2 * top, 2 * right + 1, 2 * bottom + 1}; }
};

struct PictureParameters {
    int sequence = 0;
    bool isArithmetic = false;
    int quantiser = 0;  // without what depth adds
    bool hasFixedQuantiser = false;
    bool isFilterOff = false;
    // In the smaller layer's macroblocks. Where several have a macroblock, it belongs to the first one.
    std::vector<Region> regions;
    bool hasBackground = false;  // slices of P and B pictures may go on behind the last region
    bool hasEmptyLargerLayer =
        false;  // second region flag: in the larger layer nothing is coded outside regions
    int regionQuantiser = 0;
};

// One slice. What the stream leaves out is filled in by who reads it.
struct SliceHeader {
    int layer = 0;            // 1: the larger one, twice as wide and high
    int distance = 0;         // place in display order, 0 to 255
    bool isField = false;     // interlaced, with a field value: other scan, other contexts
    int firstMacroblock = 0;  // within the picture of its layer
    PictureType type = PictureType::I;
    bool hasNoReferenceIndices = false;  // the reference flag
    bool hasFixedQuantiser = false;
    int quantiser = 0;  // 0 to 69, with 7 for each bit of depth above 8
    int alphaOffset = 0;
    int betaOffset = 0;
};

}  // namespace codecs::svac
