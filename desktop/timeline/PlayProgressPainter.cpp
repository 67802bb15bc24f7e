/*
 * Draws the time line from the model in one pass, from the background up to the pointer. Boxes for
 * the times are chosen before the hours are drawn, because an hour's label is left out where such
 * a box stands. Among the boxes the pointer's comes first, then that of a dragged mark, then the
 * handle's, each keeping clear of those before it. These boxes and the top of a shared handle stay
 * in members, so one object serves one drawing.
 */
#include "desktop/timeline/PlayProgressPainter.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "desktop/base/KWDateTime.h"
#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWTheme.h"

namespace {

QColor track() { return theme::kNight.darker(130); }

QString twoDigits(std::int64_t number) { return QString("%1").arg(number, 2, 10, QChar('0')); }

// Hours aren't wrapped at midnight: 5400 gives 01:30, 86400 gives 24:00.
QString hourText(std::int64_t seconds) {
    return twoDigits(seconds / 3600) + ':' + twoDigits(seconds / 60 % 60);
}
QString timeText(std::int64_t seconds) { return hourText(seconds) + ':' + twoDigits(seconds % 60); }

// Seconds since midnight by the clock: 01:02:03 gives 3723.
std::int64_t secondOfDay(int time) {
    const auto clock = KW_SOFT_BASE::CKWDateTime::FromTime(static_cast<std::uint32_t>(time));
    return (clock.hour * 60 + clock.minute) * 60 + clock.second;
}

QString dateText(const PlayProgressSpan& day) {
    const auto date = KW_SOFT_BASE::CKWDateTime::FromTime(static_cast<std::uint32_t>(day.begin()));
    return QString("%1-%2-%3").arg(date.year).arg(twoDigits(date.month), twoDigits(date.day));
}

}  // namespace

void PlayProgressPainter::draw(std::optional<QPoint> pointer, const QRect& backward, const QRect& forward) {
    const bool earlier = model_.canStepDays(false);
    const bool later = model_.canStepDays(true);
    // With records in neither direction both arrows are left out; with records in one, the other
    // arrow is shown disabled.
    if (earlier || later) {
        painter_.drawPixmap(backward, earlier ? pictures_.backward : pictures_.backwardDisabled);
        painter_.drawPixmap(forward, later ? pictures_.forward : pictures_.forwardDisabled);
    }
    if (axis_.isEmpty()) return;
    // All slots get a track, also those without a row.
    for (int slot = 0; slot < PlayProgressAxisModel::kShownRows; ++slot)
        painter_.fillRect(model_.rowArea(slot), track());
    // Must be set before placeTimes, which keeps the other times off this box.
    if (pointer) pointerTime_ = timeAbove(pointer->x());
    placeTimes();
    drawHours();
    for (int slot = 0; slot < PlayProgressAxisModel::kShownRows; ++slot)
        if (const Row* const row = model_.shownRow(slot)) drawRow(*row, slot);
    for (int slot = 0; slot < PlayProgressAxisModel::kShownRows; ++slot)
        if (const Row* const row = model_.shownRow(slot)) {
            // Marks go first, so that the handle lies on top where they meet.
            if (model_.cutting) drawCutMarks(*row, model_.rowArea(slot));
            drawHandle(*row, model_.rowArea(slot));
        }
    // A null box means that there was nothing to show or no room for it.
    for (const auto& [box, time] : {handleTime_, markTime_})
        if (!box.isNull()) drawTime(box, secondOfDay(time));
    if (pointer) drawPointer(*pointer);
}

// In the row that is in use. The handle's time goes out of the way of the mark that somebody drags.
void PlayProgressPainter::placeTimes() {
    for (int slot = 0; slot < PlayProgressAxisModel::kShownRows; ++slot) {
        const Row* const row = model_.shownRow(slot);
        if (!row || row->channel.channel != model_.highlighted()) continue;
        const QRect area = model_.rowArea(slot);
        // The mark's box is settled first because placeTime keeps the handle's time away from it.
        if (const auto& held = model_.heldMark; held && held->mark >= 0) {
            const int time = model_.cutMarks[static_cast<std::size_t>(held->mark)];
            if (const auto x = xOf(*row, time)) markTime_ = {placeTime(*row, area, *x, *x), time};
        }
        const int time = model_.handleTime(*row);
        if (const auto x = xOf(*row, time)) {
            // The time is placed beside the whole of a short record, not just beside the handle.
            const auto [from, to] = shortRecordAt(*row, *x);
            handleTime_ = {placeTime(*row, area, from, to), time};
        }
    }
}

