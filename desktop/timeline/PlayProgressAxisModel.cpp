/*
 * Keeps the rows sorted by channel, decides which of them and which days are seen, and converts
 * between times and pixels. Conversions go through span and axis, which switch together to the
 * recorded channel in record mode. The scroll position of the rows is a rank, worked out again
 * from a remembered channel when a row comes or goes. When the play moves on, follow takes along
 * the day and the scrolling of rows where the handle was in view. Regions must be set before
 * places in pixels mean anything.
 */
#include "desktop/timeline/PlayProgressAxisModel.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

// In pixels. Shorter records are widened to this.
constexpr int kNarrowestBar = 3;
constexpr int kTolerance = 10;  // seconds that a play may stand beside its records

// The end of a record counts as part of it: one that ends on the first second of a day touches
// that day.
bool touches(const PlayProgressChannel& channel, const PlayProgressSpan& day) {
    return std::ranges::any_of(channel.segments, [&day](const PlayProgressSegment& segment) {
        return segment.start < day.end() && segment.end >= day.begin();
    });
}

// Only the outer bounds count, so a time in a gap between records is accepted. Records from 1000
// to 2000 allow 990 to 2010. The sums are made in 64 bits so that times near the limits of int
// don't overflow.
bool mayPlayAt(const PlayProgressChannel& channel, std::int64_t time) {
    const auto [start, end] = PlayProgressAxisModel::timeOf(channel);
    return !channel.segments.empty() && time >= std::int64_t{start} - kTolerance &&
           time <= std::int64_t{end} + kTolerance;
}

}  // namespace

// Start and end are sought separately, so the records may overlap and come in any order. Without
// records both are 0.
std::pair<int, int> PlayProgressAxisModel::timeOf(const PlayProgressChannel& channel) {
    if (channel.segments.empty()) return {0, 0};
    return {std::ranges::min(channel.segments, {}, &PlayProgressSegment::start).start,
            std::ranges::max(channel.segments, {}, &PlayProgressSegment::end).end};
}

// Also replaces a row that is already there. What the old row tells must be read before
// insert_or_assign overwrites it.
void PlayProgressAxisModel::add(const PlayProgressChannel& channel) {
    const auto [start, end] = timeOf(channel);
    const auto old = rows_.find(channel.channel);
    const bool known = old != rows_.end();
    // The erase stands first so that it runs each time: a channel that has come back is no longer
    // waited for.
    const bool isWatched =
        watched_.erase(channel.channel) || (known && isInView(old->second, handleTime(old->second)));
    // The play keeps its place if the new records still reach it; otherwise it goes to the first
    // record, or to 0 if the records take no time.
    const bool goesOn = known && old->second.position && mayPlayAt(channel, old->second.position);
    const int position = goesOn ? old->second.position : end > start ? start : 0;
    const bool sameDay = known && touches(channel, old->second.day);
    const PlayProgressSpan day =
        sameDay ? old->second.day : PlayProgressSpan::dayOf(position ? position : start);
    rows_.insert_or_assign(channel.channel, Row{channel, day, position});
    if (highlighted_ < 0) highlighted_ = channel.channel;
    placeRows();
    if (isWatched && position) show(channel.channel, position);
}

void PlayProgressAxisModel::remove(int channel) {
    const auto found = rows_.find(channel);
    if (found == rows_.end()) return;
    // Must come before the erase, as it needs the row's day and position.
    if (isInView(found->second, handleTime(found->second))) watched_.insert(channel);
    rows_.erase(found);
    if (rows_.empty()) commonTime_ = 0;
    if (highlighted_ == channel) highlighted_ = -1;
    // dragHandle and dragMark look the row up with at(), which throws once the row is gone.
    if (heldHandle && heldHandle->channel == channel) heldHandle.reset();
    if (heldMark && heldMark->channel == channel) heldMark.reset();
    placeRows();
}

const PlayProgressAxisModel::Row* PlayProgressAxisModel::row(int channel) const {
    const auto found = rows_.find(channel);
    return found == rows_.end() ? nullptr : &found->second;
}

// Takes -1 as well, so the answer of slotAt can be passed straight in.
const PlayProgressAxisModel::Row* PlayProgressAxisModel::shownRow(int slot) const {
    const std::size_t rank = static_cast<std::size_t>(firstRow_ + slot);
    return slot < 0 || rank >= rows_.size() ? nullptr : &std::next(rows_.begin(), firstRow_ + slot)->second;
}

void PlayProgressAxisModel::scrollRows(int by) {
    showRows(firstRow_ + by);
    // If the highlighted row was scrolled out of sight, rows that come later don't bring it back.
    kept_ = isShown(highlighted_) ? highlighted_ : -1;
}

