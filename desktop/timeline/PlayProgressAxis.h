#pragma once

#include <vector>

// How far the time line is zoomed and scrolled. A place in time is a part of the whole span, from 0 to 1; a
// pixel counts from the left edge of what is shown. What is kept is the part at that edge, so the time there
// stays when the width changes, and nothing wanders off while one zooms.
class PlayProgressAxis {
public:
    void setWidth(int width);
    void setMaxZoom(int zoom);  // goes back to the whole span

    int width() const { return width_; }
    int zoom() const { return zoom_; }
    int maxZoom() const { return maxZoom_; }
    // The whole span in pixels: for the scroll bar.
    int total() const { return width_ * zoom_; }
    int offset() const;

    double pixel(double part) const { return (part - left_) * total(); }
    double part(double pixel) const { return left_ + pixel / total(); }

    void zoomTo(int zoom, double fixedPixel);
    // One step in or out, two where a step hardly shows.
    void turnWheel(bool in, double fixedPixel);
    void scrollTo(double leftPart);
    void centre(double part) { scrollTo(part - 0.5 / zoom_); }

private:
    int width_ = 1;
    int zoom_ = 1;
    int maxZoom_ = 100;
    double left_ = 0;
};

// A line of the hours above the rows.
struct PlayProgressTick {
    int x = 0;
    int seconds = 0;  // on the clock; 86400 is the end of the day
    bool labelled = false;
};
// For a span of this many seconds that begins with `clock`. Labels of this width keep apart.
std::vector<PlayProgressTick> hourTicks(const PlayProgressAxis& axis, int length, int clock, int labelWidth);
