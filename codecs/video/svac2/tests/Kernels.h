#pragma once

#include <array>

// Prediction and transforms of single blocks, straight from their definitions.
namespace svac2test {

struct Edges {
    std::array<int, 64> above{};  // goes on to the right of the block
    std::array<int, 64> left{};   // goes on below the block
    int corner = 128;
};

// Modes as in streams, and three that take the place of mode 0 where edges are missing.
enum IntraMode {
    meanMode = 0,
    gradientMode = 1,
    planeMode = 2,
    verticalMode = 13,
    horizontalMode = 27,
    greyMode = 37,
    meanAboveMode = 38,
    meanLeftMode = 39
};

void predictIntra(int mode, int side, const Edges& edges, int* samples);

// Bit 0: columns take the sine transform, bit 1: rows do.
void inverseTransform(const int* coefficients, int side, int type, int* residual);
void inverseLossless(const int* coefficients, int* residual);
// What comes closest to a residual.
void forwardTransform(const int* residual, int side, int type, double* coefficients);
void forwardLossless(const int* residual, double* coefficients);

}  // namespace svac2test
