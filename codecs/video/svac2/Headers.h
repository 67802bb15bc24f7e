#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "codecs/video/svac2/Frame.h"

namespace codecs::svac2 {

// What the headers of a stream say. The header reader checks and fills these records; all others rely on the
// limits named here.

struct SequenceHeader {
    int width = 0;  // 1 to 16384
    int height = 0;
    bool isYuv422 = false;      // else 4:2:0
    int bitDepth = 8;           // 8, 10 or 12: only pictures of 8 bits are decoded
    int references = 0;         // of each inter picture, 0 to 5
    bool hasLargeLcus = false;  // 128x128 samples, else 64x64
    bool hasTiles = false;
    bool hasSao = false;
    bool hasAlf = false;
    bool hasSegments = false;
    bool hasTemporalLayers = false;
    bool isReordered = false;  // pictures don't come in the order they are shown in
    int baseWidth = 0;         // of the layers 0 to 4; those behind them have the full size
    int baseHeight = 0;
};

struct Segmentation {
    enum Feature { Quantiser, FilterLevel, Reference, Skip };
    struct Segment {
        std::array<bool, 4> has{};
        std::array<int, 4> value{};
    };

    bool isOn = false;
    bool updatesMap = false;
    bool isPredicted = false;  // in time
    bool isAbsolute = false;   // values of quantiser and filter level, else they are added
    std::array<std::uint8_t, 7> treeProbabilities{};
    std::array<std::uint8_t, 3> predictionProbabilities{};
    std::array<Segment, 8> segments{};

    bool has(int segment, Feature feature) const {
        return isOn && segments[static_cast<std::size_t>(segment)].has[feature];
    }
    int value(int segment, Feature feature) const {
        return segments[static_cast<std::size_t>(segment)].value[feature];
    }
};

struct DeblockingParameters {
    int level = 0;  // 0 to 63; 0: off
    int sharpness = 0;
    bool hasDeltas = false;
    std::array<int, 6> referenceDeltas{};  // by reference kind, 0: intra
    std::array<int, 2> modeDeltas{};
};

// Coefficients 0 to 8 for pairs of samples, 9 for the one in the middle.
using AlfCoefficients = std::array<std::int16_t, 10>;

struct AlfParameters {
    std::array<bool, 3> isOn{};  // by plane
    std::array<std::uint8_t, 16> filterOfRegion{};
    std::array<AlfCoefficients, 16> luma{};
    std::array<AlfCoefficients, 2> chroma{};
};

struct QuantiserParameters {
    int index = 0;  // 0 to 255
    int lumaDcDelta = 0;
    int chromaDcDelta = 0;
    int chromaAcDelta = 0;

    bool isLossless() const {
        return index == 0 && lumaDcDelta == 0 && chromaDcDelta == 0 && chromaAcDelta == 0;
    }
};

// Each picture is coded in tiles, all of their rows and columns aligned. Counts LCUs; the end isn't included.
struct Tile {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    bool operator==(const Tile&) const = default;
};

enum class ReferenceMode : std::uint8_t { Single, Compound, PerBlock };

struct PictureHeader {
    static constexpr int kSwitchableFilter = 5;
    static constexpr int kTransformPerBlock = 4;

    int layer = 0;  // 0 to 9
    int order = 0;  // picture order count
    bool isIntra = true;

    int references = 0;  // 0 to 5
    // By reference kind, 1 to 5: whether it lies in the other direction, so that vectors change their sign.
    std::array<bool, 6> isBackward{};
    ReferenceMode referenceMode = ReferenceMode::Single;
    bool hasPreciseVectors = false;
    int filter = 0;  // of interpolation, 0 to 3, or chosen by each block

    DeblockingParameters deblocking;
    std::array<bool, 3> hasSao{};  // by plane
    AlfParameters alf;
    QuantiserParameters quantiser;
    bool hasQuantiserGroups = false;
    int quantiserGroupSize = 0;  // the smallest block that begins one: a BlockSize
    Segmentation segmentation;
    int transformMode = 0;  // 0 to 3: the largest transform; else chosen by each block

    std::vector<Tile> tiles;  // row by row

    bool hasAnySao() const { return hasSao[0] || hasSao[1] || hasSao[2]; }
    bool hasAnyAlf() const { return alf.isOn[0] || alf.isOn[1] || alf.isOn[2]; }
};

}  // namespace codecs::svac2
