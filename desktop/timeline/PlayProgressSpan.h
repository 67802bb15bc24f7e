#pragma once

#include <cstdint>

// The stretch of time that the axis shows: a local day, or a record. Within a day, seconds are those of the
// clock on the wall, so that 14:00 has its place on every day: when the clocks change, an hour is missing or
// comes twice.
class PlayProgressSpan {
public:
    static PlayProgressSpan dayOf(std::int64_t time);
    static PlayProgressSpan between(std::int64_t start, std::int64_t end);

    std::int64_t begin() const { return begin_; }
    std::int64_t end() const { return end_; }  // the first second that it doesn't hold
    bool holds(std::int64_t time) const { return begin_ <= time && time < end_; }

    int length() const { return length_; }
    int clock() const { return clock_; }  // what it shows at second 0
    // Goes on counting beyond the ends.
    std::int64_t seconds(std::int64_t time) const { return time - (time < change_ ? before_ : after_); }
    double part(std::int64_t time) const { return double(seconds(time)) / length_; }
    std::int64_t time(std::int64_t seconds) const { return nearest(seconds, begin_, end_ - 1); }
    // The time from `first` to `last` whose seconds are closest to these.
    std::int64_t nearest(std::int64_t seconds, std::int64_t first, std::int64_t last) const;

    // The seconds that a record of this time covers.
    struct Part {
        std::int64_t from = 0;
        std::int64_t to = 0;
    };
    Part covered(std::int64_t start, std::int64_t end) const;

private:
    std::int64_t begin_ = 0;
    std::int64_t end_ = 1;
    int length_ = 1;
    int clock_ = 0;
    std::int64_t change_ = 0;  // of the clocks; when they don't change, `after_` holds for the whole span
    std::int64_t before_ = 0;  // the times at which the clock stood, or would have stood, at 0
    std::int64_t after_ = 0;
};
