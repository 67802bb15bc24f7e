#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "codecs/video/svac/tests/PlainPicture.h"

// What is written about one macroblock, with all that the writing depends on. Nothing here looks at samples.
namespace svactest {

enum class PictureKind { p = 0, b = 1, i = 2 };  // as slice headers number them

// Macroblock types. Between P8x8 and B8x8 lie the skipped and the partitioned ones.
enum MacroblockType {
    intra4x4 = 0,
    intra8x8 = 1,
    p16x16 = 2,
    p16x8 = 3,
    p8x16 = 4,
    p8x8 = 5,
    pSkip = 6,
    bDirect = 7,
    bForward = 8,
    bBackward = 9,
    bSymmetric = 10,
    bPartitions = 11,  // to 28
    b8x8 = 29,
    bSkip = 30
};
enum SubType { subDirect, subForward, subBackward, subSymmetric };

constexpr bool isIntra(int type) { return type <= intra8x8; }
constexpr bool isSkipped(int type) { return type == pSkip || type == bSkip; }

struct LumaMode {
    bool predicted = false;
    int remainder = 0;
};

struct ReferenceIndex {
    int value = 0;
    int context = 0;  // 1 when the left neighbour's index is above 0, 2 when the top one's is
};

struct VectorDifference {
    std::array<int, 2> value{};   // x, y
    std::array<int, 2> beside{};  // sums of both neighbours' magnitudes
};

struct Block {
    bool luma = true;
    std::vector<int> levels;  // in the order of the scan
};

struct MacroblockSyntax {
    PictureKind picture = PictureKind::i;
    Chroma chroma = Chroma::half;
    bool field = false;
    int type = intra8x8;
    int besideMoving = 0;  // neighbours that are neither direct nor skipped, in B pictures

    std::optional<bool> fromSmaller;  // only in the larger layer: predicted from the smaller one
    std::vector<LumaMode> lumaModes;
    std::vector<int> chromaModes;
    int besideChromaModes = 0;  // neighbours with another chroma mode than 0

    std::array<int, 4> subTypes{};
    std::vector<ReferenceIndex> references;
    std::vector<VectorDifference> vectors;

    int pattern = 0;  // bits 0 to 3: luma blocks of 8×8; from bit 4 on: chroma blocks
    std::array<int, 4> subPatterns{};
    int leftPattern = -1;  // −1: no such neighbour
    int topPattern = -1;
    std::optional<int> quantiserDelta;
    std::vector<Block> blocks;  // those with coefficients
};

}  // namespace svactest
