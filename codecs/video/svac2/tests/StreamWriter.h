#pragma once

#include <optional>

#include "codecs/video/svac2/tests/PictureCoder.h"

// Writes SVAC2 streams for tests, and tells which pictures a decoder has to make of them, bit for bit.
// Written apart from the decoder, from the format alone: plain, slow, and sharing nothing with it.
//
//   StreamWriter writer({.width = 176, .height = 144}, seed);
//   const auto unit = writer.write(true, 0, &source);   // without a source: all drawn at random
//   writer.pictures();                                  // in the order of coding, as decoders give them out
namespace svactest {
class BitWriter;
}

namespace svac2test {

using svactest::BitWriter;

struct StreamFormat {
    int width = 176;
    int height = 144;
    bool tallChroma = false;  // 4:2:2
    bool largeUnits = false;  // LCUs of 128 samples
    int references = 1;       // up to 5
    bool deblocking = true;
    bool offsets = false;     // SAO
    bool loopFilter = false;  // ALF
    bool tiles = false;
    bool segments = false;   // otherwise blocks may change the quantiser
    bool resized = false;    // later pictures may have half and twice the size
    bool layers = false;     // pictures belong to temporal layers
    int ratio = -1;          // from 0 to 4: each picture comes in two sizes, the smaller one first
    bool reordered = false;  // pictures come in another order than they are shown in
    bool refreshes = true;   // key pictures end the use of all before them
    bool usual = false;      // blocks as most pictures have them, not as many kinds as there can be
    int quantiser = 60;      // of pictures that follow a source, or are usual ones
};

class StreamWriter {
public:
    StreamWriter(const StreamFormat& format, unsigned seed) : format_(format), random_(seed) {}

    // All units of one picture, in both sizes. `number` counts in the order of showing; none may come before
    // an earlier key picture or behind a later one.
    std::vector<std::uint8_t> write(bool key, int number, const Picture* source = nullptr);

    const std::vector<std::shared_ptr<const Picture>>& pictures() const { return pictures_; }

private:
    // Which pictures references are, as headers tell it once and use it again.
    struct Configuration {
        std::vector<int> distances;  // empty: not told since the last key picture
    };
    struct Release {
        int flags = 0;
        std::vector<int> distances;
    };

    int draw(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
    bool chance(int percent) { return draw(100) < percent; }

    void write(bool inter, bool key, const Picture* source);
    void unit(int type, bool reference, const std::vector<std::uint8_t>& payload);
    void otherUnit();
    void sequenceHeader();
    void resize();

    std::vector<Tile> pictureHeader(bool follows);
    void writeReferences(BitWriter& bits);
    std::optional<Reference> find(int order) const;
    bool usable(const Reference& reference) const;
    bool sound(int distance) const;
    std::vector<int> distancesOf(int index) const;
    Release drawRelease();
    void writeDeblocking(BitWriter& bits, bool follows);
    void writeLoopFilter(BitWriter& bits, bool follows);
    Taps writeTaps(BitWriter& bits, bool follows);
    void writeQuantiser(BitWriter& bits, bool follows);
    void writeSegmentation(BitWriter& bits, bool follows);
    std::vector<Tile> writeTiles(BitWriter& bits);
    std::vector<std::uint8_t> writeProbabilities(bool follows);
    void updateReferences(std::shared_ptr<const Picture> picture);

    const StreamFormat format_;
    std::mt19937 random_;
    std::vector<std::uint8_t> out_;
    std::vector<std::shared_ptr<const Picture>> pictures_;

    Sequence sequence_;  // with the size of the current picture
    PictureParameters parameters_;
    Probabilities probabilities_;
    int firstOrder_ = 0;  // of the last key picture
    int firstNumber_ = 0;
    bool deltasTold_ = false;
    std::array<Configuration, 64> configurations_;
    std::vector<Reference> references_;  // the newest one first
    Release release_;
    std::shared_ptr<const BlockGrid> previous_;
    std::vector<int> segments_;  // of the last picture that had any, and its size
    int segmentColumns_ = 0;
    int segmentRows_ = 0;
};

}  // namespace svac2test
