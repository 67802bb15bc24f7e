#pragma once

#include <algorithm>
#include <cstdint>

#include "codecs/video/mpeg4/BitReader.h"

namespace codecs::mpeg4 {

enum class VopType : std::uint8_t { Intra, Predicted, Bidirectional };

// What holds for all pictures that follow.
struct Vol {
    int width = 0;
    int height = 0;
    int timeIncrementBits = 1;
    int timeIncrementResolution = 1;
    bool lowDelay = false;  // no picture comes before one that is shown earlier
    bool interlaced = false;
    bool hasMatrices = false;
    Matrix intraMatrix = kIntraMatrix;
    Matrix interMatrix = kInterMatrix;
    bool fullRange = false;
    bool bt709 = false;
};

struct Vop {
    VopType type = VopType::Intra;
    bool isCoded = true;
    int rounding = 0;
    int dcThreshold = 32;  // below this quantiser, DC values have codes of their own
    bool topFieldFirst = false;
    bool alternateVerticalScan = false;
    int quantiser = 1;
    int fcodeForward = 1;
    int fcodeBackward = 1;
    // In units of the resolution: between the last two pictures that others refer to, and from the older one
    // to this, a bidirectional one.
    std::int64_t trd = 1;
    std::int64_t trb = 0;
    // The same in fields, see Headers::countFields.
    int fieldTrd = 4;
    int fieldTrb = 2;

    // Zeros in front of the 1 of a resync marker.
    int markerZeros() const {
        if (type == VopType::Intra) return 16;
        return 15 + (type == VopType::Predicted ? fcodeForward : std::max({fcodeForward, fcodeBackward, 2}));
    }
};

// Reads everything that stands in front of macroblocks. Streams can use tools that this decoder doesn't have:
// such a one is not for it.
class Headers {
public:
    enum class Found { Vop, Nothing, Unsupported };
    // Goes on to the macroblocks of the next picture.
    Found parse(BitReader& reader, Vop& vop);
    // The times in fields, of a bidirectional picture. Only one whose references are both there tells how
    // long a frame is.
    void countFields(Vop& vop);
    // Goes on behind a resync marker. -1 for a macroblock that doesn't exist.
    int readPacketHeader(BitReader& reader, const Vop& vop, int& quantiser) const;

    bool hasVol() const { return vol_.width > 0; }
    const Vol& vol() const { return vol_; }

private:
    bool readVisualObject(BitReader& reader);
    bool readVol(BitReader& reader);
    void readGroup(BitReader& reader);
    bool readVop(BitReader& reader, Vop& vop);
    void setTime(Vop& vop, std::int64_t seconds, std::int64_t increment);

    Vol vol_;
    bool fullRange_ = false, bt709_ = false;
    // Seconds, and the same before the last picture that isn't bidirectional; its time and those between.
    std::int64_t timeBase_ = 0, previousTimeBase_ = 0;
    std::int64_t lastAnchorTime_ = 0, trd_ = 1;
    std::int64_t frameTime_ = 0;  // of the first bidirectional picture behind its older reference
};

}  // namespace codecs::mpeg4
