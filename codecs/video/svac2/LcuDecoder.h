#pragma once

#include "codecs/video/svac2/Result.h"
#include "codecs/video/svac2/TileContext.h"
#include "codecs/video/svac2/Transform.h"

namespace codecs::svac2 {

// Decodes an LCU: how the filters treat it, then its blocks, which are predicted and get their residual at
// once.
class LcuDecoder {
public:
    explicit LcuDecoder(TileContext& tile);

    // In units of 8x8 samples.
    Result decode(int row, int column);

private:
    void fetchAhead(int row, int column) const;
    void readSao(int lcuRow, int lcuColumn, bool hasAbove, bool hasLeft);
    void readAlf(int lcuRow, int lcuColumn, bool hasAbove, bool hasLeft);

    int readPartition(BlockSize size, int row, int column);
    Result decodePartition(BlockSize size, int row, int column);
    Result decodeBlock(BlockSize size, int row, int column);
    void readQuantiser(const Block& block);

    struct PlaneBlock;
    PlaneBlock planeBlock(const Block& block, int plane) const;
    template <typename Visit>
    void forTransforms(const PlaneBlock& part, Visit visit) const;
    int addTransform(const Block& block, const PlaneBlock& part, int row, int column);
    void clearContexts(const Block& block);
    void reconstructIntra(const Block& block);
    void reconstructInter(const Block& block);

    TileContext& tile_;
    PictureState& picture_;
    ArithmeticDecoder& decoder_;
    const bool isLossless_;
    std::array<int, 2> dc_{}, ac_{};  // of luma and chroma
    Coefficients coefficients_;
};

}  // namespace codecs::svac2
