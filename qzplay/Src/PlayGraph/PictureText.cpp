/*
 * Builds the overlays that write text on pictures, either laid out anew from the picture's size
 * and time or from a fixed list of items. Both ways load the font first and give null when that
 * fails, with the last error set. Then they hand the overlay a layout function that returns the
 * texts for one picture. It has its own copies of the strings and numbers, so the caller's
 * structure may go after the call.
 */
#include "qzplay/Src/PlayGraph/PictureText.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "platform/library.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/ImageProcessor/TextOverlay.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

constexpr int kFarthest = 1 << 20;  // of a text from the picture

using Items = std::vector<TextItem>;

std::shared_ptr<const CRasterFont> load(const std::string& path) {
    auto font = CRasterFont::Load(path);
    if (font) return font;
    QZ_LOG(kLog, LogLevel::Error, "Access to font file failed, file path: %s\n", path.c_str());
    failWith(VEXO_ERROR_OPEN);
    return nullptr;
}

template <std::size_t Size>
std::string stringOf(const char (&text)[Size]) {
    // A text that fills its whole array has no zero at the end; the size stops the reading there.
    return {text, ::strnlen(text, Size)};
}

// Each part between dashes gets a line, the last part the lowest, with more room below the one above it.
void addTimeLine(std::string_view text, int width, int height, int size, Items& items) {
    // With height 720 and size 48, "A-B" puts B at 720. Then 48 * 1.2 = 57.6 is taken off, and A
    // stands at 662. Lines further up are 48 * 1.1 = 52.8 apart. The sum stays a double, so that
    // rounding doesn't add up.
    double bottom = height;
    double gap = 0.2;
    while (!text.empty()) {
        // Works from the end, since the last part is the lowest. "A-" gives an empty line at the
        // bottom with A above it, while an empty text gives no line at all.
        const std::size_t dash = text.rfind('-');
        const std::string_view part = dash == std::string_view::npos ? text : text.substr(dash + 1);
        items.push_back({.x = width,
                         .y = static_cast<int>(bottom),
                         .alignment = TextAlignment::Right,
                         .standsOnPlace = true,
                         .fontSize = size,
                         .text = std::string(part)});
        bottom -= size * (1 + gap);
        gap = 0.1;
        text = dash == std::string_view::npos ? std::string_view() : text.substr(0, dash);
    }
}

// The clock of the pictures: `base` is that of the first one.
class Clock {
public:
    explicit Clock(const VEXO_TIME& base) {
        using namespace std::chrono;
        const year_month_day day{year(base.year), month(static_cast<unsigned>(base.month)),
                                 std::chrono::day(static_cast<unsigned>(base.day))};
        // The parts are simply added up, so hour 24 becomes midnight of the next day.
        base_ = sys_days(day) + hours(base.hour) + minutes(base.minute) + seconds(base.second) +
                milliseconds(base.millisecond);
    }
    std::string At(std::int64_t time) {
        using namespace std::chrono;
        // The first picture asked about sets the zero point. With a base of 23:59:58.500, a first
        // time of 10000 and a picture at 12000, the clock shows 00:00:00 of the next day.
        if (!first_) first_ = time;
        const auto now = base_ + milliseconds(time - *first_);
        // Rounds down also for times before the first picture, so the rest of the day is never
        // negative.
        const auto today = floor<days>(now);
        const year_month_day date(today);
        const hh_mm_ss clock(floor<seconds>(now - today));
        char text[64];
        std::snprintf(text, sizeof text, "%02d-%02u-%02u %02d:%02d:%02d", int{date.year()},
                      unsigned{date.month()}, unsigned{date.day()}, static_cast<int>(clock.hours().count()),
                      static_cast<int>(clock.minutes().count()), static_cast<int>(clock.seconds().count()));
        return text;
    }

private:
    std::chrono::sys_time<std::chrono::milliseconds> base_;
    std::optional<std::int64_t> first_;
};

}  // namespace

std::shared_ptr<CTextOverlay> MakeText(const VEXO_OSD_TEXT& text) {
    // The font lies beside the library that this function is a part of.
    auto font = load(platform::moduleFolder(reinterpret_cast<const void*>(&load)) + "qzplay.font");
    if (!font) return nullptr;
    // Mutable, because the clock in it remembers the time of its first picture.
    const auto layout = [parts = text.parts, timeLine = stringOf(text.timeLine), free = stringOf(text.text),
                         clock = Clock(text.base)](int width, int height, std::int64_t time) mutable {
        // A picture of 1920 x 1080 gets 1080 / 15 = 72, and the clock two thirds of that, 48.
        // Below 15 pixels the division gives 0, which is raised to 1.
        const int size = std::clamp(std::min(width, height) / 15, 1, CKWCdc::kLargestFont);
        Items items;
        // The parts are separate bits, so several can be written on one picture.
        if (parts & VEXO_OSD_TIME_LINE) addTimeLine(timeLine, width, height, size, items);
        if (parts & VEXO_OSD_FREE_TEXT)
            items.push_back({.y = height, .standsOnPlace = true, .fontSize = size, .text = free});
        if (parts & VEXO_OSD_CLOCK)
            items.push_back({.x = width,
                             .y = 0,
                             .alignment = TextAlignment::Right,
                             .fontSize = std::max(size * 2 / 3, 1),
                             .text = clock.At(time)});
        return items;
    };
    // Only the clock makes the layout depend on the time, and the last argument tells whether it
    // is there.
    return std::make_shared<CTextOverlay>(std::move(font), layout, (text.parts & VEXO_OSD_CLOCK) != 0);
}

std::shared_ptr<CTextOverlay> MakeText(const VEXO_OSD_ITEMS& items) {
    auto font = load(items.fontFile);
    if (!font) return nullptr;
    Items texts;
    // A count of 0 still gives an overlay, one without texts.
    for (int i = 0; i < items.count; ++i) {
        const VEXO_OSD_ITEM& item = items.items[i];
        // Places are limited to 1048576 either way, which leaves ample room in an int for adding
        // sizes to them. An unknown alignment counts as left, and a null text becomes an empty
        // one.
        texts.push_back({.x = std::clamp(item.x, -kFarthest, kFarthest),
                         .y = std::clamp(item.y, -kFarthest, kFarthest),
                         .alignment = item.alignment == VEXO_OSD_CENTRE  ? TextAlignment::Centre
                                      : item.alignment == VEXO_OSD_RIGHT ? TextAlignment::Right
                                                                         : TextAlignment::Left,
                         .angle = item.angle,
                         .fontSize = item.fontSize,
                         .red = item.red,
                         .green = item.green,
                         .blue = item.blue,
                         .text = item.text ? item.text : ""});
    }
    // Size and time are ignored: each picture gets a copy of the same list.
    return std::make_shared<CTextOverlay>(
        std::move(font), [texts = std::move(texts)](int, int, std::int64_t) { return texts; }, false);
}

}  // namespace qzplay
