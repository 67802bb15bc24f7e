/*
 * Settles where the decoded samples of one picture go and brings them there. The first step picks
 * plane count, shifts and pitches from the frame and the caller's wishes; the second checks the
 * caller's buffers against them and points each component at a plane or at a buffer of its own.
 * Samples are then written through targets_, and the last step resamples the buffered components
 * into the planes. Each step rests on what the one before left in the members, so their order is
 * fixed.
 */
#include "codecs/image/jpegdec/OutputPlanes.h"

#include <algorithm>
#include <cstring>

namespace codecs {
namespace {

constexpr int roundUp(int value, int step) { return (value + step - 1) / step * step; }
// The size of a component with this sampling factor.
constexpr int scaled(int size, int factor, int largest) { return (size * factor + largest - 1) / largest; }

bool isYuv(int type) {
    return type < JpegPictureType::Grey || type == JpegPictureType::Yuv440 ||
           type == JpegPictureType::Yuv440 + 1;
}

// Only warns: the picture is decoded all the same. Of the wanted formats just Yuv420 changes the
// layout in choose, so a caller may get another format than asked for.
void warnOfFormat(int wanted, int type) {
    if (wanted == JpegDecFormat::Yuv420 && !isYuv(type) && type != JpegPictureType::Grey)
        kDecoderConsole.warn("curr jpeg_type, lib not support output yuv420,jpeg_type:%d.\n", type);
    if (wanted == JpegDecFormat::Grey && type != JpegPictureType::Grey)
        kDecoderConsole.warn("lib will not support output yuv400,please check. jpeg_type:%d.\n", type);
    // The two types of a pair differ in the lowest bit, so it is shifted out before comparing.
    if (wanted == JpegDecFormat::Yuv444 && type >> 1 != JpegPictureType::Yuv444 >> 1)
        kDecoderConsole.warn("lib will not support output yuv444,please check. jpeg_type:%d.\n", type);
}

}  // namespace

bool OutputPlanes::isPacked() const {
    return frame_.type == JpegPictureType::PackedRgb || frame_.type == JpegPictureType::PackedJpegLs;
}

// Rounds up, so that an odd last row keeps its chroma: 5 rows halved give (5 + 1) >> 1 = 3.
int OutputPlanes::planeRows(std::size_t plane) const {
    return (frame_.height + shifts_[plane].y) >> shifts_[plane].y;
}

void OutputPlanes::choose(const FrameHeader& frame, const JpegDecInput& input,
                          const JpegDecPicture& picture) {
    frame_ = frame;
    const int type = frame.type;
    warnOfFormat(input.outputFormat, type);
    const bool as420 = input.outputFormat == JpegDecFormat::Yuv420;
    isGreyAs420_ = as420 && type == JpegPictureType::Grey;
    planeCount_ = isPacked() ? 1 : isGreyAs420_ ? 3 : frame.count;

    Shifts chroma;
    if (isYuv(type) || isGreyAs420_) {
        chroma.x =
            as420 || type >> 1 == JpegPictureType::Yuv420 >> 1 || type >> 1 == JpegPictureType::Yuv422 >> 1;
        chroma.y = as420 || type >> 1 == JpegPictureType::Yuv420 >> 1 || type >= JpegPictureType::Yuv440;
    }
    shifts_ = {Shifts{}, chroma, chroma, Shifts{}};
    // The own pitches serve as the least allowed ones. A refusal may come after some were
    // overwritten, so then all are set anew.
    fillOwnPitches();
    if (!takeWantedPitches(picture)) fillOwnPitches();
}

void OutputPlanes::fillOwnPitches() {
    const int luma = roundUp(frame_.width, 16) * (isPacked() ? 3 : 1);
    // Chroma pitches are halved only when both directions are: for a width of 100 luma gets 112
    // and 4:2:0 chroma 56, but 4:2:2 chroma keeps 112.
    const bool isHalved = shifts_[1].x && shifts_[1].y;
    pitches_ = {};
    for (int i = 0; i < planeCount_; ++i)
        pitches_[static_cast<std::size_t>(i)] = (i == 1 || i == 2) && isHalved ? luma / 2 : luma;
}

// False when the caller asks for pitches that can't be had.
bool OutputPlanes::takeWantedPitches(const JpegDecPicture& picture) {
    // Zeros for all planes mean no wish. A zero beside other values is refused below, being less
    // than the own pitch.
    if (std::all_of(picture.strides, picture.strides + planeCount_, [](int wanted) { return wanted == 0; }))
        return true;
    for (int i = 0; i < planeCount_; ++i) {
        const int wanted = picture.strides[i];
        std::int32_t& pitch = pitches_[static_cast<std::size_t>(i)];
        if (wanted < pitch || wanted % 16 != 0) {
            kDecoderConsole.warn(
                "warning: config stride[%d]:%d error, using config inside of lib!please check whether stride "
                ">= "
                "width or 16 bytes aligned!\n",
                i, wanted);
            return false;
        }
        pitch = wanted;
    }
    return true;
}

// Whether the component has just the samples of its plane.
bool OutputPlanes::fits(std::size_t component) const {
    // With a factor of 1 under a maximum of 2, a halved plane fits, as 1 << 1 is 2; a plane of
    // full size doesn't.
    const FrameComponent& c = frame_.components[component];
    return c.horizontal << shifts_[component].x == frame_.maxHorizontal &&
           c.vertical << shifts_[component].y == frame_.maxVertical;
}

int OutputPlanes::open(const JpegDecPicture& picture) {
    for (int i = 0; i < planeCount_; ++i) {
        const auto plane = static_cast<std::size_t>(i);
        const int rows = planeRows(plane);
        // The product is taken in 64 bits, as pitch times rows may not fit in 32. The last row
        // needs its padding too.
        if (!picture.planes[i] || std::int64_t{pitches_[plane]} * rows > picture.planeSizes[i]) {
            return isPacked()
                       ? kDecoderConsole.error(JpegDecError::NoRoom,
                                               "Components memmory is not enough.RGB packed format,all "
                                               "components store in one buffer.\n")
                       : kDecoderConsole.error(JpegDecError::NoRoom,
                                               "Components memmory is not enough,components_id:%d.\n", i);
        }
        // The columns are the whole pitch, not the width, so blocks that reach into the padding
        // still go the direct way in store.
        planes_[plane] = {picture.planes[i], pitches_[plane], pitches_[plane], rows};
    }
    targets_ = planes_;
    if (isPacked()) return 0;
    for (std::size_t i = 0; i < static_cast<std::size_t>(frame_.count); ++i) {
        if (fits(i)) continue;
        const FrameComponent& c = frame_.components[i];
        const int columns = roundUp(scaled(frame_.width, c.horizontal, frame_.maxHorizontal), 8);
        const int rows = roundUp(scaled(frame_.height, c.vertical, frame_.maxVertical), 8);
        own_[i].resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
        targets_[i] = {own_[i].data(), columns, columns, rows};
    }
    return 0;
}

// Transforms into a buffer aside and copies only what the target has room for: with 60 rows, block
// row 7 keeps 4 of its 8 rows, and block row 8 comes to -4 and is dropped.
void OutputPlanes::storeEdge(const Samples& to, int column, int row, const std::int16_t* block, bool topHalf,
                             const InverseDct& dct) {
    const int width = std::min(8, to.columns - 8 * column);
    const int height = std::min(8, to.rows - 8 * row);
    if (width <= 0 || height <= 0) return;
    std::uint8_t samples[kBlockSize];
    dct.store(block, topHalf, samples, 8);
    for (int y = 0; y < height; ++y)
        std::memcpy(to.at(8 * column, 8 * row + y), samples + 8 * y, static_cast<std::size_t>(width));
}

void OutputPlanes::makeGrey(int component) {
    const Samples& to = targets_[static_cast<std::size_t>(component)];
    // Columns equal the pitch in every target, so one fill covers the plane with its padding. As
    // chroma, 128 means no colour.
    std::memset(to.first, 128, static_cast<std::size_t>(to.pitch * to.rows));
}

void OutputPlanes::copy(int component, const std::uint8_t* from, std::ptrdiff_t pitch) {
    const Samples& to = targets_[static_cast<std::size_t>(component)];
    const FrameComponent& c = frame_.components[static_cast<std::size_t>(component)];
    const auto width = static_cast<std::size_t>(scaled(frame_.width, c.horizontal, frame_.maxHorizontal));
    const int height = std::min(to.rows, scaled(frame_.height, c.vertical, frame_.maxVertical));
    for (int y = 0; y < height; ++y) std::memcpy(to.at(0, y), from + y * pitch, width);
}

void OutputPlanes::copyPacked(const std::uint8_t* from, std::ptrdiff_t pitch, bool isBgr) {
    for (int y = 0; y < frame_.height; ++y, from += pitch) {
        std::uint8_t* const to = planes_[0].at(0, y);
        for (int x = 0; x < 3 * frame_.width; x += 3) {
            to[x] = from[isBgr ? x + 2 : x];
            to[x + 1] = from[x + 1];
            to[x + 2] = from[isBgr ? x : x + 2];
        }
    }
}

void OutputPlanes::finish() {
    if (isPacked()) return;
    for (std::size_t i = 0; i < static_cast<std::size_t>(frame_.count); ++i)
        if (!fits(i)) resize(i);
    for (int i = 1; isGreyAs420_ && i < 3; ++i) makeGrey(i);
}

void OutputPlanes::resize(std::size_t component) {
    const FrameComponent& c = frame_.components[component];
    const Samples& from = targets_[component];
    const Samples& to = planes_[component];
    const Shifts shift = shifts_[component];
    const int width = (frame_.width + shift.x) >> shift.x;
    const bool keepsColumns = c.horizontal << shift.x == frame_.maxHorizontal;
    for (int y = 0; y < to.rows; ++y) {
        // Goes from the row of the plane to that of the picture, then to that of the component:
        // with a shift of 1 and a factor of 1 under 1, row 3 reads row 6, and odd rows are left
        // out.
        const std::uint8_t* const row = from.at(0, (y << shift.y) * c.vertical / frame_.maxVertical);
        std::uint8_t* const out = to.at(0, y);
        if (keepsColumns) {
            std::memcpy(out, row, static_cast<std::size_t>(width));
        } else {
            // Without a shift, a factor of 1 under 2 repeats samples: x = 4 and x = 5 both read
            // sample 2.
            for (int x = 0; x < width; ++x)
                out[x] = row[(x << shift.x) * c.horizontal / frame_.maxHorizontal];
        }
    }
}

}  // namespace codecs