void PlayProgressAxisModel::showRows(int first) {
    // With six rows the first can be at most 2, so that the four slots stay filled.
    firstRow_ = std::clamp(first, 0, std::max(static_cast<int>(rows_.size()) - kShownRows, 0));
    if (const Row* const top = shownRow(0)) firstChannel_ = top->channel.channel;
}

// After a row has come or gone.
void PlayProgressAxisModel::placeRows() {
    // firstChannel_ is left as it is, unlike in showRows, so a row that returns gets its old
    // place. With channels 1 to 6 and 3 on top, removing 3 puts 2 on top, and adding it again puts
    // 3 back. While it is gone, lower_bound takes the next higher channel.
    const auto first = static_cast<int>(std::distance(rows_.begin(), rows_.lower_bound(firstChannel_)));
    firstRow_ = std::clamp(first, 0, std::max(static_cast<int>(rows_.size()) - kShownRows, 0));
    keepChosen();
}

// Rows come one after another, and each could push it out of sight.
void PlayProgressAxisModel::keepChosen() {
    const auto found = rows_.find(kept_);
    if (found != rows_.end() && !isShown(kept_))
        showRows(static_cast<int>(std::distance(rows_.begin(), found)));
}

bool PlayProgressAxisModel::isShown(int channel) const {
    for (int slot = 0; slot < kShownRows; ++slot)
        if (const Row* const shown = shownRow(slot); shown && shown->channel.channel == channel) return true;
    return false;
}

void PlayProgressAxisModel::highlight(int channel) {
    // Kept even if the channel has no row yet: once one is added, keepChosen brings it into sight.
    kept_ = channel;
    const auto found = rows_.find(channel);
    if (found == rows_.end()) {
        highlighted_ = -1;
        return;
    }
    highlighted_ = channel;
    keepChosen();
    const Row& row = found->second;
    const int time = handleTime(row);
    // The loops below turn all rows together, one step at a time, until this row's day reaches the
    // handle. `row` refers into the map and so sees each step. They also stop when the row has no
    // more records in that direction.
    if (recordRow() || !time || heldMark) return;
    while (time >= row.day.end() && nextDay(row, true)) stepDays(true);
    while (time < row.day.begin() && nextDay(row, false)) stepDays(false);
}

// Forward, the earliest recorded time from the end of the row's day on. If that day ends at D, a
// record from D - 100 to D + 50 gives D, even if another starts at D + 5000. Backward it is the
// latest time before the day begins.
std::optional<std::int64_t> PlayProgressAxisModel::nextDay(const Row& row, bool forward) {
    std::optional<std::int64_t> nearest;
    for (const PlayProgressSegment& segment : row.channel.segments) {
        if (forward && segment.end >= row.day.end()) {
            const auto time = std::max<std::int64_t>(segment.start, row.day.end());
            nearest = std::min(nearest.value_or(time), time);
        } else if (!forward && segment.start < row.day.begin() && row.day.begin() > 0) {
            const auto time = std::min<std::int64_t>(segment.end, row.day.begin() - 1);
            nearest = std::max(nearest.value_or(time), time);
        }
    }
    return nearest;
}

bool PlayProgressAxisModel::canStepDays(bool forward) const {
    return std::ranges::any_of(
        rows_, [forward](const auto& entry) { return nextDay(entry.second, forward).has_value(); });
}

void PlayProgressAxisModel::stepDays(bool forward) {
    // Rows with nothing further on stay where they are, so rows may come to show different days.
    for (auto& [channel, row] : rows_)
        if (const auto time = nextDay(row, forward)) row.day = PlayProgressSpan::dayOf(*time);
    dayAxis_.scrollTo(forward ? 0 : 1);
}

// Measured on the day axis even in record mode, and without regard to whether the row is in one of
// the slots.
bool PlayProgressAxisModel::isInView(const Row& row, int time) const {
    const double place = dayAxis_.pixel(row.day.part(time));
    return row.day.holds(time) && place >= 0 && place < dayAxis_.width();
}

void PlayProgressAxisModel::show(int channel, int time) {
    if (const Row* const found = row(channel); found && !isInView(*found, time)) centre(time);
}

// Who watched the handle goes on to see it.
void PlayProgressAxisModel::follow(Row& row, int before, int now) {
    // A row that shows some other day than the one being played isn't pulled away from it.
    if (!row.day.holds(before)) return;
    // Must be asked before the day changes, since the answer depends on it.
    const bool isWatched = isInView(row, before);
    const PlayProgressSpan day = PlayProgressSpan::dayOf(now);
    // A day without records isn't turned to; the row then stays on its old one.
    if (!row.day.holds(now) && touches(row.channel, day)) row.day = day;
    if (isWatched && row.day.holds(now) && !isInView(row, now)) centre(now);
}

