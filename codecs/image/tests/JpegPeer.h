#pragma once

#include <cstdint>
#include <span>
#include <vector>

// libjpeg as the peer of the JPEG encoder and decoder: files made by it, and files read by it.
namespace codecs::test {

struct Plane {
    int width = 0, height = 0;
    std::vector<std::uint8_t> samples;  // row by row, without gaps

    Plane() = default;
    Plane(int w, int h)
        : width(w), height(h), samples(static_cast<std::size_t>(w) * static_cast<std::size_t>(h)) {}
    std::uint8_t& at(int x, int y) { return samples[static_cast<std::size_t>(y * width + x)]; }
    std::uint8_t at(int x, int y) const { return samples[static_cast<std::size_t>(y * width + x)]; }
};
using Planes = std::vector<Plane>;

// Soft areas, sharp edges and some noise: `count` planes, all but the first smaller by these factors.
Planes makePicture(int width, int height, int count = 3, int divideX = 1, int divideY = 1);

// The largest difference of any two samples; a large number when the sizes differ.
int largestDifference(const Planes& a, const Planes& b);
double psnr(const Planes& a, const Planes& b);

struct PeerFile {
    const char* name = "";
    int horizontal = 1, vertical = 1;  // sampling factors of luma; chroma has 1 and 1
    bool isGrey = false;
    bool isProgressive = false;
    bool isArithmetic = false;
    bool hasSeparateScans = false;  // one a component
    int restartInterval = 0;        // units
    int quality = 90;
    int dct = 0;  // J_DCT_METHOD
};

// A picture of three full-size planes, or one, with the colour space left as it is.
std::vector<std::uint8_t> peerFile(const PeerFile& options, const Planes& picture);
// Planes that have the sampling of the file already.
std::vector<std::uint8_t> peerFileOfRawPlanes(const PeerFile& options, const Planes& planes);

// The planes as they stand in the file, without any conversion.
Planes peerPlanes(std::span<const std::uint8_t> file, int dct = 0);

}  // namespace codecs::test
