#pragma once

#include <span>
#include <string>

#include "codecs/video/svac/tests/StreamWriter.h"

// Whole SVAC streams for tests.
namespace svactest {

struct AccessUnit {
    PictureKind kind = PictureKind::i;
    int number = 0;  // in display order
    std::vector<std::uint8_t> bytes;
};

struct TestStream {
    std::vector<AccessUnit> units;  // one for each picture, in both layers
    std::vector<Shown> shown;       // what a decoder makes of them

    std::vector<std::uint8_t> bytes() const;
};

// How pictures follow each other.
struct Grouping {
    int pictures = 13;
    int between = 2;  // B pictures between two others
    int key = 3;      // every so many of the others is an I picture
};

TestStream randomStream(const StreamFormat& format, unsigned seed, const Grouping& grouping = {});
// Follows its sources closely: more than 40 dB at the usual quantiser. There must be as many as pictures.
TestStream streamOf(std::span<const Picture> sources, const StreamFormat& format,
                    const Grouping& grouping = {}, std::span<const Picture> largerSources = {});

// What ffmpeg draws, such as "testsrc2" or "mandelbrot", in the size of a layer.
std::vector<Picture> drawn(const std::string& filter, const StreamFormat& format, int count, int layer = 0);

// The peak signal-to-noise ratio of a plane, in dB.
double likeness(const Picture& one, const Picture& other, int plane);

}  // namespace svactest
