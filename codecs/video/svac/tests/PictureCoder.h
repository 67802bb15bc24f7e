#pragma once

#include <memory>
#include <random>

#include "codecs/video/svac/tests/PlainKernels.h"
#include "codecs/video/svac/tests/Syntax.h"

namespace svactest {

// Where a block's samples come from in one list: quarter samples, and the reference they count from.
struct Motion {
    int x = 0;
    int y = 0;
    int reference = -1;  // −2 in intra macroblocks
    std::array<int, 2> difference{};

    bool operator==(const Motion&) const = default;
};
using BlockMotion = std::array<Motion, 2>;  // list 0, list 1

// What later macroblocks and pictures need to know of a macroblock.
struct Macroblock {
    int slice = -1;  // −1: not coded yet
    int region = -1;
    int type = intra8x8;
    int quantiser = 0;
    int pattern = 0;
    int chromaMode = 0;
    std::array<int, 16> modes{};  // of the 4×4 blocks, row by row
    std::array<BlockMotion, 4> motion{};
    int offsetA = 0;
    int offsetB = 0;
};

struct CodedPicture {
    PictureKind kind = PictureKind::i;
    int number = 0;                // in display order
    int distance = 0;              // twice the number in the stream
    std::array<int, 2> inverse{};  // 16384 over the distance of each reference
    Picture samples;
    std::vector<Macroblock> macroblocks;
};

struct PictureTask {
    PictureKind kind = PictureKind::i;
    int number = 0;  // in display order
    int distance = 0;
    bool field = false;
    bool arithmetic = true;
    bool smooths = true;
    std::shared_ptr<const CodedPicture> newer;
    std::shared_ptr<const CodedPicture> older;
    std::shared_ptr<const CodedPicture> smaller;  // this picture in the smaller layer
    const Picture* source = nullptr;              // null: everything is drawn at random
    bool usual = false;                           // as most pictures have it
};

struct SliceTask {
    int number = 0;
    PictureKind kind = PictureKind::i;  // in a B picture any, in a P picture not B, in an I picture I
    int quantiser = 0;
    bool fixedQuantiser = false;
    bool codesReferences = false;
    int offsetA = 0;
    int offsetB = 0;
};

// Decides how the macroblocks of one picture are coded, and works out what a decoder makes of it.
class PictureCoder {
public:
    PictureCoder(const PictureTask& task, int columns, int rows, Chroma chroma, int depth,
                 std::mt19937& random);

    void beginSlice(const SliceTask& slice);
    MacroblockSyntax code(int address, int region);
    // A macroblock of the larger layer about which nothing is written.
    void leaveOut(int address, int region);
    // All macroblocks are there: smooths the edges between their blocks.
    std::shared_ptr<const CodedPicture> finish();

private:
    struct Partition {
        int block;     // 0 to 3
        int topRight;  // entry of the motion cache
        int preference;
        int spread;
    };
    using MotionCache = std::array<std::array<Motion, 12>, 2>;

    int draw(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
    bool chance(int percent) { return draw(100) < percent; }

    void enter(int address, int region);
    const Macroblock* neighbour(int dx, int dy) const;
    // What vectors and luma modes are predicted from. They are forgotten with each slice.
    const Macroblock* leftOfSame(int dy = 0) const { return opens_ ? nullptr : neighbour(-1, dy); }
    int chooseType();
    int chooseUsualType();
    void chooseQuantiser();

    void codeIntra(MacroblockSyntax& syntax);
    void codeLumaBlock(MacroblockSyntax& syntax, int index, int size);
    void codeChromaModes(MacroblockSyntax& syntax);
    int chooseLumaMode(const Edges& edges, int x, int y, int size);
    int chooseChromaMode(int part);
    int predictedMode(int x4, int y4) const;
    Edges edges(const Plane& plane, int x, int y, int size, int mbWidth, int mbHeight, bool topRight) const;
    Edges chromaEdges(int component, int part) const;
    void predictFromSmaller();

    void codeInter(MacroblockSyntax& syntax);
    void loadMotion();
    void codePartitions(MacroblockSyntax& syntax, std::span<const Partition> partitions, const int* uses);
    void directBlock(int block);
    void directWithoutMotion();
    Motion predict(int list, const Partition& partition, int reference) const;
    Motion symmetric(const Partition& partition) const;
    void place(int list, const Partition& partition, const Motion& motion);
    void codeVector(MacroblockSyntax& syntax, int list, const Partition& partition);
    std::array<int, 2> chooseVector(const Motion& predicted, int list, const Partition& partition);
    int difference(int x, int y, int list, const Partition& partition, int reference) const;
    int distanceOf(int reference) const;
    const Picture& referencePicture(int list, int reference) const;
    void predictInter();

    void codeResidual(MacroblockSyntax& syntax);
    void codeChromaBlocks(MacroblockSyntax& syntax);
    // Chooses the levels of a block, adds them to its prediction and tells whether there are any.
    bool codeBlock(MacroblockSyntax& syntax, int component, int x, int y, int size);
    std::vector<int> randomLevels(int size, int quantiser);
    void store(int component, int x, int y, int width, const std::vector<int>& block);
    int mismatch(int component, int x, int y, int width, const std::vector<int>& block) const;
    void closeMacroblock(MacroblockSyntax& syntax);

    void smoothMacroblock(int address);

    const PictureTask task_;
    const int columns_;
    const int rows_;
    std::mt19937& random_;
    std::shared_ptr<CodedPicture> out_;
    std::vector<int> order_;
    SliceTask slice_;
    int quantiser_ = 0;   // of the macroblock before
    bool opens_ = false;  // the slice begins with the current macroblock

    int column_ = 0;  // of the current macroblock
    int row_ = 0;
    Macroblock* mb_ = nullptr;
    MotionCache motion_{};
};

}  // namespace svactest
