/*
 * Draws texts into the planes of I420 pictures. Draw asks the layout for the texts and has Make
 * turn each into a stamp: a mask, its place and its colour in YUV. The stamps are kept, so most of
 * the work is done again only when the size or the texts change, and other pictures just get the
 * stamps copied in. One mutex guards the cached state throughout.
 */
#include "qzplay/Src/ImageProcessor/TextOverlay.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numbers>
#include <utility>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\ImageProcessor\\TextOverlay"};

// Limits to the range of a byte; the cast then drops the fraction.
std::uint8_t rounded(double value) { return static_cast<std::uint8_t>(std::clamp(value, 0.0, 255.0)); }

// What a text at x, y covers once it is turned around the point 0, 0. They become the place of the new mask.
TextMask turned(const TextMask& text, int angle, int& x, int& y) {
    const double radians = angle * std::numbers::pi / 180;
    // With y pointing down, positive angles turn clockwise. A text of 100 x 20 at 0, 0 turned by
    // 90 covers x from -20 to 0 and y from 0 to 100, so the mask becomes 20 x 100 at -20, 0.
    const double cosine = std::cos(radians), sine = std::sin(radians);
    const int left = x, top = y;
    std::vector<double> xs, ys;
    for (const int cornerX : {left, left + text.width}) {
        for (const int cornerY : {top, top + text.height}) {
            xs.push_back(cornerX * cosine - cornerY * sine);
            ys.push_back(cornerX * sine + cornerY * cosine);
        }
    }
    x = static_cast<int>(std::lround(std::ranges::min(xs)));
    y = static_cast<int>(std::lround(std::ranges::min(ys)));
    TextMask mask;
    mask.width = static_cast<int>(std::lround(std::ranges::max(xs))) - x;
    mask.height = static_cast<int>(std::lround(std::ranges::max(ys))) - y;
    for (int toY = 0; toY < mask.height; ++toY) {
        for (int toX = 0; toX < mask.width; ++toX) {
            // Goes from each new pixel's middle back to the old text by the inverse turn; the
            // other direction would leave holes.
            const double middleX = toX + x + 0.5, middleY = toY + y + 0.5;
            const double fromX = middleX * cosine + middleY * sine - left;
            const double fromY = middleY * cosine - middleX * sine - top;
            // Corners of the new box lie outside the text. Floor keeps them there: -0.3 becomes
            // -1, where a cast would give 0.
            mask.pixels.push_back(
                text.at(static_cast<int>(std::floor(fromX)), static_cast<int>(std::floor(fromY))));
        }
    }
    return mask;
}

}  // namespace

CTextOverlay::Stamp CTextOverlay::Make(const TextItem& item, int width) const {
    CKWCdc canvas(font_);
    if (canvas.SetFontSize(item.fontSize) < 0) {
        QZ_LOG(kLog, LogLevel::Error, "OsdOverlap info error, font size: %d\n", item.fontSize);
        return {};
    }
    // Such a text has only the room to its right: at x 1800 in a picture 1920 wide, 120. Others
    // are given the full width.
    const bool reachesEdge = item.alignment == TextAlignment::Left && item.angle == 0 && item.x < width;
    Stamp stamp;
    stamp.mask = canvas.DrawText(item.text, reachesEdge ? width - std::max(item.x, 0) : width);
    const int left = item.alignment == TextAlignment::Left    ? 0
                     : item.alignment == TextAlignment::Right ? stamp.mask.width
                                                              : stamp.mask.width / 2;
    const int above = item.standsOnPlace ? stamp.mask.height : 0;
    // Relative to the item's place until the turn is done, since turned works around 0, 0. Adding
    // the place earlier would swing the text around the corner of the picture.
    stamp.x = -left;
    stamp.y = -above;
    if (item.angle % 360 != 0) stamp.mask = turned(stamp.mask, item.angle, stamp.x, stamp.y);
    stamp.x += item.x;
    stamp.y += item.y;
    const int red = item.red, green = item.green, blue = item.blue;
    // Limited range: white gives a luma of 235, black 16.
    stamp.colour[0] = rounded(0.257 * red + 0.504 * green + 0.098 * blue + 16);
    stamp.colour[1] = rounded(0.439 * blue - 0.148 * red - 0.291 * green + 128);
    stamp.colour[2] = rounded(0.439 * red - 0.368 * green - 0.071 * blue + 128);
    return stamp;
}

void CTextOverlay::Draw(const VideoDecodeOutput& picture, std::int64_t time) {
    // Held while the layout runs too, so a layout must not call Draw of the same overlay.
    const std::lock_guard lock(mutex_);
    const int width = picture.widths[0], height = picture.heights[0];
    const bool isNewSize = width != width_ || height != height_;
    if (isNewSize || hasClock_) {
        std::vector<TextItem> items = layout_(width, height, time);
        // A clock is asked for each picture, but stamps are made again only when its text has
        // really changed.
        if (isNewSize || items != items_) {
            stamps_.clear();
            for (const TextItem& item : items) stamps_.push_back(Make(item, width));
        }
        items_ = std::move(items);
        width_ = width;
        height_ = height;
    }
    for (const Stamp& stamp : stamps_) {
        const TextMask& mask = stamp.mask;
        // Clips the mask to the picture: a stamp at x -5 starts with its column 5. Wholly outside,
        // the end is not above the start and nothing is drawn.
        const int top = std::max(-stamp.y, 0), bottom = std::min(mask.height, height - stamp.y);
        const int left = std::max(-stamp.x, 0), right = std::min(mask.width, width - stamp.x);
        for (int y = top; y < bottom; ++y) {
            const std::uint8_t* const pixels = mask.pixels.data() + std::ptrdiff_t{mask.width} * y;
            const auto row = [&, at = stamp.y + y](int plane) {
                return picture.planes[plane] + std::ptrdiff_t{picture.strides[plane]} * (plane ? at / 2 : at);
            };
            std::uint8_t* const planes[] = {row(0), row(1), row(2)};
            for (int x = left; x < right; ++x) {
                if (!pixels[x]) continue;
                const int at = stamp.x + x;
                planes[0][at] = stamp.colour[0];
                // Two columns and two rows share a chroma sample, so columns 10 and 11 both write
                // sample 5.
                planes[1][at / 2] = stamp.colour[1];
                planes[2][at / 2] = stamp.colour[2];
            }
        }
    }
}

}  // namespace qzplay
