#pragma once

#include <cstdint>

// The stretch of time that the axis shows: a day on the recorder's clock, or a record. The clock of the
// computer doesn't matter, nor do the nights in which that is changed.
class PlayProgressSpan {
public:
    static PlayProgressSpan dayOf(std::int64_t time);
    static PlayProgressSpan between(std::int64_t start, std::int64_t end);

    std::int64_t begin() const { return begin_; }
    std::int64_t end() const { return end_; }  // the first second that it doesn't hold
    bool holds(std::int64_t time) const { return begin_ <= time && time < end_; }

    int length() const { return length_; }
    // What the clock shows at the beginning.
    int clock() const { return static_cast<int>(begin_ - dayOf(begin_).begin_); }
    // Goes on counting beyond the ends.
    double part(std::int64_t time) const { return double(time - begin_) / length_; }

private:
    static constexpr int kDay = 86'400;

    PlayProgressSpan(std::int64_t begin, std::int64_t end, int length)
        : begin_(begin), end_(end), length_(length) {}

    std::int64_t begin_;
    std::int64_t end_;
    int length_;
};
