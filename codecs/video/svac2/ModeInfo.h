#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace codecs::svac2 {

// How each block of a picture is coded. The mode reader fills the records; prediction, coefficients, the loop
// filters and the next picture's vectors read them. Numbers are those of the format.

// Width x height in luma samples.
enum BlockSize : std::uint8_t {
    Block4x4,
    Block4x8,
    Block8x4,
    Block8x8,
    Block8x16,
    Block16x8,
    Block16x16,
    Block16x32,
    Block32x16,
    Block32x32,
    Block32x64,
    Block64x32,
    Block64x64,
    Block64x128,
    Block128x64,
    Block128x128,
    NoBlock
};

// Binary logarithms of the sides, in units of 4x4 samples.
inline constexpr std::array<std::uint8_t, 16> kWidthLog{0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4, 5, 5};
inline constexpr std::array<std::uint8_t, 16> kHeightLog{0, 1, 0, 1, 2, 1, 2, 3, 2, 3, 4, 3, 4, 5, 4, 5};
// In units of 8x8, at least one.
inline constexpr std::array<std::uint8_t, 16> kWidthIn8{1, 1, 1, 1, 1, 2, 2, 2, 4, 4, 4, 8, 8, 8, 16, 16};
inline constexpr std::array<std::uint8_t, 16> kHeightIn8{1, 1, 1, 1, 2, 1, 2, 4, 2, 4, 8, 4, 8, 16, 8, 16};

constexpr int widthIn4(BlockSize size) { return 1 << kWidthLog[size]; }
constexpr int heightIn4(BlockSize size) { return 1 << kHeightLog[size]; }
constexpr int widthIn8(BlockSize size) { return kWidthIn8[size]; }
constexpr int heightIn8(BlockSize size) { return kHeightIn8[size]; }

// [size][shiftX][shiftY]
inline constexpr auto kPlaneSizes = [] {
    std::array<std::array<std::array<BlockSize, 2>, 2>, NoBlock> sizes{};
    for (std::size_t from = 0; from < NoBlock; ++from)
        for (std::size_t x = 0; x < 2; ++x)
            for (std::size_t y = 0; y < 2; ++y) {
                std::size_t to = 0;
                while (to < NoBlock &&
                       (kWidthLog[to] + x != kWidthLog[from] || kHeightLog[to] + y != kHeightLog[from]))
                    ++to;
                sizes[from][x][y] = static_cast<BlockSize>(to);
            }
    return sizes;
}();

// The size of a block in a plane that has fewer samples (shifts of 0 or 1); NoBlock where none is like that.
constexpr BlockSize planeSize(BlockSize size, int shiftX, int shiftY) {
    return kPlaneSizes[size][static_cast<std::size_t>(shiftX)][static_cast<std::size_t>(shiftY)];
}

// Sizes of transforms: 4 << size samples wide and high.
enum TransformSize : std::uint8_t { Transform4x4, Transform8x8, Transform16x16, Transform32x32 };

constexpr TransformSize largestTransform(BlockSize size) {
    return size == NoBlock
               ? Transform4x4
               : static_cast<TransformSize>(std::min({int{kWidthLog[size]}, int{kHeightLog[size]}, 3}));
}

// 0 to 36 are intra modes: those that aren't named here are directions.
enum Mode : std::uint8_t {
    ModeDc = 0,
    ModeGradient = 1,  // above + left - corner
    ModePlane = 2,
    ModeVertical = 13,
    ModeHorizontal = 27,
    ModeNearest = 37,  // inter modes: where the vector comes from
    ModeNear = 38,
    ModeZero = 39,
    ModeNew = 40,
};

struct Vector {  // in 1/8 luma sample
    std::int16_t x = 0;
    std::int16_t y = 0;

    bool operator==(const Vector&) const = default;
};

struct ModeInfo {
    static constexpr std::int8_t kNone = -1;
    static constexpr std::int8_t kIntra = 0;

    // A quarter of an 8x8 block. Of a block of 4x8 or 8x4 they are alike by pairs.
    struct Part {
        std::uint8_t mode = ModeDc;
        std::array<Vector, 2> vectors{};
    };

    BlockSize size = Block8x8;
    std::uint8_t mode = ModeDc;  // in parts: that of the last one
    std::uint8_t chromaMode = ModeDc;
    TransformSize transform = Transform4x4;                // of luma
    std::array<std::int8_t, 2> references{kIntra, kNone};  // inter: kinds 1 to 5; the second may be kNone
    std::uint8_t segment = 0;
    std::uint8_t filter = 0;  // of interpolation, 0 to 3
    bool isSkipped = false;   // has no coefficients
    bool isSegmentPredicted = false;
    std::int16_t row = 0;  // in units of 8x8 samples
    std::int16_t column = 0;
    std::array<Vector, 2> vectors{};  // in parts: those of the last one
    std::array<Part, 4> parts{};      // means something only when hasParts()

    bool isInter() const { return references[0] > kIntra; }
    bool isCompound() const { return references[1] > kIntra; }
    bool hasParts() const { return size < Block8x8; }

    // Of 4x8 and 8x4 only the first of two parts that are alike is coded.
    bool isCoded(int part) const {
        return part == 0 || size == Block4x4 || part == (size == Block4x8 ? 1 : 2);
    }
    void spread(int part) {
        const auto at = static_cast<std::size_t>(part);
        if (size == Block4x8) parts[at + 2] = parts[at];
        if (size == Block8x4) parts[at + 1] = parts[at];
    }
};

// The blocks of a picture by their place, in units of 8x8 samples.
class ModeGrid {
public:
    int columns() const { return columns_; }
    int rows() const { return rows_; }

    // Nothing is decoded yet.
    void clear(int columns, int rows) {
        columns_ = columns;
        rows_ = rows;
        stride_ = columns + 1 + kBeyond;
        records_.resize(static_cast<std::size_t>(columns) * rows);
        used_ = 0;
        owners_.assign(static_cast<std::size_t>(stride_) * (rows + 1 + kBeyond), nullptr);
    }

    // The block that covers a place. Null: not decoded yet, or outside the picture; places from one before it
    // to 16 behind it may be asked for.
    const ModeInfo* at(int row, int column) const { return owners_[index(row, column)]; }

    // A new block that begins in the picture, where no other one is, with the record to fill.
    ModeInfo& place(int row, int column, BlockSize size) {
        ModeInfo& info = records_[used_++];
        info = {};
        info.size = size;
        info.row = static_cast<std::int16_t>(row);
        info.column = static_cast<std::int16_t>(column);
        const int width = std::min(widthIn8(size), columns_ - column);
        const int end = std::min(row + heightIn8(size), rows_);
        for (int y = row; y < end; ++y) std::fill_n(&owners_[index(y, column)], width, &info);
        return info;
    }

private:
    static constexpr int kBeyond = 17;
    std::size_t index(int row, int column) const {
        return static_cast<std::size_t>((row + 1) * stride_ + column + 1);
    }

    int columns_ = 0;
    int rows_ = 0;
    int stride_ = 0;
    // In the order of decoding: those of an LCU lie close together in memory.
    std::vector<ModeInfo> records_;
    std::size_t used_ = 0;
    std::vector<const ModeInfo*> owners_;
};

}  // namespace codecs::svac2
