#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct SwsContext;

// Picture memory and the one way to get pictures into it. Everything that is drawn into a window is a
// Surface: a renderer blits the picture into it, callers draw over it, the window presents it.

namespace platform {

class ScreenScaler;

// Named by the bytes of a pixel in memory; the 16-bit ones by the bits of a little-endian word.
enum class PixelFormat { BGRA, BGR24, YV12, YUY2, UYVY, P010, NV12, ARGB, RGB24, RGB565, RGB555, Grey };

struct Rect {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    int width() const { return right - left; }
    int height() const { return bottom - top; }
    bool operator==(const Rect&) const = default;
};

// A picture in anybody's memory. Planes stand in the order Y, U, V, wherever they lie; packed formats have
// one, NV12 and P010 two. libswscale reads up to 32 bytes past a row.
struct Pixels {
    PixelFormat format = PixelFormat::BGRA;
    int width = 0;
    int height = 0;
    std::uint8_t* planes[3] = {};
    int pitches[3] = {};
    int spare = 0;           // pixels behind each row that belong to nobody
    bool fullRange = false;  // luma from 0 to 255, not from 16 to 235
    bool bt709 = false;      // the matrix of high definition, not that of BT.601
    // How wide and high all of it is to be shown, in whatever measure. 0: nobody tells. Blitters don't ask.
    int shapeWidth = 0;
    int shapeHeight = 0;
};

// What a window system keeps with a surface that it reads by itself.
class SurfaceReader {
public:
    virtual ~SurfaceReader() = default;
    // Returns once the last picture presented has been read.
    virtual void wait() = 0;
};

// Owns its memory, which a window system on the same machine can map: presenting copies nothing on this
// side. One thread at a time.
class Surface {
public:
    // Null when the size is no size or there is no memory.
    static std::unique_ptr<Surface> create(PixelFormat format, int width, int height);
    ~Surface();
    Surface(const Surface&) = delete;
    Surface& operator=(const Surface&) = delete;

    // To draw on. Waits while a window still reads the picture presented last, so ask again for each picture.
    const Pixels& pixels() const;

    PixelFormat format() const { return pixels_.format; }
    int width() const { return pixels_.width; }
    int height() const { return pixels_.height; }
    int pitch() const { return pixels_.pitches[0]; }
    std::size_t size() const { return size_; }  // in bytes, from planes[0] on

    // For window systems.
    int memoryFile() const { return file_; }
    std::unique_ptr<SurfaceReader> reader;

private:
    Surface() = default;

    Pixels pixels_;
    int file_ = -1;
    void* memory_ = nullptr;
    std::size_t size_ = 0;
};

enum class Filter { Nearest, Bilinear, Bicubic, Area };

// Scales and converts pictures. Preparing for a new pair of sizes or formats costs about as much as a
// picture, so whoever shows a stream of pictures keeps one of these. One thread at a time.
class Blitter {
public:
    explicit Blitter(Filter filter = Filter::Bilinear);
    ~Blitter();
    Blitter(const Blitter&) = delete;
    Blitter& operator=(const Blitter&) = delete;

    // Stretches the part `from` of the source onto the part `to` of the target, straight into its memory;
    // nothing else there changes. Parts outside the source or the target are a failure, as is no memory.
    // Where chroma is shared between pixels, corners move to the even place before them.
    bool blit(const Pixels& source, Rect from, const Pixels& target, Rect to);

private:
    struct Setup;
    bool prepare(const Setup& setup);
    bool stretch(const Pixels& source, Rect from, const Pixels& target, Rect to);

    const Filter filter_;
    std::unique_ptr<ScreenScaler> screen_;
    std::unique_ptr<Setup> setup_;
    SwsContext* context_ = nullptr;
    std::unique_ptr<Surface> spare_;
};

inline Rect whole(const Pixels& pixels) { return {0, 0, pixels.width, pixels.height}; }

}  // namespace platform
