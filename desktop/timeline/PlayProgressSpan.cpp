#include "desktop/timeline/PlayProgressSpan.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>

#include "desktop/base/KWDateTime.h"

namespace {

using KW_SOFT_BASE::CKWDateTime;

constexpr std::uint32_t kDay = 86'400;

std::int64_t midnightBy(std::uint32_t time) {
    const CKWDateTime clock = CKWDateTime::FromTime(time);
    return std::int64_t{time} - (clock.hour * 60 + clock.minute) * 60 - clock.second;
}

template <typename Condition>
std::uint32_t firstWithout(std::uint32_t from, std::uint32_t to, Condition condition) {
    return *std::ranges::partition_point(std::views::iota(from, to), condition);
}

}  // namespace

// Midnight itself may be the hour that is skipped or comes twice; noon is safe.
PlayProgressSpan PlayProgressSpan::dayOf(std::int64_t time) {
    const auto known = static_cast<std::uint32_t>(std::max<std::int64_t>(time, 0));
    const auto noon = static_cast<std::uint32_t>(midnightBy(known) + kDay / 2);  // or an hour beside it
    const int today = CKWDateTime::FromTime(known).day;
    const auto isToday = [today](std::uint32_t t) { return CKWDateTime::FromTime(t).day == today; };
    const std::uint32_t begin =
        firstWithout(noon - std::min(noon, kDay), noon, [&](std::uint32_t t) { return !isToday(t); });
    const std::uint32_t end = firstWithout(noon, noon + kDay, isToday);

    PlayProgressSpan day;
    day.begin_ = day.change_ = begin;
    day.end_ = end;
    day.length_ = kDay;
    day.before_ = midnightBy(begin);
    day.after_ = midnightBy(end - 1);
    if (day.before_ != day.after_)
        day.change_ =
            firstWithout(begin, end, [&day](std::uint32_t t) { return midnightBy(t) == day.before_; });
    return day;
}

PlayProgressSpan PlayProgressSpan::between(std::int64_t start, std::int64_t end) {
    PlayProgressSpan span;
    span.begin_ = span.change_ = span.before_ = span.after_ = start;
    span.clock_ = static_cast<int>(start - midnightBy(static_cast<std::uint32_t>(start)));
    span.length_ = static_cast<int>(std::max<std::int64_t>(end - start, 1));
    span.end_ = start + span.length_ + 1;  // a play stands at the end of its record
    return span;
}

// In an hour that comes twice, both times count.
std::int64_t PlayProgressSpan::nearest(std::int64_t seconds, std::int64_t first, std::int64_t last) const {
    const auto earlier = std::clamp(std::min(before_ + seconds, change_ - 1), first, last);
    const auto later = std::clamp(std::max(after_ + seconds, change_), first, last);
    const auto distance = [&](std::int64_t time) { return std::abs(this->seconds(time) - seconds); };
    return distance(earlier) < distance(later) ? earlier : later;
}

PlayProgressSpan::Part PlayProgressSpan::covered(std::int64_t start, std::int64_t end) const {
    start = std::max(start, begin_);
    end = std::min(end, end_);
    Part part{seconds(start), seconds(end)};
    if (start < change_ && change_ <= end) {
        part.from = std::min(part.from, seconds(change_));
        part.to = std::max(part.to, change_ - before_);
    }
    return part;
}