void PlayProgressAxisModel::setPosition(int channel, int time) {
    const auto found = rows_.find(channel);
    if (found == rows_.end() || !mayPlayAt(found->second.channel, time)) return;
    Row& row = found->second;
    // The row already has its new position when follow runs, which therefore gets both times
    // passed in.
    follow(row, std::exchange(row.position, time), time);
}

void PlayProgressAxisModel::setCommonTime(int time) {
    const int before = std::exchange(commonTime_, time);
    for (auto& [channel, row] : rows_) {
        follow(row, before, time);
        // Rows whose records don't reach this time keep their last position.
        if (inStep && mayPlayAt(row.channel, time)) row.position = time;
    }
}

void PlayProgressAxisModel::setRecordMode(int channel, bool on) {
    recordMode_ = on;
    recordChannel_ = channel;
    const Row* const record = row(channel);
    if (!record) return;
    const auto [start, end] = timeOf(record->channel);
    // At the highest zoom the width shows about a minute: two hours of records allow 7200 / 60 =
    // 120.
    recordAxis_.setMaxZoom(static_cast<int>((std::int64_t{end} - start) / 60));
}

const PlayProgressAxisModel::Row* PlayProgressAxisModel::recordRow() const {
    // Also null while the recorded channel has no row, and then days are shown.
    return recordMode_ ? row(recordChannel_) : nullptr;
}

// In record mode all rows are measured by the recorded channel's time, whichever row is passed.
PlayProgressSpan PlayProgressAxisModel::span(const Row& row) const {
    const Row* const record = recordRow();
    if (!record) return row.day;
    const auto [start, end] = timeOf(record->channel);
    return PlayProgressSpan::between(start, end);
}

void PlayProgressAxisModel::setRegions(const QRect& axis, const QRect& names) {
    axisRegion_ = axis;
    names_ = names;
    dayAxis_.setWidth(axis.width());
    recordAxis_.setWidth(axis.width());
}

QRect PlayProgressAxisModel::rowArea(int slot) const {
    // The axis region also holds the hours, so the rows begin where the names do. With names from
    // 20 and the region ending before 140, a slot takes 30 pixels: slot 1 covers 51 to 78, and
    // slot 2 starts at 81.
    const int height = (axisRegion_.bottom() + 1 - names_.top()) / kShownRows;
    return {axisRegion_.left(), names_.top() + slot * height + 1, axisRegion_.width(), height - 2};
}

QRect PlayProgressAxisModel::nameArea(int slot) const {
    const int height = names_.height() / kShownRows;
    return {names_.left(), names_.top() + slot * height + 1, names_.width(), height - 2};
}

int PlayProgressAxisModel::slotAt(int y) const {
    for (int slot = 0; slot < kShownRows; ++slot)
        if (const QRect area = rowArea(slot); area.top() <= y && y <= area.bottom()) return slot;
    return -1;
}

// The place may lie left of 0 or beyond the width when the axis is zoomed. Time 0 stands for no
// time.
std::optional<double> PlayProgressAxisModel::placeOf(const Row& row, int time) const {
    const PlayProgressSpan shown = span(row);
    if (!time || !shown.holds(time)) return {};
    return axis().pixel(shown.part(time));
}

int PlayProgressAxisModel::handleTime(const Row& row) const {
    // A held handle overrides the play. In step, a hold on any channel moves the handle of all
    // rows.
    if (heldHandle && (inStep || heldHandle->channel == row.channel.channel)) return heldHandle->time;
    return inStep ? commonTime_ : row.position;
}

// The handle of the recorded or highlighted row, if it is in view, otherwise the middle of the
// axis.
double PlayProgressAxisModel::zoomAnchor() const {
    const Row* anchor = recordRow();
    for (int slot = 0; slot < kShownRows && !anchor; ++slot)
        if (const Row* const shown = shownRow(slot); shown && shown->channel.channel == highlighted_)
            anchor = shown;
    const auto place = anchor ? placeOf(*anchor, handleTime(*anchor)) : std::nullopt;
    return place && *place > 0 && *place < axis().width() ? *place : axis().width() / 2.0;
}

void PlayProgressAxisModel::scrollTo(int time) {
    if (const Row* const record = recordRow())
        recordAxis_.centre(span(*record).part(time));
    else
        dayAxis_.scrollTo(PlayProgressSpan::dayOf(time).part(time));
}

