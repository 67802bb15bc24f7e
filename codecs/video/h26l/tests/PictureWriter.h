// The macroblocks of one H.26L picture, a frame or a field: chosen, reconstructed and written.
#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <vector>

#include "codecs/video/h26l/tests/PlainSamples.h"
#include "codecs/video/h26l/tests/StreamWriter.h"

namespace h26ltest {

class BitWriter {
public:
    void code(unsigned number);  // an Exp-Golomb code
    void signedCode(int value) { code(value > 0 ? 2 * value - 1 : -2 * value); }
    void prefixed(int zeros, unsigned info);  // its two parts
    std::size_t bits() const { return bits_; }
    const std::vector<std::uint8_t>& bytes() const { return bytes_; }

private:
    void bit(bool one);
    std::vector<std::uint8_t> bytes_;
    std::size_t bits_ = 0;
};

enum class Mode { Direct, Whole, Rows, Columns, Quarters, Intra4, Intra16 };
enum class Quarter { Direct, Whole, Rows, Columns, Blocks, Intra, Other };

struct Macroblock {
    Mode mode = Mode::Direct;
    bool skipped = false;
    int type = 0;  // as written, but for Intra16, whose type tells the pattern, too
    int quantiser = 0;
    int quantiserTurns = 0;  // the change may go round all quantisers, either way
    int pattern = 0;         // which quarters of luma are coded, and 16 or 32 for chroma
    std::array<int, 4> quarterTypes{};
    std::array<Quarter, 4> quarters{};
    std::array<int, 4> directions{2, 2, 2, 2};  // 0 forward, 1 backward, 2 both, −1 intra
    std::array<std::array<Vector, 16>, 2> vectors{};

    int intra16Mode = 0;
    std::array<int, 16> intraRanks{};  // how far the block's mode stands from the likeliest

    std::array<Block<4>, 16> luma{};  // levels; blocks at x + 4y
    std::array<Block<8>, 4> bigLuma{};
    Block<4> lumaDc{};
    std::array<std::array<int, 4>, 2> chromaDc{};
    std::array<std::array<Block<4>, 4>, 2> chroma{};
    unsigned codedBlocks = 0;

    bool intra() const { return mode == Mode::Intra4 || mode == Mode::Intra16; }
};

// A picture that others refer to, with the vectors that direct prediction scales.
struct Reference {
    Picture picture;
    std::vector<Vector> vectors;  // one for each 4 × 4 block
};

// What a picture is made of.
struct PictureTask {
    Format format;  // the height is the picture's
    FrameType type = FrameType::Intra;
    Style style = Style::Wild;
    const Picture* source = nullptr;
    const Reference* forward = nullptr;  // what a Predicted picture refers to, or the earlier of two
    const Reference* backward = nullptr;
    int position = 0, distance = 1;  // in the group, for direct prediction
};

class PictureWriter {
public:
    PictureWriter(const PictureTask& task, int quantiser, std::mt19937& random);

    void write();
    const std::vector<std::uint8_t>& payload() const { return bits_.bytes(); }
    int quantiser() const { return quantiser_; }  // the next field goes on with it
    Reference result() const { return {picture_, coded_[0]}; }

private:
    struct Partition {  // in 4 × 4 blocks
        int x, y, width, height, quarter;
    };
    static int quarterOf(int block) { return block % 4 / 2 + block / 8 * 2; }
    static bool uses(const Macroblock& mb, int quarter, int list);  // has a vector of its own there
    static std::vector<Partition> partitions(const Macroblock& mb);
    std::size_t blockAt(int x, int y) const { return std::size_t(y) * columns_ * 4 + x; }
    Neighbours neighbours() const { return {mbY_ > 0, mbX_ > 0}; }
    int below(int limit) { return int(random_() % unsigned(limit)); }

    // Choosing.
    Macroblock choose();
    double distance(int plane, int size) const;  // of the macroblock from its source
    Macroblock draft();
    void draftType(Macroblock& mb);
    void draftQuarters(Macroblock& mb);
    void draftVectors(Macroblock& mb);
    Vector draftVector();
    Vector directVector(int list, int blockX, int blockY) const;

    // Making samples, and the levels that lead from the prediction to the source.
    void reconstruct(Macroblock& mb);
    void reconstructLuma(Macroblock& mb);
    void reconstructIntra16(Macroblock& mb);
    void reconstructChroma(Macroblock& mb, int plane);
    void predictIntraBlock(Macroblock& mb, int x, int y, int size);
    void predictInter(const Macroblock& mb, int x, int y);
    void predictInterChroma(const Macroblock& mb, int plane);
    template <class Sample>
    int either(int direction, Sample sample) const;
    template <int N>
    Block<N> differences(int plane, int x, int y) const;
    template <int N>
    void codeLuma(int x, int y, const Macroblock& mb, Block<N>& levels);
    void dropEmpty(Macroblock& mb) const;

    // Writing.
    void writeMacroblock(const Macroblock& mb, BitWriter& bits);
    void writeIntraModes(const Macroblock& mb, BitWriter& bits) const;
    void writeVectors(const Macroblock& mb, BitWriter& bits);
    void writeCoefficients(const Macroblock& mb, BitWriter& bits) const;
    Vector predictVector(int list, const Partition& part, Mode mode) const;
    void finish(const Macroblock& mb);

    const PictureTask task_;
    std::mt19937& random_;
    const int columns_, rows_;
    int quantiser_;
    int mbX_ = 0, mbY_ = 0;
    int skipped_ = 0;      // macroblocks since the last one that was written
    int skipsWanted_ = 0;  // of a run that was drawn
    BitWriter bits_;
    Picture picture_;
    std::vector<int> intraModes_;               // one for each 4 × 4 block, as are the next two
    std::array<std::vector<Vector>, 2> coded_;  // forward and backward
    std::array<std::vector<char>, 2> refers_;
    std::vector<FilterInfo> filterInfos_;
};

}  // namespace h26ltest
