/*
 * Each prediction finds its samples first and then lets a kernel work on them. Where the other
 * picture has all samples that a kernel may read, the kernel reads that picture directly; else a
 * Window makes a small copy that goes on beyond the edges. Places are counted in fractions of
 * samples: a shift gives the whole part and a mask the rest.
 */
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
    // The result is the place of the block's own first sample, with the margin before it. After a
    // copy it points into this window, so it holds only until the next call and while the window
    // lives.
    Source open(const Kernels& kernels, const Plane& plane, int sampleSize, int x, int y, int columns,
                int rows, Reach reachX, Reach reachY) {
        if (x >= reachX.before && y >= reachY.before && x + columns + reachX.behind <= plane.width &&
            y + rows + reachY.behind <= plane.height) [[likely]]
            return {plane.at(x * sampleSize, y), plane.stride};
        kernels.copyWithEdges(copy_, kStride, plane, x - reachX.before, y - reachY.before,
                              columns + reachX.before + reachX.behind, rows + reachY.before + reachY.behind);
        // With 2 samples before the block, it begins in the copy at byte 2 * 64 + 2 * sampleSize.
        return {copy_ + reachY.before * kStride + reachX.before * sampleSize, kStride};
    }

private:
    // 16 + 5 samples of two bytes, and what wide loads get beside them.
    static constexpr std::ptrdiff_t kStride = 64;
    alignas(32) std::uint8_t copy_[24 * kStride];
};

// Of a block in a reference.
struct Place {
    int x, y;     // in quarters of a luma sample, which are eighths of a chroma column
    int chromaY;  // in eighths of a row
    int side;
    int chromaRows;
};

struct Sources {
    std::array<const std::uint8_t*, 3> at;
    std::ptrdiff_t lumaStride, chromaStride;
};

[[gnu::noinline]] Sources copyAround(std::array<Window, 3>& windows, const Kernels& kernels,
                                     const Frame& from, const Place& place) {
    const int sampleSize = from.format().sampleSize();
    // Only a direction with a fraction needs samples beside the block. For negative places the
    // remainder can be negative, so it is only compared with zero.
    const auto reach = [](int way) { return way % 4 != 0 ? Reach{2, 3} : Reach{0, 0}; };
    const Source luma = windows[0].open(kernels, from.plane(0), sampleSize, place.x >> 2, place.y >> 2,
                                        place.side, place.side, reach(place.x), reach(place.y));
    Sources sources{{luma.data}, luma.stride, 0};
    for (int i = 1; i < from.planeCount(); ++i) {
        const Source chroma = windows[static_cast<std::size_t>(i)].open(
            kernels, from.plane(i), sampleSize, place.x >> 3, place.chromaY >> 3, place.side / 2,
            place.chromaRows, {0, place.x % 8 != 0}, {0, place.chromaY % 8 != 0});
        sources.at[static_cast<std::size_t>(i)] = chroma.data;
        sources.chromaStride = chroma.stride;
    }
    return sources;
}

}  // namespace

void predictInter(const Kernels& kernels, const Frame& from, int x, int y,
                  const std::array<std::uint8_t*, 3>& to, Kernels::LumaSize size, Vector vector,
                  Kernels::Operation operation) {
    const FrameFormat& format = from.format();
    const bool isWide = format.bitDepth > 8, isHalf = format.chroma == Chroma::Yuv420;
    const int side = size == Kernels::Luma16x16 ? 16 : 8, rows = isHalf ? side / 2 : side;
    const int quarterX = 4 * x + vector.x, quarterY = 4 * y + vector.y;
    // In 4:2:0 a quarter of a luma row is an eighth of a chroma row. With as many chroma rows as
    // luma rows it is two eighths.
    const int eighthY = isHalf ? quarterY : 2 * quarterY;  // of chroma
    const Plane &luma = from.plane(0), &chroma = from.plane(1);
    // These hold the copies that `sources` may point into, so they have to last until the kernels
    // have run.
    std::array<Window, 3> windows;
    Sources sources;
    // Mostly all that kernels may read is there. That holds for chroma then, too.
    if (quarterX >= 8 && quarterY >= 8 && (quarterX >> 2) + side + 3 <= luma.width &&
        (quarterY >> 2) + side + 3 <= luma.height) [[likely]] {
        const auto offset = [isWide](const Plane& plane, int column, int row) {
            return row * plane.stride + (std::ptrdiff_t{column} << isWide);
        };
        sources = {{luma.data + offset(luma, quarterX >> 2, quarterY >> 2)}, luma.stride, chroma.stride};
        if (format.chroma != Chroma::None) {
            const std::ptrdiff_t inChroma = offset(chroma, quarterX >> 3, eighthY >> 3);
            sources.at[1] = chroma.data + inChroma;
            sources.at[2] = from.plane(2).data + inChroma;
        }
    } else {
        sources = copyAround(windows, kernels, from, {quarterX, quarterY, eighthY, side, rows});
    }

    // The shift rounds down and the mask fits that: -3 quarters are the whole part -1 and the
    // fraction 1. Fractions of 1 across and 2 down choose entry 4 * 2 + 1 = 9.
    kernels.luma[operation][size][static_cast<std::size_t>(4 * (quarterY & 3) + (quarterX & 3))](
        to[0], sources.at[0], luma.stride, sources.lumaStride);
    if (format.chroma == Chroma::None) return;
    // `size` serves as the ChromaWidth, too: both enums begin with the larger block, so Luma16x16
    // takes Chroma8.
    kernels.chroma[operation][size]({to[1], to[2]}, {sources.at[1], sources.at[2]}, chroma.stride,
                                    sources.chromaStride, rows, quarterX & 7, eighthY & 7);
}

void predictFromSmaller(const Kernels& kernels, const Frame& from, const Frame& to, int column, int row) {
    const int sampleSize = to.format().sampleSize();
    Window window;
    for (int i = 0; i < to.planeCount(); ++i) {
        const Plane& plane = to.plane(i);
        const int columns = i == 0 ? 8 : 4;
        const int rows = i > 0 && to.format().chroma == Chroma::Yuv420 ? 4 : 8;
        // Column 3 and row 2 read luma from (24, 16) on and write it from (48, 32) on.
        const int x = column * columns, y = row * rows;
        // One window does for all planes, because each kernel is through with the copy before the
        // next open().
        const Source source =
            window.open(kernels, from.plane(i), sampleSize, x, y, columns, rows, {1, 2}, {1, 2});
        (i == 0 ? kernels.enlargeLuma : kernels.enlargeChroma)(
            plane.at(2 * x * sampleSize, 2 * y), source.data, plane.stride, source.stride, rows);
    }
}

}  // namespace codecs::svac
