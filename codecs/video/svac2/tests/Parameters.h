#pragma once

#include <array>
#include <memory>
#include <vector>

#include "codecs/video/svac2/tests/Picture.h"

namespace svac2test {

// What sequence headers tell.
struct Sequence {
    int width = 0;
    int height = 0;
    bool tallChroma = false;  // 4:2:2
    int references = 1;       // of each inter picture, up to 5
    bool largeUnits = false;  // LCUs of 128 samples instead of 64
    bool tiles = false;
    bool offsets = false;     // SAO
    bool loopFilter = false;  // ALF
    bool segments = false;    // otherwise blocks may change the quantiser
    bool layers = false;
    int ratio =
        -1;  // of the smaller layers to the larger ones: 3/4, 1/2, 1/4, 1/6, 1/8; −1: all have one size
    bool reordered = false;  // pictures come in another order than they are shown in
};

struct Segmentation {
    enum Feature { quantiser = 0, deblocking = 1, reference = 2, skip = 3 };

    bool enabled = false;
    bool changesMap = false;
    bool foretold = false;  // ids can be those of the last picture
    bool changesData = false;
    bool absolute = false;
    std::array<int, 7> tree{};
    std::array<int, 3> prediction{};
    std::array<std::array<bool, 4>, 8> has{};
    std::array<std::array<int, 4>, 8> values{};
};

struct Reference {
    std::shared_ptr<const Picture> picture;
    int order = 0;
};

using Taps = std::array<int, 10>;

// What picture headers tell.
struct PictureParameters {
    bool usual = false;  // drawn as most pictures have it
    bool inter = false;
    int order = 0;
    int layer = 0;
    std::vector<Reference> references;
    bool highPrecision = false;
    int filter = 0;  // 5: each block has its own

    int deblocking = 0;
    int sharpness = 0;
    bool deblockingDeltas = false;
    std::array<int, 6> referenceDeltas{};
    std::array<int, 2> modeDeltas{};
    std::array<bool, 3> offsets{};
    std::array<bool, 3> loopFilter{};
    std::vector<Taps> lumaTaps;
    std::array<int, 16> setOfRegion{};
    std::array<Taps, 2> chromaTaps{};

    int quantiser = 60;
    int lumaDc = 0;
    int chromaDc = 0;
    int chromaAc = 0;
    bool lossless() const { return quantiser == 0 && lumaDc == 0 && chromaDc == 0 && chromaAc == 0; }
    bool changesQuantiser = false;
    int quantiserGroup = 0;  // smallest block size that begins a group
    Segmentation segmentation;

    int transformMode = 0;  // 4: each block has its own
    int referenceMode = 0;  // 0: single, 1: compound, 2: each block has its own

    bool opposite(int reference) const { return reference == 3 && references.size() >= 3; }
};

struct Tile {
    int top = 0;  // in units of eight samples
    int bottom = 0;
    int left = 0;
    int right = 0;
};

}  // namespace svac2test
