#pragma once

#include <random>
#include <span>

#include "codecs/video/svac2/tests/ArithmeticCoder.h"
#include "codecs/video/svac2/tests/Kernels.h"
#include "codecs/video/svac2/tests/LoopFilters.h"
#include "codecs/video/svac2/tests/Probabilities.h"

namespace svac2test {

// What a picture leaves to the next one.
struct CodedPicture {
    std::shared_ptr<const Picture> picture;
    std::shared_ptr<const BlockGrid> blocks;
    std::vector<int> segments;  // by unit of 8x8 samples
};

// Codes the blocks of one picture and puts together what decoders see. How it is cut into blocks, and how
// these are predicted, is drawn at random; with a source the residuals follow it, and predictions that are
// close to it are preferred.
class PictureCoder {
public:
    // Without `previous` no vectors come from the last picture.
    PictureCoder(const Sequence& sequence, const PictureParameters& parameters,
                 const Probabilities& probabilities, std::vector<Tile> tiles, const BlockGrid* previous,
                 std::vector<int> segments, std::mt19937& random, const Picture* source);

    // What is above counts for nothing in the contexts of later tiles: a header has come between.
    void forgetAbove();
    std::vector<std::uint8_t> tile(int index);
    CodedPicture finish();

private:
    struct Candidates {
        int count = 0;
        std::array<Vector, 2> vectors;
    };
    // Of one reference kind of a block.
    struct Forecast {
        Candidates best;  // nearest and near
        Candidates far;   // for blocks below 8x8
    };
    // Four samples by four: which blocks had coefficients. And how blocks were cut.
    struct Contexts {
        std::array<std::vector<char>, 3> coded;
        std::vector<int> partition;
    };

    int draw(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
    bool chance(int percent) { return draw(100) < percent; }
    // The picture's planes: their subsampling.
    int across(int plane) const { return plane > 0; }
    int down(int plane) const { return plane > 0 && !sequence_.tallChroma; }
    int planeSize(int size, int plane) const {
        return sizeOf(blockWidths[size] >> across(plane), blockHeights[size] >> down(plane));
    }

    // PictureCoder.cpp: the tree of blocks.
    void codeOffsets(int index, bool above, bool left);
    void codeFilterSwitches(int index, bool above, bool left);
    void keepLastRow(int row, int column);
    void codeTree(int size, int row, int column);
    int codePartition(int size, int row, int column);
    void codeBlock(int size, int row, int column);

    // BlockModes.cpp: how blocks are predicted.
    const Block* above() const;
    const Block* left() const;
    void codeIntraBlock(Block& block);
    void codeInterPictureBlock(Block& block);
    void codeSegment(Block& block);
    void codeSegmentTree(int segment);
    void codeSkip(Block& block);
    void codeTransformSize(Block& block, bool choose);
    void codeIntraModes(Block& block);
    int codeLumaMode(const Block& block, int part);
    int chooseLumaMode(const Block& block, int part);
    void chooseReferences(Block& block);
    void codeReferences(const Block& block);
    int interModeContext() const;
    void codeInterMode(int mode, int context);
    void codeFilter(Block& block);

    // Vectors.cpp
    void codeInterData(Block& block);
    void drawVectors(Block& block);
    void limit(Vector& vector, int beyondX, int beyondY) const;
    void add(Candidates& candidates, Vector vector) const;
    const Block* neighbour(int position) const;
    Candidates search(int reference, int from, int to, bool rest, int part) const;
    Forecast forecast(int reference) const;
    Vector foretold(const Block& block, const Forecast& forecast, int part, int index, int mode) const;
    bool exact(const Vector& from) const;
    void lower(Vector& vector) const;
    Vector drawVector(const Vector& from, bool mayStay);
    void codeVector(const Vector& from, const Vector& to, bool mayStay);
    void codeComponent(int component, int difference, bool exact);

    // Reconstruction.cpp
    void codeQuantiser(Block& block);
    void codeQuantiserChange(int change);
    void predictInter(const Block& block, int plane, std::vector<int>& samples) const;
    int distance(const Block& block) const;  // of an inter prediction from the source
    // Also tells which mode takes the place of one whose edges are missing.
    Edges edgesOf(const Block& block, int plane, int row, int column, int size, int& mode) const;
    void reconstruct(Block& block);
    void reconstructPlane(Block& block, int plane, int& coded);

    // Residuals.cpp
    int codeResidual(const Block& block, int plane, int part, int x0, int y0, int size, int context);
    std::vector<int> drawLevels(int size, int kind, const std::array<int, 2>& steps, int& end);
    void codeTokens(const std::vector<int>& levels, int size, bool chroma, bool inter, int context, int kind,
                    int end);

    const Sequence& sequence_;
    const PictureParameters& parameters_;
    Probabilities probabilities_;
    std::mt19937& random_;
    const Picture* source_;
    const BlockGrid* previous_;
    std::vector<int> previousSegments_;
    std::vector<int> segments_;
    const int unit_;  // of an LCU, in units of eight samples

    ArithmeticCoder coder_;
    std::shared_ptr<Picture> picture_;
    std::shared_ptr<BlockGrid> blocks_;
    FilterPlan plan_;
    Tile tile_;
    Contexts above_;
    Contexts left_;
    std::array<std::array<std::vector<std::uint8_t>, 3>, 2> lastRows_;  // of LCUs, by parity of their row
    std::shared_ptr<Block> current_;

    bool quantiserPending_ = false;
    int quantiser_ = 0;
    int previousQuantiser_ = 0;
    int lastChange_ = 0;
    std::array<std::array<int, 2>, 2> steps_{};  // luma and chroma: DC and AC
};

}  // namespace svac2test