void PlayProgressPainter::drawHours() {
    const QFontMetrics metrics = painter_.fontMetrics();
    const int labelWidth = metrics.horizontalAdvance(hourText(0));
    const int bottom = model_.rowArea(0).top() - 1;
    const int end = model_.rowArea(PlayProgressAxisModel::kShownRows - 1).bottom();
    const Row* const record = model_.recordRow();
    // The day axis is the same for all rows, so any day will do here: only its length is used, and
    // the clock starts at 0.
    const PlayProgressSpan span = record ? model_.span(*record) : PlayProgressSpan::dayOf(0);
    for (const auto& tick : hourTicks(model_.axis(), span.length(), record ? span.clock() : 0, labelWidth)) {
        // The tick at the very end falls on the width itself and is moved to the last pixel.
        const int x = axis_.left() + std::min(tick.x, axis_.width() - 1);
        painter_.fillRect(x, bottom - 3, 1, 3, theme::kNightFaint);
        if (!tick.labelled) continue;
        // A labelled hour runs down through all rows to the last pixel of the lowest one. The
        // records are drawn later and cover it.
        painter_.fillRect(x, bottom - 3, 1, end - bottom + 4, theme::kNightFaint);
        const QRect label(x - labelWidth / 2, axis_.top(), labelWidth + 1, bottom - 3 - axis_.top());
        if (label.intersects(pointerTime_) || label.intersects(markTime_.box) ||
            label.intersects(handleTime_.box))
            continue;
        painter_.setPen(theme::kNightInk);
        // A recorded span may pass midnight: 90,000 reads 01:00, while exactly 86,400 stays 24:00.
        painter_.drawText(label, Qt::AlignCenter | Qt::TextDontClip,
                          hourText(tick.seconds > 86'400 ? tick.seconds - 86'400 : tick.seconds));
    }
}

void PlayProgressPainter::drawRow(const Row& row, int slot) {
    const QRect area = model_.rowArea(slot);
    drawName(row, model_.nameArea(slot));
    painter_.save();
    // Bars of a zoomed axis reach beyond the row on both sides.
    painter_.setClipRect(area);
    for (const auto& bar : model_.bars(row)) {
        const QRect place(axis_.left() + bar.left, area.top() + 1, bar.right - bar.left, area.height() - 2);
        // Only the visible part is tiled, as zooming can make a bar many times wider than the row.
        painter_.drawTiledPixmap(place & area,
                                 bar.segment->kind == 2 ? pictures_.record : pictures_.eventRecord);
    }
    if (model_.cutting) dimOutsideCut(row, area);
    // Ends the clipping before the frame is drawn.
    painter_.restore();
    if (model_.framed && row.channel.channel == model_.highlighted()) {
        painter_.setPen(QColor(56, 182, 255));
        painter_.drawRect(area.adjusted(1, 0, -2, -1));
    }
}

void PlayProgressPainter::drawName(const Row& row, const QRect& area) {
    if (row.channel.channel == model_.highlighted()) painter_.drawPixmap(area, pictures_.highlightedChannel);
    constexpr int kMargin = 6;
    const QRect inside = area.adjusted(kMargin, 0, -kMargin, 0);
    const QString date = row.channel.hasDate ? dateText(row.day) : QString();
    // The name gets what the date leaves over. Without a date this width is 0.
    const int dateWidth = painter_.fontMetrics().horizontalAdvance(date);
    painter_.setPen(theme::kNightInk);
    painter_.drawText(inside, Qt::AlignRight | Qt::AlignVCenter, date);
    painter_.setPen(theme::kPaper);
    DrawCaption(painter_, inside.adjusted(0, 0, -dateWidth - kMargin, 0), Qt::AlignLeft | Qt::AlignVCenter,
                QString::fromStdWString(row.channel.name));
}

void PlayProgressPainter::dimOutsideCut(const Row& row, const QRect& area) {
    const PlayProgressSpan span = model_.span(row);
    const auto edge = [&](int time) {
        if (const auto place = model_.placeOf(row, time))
            return std::clamp(static_cast<int>(std::lround(*place)), 0, axis_.width());
        // A mark that isn't on the row's span, or is 0, counts as standing at the edge on its
        // side.
        return time < span.begin() ? 0 : axis_.width();
    };
    QColor shade = track();
    shade.setAlphaF(0.7);
    const int left = edge(model_.cutMarks[0]);
    const int right = edge(model_.cutMarks[1]);
    painter_.fillRect(area.left(), area.top(), left, area.height(), shade);
    painter_.fillRect(area.left() + right, area.top(), axis_.width() - right, area.height(), shade);
}

// In the widget's pixels, or nothing when out of view. A place of -0.4 still rounds to the first
// pixel, and 599.7 of 600 is held at the last one, 599.
std::optional<int> PlayProgressPainter::xOf(const Row& row, int time) const {
    const auto place = model_.placeOf(row, time);
    if (!place || *place < -0.5 || *place >= axis_.width()) return {};
    return axis_.left() + std::min(static_cast<int>(std::lround(*place)), axis_.width() - 1);
}