void PlayProgressAxisModel::centre(int time) { dayAxis_.centre(PlayProgressSpan::dayOf(time).part(time)); }

// The bars point into the row's own records, so they must not outlive a change of the row. Their
// places may lie outside the view.
std::vector<PlayProgressAxisModel::Bar> PlayProgressAxisModel::bars(const Row& row) const {
    const PlayProgressSpan shown = span(row);
    const auto place = [&](std::int64_t time) {
        return static_cast<int>(std::lround(axis().pixel(shown.part(time))));
    };
    const int end = place(shown.begin() + shown.length());
    std::vector<Bar> result;
    for (const PlayProgressSegment& segment : row.channel.segments) {
        if (!(segment.kind & typeMask) || segment.end < segment.start || segment.end < shown.begin() ||
            segment.start >= shown.end())
            continue;
        // Widening must not push a bar over the end of the span. With the end at 1000, a record
        // from 999 to 1000 gets 997 to 1000.
        const int left =
            std::min(place(std::max<std::int64_t>(segment.start, shown.begin())), end - kNarrowestBar);
        const int right = place(std::min<std::int64_t>(segment.end, shown.end()));
        result.push_back({left, std::max(right, left + kNarrowestBar), &segment});
    }
    return result;
}

// Widened bars can overlap, so the record whose real time is closest to the pixel wins, and the
// first one on a tie. At 100 seconds a pixel, a record from 5000 to 5010 is drawn from 50 to 53; x
// = 52 means 5200 and is pulled back to 5010.
PlayProgressAxisModel::Place PlayProgressAxisModel::placeAt(const Row& row, int x) const {
    const PlayProgressSpan shown = span(row);
    const std::int64_t wanted = shown.begin() + std::llround(axis().part(x) * shown.length());
    Place best{-1, static_cast<int>(std::clamp(wanted, shown.begin(), shown.end() - 1))};
    std::int64_t nearest = 0;
    for (const Bar& bar : bars(row)) {
        if (x < bar.left || x >= bar.right) continue;
        // bars has dropped records outside the span, so the lower bound here can't exceed the
        // upper.
        const std::int64_t time =
            std::clamp(wanted, std::max<std::int64_t>(bar.segment->start, shown.begin()),
                       std::min<std::int64_t>(bar.segment->end, shown.end() - 1));
        const std::int64_t distance = std::abs(time - wanted);
        if (best.segment >= 0 && distance >= nearest) continue;
        // `segment` takes the record's type, not its index in the list.
        best = {bar.segment->type, static_cast<int>(time)};
        nearest = distance;
    }
    return best;
}

PlayProgressAxisModel::Place PlayProgressAxisModel::dragHandle(int x) {
    Row& row = rows_.at(heldHandle->channel);
    const Place place = placeAt(row, x);
    heldHandle->time = place.time;
    // Set directly and not through follow, so the axis doesn't scroll under the mouse. After a
    // release beside the records the handle returns to the last time stored here.
    if (place.segment >= 0) row.position = commonTime_ = place.time;
    return place;
}

int PlayProgressAxisModel::placeOfMark(const Row& row, int mark) const {
    const double place = axis().pixel(span(row).part(cutMarks[static_cast<std::size_t>(mark)]));
    return static_cast<int>(std::lround(std::clamp(place, 0.0, axis().width() - 1.0)));
}

int PlayProgressAxisModel::markAt(const Row& row, int x) const {
    const int left = placeOfMark(row, 0);
    const int right = placeOfMark(row, 1);
    // Both marks are under the pointer, so only a move to one side can decide.
    if (x == left && x == right) return -1;
    const int toLeft = std::abs(x - left);
    const int toRight = std::abs(x - right);
    // On equal distance the right mark is taken only beyond it: with both at 100, x = 103 gives 1
    // and x = 97 gives 0.
    return toLeft == toRight ? x > right : toRight < toLeft;
}

bool PlayProgressAxisModel::dragMark(int x) {
    const Row& row = rows_.at(heldMark->channel);
    if (heldMark->mark < 0) heldMark->mark = markAt(row, x);
    if (heldMark->mark < 0) return false;
    const auto [start, end] = timeOf(row.channel);
    const int time = std::min(std::max(placeAt(row, x).time, start), end);
    // With marks at 100 and 200, dragging the first to 250 leaves it at 200.
    const int allowed = heldMark->mark == 0 ? std::min(time, cutMarks[1]) : std::max(time, cutMarks[0]);
    return std::exchange(cutMarks[static_cast<std::size_t>(heldMark->mark)], allowed) != allowed;
}
