/*
 * Checks the plan by which several windows step through their records together. planOf() builds it
 * from a plain list, in which the place of a record is its id; play() walks from moment to moment,
 * forwards or backwards, and writes down what each window has there. Fixed lists are compared as
 * such texts, random ones with a slow search through all records, and very long ones by the number
 * of their steps.
 */
#include "desktop/playback/StepPlan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <utility>

namespace {

constexpr std::uint32_t at(std::uint32_t hour, std::uint32_t minute = 0, std::uint32_t second = 0) {
    // Dividing and multiplying by 86'400 cuts the number down to a midnight in UTC, so that
    // clock() gets the hour back from a simple remainder.
    return 1'700'000'000 / 86'400 * 86'400 + (hour * 60 + minute) * 60 + second;
}

std::string clock(std::uint32_t time) {
    // Seconds are dropped, so 04:59:59 reads "04:59".
    const std::uint32_t minutes = time % 86'400 / 60;
    const auto two = [](std::uint32_t number) { return (number < 10 ? "0" : "") + std::to_string(number); };
    return two(minutes / 60) + ":" + two(minutes % 60);
}

struct Record {
    int window;
    std::uint32_t start, end;
};

// Records are known by their places.
StepPlan planOf(const std::vector<Record>& records) {
    std::map<int, std::vector<TimedRecord>> windows;
    // An end that isn't behind its start counts as unknown, which is how records of length 0 enter
    // the plan.
    for (std::size_t i = 0; i < records.size(); ++i)
        windows[records[i].window].push_back({.id = i,
                                              .start = records[i].start,
                                              .end = records[i].end,
                                              .isEndKnown = records[i].end > records[i].start});
    return StepPlan(std::move(windows));
}

// "10:00 0:1 2:4|…": each moment at which a record begins, or ends for who goes back, with windows and
// records.
std::string play(const StepPlan& plan, std::optional<std::uint32_t> moment, bool isBackward = false) {
    std::string text;
    // Ends when the plan knows no further moment, so it relies on each step leading away from the
    // one before.
    for (; moment; moment = isBackward ? plan.GetPrevious(*moment) : plan.GetNext(*moment)) {
        text += (text.empty() ? "" : "|") + clock(*moment);
        for (const auto& [window, place] : plan.GetRecords(*moment))
            text += ' ' + std::to_string(window) + ':' + std::to_string(place);
    }
    return text;
}

TEST(StepPlan, PlaysEveryCameraAtTheCommonMoment) {
    struct Case {
        const char* name;
        std::vector<Record> records;
        const char* want;
    };
    // Only beginnings are steps. Record 5 ends at 09:12, but no moment is listed for that; it is
    // just missing at 09:15. Where nothing was recorded, play jumps, as from 09:00 to 12:00 in the
    // last case.
    for (const Case& c : {
             Case{"files that change at the same second",
                  {{0, at(9), at(10)}, {1, at(9), at(10)}, {0, at(10), at(11)}, {1, at(10), at(11)}},
                  "09:00 0:0 1:1|10:00 0:2 1:3"},
             Case{"each hour, each half hour, and now and then",
                  {{0, at(9), at(10)},
                   {0, at(10), at(11)},
                   {1, at(8, 45), at(9, 15)},
                   {1, at(9, 15), at(9, 45)},
                   {1, at(9, 45), at(10, 15)},
                   {2, at(9, 10), at(9, 12)},
                   {2, at(9, 50), at(9, 55)}},
                  "08:45 1:2|09:00 0:0 1:2|09:10 0:0 1:2 2:5|09:15 0:0 1:3|09:45 0:0 1:4|09:50 0:0 1:4 "
                  "2:6|10:00 0:1 "
                  "1:4"},
             Case{"over a time without any",
                  {{0, at(9), at(9, 10)}, {1, at(12), at(13)}},
                  "09:00 0:0|12:00 1:1"},
         }) {
        SCOPED_TRACE(c.name);
        // 0 lies before all records, so the moment after it is the first of the plan.
        EXPECT_EQ(play(planOf(c.records), planOf(c.records).GetNext(0)), c.want);
    }
}

// Each camera's record ends where it begins for who goes back.
TEST(StepPlan, GoesBackOverAllThatWasRecorded) {
    const StepPlan plan = planOf({{0, at(1), at(2)},
                                  {0, at(2), at(3)},
                                  {1, at(2, 10), at(2, 20)},
                                  {0, at(3), at(4)},
                                  {1, at(3, 5), at(3, 30)},
                                  {0, at(4, 30), at(5)}});
    // The end itself no longer belongs to a record, so one that lasts until 5:00 is entered at
    // "04:59". From there play goes to "03:59", over the half hour before 4:30 that has no record.
    EXPECT_EQ(play(plan, plan.GetPrevious(at(6)), true),
              "04:59 0:5|03:59 0:3|03:29 0:3 1:4|02:59 0:1|02:19 0:1 1:2|01:59 0:0");
}

// Whatever was recorded: wherever a camera has something it has a record, and time goes on to an end.
TEST(StepPlan, LeavesNothingOutAndComesToAnEnd) {
    // The fixed seed gives the same lists in each run, so the traced number finds a failing one
    // again.
    std::mt19937 random(5);
    const auto below = [&](std::uint32_t count) { return std::uint32_t(random() % count); };
    for (int i = 0; i < 2000; ++i) {
        SCOPED_TRACE(i);
        std::vector<Record> records;
        // Up to twelve records in three windows, all on quarters of an hour and one to five
        // quarters long, so that many begin or end together or overlap within a window.
        for (std::uint32_t count = 1 + below(12); count > 0; --count) {
            const std::uint32_t start = at(below(6), below(4) * 15);
            records.push_back({int(below(3)), start, start + (1 + below(5)) * 900});
        }
        const StepPlan plan = planOf(records);
        std::optional<std::uint32_t> moment = 0;
        for (int steps = 0; moment; moment = plan.GetNext(*moment)) {
            ASSERT_LT(++steps, 1000);
            // What is expected, found the slow way: of the records that contain the moment, with
            // the start but without the end, each window has the one that ends last.
            std::map<int, std::uint32_t> ends;  // of those that go on longest
            for (const Record& record : records)
                if (record.start <= *moment && *moment < record.end)
                    ends[record.window] = std::max(ends[record.window], record.end);
            const auto shown = plan.GetRecords(*moment);
            ASSERT_EQ(shown.size(), ends.size());
            // Compares ends and not places, since two records of a window may end together, and
            // either will do.
            for (const auto& [window, place] : shown) EXPECT_EQ(records[place].end, ends.at(window));
            const auto next = plan.GetNext(*moment);
            if (next) {
                // Strictly later, or play would stand still.
                EXPECT_GT(*next, *moment);
            }
        }
    }
}

// Or the user would wait for minutes, after a double click.
TEST(StepPlan, IsReadyForAnyList) {
    // An hour, a second, and an end that counts as unknown, each 200'000 times at the same moment.
    // They have to fall together into a few steps, with one record for the window and not all of
    // them.
    for (const std::uint32_t length : {3600u, 1u, 0u}) {
        std::vector<Record> records(200'000, {0, at(1), at(1) + length});
        records.push_back({1, at(1), at(2)});
        const StepPlan plan = planOf(records);
        std::optional<std::uint32_t> moment = 0;
        for (int steps = 0; moment; moment = plan.GetNext(*moment)) {
            ASSERT_LT(++steps, 100);
            EXPECT_LE(plan.GetRecords(*moment).size(), 2u);
        }
    }
}

}  // namespace
