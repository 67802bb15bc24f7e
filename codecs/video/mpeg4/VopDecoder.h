#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "codecs/video/mpeg4/Headers.h"
#include "codecs/video/mpeg4/IntraPrediction.h"
#include "codecs/video/mpeg4/Prediction.h"

namespace codecs::mpeg4 {

struct MacroblockInfo {
    enum Mode : std::uint8_t { Skipped, Inter, Intra };
    Motion motion;
    Mode mode = Skipped;
};

// Decodes the macroblocks of one picture behind its header. Where data are damaged, it goes on at the next
// resync marker; what is missing comes from a reference.
class VopDecoder {
public:
    struct References {
        const Picture* last = nullptr;                           // of a bidirectional picture the later one
        const Picture* older = nullptr;                          // of a bidirectional picture
        const std::vector<MacroblockInfo>* colocated = nullptr;  // of `last`
    };

    // False when the picture is damaged.
    bool decode(const Headers& headers, const Vop& vop, const BitReader& reader, const References& references,
                const Picture& picture, std::vector<MacroblockInfo>& infos);

private:
    struct Pass {                          // vectors of one direction in a bidirectional macroblock
        std::array<Vector, 2> predictors;  // of the top and the bottom field
    };

    bool isAtMarker() const;
    int readMarker();
    int findMarker();
    void beginPacket(int macroblock);
    void conceal(int from, int to);

    bool readMacroblock(int index);
    bool readIntraOrInter(MacroblockInfo& info);
    bool readIntra(int pattern, bool hasPrediction, bool isDcApart);
    bool readBidirectional(MacroblockInfo& info);
    bool hasNoBits(int index) const;

    void readVectors(MacroblockInfo& info, int type);
    Vector readVector(Vector predictor, int fcode);
    Vector predictVector(const Motion& motion, int block) const;
    Motion readPass(Pass& pass, int fcode, bool isField, std::array<std::uint8_t, 2> sources);
    void predictDirect(const Motion& later, Vector delta, Motion& forward, Motion& backward) const;
    void predictDirectFields(const Motion& later, Vector delta, Motion& forward, Motion& backward) const;

    void addResidual(int pattern);
    void changeQuantiser(int by) { quantiser_ = std::clamp(quantiser_ + by, 1, 31); }
    std::uint8_t* blockAt(int block, std::ptrdiff_t& stride) const;
    const std::uint8_t (&scan() const)[64] { return vop_.alternateVerticalScan ? kVertical : kZigzag; }

    const Headers* headers_ = nullptr;
    Vop vop_;
    BitReader reader_{{}};
    References references_;
    Planes last_, older_, planes_;
    std::vector<MacroblockInfo>* infos_ = nullptr;
    IntraPrediction intra_;
    int columns_ = 0, rows_ = 0;

    int packetStart_ = 0;         // its first macroblock
    std::size_t packetByte_ = 0;  // where its macroblocks begin
    int quantiser_ = 1;
    std::array<Pass, 2> passes_{};  // forward, backward
    int column_ = 0, row_ = 0;      // of the macroblock in work
    bool hasFieldTransform_ = false;
    Target target_;
};

}  // namespace codecs::mpeg4
