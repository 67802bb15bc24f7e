/*
 * Holds the adaptive tables of the coder with their start values, one byte to a probability.
 * Probabilities is a plain value: PictureCoder keeps a copy, so changes there don't reach the
 * caller's tables. intraPartition stands apart as a constant and takes the place of partition in
 * pictures that aren't inter.
 */
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/video/svac2/tests/Tables.h"

namespace svac2test {

using Probability = std::uint8_t;

// Rows come first, both here and when indexing: Grid<20, 3> goes from [0][0] to [19][2].
template <int Rows, int Columns>
using Grid = std::array<std::array<Probability, Columns>, Rows>;

// Everything that a picture's blocks are coded with, and that the headers of pictures change.
struct Probabilities {
    // classes and nearInteger have no start values here, so whoever makes a Component has to give
    // them, as vector does below.
    struct Component {
        std::array<Probability, 1> sign{128};
        std::array<Probability, 10> classes;
        std::array<Probability, 1> nearInteger;
        std::array<Probability, 10> bits{136, 140, 148, 160, 176, 192, 224, 234, 234, 240};
        Grid<2, 3> nearFraction{{{128, 128, 64}, {96, 112, 64}}};
        std::array<Probability, 3> fraction{64, 96, 64};
        std::array<Probability, 1> nearEighth{160};
        std::array<Probability, 1> eighth{128};
    };

    // Five levels of block size with four contexts each. codePartition() takes row 4 * level + 2 *
    // left + above: level 3 with only left set is row 14.
    Grid<20, 3> partition{{{199, 122, 141}, {147, 63, 159}, {148, 133, 118}, {121, 104, 114}, {174, 73, 87},
                           {92, 41, 83},    {82, 99, 50},   {53, 39, 39},    {177, 58, 59},   {68, 26, 63},
                           {52, 79, 25},    {17, 14, 12},   {222, 34, 30},   {72, 16, 44},    {58, 32, 12},
                           {10, 7, 6},      {220, 33, 28},  {70, 15, 43},    {57, 31, 11},    {9, 6, 6}}};
    // 4 sizes * 2 * 2 * 6 bands * 6 contexts * 3 nodes = 1728, in the order that model() counts.
    std::array<Probability, 1728> coefficients = defaultCoefficientModel;
    Grid<5, 3> filter{{{235, 192, 128}, {36, 243, 208}, {34, 16, 128}, {36, 243, 48}, {149, 160, 128}}};
    Grid<7, 3> interMode{
        {{2, 173, 34}, {7, 145, 85}, {7, 166, 63}, {7, 94, 66}, {8, 64, 46}, {17, 81, 31}, {25, 29, 30}}};
    std::array<Probability, 4> inter{9, 102, 187, 225};
    std::array<Probability, 5> compound{239, 183, 119, 96, 41};
    Grid<5, 4> singleReference{{{33, 16, 16, 16},
                                {77, 74, 74, 74},
                                {142, 142, 142, 142},
                                {172, 170, 170, 170},
                                {238, 247, 247, 247}}};
    Grid<5, 3> compoundReference{
        {{50, 50, 50}, {126, 126, 126}, {123, 123, 123}, {221, 221, 221}, {226, 226, 226}}};
    Grid<2, 3> transform32{{{3, 136, 37}, {5, 52, 13}}};
    Grid<2, 2> transform16{{{20, 152}, {15, 101}}};
    Grid<2, 1> transform8{{{100}, {66}}};
    std::array<Probability, 3> skip{192, 128, 64};
    // A row for each plane, a column for each context from codeFilterSwitches().
    Grid<3, 4> loopFilter{{{229, 115, 25, 9}, {229, 115, 25, 9}, {229, 115, 25, 9}}};
    Grid<2, 7> quantiser{{{180, 190, 161, 144, 138, 124, 79}, {121, 133, 161, 107, 80, 100, 50}}};
    std::array<Probability, 3> joint{190, 155, 212};
    // Vertical, horizontal.
    std::array<Component, 2> vector{
        Component{.classes = {224, 144, 192, 168, 192, 176, 192, 198, 198, 245}, .nearInteger = {216}},
        Component{.classes = {216, 128, 176, 160, 176, 176, 192, 198, 198, 208}, .nearInteger = {208}}};

    // The three nodes of a coefficient.
    Probability* model(int size, bool chroma, bool inter, int band, int context) {
        // Size 1, luma, inter, band 2 and context 3 give 5, then 32, then 195, and so entry 585.
        // The largest arguments, 3, 1, 1, 5 and 5, give 1725, the last three entries. The pointer
        // is good only as long as this object.
        return &coefficients[((((size * 2 + chroma) * 2 + inter) * 6 + band) * 6 + context) * 3];
    }
};

// Its rows are in the same order as those of partition, since one index serves both.
constexpr Grid<20, 3> intraPartition{
    {{158, 97, 94}, {93, 24, 99},  {85, 119, 44}, {62, 59, 67}, {149, 53, 53}, {94, 20, 48},  {83, 53, 24},
     {52, 18, 18},  {150, 40, 39}, {78, 12, 26},  {67, 33, 11}, {24, 7, 5},    {174, 35, 49}, {68, 11, 27},
     {57, 15, 9},   {12, 3, 3},    {160, 32, 45}, {65, 10, 23}, {54, 12, 8},   {11, 2, 2}}};

}  // namespace svac2test
