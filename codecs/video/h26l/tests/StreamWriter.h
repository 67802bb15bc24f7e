// Writes H.26L packets together with the pictures that they stand for. It shares nothing with the decoder:
// what the decoder makes of a packet must equal these pictures to the bit.
#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

#include "codecs/video/h26l/tests/PlainSamples.h"

namespace h26ltest {

enum class FrameType { Intra, Predicted, Bidirectional };

struct Format {
    int width = 64, height = 64;  // whole macroblocks, of an interlaced stream in each field
    bool quarterSamples = true;   // else vectors count half samples
    bool bigBlocks = false;       // luma is transformed in blocks of 8 × 8
    bool interlaced = false;
    bool oddVectors = false;  // direct vectors stay as they are without quarter samples, too
};

enum class Style {
    Careful,  // what costs least of a few tries, as an encoder would
    Wild,     // anything that a stream may hold; the source only makes the differences
};

struct Packet {
    std::vector<std::uint8_t> bytes;  // header and frame
    FrameType type = FrameType::Intra;
    std::size_t shown = 0;  // its place in the order of display
    Picture picture;
};

struct Stream {
    Format format{};
    Style style = Style::Wild;
    int between = 0;     // bidirectional frames between two others: 0, 1 or 2
    int intraEvery = 4;  // of the others; the first always is one
    int quantiser = 8;   // −8 to 39; that of the first macroblock
    unsigned seed = 1;
};
// In the order of coding. The sources come as they are shown.
std::vector<Packet> writeStream(const Stream& stream, const std::vector<Picture>& sources);

// A packet around a frame written elsewhere. Only interlaced ones need the first field's length.
std::vector<std::uint8_t> wrap(const Format& format, int quantiser, std::span<const std::uint8_t> payload,
                               std::size_t firstField = 0);

// Pictures of spots of every size and strength, sources for streams in Style::Wild.
std::vector<Picture> spottedPictures(const Format& format, int count, unsigned seed);

}  // namespace h26ltest
