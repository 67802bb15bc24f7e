#pragma once

#include <array>
#include <cstdint>

// Figures of the format.
namespace codecs::svac {

// --- Coded block patterns by their code, for slices without arithmetic coding

// Luma in bits 0 to 3, Cb and Cr in bits 4 and 5.
inline constexpr std::array<std::uint8_t, 64> kIntraPatterns = {
    63, 15, 31, 47, 0,  14, 13, 11, 7,  5,  10, 8,  12, 61, 4,  55, 1,  2,  59, 3,  62, 9,
    6,  29, 45, 51, 23, 39, 27, 46, 53, 30, 43, 37, 60, 16, 21, 28, 19, 35, 42, 26, 44, 32,
    58, 24, 20, 17, 18, 48, 22, 33, 25, 49, 40, 36, 34, 50, 52, 54, 41, 56, 38, 57};
inline constexpr std::array<std::uint8_t, 64> kInterPatterns = {
    0,  15, 63, 31, 16, 32, 47, 13, 14, 11, 12, 5,  10, 7,  48, 3,  2,  8,  4,  1,  61, 55,
    59, 62, 29, 27, 23, 19, 30, 28, 9,  6,  60, 21, 44, 26, 51, 35, 18, 20, 24, 53, 17, 37,
    39, 45, 58, 43, 42, 46, 36, 33, 34, 40, 52, 49, 50, 56, 25, 22, 54, 57, 41, 38};
// Four bits: luma alone, chroma of 4:2:2 alone, the four 4x4 blocks of an 8x8 one.
inline constexpr std::array<std::uint8_t, 16> kIntraPatterns4 = {15, 0,  7, 11, 13, 14, 3, 5,
                                                                 10, 12, 1, 2,  4,  8,  6, 9};
inline constexpr std::array<std::uint8_t, 16> kInterPatterns4 = {0,  1,  2, 4,  8,  3,  5, 10,
                                                                 12, 15, 7, 11, 13, 14, 6, 9};

// --- Deblocking: thresholds by index

inline constexpr std::array<std::uint8_t, 56> kAlphas = {
    0,  0,  0,  0,  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   4,   4,  5,
    6,  7,  8,  9,  10,  12,  13,  15,  17,  20,  22,  25,  28,  32,  36,  40,  45,  50, 56,
    63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255, 255, 255, 255, 255};
inline constexpr std::array<std::uint8_t, 56> kBetas = {
    0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  6,  6,
    7, 7, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18, 19, 19, 20, 20};
inline constexpr std::array<std::uint8_t, 56> kClips = {
    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
    1, 1, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 5, 5, 5, 6, 6, 6, 7, 7};

// Of a luma quantiser, both without what depth adds.
inline constexpr std::array<std::uint8_t, 56> kChromaQuantisers = {
    0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18,
    19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 33, 34, 35, 35,
    36, 36, 37, 37, 38, 38, 39, 39, 39, 40, 40, 40, 41, 41, 41, 42, 42, 42};

}  // namespace codecs::svac
