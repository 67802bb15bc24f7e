#pragma once

#include <array>
#include <span>
#include <vector>

#include "codecs/video/svac/tests/PlainPicture.h"

// The arithmetic on samples, written for reading: one formula a function, no table of cases and no speed.
namespace svactest {

// What an intra block sees above and beside it: entry 0 is the corner, then the samples outwards.
struct Edges {
    std::array<int, 18> top{};
    std::array<int, 18> left{};
};

// The ways to predict a luma block after missing neighbours have been taken into account.
enum LumaSlot { vertical, horizontal, fromBoth, downLeft, downRight, fromLeft, fromTop, grey };
// Chroma has a plane in place of the diagonals and another order.
enum ChromaSlot { chromaBoth, chromaHorizontal, chromaVertical, plane, chromaLeft, chromaTop, chromaGrey };

std::vector<int> predictLuma(int slot, const Edges& edges, int size, int depth);
std::vector<int> predictChroma(int slot, const Edges& edges, int depth);

// The size × height block of `reference` whose top left sample lies at (x, y) in quarter samples.
std::vector<int> interpolateLuma(const Plane& reference, int x, int y, int size, int highest);
// The same in eighths of a sample.
std::vector<int> interpolateChroma(const Plane& reference, int x, int y, int width, int height);
// The 2·width × 2·height block enlarged from the one at (x, y) of the smaller layer.
std::vector<int> enlarge(const Plane& smaller, int x, int y, int width, int height, int highest);

// Where position n of the scan lies: horizontal and vertical frequency.
struct Frequency {
    int u;
    int v;
};
Frequency scanned(int position, int size, bool field);
// By how much a level of 1 moves the coefficient at this place.
int scaleOf(Frequency at, int size, int quantiser);
// What levels (in scan order) add to the samples of a block.
std::vector<int> residual(std::span<const int> levels, int size, int quantiser, bool field);
// Levels whose residual comes close to the wanted one.
std::vector<int> quantise(std::span<const int> wanted, int size, int quantiser, bool field);

int chromaQuantiser(int luma, int depth);

// One line across an edge, outwards from it: p[0] and q[0] touch it.
struct EdgeThresholds {
    int alpha;
    int beta;
    std::array<int, 2> limit;  // one for each half of the edge
};
EdgeThresholds thresholds(int quantiser, int offsetA, int offsetB, std::array<int, 2> strengths, int depth);
// Smooths `length` lines across the edge left of (x, y), or above it.
void smoothEdge(Plane& plane, int x, int y, bool verticalEdge, int length, bool luma,
                const EdgeThresholds& limits, std::array<int, 2> strengths, int highest);

}  // namespace svactest
