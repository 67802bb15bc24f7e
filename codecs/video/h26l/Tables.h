#pragma once

#include <algorithm>
#include <cstdint>

// Scans and quantisers. Places in a 4x4 block count 4y + x; in an 8x8 one 8u + v, of the horizontal frequency
// u and the vertical one v.
namespace codecs::h26l {

inline constexpr std::uint8_t kScan4[16] = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
// Blocks that are read in two passes.
inline constexpr std::uint8_t kDoubleScan4[2][8] = {{0, 1, 2, 6, 10, 3, 7, 11}, {4, 8, 5, 9, 12, 13, 14, 15}};

inline constexpr std::uint8_t kInterScan8[64] = {
    0,  9,  10, 18, 33, 5,  27, 56, 28, 15, 43, 51, 23, 52, 46, 61, 8,  16, 3,  25, 26, 6,
    34, 49, 21, 22, 50, 44, 31, 59, 39, 62, 1,  24, 4,  32, 19, 13, 41, 42, 14, 29, 57, 37,
    38, 60, 47, 55, 2,  17, 11, 40, 12, 20, 48, 35, 7,  36, 58, 30, 45, 53, 54, 63};
inline constexpr std::uint8_t kIntraScan8[64] = {
    0,  17, 40, 41, 42, 50, 44, 53, 1,  3,  12, 20, 14, 29, 31, 39, 8,  18, 33, 48, 35, 57,
    52, 54, 2,  4,  5,  27, 7,  37, 38, 47, 16, 25, 26, 56, 36, 58, 59, 61, 9,  11, 6,  28,
    15, 30, 45, 55, 24, 32, 34, 49, 43, 51, 60, 62, 10, 19, 13, 21, 22, 23, 46, 63};

// What a level is multiplied with. `qp` goes from 4 to 51, as in H.264.
constexpr int scale4(int qp, int place) {
    constexpr std::uint8_t kFactors[6][3] = {{10, 13, 16}, {11, 14, 18}, {13, 16, 20},
                                             {14, 18, 23}, {16, 20, 25}, {18, 23, 29}};
    const int kind = (place & 1) + (place >> 2 & 1);
    return kFactors[qp % 6][kind] << (qp / 6);
}
constexpr int scale8(int qp, int place, int level) {
    constexpr std::uint8_t kFactors[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26},
                                             {26, 23, 42, 24, 33, 31}, {28, 25, 45, 26, 35, 33},
                                             {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};
    // By the place modulo 4 in both directions.
    constexpr std::uint8_t kKinds[4][4] = {{0, 3, 4, 3}, {3, 1, 5, 1}, {4, 5, 2, 5}, {3, 1, 5, 1}};
    const int product = level * kFactors[qp % 6][kKinds[place / 8 % 4][place % 4]];
    const int shift = qp / 6 - 2;
    return shift >= 0 ? product << shift : (product + (1 << (-shift - 1))) >> -shift;
}
constexpr int chromaQuantizer(int qp) {
    constexpr std::uint8_t kAbove29[22] = {29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36,
                                           36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
    return qp < 30 ? qp : kAbove29[std::min(qp, 51) - 30];
}

}  // namespace codecs::h26l
