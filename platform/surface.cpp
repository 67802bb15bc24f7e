/*
 * Makes pictures in memory and copies parts of them into one another, with a change of size, pixel
 * format or colour matrix where needed. A Surface lays its planes out in one shared mapping, with
 * rows padded for the group writes of libswscale. Blitter::blit checks and aligns both rectangles,
 * then takes the cheapest way that fits: a plain copy of rows, the ScreenScaler, or libswscale.
 * The context, the scaler and the intermediate surface stay with the Blitter from call to call, so
 * repeated blits of one kind set up nothing anew.
 */
#include "platform/surface.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <utility>

extern "C" {
#include <libavutil/opt.h>
#include <libavutil/pixfmt.h>
#include <libswscale/swscale.h>
}

#include "platform/screenscaler.h"

namespace platform {
namespace {

struct FormatInfo {
    AVPixelFormat code;
    int planes;
    int pixelBytes;   // of the first plane
    int chromaBytes;  // from one chroma sample to the next; 0: packed
    int evenX;        // chroma is shared between this many pixels
    int evenY;
};

// The value of the enum is the index, unchecked: the rows must stand in the order of PixelFormat,
// and a new format needs its row here.
const FormatInfo& info(PixelFormat format) {
    static constexpr FormatInfo kFormats[] = {
        {AV_PIX_FMT_BGRA, 1, 4, 0, 1, 1},     {AV_PIX_FMT_BGR24, 1, 3, 0, 1, 1},
        {AV_PIX_FMT_YUV420P, 3, 1, 1, 2, 2},  {AV_PIX_FMT_YUYV422, 1, 2, 0, 2, 1},
        {AV_PIX_FMT_UYVY422, 1, 2, 0, 2, 1},  {AV_PIX_FMT_P010LE, 2, 2, 4, 2, 2},
        {AV_PIX_FMT_NV12, 2, 1, 2, 2, 2},     {AV_PIX_FMT_ARGB, 1, 4, 0, 1, 1},
        {AV_PIX_FMT_RGB24, 1, 3, 0, 1, 1},    {AV_PIX_FMT_RGB565LE, 1, 2, 0, 1, 1},
        {AV_PIX_FMT_RGB555LE, 1, 2, 0, 1, 1}, {AV_PIX_FMT_GRAY8, 1, 1, 0, 1, 1},
    };
    return kFormats[static_cast<int>(format)];
}

constexpr int kLargestSide = 32767;  // what window systems count with
constexpr int kGroup = 32;           // libswscale writes whole groups of pixels, at most so many

// For values from 0 up; the step need not be a power of two. roundUp(33, 32) is 64.
constexpr int roundUp(int value, int step) { return (value + step - 1) / step * step; }

// The part of a picture, as a picture of its own.
Pixels cut(const Pixels& pixels, Rect part) {
    // Copies no pixels: the result points into the same memory and keeps the pitches. In NV12,
    // left 6 and top 4 move the second plane by 2 rows and 3 * 2 = 6 bytes. Left and top must be
    // multiples of evenX and evenY, or luma and chroma drift apart; blit sees to that with
    // evened().
    const FormatInfo& format = info(pixels.format);
    const int x = part.left / format.evenX;
    const int y = part.top / format.evenY;
    Pixels result = pixels;
    result.width = part.width();
    result.height = part.height();
    result.planes[0] += std::ptrdiff_t{pixels.pitches[0]} * part.top + part.left * format.pixelBytes;
    for (int i = 1; i < format.planes; ++i)
        result.planes[i] += std::ptrdiff_t{pixels.pitches[i]} * y + x * format.chromaBytes;
    return result;
}

// Empty and reversed rectangles fail as well, so widths and heights are at least 1 from here on.
bool contains(const Pixels& pixels, Rect part) {
    return part.left >= 0 && part.top >= 0 && part.left < part.right && part.top < part.bottom &&
           part.right <= pixels.width && part.bottom <= pixels.height;
}

// Right and bottom stay, so the part can grow by a pixel: in a format with evenX 2, 5 to 9 becomes
// 4 to 9. Sizes must therefore be compared after this, not before.
Rect evened(PixelFormat format, Rect part) {
    part.left -= part.left % info(format).evenX;
    part.top -= part.top % info(format).evenY;
    return part;
}

// Bytes of a row and number of rows that a plane really uses.
std::size_t rowBytes(const Pixels& pixels, int plane) {
    // Odd widths count their last, half used chroma sample. With a width of 5, YUYV has 6 * 2 = 12
    // bytes, and NV12 has 5 of luma and 3 * 2 = 6 of chroma.
    const FormatInfo& format = info(pixels.format);
    if (plane > 0) return static_cast<std::size_t>(roundUp(pixels.width, 2) / 2) * format.chromaBytes;
    const bool packed = format.planes == 1;
    return static_cast<std::size_t>(packed ? roundUp(pixels.width, format.evenX) : pixels.width) *
           format.pixelBytes;
}
int rowCount(const Pixels& pixels, int plane) {
    return plane > 0 ? roundUp(pixels.height, 2) / 2 : pixels.height;
}

void copyRows(const Pixels& from, const Pixels& to) {
    for (int plane = 0; plane < info(from.format).planes; ++plane) {
        for (int y = 0; y < rowCount(from, plane); ++y) {
            // Row by row, as the pitches of the two may differ and the bytes behind a row may
            // belong to a neighbour.
            std::memcpy(to.planes[plane] + std::ptrdiff_t{to.pitches[plane]} * y,
                        from.planes[plane] + std::ptrdiff_t{from.pitches[plane]} * y, rowBytes(from, plane));
        }
    }
}

}  // namespace

std::unique_ptr<Surface> Surface::create(PixelFormat format, int width, int height) {
    if (width <= 0 || height <= 0 || width > kLargestSide || height > kLargestSide) return nullptr;
    const FormatInfo& layout = info(format);
    // A multiple of 64 in every format, so half of it is still a whole chroma pitch for three
    // planes. YUV420P of 33 by 5 gets a pitch of 64 and 320 bytes of luma, then 3 rows of 32 bytes
    // for each chroma plane: V at 320, U at 416.
    const int pitch = roundUp(roundUp(width, kGroup) * layout.pixelBytes, 64);
    const int chromaPitch = layout.planes == 3 ? pitch / 2 : pitch;
    const std::size_t luma = static_cast<std::size_t>(pitch) * height;
    const std::size_t chroma = static_cast<std::size_t>(chromaPitch) * ((height + 1) / 2);

    std::unique_ptr<Surface> surface(new Surface);
    surface->size_ = luma + chroma * (layout.planes - 1) + 64;
    surface->file_ = memfd_create("surface", MFD_CLOEXEC);
    // On this and the next early return the destructor closes the descriptor, if there is one.
    if (surface->file_ < 0 || ftruncate(surface->file_, static_cast<off_t>(surface->size_)) != 0)
        return nullptr;
    void* memory = mmap(nullptr, surface->size_, PROT_READ | PROT_WRITE, MAP_SHARED, surface->file_, 0);
    if (memory == MAP_FAILED) return nullptr;
    surface->memory_ = memory;

    auto* first = static_cast<std::uint8_t*>(memory);
    Pixels& pixels = surface->pixels_;
    // The last value is the spare: pixels behind each row that may be overwritten, 31 for a width
    // of 33. blit relies on it.
    pixels = {format, width, height, {first}, {pitch}, roundUp(width, kGroup) - width};
    if (layout.planes == 2) {
        pixels.planes[1] = first + luma;
        pixels.pitches[1] = chromaPitch;
    } else if (layout.planes == 3) {  // V lies before U
        pixels.planes[2] = first + luma;
        pixels.planes[1] = first + luma + chroma;
        pixels.pitches[1] = pixels.pitches[2] = chromaPitch;
    }
    return surface;
}

Surface::~Surface() {
    // Before the mapping goes, as a reader has to do with these pixels.
    reader.reset();
    if (memory_) munmap(memory_, size_);
    if (file_ >= 0) close(file_);
}

const Pixels& Surface::pixels() const {
    // Whoever asks for the pixels waits here until the reader is done with them.
    if (reader) reader->wait();
    return pixels_;
}

// What a libswscale context was made for.
struct Blitter::Setup {
    // The sizes are those of the parts, not of whole pictures. The defaulted comparison takes in
    // each field, so one added here also leads to a new context when it changes.
    int sourceWidth = 0, sourceHeight = 0;
    int targetWidth = 0, targetHeight = 0;
    PixelFormat source = PixelFormat::BGRA, target = PixelFormat::BGRA;
    bool sourceFull = false, sourceBt709 = false;
    bool targetFull = false, targetBt709 = false;
    bool operator==(const Setup&) const = default;
};

Blitter::Blitter(Filter filter) : filter_(filter) {}
Blitter::~Blitter() { sws_freeContext(context_); }

bool Blitter::prepare(const Setup& setup) {
    // setup_ counts only while there is a context. Each failure below leaves context_ null, so an
    // outdated setup_ is never compared.
    if (context_ && *setup_ == setup) return true;
    // Indexed by Filter, so the order must match that enum.
    static constexpr int kMethods[] = {SWS_POINT, SWS_BILINEAR, SWS_BICUBIC, SWS_AREA};
    sws_freeContext(context_);
    context_ = sws_alloc_context();
    if (!context_) return false;
    // The ranges among them: libswscale takes pictures that differ in nothing else for equal ones otherwise.
    const std::pair<const char*, int> options[] = {
        {"srcw", setup.sourceWidth},
        {"srch", setup.sourceHeight},
        {"src_format", info(setup.source).code},
        {"src_range", setup.sourceFull},
        {"dstw", setup.targetWidth},
        {"dsth", setup.targetHeight},
        {"dst_format", info(setup.target).code},
        {"dst_range", setup.targetFull},
        {"sws_flags", kMethods[static_cast<int>(filter_)]},
    };
    // Must come before sws_init_context, which builds its tables from these values.
    for (const auto& [name, value] : options) av_opt_set_int(context_, name, value, 0);
    if (sws_init_context(context_, nullptr, nullptr) < 0) {
        sws_freeContext(std::exchange(context_, nullptr));
        return false;
    }
    setup_ = std::make_unique<Setup>(setup);
    // In the call below, 0 is neutral brightness, and 1 << 16 is 1.0 in 16.16 fixed point for
    // contrast and saturation.
    const auto matrix = [](bool bt709) { return sws_getCoefficients(bt709 ? SWS_CS_ITU709 : SWS_CS_ITU601); };
    // Fails where neither side has luma and chroma: nothing to set then.
    sws_setColorspaceDetails(context_, matrix(setup.sourceBt709), setup.sourceFull, matrix(setup.targetBt709),
                             setup.targetFull, 0, 1 << 16, 1 << 16);
    return true;
}

bool Blitter::stretch(const Pixels& source, Rect from, const Pixels& target, Rect to) {
    // An odd number of RGB pixels takes libswscale several times as long: one column more, into the spare
    // bytes of the row. The source then has one more, too, unless it is scaled anyway.
    const int targetWidth = roundUp(to.width(), 2);
    // From 5 to 5 pixels becomes 6 to 6, still without scaling; from 10 to 5 becomes 10 to 6.
    const int sourceWidth = from.width() == to.width() ? targetWidth : from.width();
    if (!prepare({sourceWidth, from.height(), targetWidth, to.height(), source.format, target.format,
                  source.fullRange, source.bt709, target.fullRange, target.bt709}))
        return false;
    const Pixels in = cut(source, from);
    const Pixels out = cut(target, to);
    const std::uint8_t* inPlanes[4] = {in.planes[0], in.planes[1], in.planes[2]};
    const int inPitches[4] = {in.pitches[0], in.pitches[1], in.pitches[2]};
    std::uint8_t* outPlanes[4] = {out.planes[0], out.planes[1], out.planes[2]};
    const int outPitches[4] = {out.pitches[0], out.pitches[1], out.pitches[2]};
    // The whole part goes in as one slice. The result is the number of rows written, so 0 counts
    // as failure, too.
    return sws_scale(context_, inPlanes, inPitches, 0, from.height(), outPlanes, outPitches) > 0;
}

bool Blitter::blit(const Pixels& source, Rect from, const Pixels& target, Rect to) {
    if (!contains(source, from) || !contains(target, to)) return false;
    from = evened(source.format, from);
    to = evened(target.format, to);

    // Range and matrix must agree as well: equal formats alone can still mean different colours
    // for the same bytes.
    const bool same = source.format == target.format && from.width() == to.width() &&
                      from.height() == to.height() && source.fullRange == target.fullRange &&
                      source.bt709 == target.bt709;
    if (same) {
        copyRows(cut(source, from), cut(target, to));
        return true;
    }
    if (filter_ == Filter::Bilinear) {
        if (!screen_) screen_ = std::make_unique<ScreenScaler>();
        // False means that it doesn't do these formats or sizes, and libswscale gets its turn.
        if (screen_->scale(cut(source, from), cut(target, to))) return true;
    }
    // libswscale writes whole groups of pixels, in some cases whole rows. Where those are somebody else's the
    // picture takes the way over a surface of its own.
    const bool ownsRows =
        to.left == 0 && to.right == target.width && roundUp(to.width(), kGroup) <= to.width() + target.spare;
    if (ownsRows) return stretch(source, from, target, to);

    // Kept for the next call, and made anew only when format or size differ.
    if (!spare_ || spare_->format() != target.format || spare_->width() != to.width() ||
        spare_->height() != to.height())
        spare_ = Surface::create(target.format, to.width(), to.height());
    if (!spare_) return false;
    Pixels spare = spare_->pixels();
    // Only this copy of the description is changed. Without the flags of the target, stretch would
    // convert to another range or matrix than the target has.
    spare.fullRange = target.fullRange;
    spare.bt709 = target.bt709;
    if (!stretch(source, from, spare, whole(spare))) return false;
    // Takes over only the bytes that the part uses; what libswscale wrote behind them stays in the
    // spare surface.
    copyRows(spare, cut(target, to));
    return true;
}

}  // namespace platform
