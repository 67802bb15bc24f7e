/*
 * Keeps the visible part of a time line as a zoom and the share of the whole that lies left of it,
 * and finds the ticks to draw. Zooming and the wheel end in scrollTo, which holds the view inside
 * the whole.
 */
#include "desktop/timeline/PlayProgressAxis.h"

#include <algorithm>
#include <cmath>
#include <iterator>

void PlayProgressAxis::setWidth(int width) { width_ = std::max(width, 1); }

void PlayProgressAxis::setMaxZoom(int zoom) {
    maxZoom_ = std::clamp(zoom, 1, 100);
    zoom_ = 1;
    left_ = 0;
}

int PlayProgressAxis::offset() const { return static_cast<int>(std::lround(left_ * total())); }

void PlayProgressAxis::zoomTo(int zoom, double fixedPixel) {
    // Taken before zoom_ changes: with 600 pixels shown, going from zoom 1 to 2 around pixel 300
    // keeps 0.5 there and puts the left edge at 0.25.
    const double fixed = part(fixedPixel);
    zoom_ = std::clamp(zoom, 1, maxZoom_);
    scrollTo(fixed - fixedPixel / total());
}

void PlayProgressAxis::turnWheel(bool in, double fixedPixel) {
    const int next = in ? zoom_ + 1 : zoom_ - 1;
    // Taking the lower of both zooms makes the double step the same in both directions: with a
    // maximum of 100, 51 goes to 53 and 53 back to 51.
    const bool hardlyShows = 2 * std::min(zoom_, next) > maxZoom_;
    zoomTo(hardlyShows ? next + (next - zoom_) : next, fixedPixel);
}

void PlayProgressAxis::scrollTo(double leftPart) { left_ = std::clamp(leftPart, 0.0, 1 - 1.0 / zoom_); }

std::vector<PlayProgressTick> hourTicks(const PlayProgressAxis& axis, int length, int clock, int labelWidth) {
    constexpr int kSteps[] = {10, 30, 60, 120, 300, 600, 900, 1800, 3600, 7200, 10800, 21600, 43200};
    constexpr int kBetweenLabels = 10;
    constexpr int kBetweenTicks = 6;
    const double second = double(axis.total()) / length;
    const auto fits = [second](int pixels) { return [=](int step) { return step * second >= pixels; }; };
    const int* const last = std::end(kSteps) - 1;
    const int labels = *std::find_if(kSteps + 2, last, fits(labelWidth + kBetweenLabels));
    // A day on 960 pixels with labels 40 wide needs 4500 seconds between them, so 7200 is taken;
    // ticks then come every 600, the first step that divides it and is 6 pixels wide.
    const int ticks = *std::find_if(kSteps, last, [&](int step) {
        return step == labels || (labels % step == 0 && fits(kBetweenTicks)(step));
    });

    std::vector<PlayProgressTick> result;
    const double from = clock + axis.part(0) * length - 0.5;  // the ends are inside
    const double to = clock + axis.part(axis.width()) * length + 0.5;
    // Starts at a multiple of the clock time, not of the axis start, so labels fall on round
    // times.
    for (int at = static_cast<int>(std::ceil(from / ticks)) * ticks; at <= to; at += ticks) {
        const double x = axis.pixel(double(at - clock) / length);
        result.push_back({static_cast<int>(std::lround(x)), at, at % labels == 0});
    }
    return result;
}
