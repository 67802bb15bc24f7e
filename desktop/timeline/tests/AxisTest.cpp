/*
 * Checks the arithmetic of the time line without a window: zoom steps, the pixels of hours and
 * records, the days that rows show, positions, scrolling and cut marks. Some tests work on an axis
 * of their own; the others fill the fixture's model through add, change it by zooming, stepping or
 * setting positions, and ask it for pixels, days or the order of rows. Many expected numbers rest
 * on a width of 800 pixels, which at zoom 1 holds a whole day.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "desktop/base/KWDateTime.h"
#include "desktop/timeline/PlayProgressAxisModel.h"

namespace {

constexpr int kDay = 86'400;

int at(int month, int day, int hour, int minute = 0, int second = 0) {
    return static_cast<int>(KW_SOFT_BASE::CKWDateTime::MakeTime(2024, month, day, hour, minute, second));
}

// Starts with an axis of 800 pixels and an area of names that is 92 pixels high from y = 20, so a
// row gets 23. Adding a channel that is there already replaces its row, which several tests rely
// on.
class TimeLine : public testing::Test {
protected:
    TimeLine() { setWidth(800); }
    void setWidth(int width) { model.setRegions({156, 0, width, 112}, {2, 20, 138, 92}); }
    void add(int channel, std::vector<PlayProgressSegment> segments) {
        model.add({channel, L"", std::move(segments), {}});
    }
    void zoomTo(int zoom) { model.axis().zoomTo(zoom, 0); }
    // Gives -1 when the row doesn't show that time. The row itself has to exist, since the pointer
    // is used unchecked.
    int place(int channel, int time) {
        return static_cast<int>(std::lround(model.placeOf(*model.row(channel), time).value_or(-1)));
    }
    std::string day(int channel) {
        const auto date =
            KW_SOFT_BASE::CKWDateTime::FromTime(static_cast<std::uint32_t>(model.row(channel)->day.begin()));
        return std::to_string(date.month) + "-" + std::to_string(date.day);
    }

    PlayProgressAxisModel model;
};

// A turn of the wheel changes the zoom by 1 up to 50 and by 2 above it, and is cut off at 1 and
// 100: 51 goes to 53, but 99 only to 100.
TEST_F(TimeLine, ZoomsInSteps) {
    struct Case {
        int from;
        bool in;
        int to;
    };
    for (const Case& c : {Case{1, true, 2},
                          {50, true, 51},
                          {51, true, 53},
                          {99, true, 100},
                          {100, true, 100},
                          {100, false, 98},
                          {52, false, 50},
                          {50, false, 49},
                          {1, false, 1}}) {
        PlayProgressAxis axis;
        axis.setWidth(800);
        axis.zoomTo(c.from, 0);
        axis.turnWheel(c.in, 0);
        EXPECT_EQ(axis.zoom(), c.to) << "from " << c.from;
    }
}

// Three of five turns zoom in on average, so the walk reaches deep zooms and still comes back. The
// fixed seed makes a failing turn repeatable.
TEST_F(TimeLine, KeepsTheTimeUnderThePointerWhileItZooms) {
    std::mt19937 random(1);
    for (const int width : {300, 801, 2000}) {
        PlayProgressAxis axis;
        axis.setWidth(width);
        for (int turn = 0; turn < 2000; ++turn) {
            const int x = static_cast<int>(random() % static_cast<unsigned>(width));
            const double before = axis.part(x);
            axis.turnWheel(random() % 5 < 3, x);
            // At either end of the day the axis can't move further, so there the time may slip
            // away from the pointer. Elsewhere it has to stay within one pixel. The tiny allowance
            // takes up rounding in floating point.
            const bool stopped = axis.part(0) <= 0 || axis.part(width) >= 1 - 1e-12;
            ASSERT_TRUE(stopped || std::abs(axis.pixel(before) - x) < 1) << "turn " << turn;
            ASSERT_GE(axis.part(0), 0);
            ASSERT_LE(axis.part(width), 1 + 1e-12);
        }
    }
}

TEST_F(TimeLine, HoursCanBeReadAtEveryZoomAndWidth) {
    constexpr int kLabel = 33;
    for (int width = 300; width <= 2000; width += 17) {
        PlayProgressAxis axis;
        axis.setWidth(width);
        for (int zoom = 1; zoom <= 100; ++zoom) {
            axis.zoomTo(zoom, width / 3.0);
            int labels = 0;
            // Far enough to the left that the first label passes the check of the gap.
            int last = -1000;
            for (const PlayProgressTick& tick : hourTicks(axis, kDay, 0, kLabel)) {
                if (!tick.labelled) continue;
                ASSERT_GT(tick.x - last, kLabel) << "width " << width << " zoom " << zoom;
                last = tick.x;
                ++labels;
            }
            ASSERT_GE(labels, 2) << "width " << width << " zoom " << zoom;
        }
    }
}

// Recorders don't change their clocks when the computer does.
TEST_F(TimeLine, EveryHourHasItsPlaceInEveryNight) {
    // Among these dates are nights in which clocks change in Europe or America. A day must still
    // have 24 equal hours on the axis.
    for (const auto& [month, date] : {std::pair{3, 30}, {3, 10}, {3, 31}, {10, 27}, {11, 3}}) {
        for (int hour = 0; hour < 24; ++hour) {
            const int start = at(month, date, hour, 59, 40);
            add(0, {{7, start, start + 40, 2}});
            const auto bar = model.bars(*model.row(0)).at(0);
            // The record lies 20 seconds to either side of a full hour, and an hour is 100/3
            // pixels wide: for hour 0 the bar begins at 33. Its 40 seconds are less than a pixel,
            // so it is widened to 3; the last one is moved from 800 to 797 to fit.
            EXPECT_EQ(bar.left, std::min((hour + 1) * 100 / 3, 797)) << month << " hour " << hour;
            EXPECT_EQ(bar.right - bar.left, 3) << month << " hour " << hour;
            EXPECT_EQ(model.placeAt(*model.row(0), bar.left).segment, 7);
        }
        const int two = at(month, date, 14);
        add(0, {{1, at(month, date, 4), at(month, date, 20), 2}});
        model.highlight(0);
        for (const int width : {300, 800, 1999}) {
            setWidth(width);
            for (const int zoom : {1, 32, 100}) {
                zoomTo(zoom);
                model.centre(two);
                const int x = place(0, two);
                // At zoom 1 the whole day is in view and nothing can be centred, so 14:00 stays at
                // 14/24 of the width. Zoomed in, it comes to the middle.
                EXPECT_NEAR(x, zoom == 1 ? width * 14 / 24.0 : width / 2.0, 1) << month << " zoom " << zoom;
                // A pixel can't tell times apart that are closer than its own length: 288 seconds
                // at width 300 and zoom 1, less than one at width 1999 and zoom 100. The added
                // second covers the rounding.
                EXPECT_LE(std::abs(model.placeAt(*model.row(0), x).time - two), kDay / (width * zoom) + 1);
            }
        }
        model.remove(0);
        setWidth(800);
        zoomTo(1);
    }
}

// A record of one second is drawn 3 pixels wide, and each of these has to lead to it, with a time
// that doesn't leave the record. The three starts cover both ends of the day, where the bar has no
// room on one side.
TEST_F(TimeLine, AShortRecordCanBeHit) {
    for (const int start : {at(5, 5, 0), at(5, 5, 12, 0, 50), at(5, 5, 23, 59, 58)}) {
        add(3, {{0, start, start + 1, 2}});
        const auto bar = model.bars(*model.row(3)).at(0);
        EXPECT_EQ(bar.right - bar.left, 3);
        EXPECT_LE(bar.right, 800);
        for (int x = bar.left; x < bar.right; ++x) {
            const auto [segment, time] = model.placeAt(*model.row(3), x);
            EXPECT_EQ(segment, 0);
            EXPECT_TRUE(time == start || time == start + 1);
        }
        // Beside the bar there is no record, which is reported as -1. The record at midnight has
        // nothing to its left, so a pixel to the right of its bar is asked for instead.
        EXPECT_EQ(model.placeAt(*model.row(3), bar.left ? bar.left - 1 : 4).segment, -1);
    }
    model.typeMask = 4;
    EXPECT_TRUE(model.bars(*model.row(3)).empty());
}

// A step moves all rows at once, each to its own next day with records: the first goes from the
// 1st straight to the 4th, while the second takes the 3rd and then the 4th. A row at its last day
// waits for the others.
TEST_F(TimeLine, ArrowsLeadToDaysWithRecords) {
    add(0, {{0, at(5, 1, 10), at(5, 1, 11), 2}, {1, at(5, 4, 10), at(5, 4, 11), 2}});
    add(1, {{0, at(5, 2, 23), at(5, 4, 1), 2}});
    EXPECT_FALSE(model.canStepDays(false));
    zoomTo(4);
    std::string days;
    while (model.canStepDays(true)) {
        model.stepDays(true);
        days += day(0) + "/" + day(1) + " ";
        EXPECT_EQ(model.axis().offset(), 0);
    }
    EXPECT_EQ(days, "5-4/5-3 5-4/5-4 ");
    model.stepDays(false);
    EXPECT_EQ(day(0) + "/" + day(1), "5-1/5-3");
    // A step forward begins at the morning, a step back at the night: at zoom 4 the day is 3200
    // pixels wide, and 2400 brings its last 800 into view.
    EXPECT_EQ(model.axis().offset(), 2400);

    // A row that is chosen shows where it plays.
    model.setPosition(0, at(5, 4, 10, 30));
    model.highlight(0);
    EXPECT_EQ(day(0), "5-4");
}

// A row that is replaced keeps its highlight, its position and the day it shows, even when that
// day isn't the one of the position. Only when the new records don't fit do both go to the first
// record.
TEST_F(TimeLine, ReplacedRowsGoOn) {
    const std::vector<PlayProgressSegment> records{{0, at(5, 1, 10), at(5, 1, 11), 2},
                                                   {1, at(5, 2, 10), at(5, 2, 11), 2}};
    add(0, records);
    add(1, records);
    model.highlight(1);
    model.setPosition(1, at(5, 1, 10, 30));
    model.stepDays(true);
    add(1, records);
    EXPECT_EQ(model.highlighted(), 1);
    EXPECT_EQ(model.row(1)->position, at(5, 1, 10, 30));
    EXPECT_EQ(day(1), "5-2");
    add(1, {{0, at(6, 1, 10), at(6, 1, 11), 2}});
    EXPECT_EQ(model.row(1)->position, at(6, 1, 10));
    EXPECT_EQ(day(1), "6-1");
}

// Positions up to ten seconds outside a record are taken, those further away are ignored.
TEST_F(TimeLine, TakesPositionsNearTheRecords) {
    const int end = at(5, 1, 11);
    add(0, {{0, at(5, 1, 10), end, 2}});
    for (const auto& [time, taken] : {std::pair{end + 10, true},
                                      {end + 11, false},
                                      {at(5, 1, 10) - 10, true},
                                      {at(5, 1, 10) - 11, false}}) {
        // Goes back to a known position first, so that a refused time can be told from one that
        // was taken.
        model.setPosition(0, end);
        model.setPosition(0, time);
        EXPECT_EQ(model.row(0)->position == time, taken) << time - end;
    }
    // A record without length gives the row no position.
    add(1, {{0, end, end, 2}});
    EXPECT_EQ(model.row(1)->position, 0);
}

// The day follows the position over midnight only in the row that plays, and only while that row
// shows the day being left.
TEST_F(TimeLine, PlaysOverMidnight) {
    const PlayProgressSegment record{0, at(5, 1, 23), at(5, 2, 1), 2};
    add(0, {record});
    add(1, {record});
    add(2, {record});
    model.setPosition(0, at(5, 1, 23, 59, 59));
    model.setPosition(0, at(5, 2, 0, 0, 1));
    EXPECT_EQ(day(0) + " " + day(1), "5-2 5-1");
    EXPECT_EQ(place(0, model.row(0)->position), 0);

    model.stepDays(false);  // someone looks at the first day: it stays
    model.setPosition(0, at(5, 2, 0, 0, 2));
    EXPECT_EQ(day(0), "5-1");
    EXPECT_FALSE(model.placeOf(*model.row(0), model.row(0)->position));

    // The common time takes all rows to the next day, but the third keeps its own position at
    // 23:00. Only with inStep set does the position follow, too.
    model.setCommonTime(at(5, 1, 23, 59, 59));
    model.setCommonTime(at(5, 2, 0, 0, 0));
    EXPECT_EQ(day(0) + " " + day(1) + " " + day(2), "5-2 5-2 5-2");
    EXPECT_EQ(model.row(2)->position, at(5, 1, 23));
    model.inStep = true;
    model.setCommonTime(at(5, 2, 0, 0, 1));
    EXPECT_EQ(model.row(2)->position, at(5, 2, 0, 0, 1));
}

// The view follows the handle only if the handle was in view before. Otherwise someone is looking
// elsewhere and must not be pulled away.
TEST_F(TimeLine, KeepsTheHandleInViewForWhoWatchesIt) {
    const PlayProgressSegment record{0, at(5, 1, 1), at(5, 1, 23), 2};
    const auto isSeen = [this](int channel) {
        const auto at = model.placeOf(*model.row(channel), model.row(channel)->position);
        return at && *at >= 0 && *at < model.axis().width();
    };
    add(0, {record});
    // One hour then fills the width, so at noon a handle at one o'clock is far out of view.
    zoomTo(24);
    model.scrollTo(at(5, 1, 12));
    EXPECT_FALSE(isSeen(0));
    model.setPosition(0, at(5, 1, 1, 1));
    EXPECT_FALSE(isSeen(0));  // somebody looks at another hour
    // Brings the handle into view; from here on even a jump of four hours takes the view along.
    model.show(0, at(5, 1, 1, 1));
    model.setPosition(0, at(5, 1, 5));
    EXPECT_TRUE(isSeen(0));

    // That the handle was in view has to be remembered beyond the removal, while there is no row
    // to ask.
    model.remove(0);  // its next record begins later
    add(0, {{0, at(5, 1, 20), at(5, 1, 21), 2}});
    EXPECT_TRUE(isSeen(0));
    add(0, {{0, at(5, 1, 22), at(5, 1, 23), 2}});  // in place of it
    EXPECT_TRUE(isSeen(0));
    model.scrollTo(at(5, 1, 3));
    add(0, {{0, at(5, 2, 1), at(5, 2, 2), 2}});
    EXPECT_FALSE(isSeen(0));  // somebody looks at another hour
    EXPECT_EQ(model.axis().zoom(), 24);
}

TEST_F(TimeLine, FourRowsAreShown) {
    const auto first = [&] { return model.shownRow(0)->channel.channel; };
    for (const int channel : {30, 20, 10, 40}) add(channel, {});
    // The rows are sorted by channel, and four of them fill the panel, so this has no effect. With
    // a fifth, one step is possible and the second stops at the end.
    model.scrollRows(1);
    EXPECT_EQ(first(), 10);
    add(50, {});
    model.scrollRows(1);
    model.scrollRows(1);
    EXPECT_EQ(first(), 20);
    model.highlight(10);
    EXPECT_EQ(first(), 10);
    model.highlight(50);
    EXPECT_EQ(first(), 20);
    EXPECT_EQ(model.shownRow(4), nullptr);
    // The first row takes the pixels 20 to 42. The topmost pixel of a row, here 20 and 43, belongs
    // to no slot.
    EXPECT_EQ(model.slotAt(20), -1);
    EXPECT_EQ(model.slotAt(21), 0);
    EXPECT_EQ(model.slotAt(43), -1);
}

// Rows vanish and come back when one record ends and the next is loaded. The list must not jump
// then, at any of the four places where seven rows can be scrolled to.
TEST_F(TimeLine, RowsStayWhereTheyAreWhenRecordsFollowEachOther) {
    const auto shown = [&] {
        std::vector<int> channels;
        for (int slot = 0; model.shownRow(slot); ++slot)
            channels.push_back(model.shownRow(slot)->channel.channel);
        return channels;
    };
    for (int channel = 0; channel < 7; ++channel) add(channel, {});
    for (int first = 0; first <= 3; ++first) {
        SCOPED_TRACE(first);
        const std::vector<int> before = shown();
        for (int channel = 0; channel < 7; ++channel) {
            model.remove(channel);
            add(channel, {});
            EXPECT_EQ(shown(), before) << channel;
        }
        // With no rows left there is nothing to hold on to, so the place has to outlast an empty
        // model. They return in reverse order to show that this order doesn't matter.
        for (int channel = 0; channel < 7; ++channel) model.remove(channel);  // all at the same second
        for (int channel = 6; channel >= 0; --channel) add(channel, {});
        EXPECT_EQ(shown(), before);
        model.scrollRows(1);
    }
}

TEST_F(TimeLine, TheChosenRowStaysInSightWhileOthersCome) {
    const auto isShown = [&](int channel) {
        // Needs at least four rows, since the slots are used unchecked.
        for (int slot = 0; slot < PlayProgressAxisModel::kShownRows; ++slot)
            if (model.shownRow(slot)->channel.channel == channel) return true;
        return false;
    };
    std::vector<int> channels(16);
    std::iota(channels.begin(), channels.end(), 0);
    std::mt19937 random;
    for (int i = 0; i < 100; ++i) {
        // A new model for each round drops the regions, too; only slots are asked for here, so no
        // width is needed.
        model = {};
        std::ranges::shuffle(channels, random);
        const int chosen = i % 16;
        for (const int channel : channels) {
            add(channel, {});
            if (channel == chosen) model.highlight(channel);
        }
        EXPECT_TRUE(isShown(chosen)) << i;
        // Scrolls away from the chosen row on purpose. Replacing its records afterwards must not
        // scroll back to it.
        for (const int by : {1, 1, 1, 1, -8}) model.scrollRows(by);  // to look at others
        const int first = model.shownRow(0)->channel.channel;
        add(chosen, {});
        EXPECT_EQ(model.shownRow(0)->channel.channel, first);
    }
}

// A mark outside the view stands at the nearer edge, where it can still be picked up and pulled
// in.
TEST_F(TimeLine, MarksOutOfSightWaitAtTheEdges) {
    const int nine = at(5, 1, 9), ten = at(5, 1, 10);
    add(0, {{0, nine, ten, 2}});
    const PlayProgressAxisModel::Row& row = *model.row(0);
    // Centred on 9:27, the view reaches from 9:15 to 9:39. A pixel is 1.8 seconds, hence the
    // tolerance of 2 below.
    zoomTo(60);  // 24 minutes
    model.centre(at(5, 1, 9, 27));
    // Acts as a press and a short drag: the mark has to be chosen and held before dragMark, and
    // let go afterwards so that the next press chooses anew.
    const auto press = [&](int time) {
        model.heldMark = {0, model.markAt(row, place(0, time))};
        model.dragMark(place(0, time));
        model.heldMark.reset();
    };
    model.cutMarks = {nine, ten};
    EXPECT_EQ(model.placeOfMark(row, 0), 0);
    EXPECT_EQ(model.placeOfMark(row, 1), 799);
    press(at(5, 1, 9, 20));
    press(at(5, 1, 9, 34));
    EXPECT_NEAR(model.cutMarks[0], at(5, 1, 9, 20), 2);
    EXPECT_NEAR(model.cutMarks[1], at(5, 1, 9, 34), 2);

    struct Case {
        const char* name;
        int left, right;
        int x, taken;
    };
    // When both marks wait at one edge, the one that can be pulled into the view is taken: the
    // right one (1) at the left edge, the left one (0) at the right. Exactly on both, the choice
    // stays open (-1).
    for (const Case& c : {Case{"both before", nine, nine + 60, 1, 1},
                          {"both before, at the edge", nine, nine + 60, 0, -1},
                          {"both behind", ten - 60, ten, 798, 0},
                          {"on days before", nine - 5 * kDay, ten - 5 * kDay, 400, 1},
                          {"on days behind", nine + 5 * kDay, ten + 5 * kDay, 400, 0}}) {
        SCOPED_TRACE(c.name);
        model.cutMarks = {c.left, c.right};
        EXPECT_EQ(model.markAt(row, c.x), c.taken);
    }
}

// What a damaged disk says about times must neither stop nor end the program.
TEST_F(TimeLine, EndsWithImpossibleRecords) {
    constexpr int kLast = std::numeric_limits<int>::max();
    constexpr int kFirst = std::numeric_limits<int>::min();
    // No width, so that divisions by it are tried as well.
    setWidth(0);
    // The widest pair spans 4,294,967,295 seconds, more than an int holds, and another ends before
    // it starts. Nothing is expected but that the calls return.
    for (const auto& [start, end] :
         {std::pair{0, kLast}, {kFirst, kLast}, {kLast, kFirst}, {-5, -1}, {0, 0}}) {
        add(0, {{0, start, end, 2}});
        for (const int time : {0, -3, kLast}) {
            model.setPosition(0, time);
            model.highlight(0);
            model.stepDays(true);
            model.stepDays(false);
            model.bars(*model.row(0));
            model.placeAt(*model.row(0), 0);
        }
        model.remove(0);
    }
}

}  // namespace
