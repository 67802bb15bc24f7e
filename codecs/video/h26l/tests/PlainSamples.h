// How H.26L makes samples, written as plainly as possible and apart from the decoder, so that tests can
// compare the two: prediction, transforms and the loop filter. Nothing here is fast.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace h26ltest {

struct Vector {  // in quarter samples
    int x = 0, y = 0;
    bool operator==(const Vector&) const = default;
};

struct Plane {
    Plane() = default;
    Plane(int w, int h, int value = 0)
        : width(w), height(h), samples(std::size_t(w) * h, std::uint8_t(value)) {}
    std::uint8_t& at(int x, int y) { return samples[std::size_t(y) * width + x]; }
    int at(int x, int y) const { return samples[std::size_t(y) * width + x]; }
    int beyond(int x, int y) const;  // the picture's edge goes on outside of it
    bool operator==(const Plane&) const = default;

    int width = 0, height = 0;
    std::vector<std::uint8_t> samples;
};

using Picture = std::array<Plane, 3>;  // luma, Cb, Cr in 4:2:0
Picture blankPicture(int width, int height);

// Of an interlaced frame, field 0 has the even rows.
Picture fieldOf(const Picture& frame, int field);
void putField(Picture& frame, int field, const Picture& rows);

int clipSample(int value);

// One sample of a motion-compensated block.
int lumaSample(const Plane& reference, int x, int y, Vector vector, bool quarterSamples);
int chromaSample(const Plane& reference, int x, int y, Vector vector);

// Intra prediction writes into the plane at (x, y), from what lies above and on the left there.
struct Neighbours {
    bool above = false, left = false;
};
void predictIntra4(Plane& plane, int x, int y, int mode, Neighbours have);
void predictIntra8(Plane& plane, int x, int y, int mode, Neighbours have);
void predictIntra16(Plane& plane, int x, int y, int mode, Neighbours have);
void predictIntraChroma(Plane& plane, int x, int y, Neighbours have);

// A block of N × N values, column x of row y at x + N·y: samples, or levels and coefficients by frequency.
template <int N>
using Block = std::array<int, std::size_t(N) * N>;

// From coefficients to differences, 64 times as large.
template <int N>
Block<N> inverseTransform(Block<N> coefficients);
// The coefficients that inverseTransform makes these differences of.
template <int N>
std::array<double, std::size_t(N) * N> forwardTransform(const Block<N>& differences);
template <int N>
void addDifferences(Plane& plane, int x, int y, const Block<N>& coefficients);

// All quantisers are those of the stream, −8 to 39.
template <int N>
int dequantise(int level, int quantiser, int x, int y);
int chromaQuantiser(int quantiser);

Block<4> hadamard(const Block<4>& values);
int dequantiseLumaDc(int transformed, int quantiser);

// What the loop filter wants to know about a macroblock.
struct FilterInfo {
    bool intra = false;
    int quantiser = 0;
    unsigned codedBlocks = 0;  // bit x + 4y
    std::array<std::array<Vector, 16>, 2> vectors{};
};
void loopFilter(Picture& picture, const std::vector<FilterInfo>& macroblocks, bool bigBlocks);

}  // namespace h26ltest
