#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "infra/Records/Picture.h"
#include "qzplay/Src/ImageProcessor/KWCdc.h"

namespace qzplay {

// Where a text stands to its place.
enum class TextAlignment { Left, Centre, Right };

struct TextItem {
    int x = 0, y = 0;
    TextAlignment alignment = TextAlignment::Left;
    bool standsOnPlace = false;  // else it hangs below
    int angle = 0;               // degrees, clockwise around its place
    int fontSize = 24;
    std::uint8_t red = 255, green = 255, blue = 255;
    std::string text;
    bool operator==(const TextItem&) const = default;
};

// Texts on pictures. They are drawn once, and again for pictures of another size or when a clock among them
// goes on. Any thread may call.
class CTextOverlay {
public:
    // Tells what stands on pictures of this size; `time` is that of a picture in its record, in ms. Called
    // once for each size, with a clock for each picture.
    using Layout = std::function<std::vector<TextItem>(int width, int height, std::int64_t time)>;

    CTextOverlay(std::shared_ptr<const CRasterFont> font, Layout layout, bool hasClock)
        : font_(std::move(font)), layout_(std::move(layout)), hasClock_(hasClock) {}

    void Draw(const VideoDecodeOutput& picture, std::int64_t time);

private:
    struct Stamp {
        int x = 0, y = 0;
        std::uint8_t colour[3] = {};  // Y, U, V
        TextMask mask;
    };
    Stamp Make(const TextItem& item, int width) const;

    const std::shared_ptr<const CRasterFont> font_;
    const Layout layout_;
    const bool hasClock_;

    std::mutex mutex_;
    int width_ = 0, height_ = 0;
    std::vector<TextItem> items_;
    std::vector<Stamp> stamps_;
};

}  // namespace qzplay
