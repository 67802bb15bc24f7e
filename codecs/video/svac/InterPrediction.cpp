#include "codecs/video/svac/InterPrediction.h"

namespace codecs::svac {

namespace {

struct Source {
    const std::uint8_t* data;
    std::ptrdiff_t stride;
};

// How far a kernel reads over its block.
struct Reach {
    int before;
    int behind;
};

// Gives the samples of a plane around a block, out of a copy where the plane doesn't have them all.
class Window {
public:
    Source open(const Kernels& kernels, const Plane& plane, int sampleSize, int x, int y, int columns,
                int rows, Reach reachX, Reach reachY) {
        if (x >= reachX.before && y >= reachY.before && x + columns + reachX.behind <= plane.width &&
            y + rows + reachY.behind <= plane.height) [[likely]]
            return {plane.at(x * sampleSize, y), plane.stride};
        kernels.copyWithEdges(copy_, kStride, plane, x - reachX.before, y - reachY.before,
                              columns + reachX.before + reachX.behind, rows + reachY.before + reachY.behind);
        return {copy_ + reachY.before * kStride + reachX.before * sampleSize, kStride};
    }

private:
    // 16 + 5 samples of two bytes, and what wide loads get beside them.
    static constexpr std::ptrdiff_t kStride = 64;
    alignas(32) std::uint8_t copy_[24 * kStride];
};

}  // namespace

void predictInter(const Kernels& kernels, const Frame& from, const Frame& to, int x, int y,
                  Kernels::LumaSize size, Vector vector, Kernels::Operation operation) {
    const int sampleSize = to.format().sampleSize();
    const int side = size == Kernels::Luma16x16 ? 16 : 8;
    const int quarterX = 4 * x + vector.x, quarterY = 4 * y + vector.y;
    const auto reach = [](int fraction) { return fraction != 0 ? Reach{2, 3} : Reach{0, 0}; };
    Window window;
    {
        const int fractionX = quarterX & 3, fractionY = quarterY & 3;
        const Source source = window.open(kernels, from.plane(0), sampleSize, quarterX >> 2, quarterY >> 2,
                                          side, side, reach(fractionX), reach(fractionY));
        const Plane& plane = to.plane(0);
        kernels.luma[operation][size][static_cast<std::size_t>(4 * fractionY + fractionX)](
            plane.at(x * sampleSize, y), source.data, plane.stride, source.stride);
    }
    if (to.format().chroma == Chroma::None) return;
    const bool isHalf = to.format().chroma == Chroma::Yuv420;
    const int eighthY = isHalf ? quarterY : 2 * quarterY;
    const int fractionX = quarterX & 7, fractionY = eighthY & 7;
    const int rows = isHalf ? side / 2 : side;
    for (int i = 1; i < 3; ++i) {
        const Plane& plane = to.plane(i);
        const Source source = window.open(kernels, from.plane(i), sampleSize, quarterX >> 3, eighthY >> 3,
                                          side / 2, rows, {0, fractionX != 0}, {0, fractionY != 0});
        kernels.chroma[operation][size](plane.at(x / 2 * sampleSize, isHalf ? y / 2 : y), source.data,
                                        plane.stride, source.stride, rows, fractionX, fractionY);
    }
}

void predictFromSmaller(const Kernels& kernels, const Frame& from, const Frame& to, int column, int row) {
    const int sampleSize = to.format().sampleSize();
    Window window;
    for (int i = 0; i < to.planeCount(); ++i) {
        const Plane& plane = to.plane(i);
        const int columns = i == 0 ? 8 : 4;
        const int rows = i > 0 && to.format().chroma == Chroma::Yuv420 ? 4 : 8;
        const int x = column * columns, y = row * rows;
        const Source source =
            window.open(kernels, from.plane(i), sampleSize, x, y, columns, rows, {1, 2}, {1, 2});
        (i == 0 ? kernels.enlargeLuma : kernels.enlargeChroma)(
            plane.at(2 * x * sampleSize, 2 * y), source.data, plane.stride, source.stride, rows);
    }
}

}  // namespace codecs::svac
