#pragma once

#include <memory>
#include <random>
#include <vector>

#include "codecs/video/svac/tests/PictureCoder.h"
#include "codecs/video/svac/tests/Units.h"

// Writes SVAC streams for tests, and tells which pictures a decoder has to make of them, bit for bit. Written
// apart from the decoder, from the format alone: plain, slow, and sharing nothing with it.
//
//   StreamWriter writer({.columns = 11, .rows = 9}, seed);
//   const auto unit = writer.write(PictureKind::i, 0, &source);   // without a source: all drawn at random
//   writer.shown();
namespace svactest {

struct StreamFormat {
    int columns = 6;  // macroblocks of the smaller layer
    int rows = 4;
    Chroma chroma = Chroma::half;
    int depth = 8;
    bool arithmetic = true;
    bool fields = false;    // pictures may be fields
    bool regions = false;   // pictures may be coded in regions
    bool larger = false;    // a second layer of twice the width and height
    bool seekable = false;  // no P picture refers to one before its key frame
    bool usual = false;     // blocks as most pictures have them, not as many kinds as there can be
    int quantiser = 21;     // of pictures that follow a source, or are usual ones
    Secret secret{};        // what units are encrypted with
};

struct Shown {
    int layer = 0;   // 1: the larger one
    int number = 0;  // in display order
    Picture picture;
};

class BitWriter;

class StreamWriter {
public:
    StreamWriter(const StreamFormat& format, unsigned seed) : format_(format), random_(seed) {}

    // All units of one picture, in both layers. `number` counts in display order. The sources are those of
    // the smaller and the larger layer.
    std::vector<std::uint8_t> write(PictureKind kind, int number, const Picture* source = nullptr,
                                    const Picture* largerSource = nullptr);
    // In the order in which a decoder shows them.
    std::vector<Shown> shown() const;

private:
    struct Region {
        int left;
        int top;
        int right;  // inclusive
        int bottom;
    };
    // What a picture parameter set tells.
    struct PictureParameters {
        int id = 0;
        int quantiser = 21;
        bool fixedQuantiser = false;
        bool smooths = true;
        std::vector<Region> regions;
        bool background = false;
        bool leavesOut = false;  // the larger layer tells nothing about macroblocks outside all regions
        int regionQuantiser = 21;
    };
    struct Layer {
        std::shared_ptr<const CodedPicture> newer;
        std::shared_ptr<const CodedPicture> older;
    };

    int draw(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
    bool chance(int percent) { return draw(100) < percent; }
    int highestQuantiser() const { return 55 + 7 * (format_.depth - 8); }

    void unit(int type, bool reference, std::vector<std::uint8_t> payload);
    void securityParameters();
    void sequenceHeader();
    void timing(BitWriter& bits);
    void drawParameters(bool followsSource);
    void pictureParameters();
    std::shared_ptr<const CodedPicture> picture(int layer, PictureKind kind, int number,
                                                const Picture* source,
                                                std::shared_ptr<const CodedPicture> smaller);
    SliceTask sliceHeader(BitWriter& bits, int layer, PictureKind kind, int number, int address,
                          bool followsSource);
    // The first region that holds the macroblock, −1 for the background.
    int regionOf(int layer, int address) const;
    std::vector<std::vector<int>> macroblocksByRegion(int layer) const;

    const StreamFormat format_;
    std::mt19937 random_;
    std::mt19937 formRandom_{random_()};  // for what changes no picture, encryption among it
    const int firstDistance_ = static_cast<int>(formRandom_() % 256);
    std::vector<std::uint8_t> out_;
    PictureParameters parameters_;
    std::array<Layer, 2> layers_;
    std::vector<Shown> shown_;
    bool restarts_ = false;  // the picture's slices say that decoding can begin there
    bool field_ = false;
    int fieldParity_ = 0;
    bool hidesReferences_ = false;  // as slice headers last told
    int offsetA_ = 0;
    int offsetB_ = 0;
};

}  // namespace svactest
