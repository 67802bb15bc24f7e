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
    const FrameFormat& format = to.format();  // of both: their strides are the same
    const bool isWide = format.bitDepth > 8, isHalf = format.chroma == Chroma::Yuv420;
    const int side = size == Kernels::Luma16x16 ? 16 : 8;
    const int quarterX = 4 * x + vector.x, quarterY = 4 * y + vector.y;
    const Plane& luma = from.plane(0);
    // Mostly all that kernels may read is there. That holds for chroma then, too.
    const bool isInside = quarterX >= 8 && quarterY >= 8 && (quarterX >> 2) + side + 3 <= luma.width &&
                          (quarterY >> 2) + side + 3 <= luma.height;
    const auto offset = [isWide](const Plane& plane, int column, int row) {
        return row * plane.stride + (std::ptrdiff_t{column} << isWide);
    };
    std::array<Window, 2> windows;
    const auto open = [&](Window& window, const Plane& plane, int column, int row, int columns, int rows,
                          Reach reachX, Reach reachY) {
        if (isInside) [[likely]]
            return Source{plane.data + offset(plane, column, row), plane.stride};
        return window.open(kernels, plane, format.sampleSize(), column, row, columns, rows, reachX, reachY);
    };

    const int fractionX = quarterX & 3, fractionY = quarterY & 3;
    const auto reach = [](int fraction) { return fraction != 0 ? Reach{2, 3} : Reach{0, 0}; };
    const Source source =
        open(windows[0], luma, quarterX >> 2, quarterY >> 2, side, side, reach(fractionX), reach(fractionY));
    kernels.luma[operation][size][static_cast<std::size_t>(4 * fractionY + fractionX)](
        to.plane(0).data + offset(luma, x, y), source.data, luma.stride, source.stride);

    if (format.chroma == Chroma::None) return;
    const int eighthY = isHalf ? quarterY : 2 * quarterY, rows = isHalf ? side / 2 : side;
    const int chromaX = quarterX & 7, chromaY = eighthY & 7;
    const auto openChroma = [&](std::size_t which) {
        return open(windows[which], from.plane(static_cast<int>(which) + 1), quarterX >> 3, eighthY >> 3,
                    side / 2, rows, {0, chromaX != 0}, {0, chromaY != 0});
    };
    const Source one = openChroma(0), other = openChroma(1);
    const Plane& chroma = to.plane(1);
    const std::ptrdiff_t at = offset(chroma, x / 2, isHalf ? y / 2 : y);
    kernels.chroma[operation][size]({chroma.data + at, to.plane(2).data + at}, {one.data, other.data},
                                    chroma.stride, one.stride, rows, chromaX, chromaY);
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