void PlayProgressPainter::drawCutMarks(const Row& row, const QRect& area) {
    for (int mark = 0; mark < 2; ++mark) {
        const int x = axis_.left() + model_.placeOfMark(row, mark);
        const QPixmap& picture = pictures_.cutMarks[mark];
        // The first mark's picture starts at its pixel and the second's ends there, so both lie
        // towards the inside of the cut: 8 pixels wide at x = 100, the second covers 93 to 100. At
        // the edges they are shifted to stay whole.
        const int left = mark == 0 ? std::min(x, axis_.right() + 1 - picture.width())
                                   : std::max(x + 1 - picture.width(), axis_.left());
        painter_.drawPixmap(left, area.top(), picture, 0, 0, picture.width(), area.height());
    }
}

void PlayProgressPainter::drawHandle(const Row& row, const QRect& area) {
    const auto x = xOf(row, model_.handleTime(row));
    if (!x) return;
    // One for all rows goes on from row to row.
    const QRect line = model_.inStep ? area.adjusted(0, -1, 0, 1) : area;
    if (handleTop_ < 0 || !model_.inStep) handleTop_ = line.top();
    const QPixmap& picture = pictures_.handle;
    painter_.drawPixmap(*x - picture.width() / 2, line.top(), picture, 0, line.top() - handleTop_,
                        picture.width(), line.height());
}

// It stays whole to the eye: times stand beside it.
std::pair<int, int> PlayProgressPainter::shortRecordAt(const Row& row, int x) const {
    int from = x;
    int to = x;
    for (const auto& bar : model_.bars(row)) {
        const int left = axis_.left() + bar.left;
        const int right = axis_.left() + bar.right;
        // Records wider than two times are passed over, since a time beside them would stand far
        // from the handle. If several short ones meet at x, the range covers them all.
        if (right - left > 2 * timeWidth() || x < left || x > right) continue;
        from = std::min(from, left);
        to = std::max(to, right);
    }
    return {from, to};
}

void PlayProgressPainter::drawPointer(QPoint pointer) {
    const int x = pointer.x() - axis_.left();
    const Row* const record = model_.recordRow();
    // Chosen as the panel does for the mouse, so the time shown is the one a press here would
    // mean. Where there is no row, it is read from the hours of the axis.
    const Row* const row = record ? record : model_.shownRow(model_.slotAt(pointer.y()));
    const int top = model_.rowArea(0).top();
    painter_.fillRect(pointer.x(), top, 1, axis_.bottom() + 1 - top, theme::kNightInk);
    drawTime(pointerTime_,
             row ? secondOfDay(model_.placeAt(*row, x).time) : std::llround(model_.axis().part(x) * 86'400));
}

// Tries the right side, then the left, then the strip of the hours, and gives a null box if that
// is taken too. For a record from 200 to 210 and a width of 60, the boxes start at 217 and at 133.
QRect PlayProgressPainter::placeTime(const Row& row, const QRect& area, int from, int to) const {
    constexpr int kGap = 7;  // the grip of a handle
    const int width = timeWidth();
    const auto isFree = [&](const QRect& box) {
        // Handles and marks run through the full height of the row, so testing one line of the box
        // is enough.
        const auto hides = [&](std::optional<int> x) { return x && box.contains(*x, box.top()); };
        const auto hidesMark = [&](int mark) { return hides(axis_.left() + model_.placeOfMark(row, mark)); };
        return box.left() >= area.left() && box.right() < area.right() && !box.intersects(markTime_.box) &&
               !hides(xOf(row, model_.handleTime(row))) &&
               !(model_.cutting && (hidesMark(0) || hidesMark(1)));
    };
    for (const int left : {to + kGap, from - kGap - width})
        if (const QRect box(left, area.top() + 2, width, area.height() - 4); isFree(box)) return box;
    const QRect above = timeAbove((from + to) / 2);
    return above.intersects(pointerTime_) || above.intersects(markTime_.box) ? QRect() : above;
}

QRect PlayProgressPainter::timeAbove(int x) const {
    const int width = timeWidth();
    // Centred on x but kept inside the axis. If the axis is narrower than the box, the left edge
    // wins.
    const int left = std::max(std::min(x - width / 2, axis_.right() - width), axis_.left());
    return {left, axis_.top() + 1, width, model_.rowArea(0).top() - 3 - axis_.top()};
}

int PlayProgressPainter::timeWidth() const {
    constexpr int kMargin = 4;
    // All times share the width of 00:00:00, so a box keeps its size while the time runs.
    return painter_.fontMetrics().horizontalAdvance(timeText(0)) + 2 * kMargin;
}

void PlayProgressPainter::drawTime(const QRect& box, std::int64_t secondOfDay) {
    painter_.drawPixmap(box, pictures_.time);
    painter_.setPen(theme::kPaper);
    painter_.drawText(box, Qt::AlignCenter | Qt::TextDontClip, timeText(secondOfDay));
}
