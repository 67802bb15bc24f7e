#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/video/Picture.h"
#include "platform/processor.h"

namespace codecs::svac {

// A level in a block of coefficients. Pairs stand in the order of the stream: the last one is nearest to the
// start of the scan.
struct RunLevel {
    std::uint16_t run;  // places on from the coefficient before it
    std::int16_t level;
};

// Column by column: the coefficient of horizontal frequency u and vertical frequency v is u * N + v.
struct alignas(32) Coefficients {
    std::array<std::int32_t, 64> values;
};

// Samples beside an intra block, each as large as those of the picture. The first one is the corner above and
// to the left, then come those along the block, then those beyond its end. There is room for wide loads.
struct alignas(32) EdgeSamples {
    std::array<std::uint8_t, 64> bytes;
};

// All arithmetic on samples and blocks. There is one set for samples of 8 bits, which take a byte, and one
// for those of 10 bits, which take two (uint16_t). Samples are addressed by bytes, and strides count bytes.
//
// Kernels keep no state and check nothing but what is said here. Each gives the same samples on every
// processor.
struct Kernels {
    // --- Motion compensation: `from` is the sample at the whole part of the vector.
    // It can be read from 2 columns and rows before the block to 3 behind it, in the directions that have a
    // fraction. What wide loads get beside that (up to 16 samples to the right, 1 row below) is there, too,
    // but means nothing. Destinations of 16x16 blocks stand at multiples of 16 bytes, of 8x8 blocks at those
    // of 8.
    enum Operation { Put, Average };  // Average: the rounded mean with what stands there already
    enum LumaSize { Luma16x16, Luma8x8 };
    using PredictLuma = void (*)(std::uint8_t* to, const std::uint8_t* from, std::ptrdiff_t toStride,
                                 std::ptrdiff_t fromStride);
    // The position is 4 * (y & 3) + (x & 3), in quarters of a sample.
    std::array<std::array<std::array<PredictLuma, 16>, 2>, 2> luma;  // [Operation][LumaSize][position]

    enum ChromaWidth { Chroma8, Chroma4 };
    // Of both planes at once. The position is in eighths of a sample: 0 to 7.
    using PredictChroma = void (*)(const std::array<std::uint8_t*, 2>& to,
                                   const std::array<const std::uint8_t*, 2>& from, std::ptrdiff_t toStride,
                                   std::ptrdiff_t fromStride, int rows, int x, int y);
    std::array<std::array<PredictChroma, 2>, 2> chroma;  // [Operation][ChromaWidth]

    // Copies a block that reaches over the edge of a plane, or lies anywhere outside it: each sample that
    // isn't in the plane is that of the nearest one. The plane's size counts samples.
    using CopyWithEdges = void (*)(std::uint8_t* to, std::ptrdiff_t toStride, const Plane& from, int x, int y,
                                   int columns, int rows);
    CopyWithEdges copyWithEdges;

    // --- Residuals. The quantiser is 0 or more.
    using Dequantise = void (*)(std::span<const RunLevel> pairs, Coefficients& block, int quantiser,
                                bool isFieldScan);
    Dequantise dequantise8x8, dequantise4x4;
    // Adds the transformed block to the prediction that stands at `to`. What is left in the block means
    // nothing.
    using AddResidual = void (*)(std::uint8_t* to, Coefficients& block, std::ptrdiff_t stride);
    AddResidual addResidual8x8, addResidual4x4;

    // --- Intra prediction. Modes that need an edge are never asked for without it: the order of the tables
    // is that of LumaMode and ChromaMode.
    using PredictIntra = void (*)(std::uint8_t* to, const EdgeSamples& top, const EdgeSamples& left,
                                  std::ptrdiff_t stride);
    std::array<PredictIntra, 8> intra4x4, intra8x8;
    std::array<PredictIntra, 7> intraChroma;

    // --- From the smaller layer, twice as large: of 8 (luma) or 4 (chroma) columns and as many rows as told,
    // up to 8. One column and row before them and two behind them can be read.
    using Enlarge = void (*)(std::uint8_t* to, const std::uint8_t* from, std::ptrdiff_t toStride,
                             std::ptrdiff_t fromStride, int rows);
    Enlarge enlargeLuma, enlargeChroma;

    // --- Deblocking of one edge: 16 lines of luma, or 8 of each chroma plane. `at` is the first sample
    // behind it (to its right, or below it). Limits and strengths are those of its two halves; alpha and beta
    // are 1 or more. The tables begin with edges between rows; then come those between columns.
    template <typename At>
    using Deblock = void (*)(At at, std::ptrdiff_t stride, int alpha, int beta,
                             const std::array<std::uint8_t, 2>& limits,
                             const std::array<std::uint8_t, 2>& strengths);
    std::array<Deblock<std::uint8_t*>, 2> deblockLuma;
    std::array<Deblock<const std::array<std::uint8_t*, 2>&>, 2> deblockChroma;
};

enum LumaMode : std::uint8_t {
    LumaVertical,
    LumaHorizontal,
    LumaBoth,
    LumaDownLeft,
    LumaDownRight,
    LumaLeftOnly,
    LumaTopOnly,
    LumaGrey
};
enum ChromaMode : std::uint8_t {
    ChromaBoth,
    ChromaHorizontal,
    ChromaVertical,
    ChromaPlane,
    ChromaLeftOnly,
    ChromaTopOnly,
    ChromaGrey
};

// For samples of 8 or 10 bits.
const Kernels& kernelsFor(int bitDepth, platform::Processor processor);

}  // namespace codecs::svac
