#include "desktop/playback/StepPlan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <string>

namespace {

using Moment = StepPlan::Moment;

constexpr std::uint32_t at(std::uint32_t hour, std::uint32_t minute = 0, std::uint32_t second = 0) {
    return 1'700'000'000 / 86'400 * 86'400 + (hour * 60 + minute) * 60 + second;
}

std::string clock(std::uint32_t time) {
    const std::uint32_t minutes = time % 86'400 / 60;
    const auto two = [](std::uint32_t number) { return (number < 10 ? "0" : "") + std::to_string(number); };
    return two(minutes / 60) + ":" + two(minutes % 60);
}

// "10:00 0:1 2:4|…": each moment at which something changes, with windows and places of their records.
std::string play(const StepPlan& plan, std::optional<Moment> moment) {
    std::string text;
    for (; moment; moment = plan.GetNext(*moment)) {
        text += (text.empty() ? "" : "|") + clock(moment->time);
        for (const auto& [window, place] : plan.GetRecords(*moment))
            text += ' ' + std::to_string(window) + ':' + std::to_string(place);
    }
    return text;
}

TEST(StepPlan, PlaysEveryCameraAtTheCommonMoment) {
    struct Case {
        const char* name;
        std::vector<StepPlan::Record> records;
        std::size_t from;
        const char* want;
    };
    for (const Case& c : {
             Case{"files that change at the same second",
                  {{0, at(9), at(10)}, {1, at(9), at(10)}, {0, at(10), at(11)}, {1, at(10), at(11)}},
                  1,
                  "09:00 0:0 1:1|10:00 0:2 1:3"},
             Case{"each hour, each half hour, and now and then",
                  {{0, at(9), at(10)},
                   {0, at(10), at(11)},
                   {1, at(8, 45), at(9, 15)},
                   {1, at(9, 15), at(9, 45)},
                   {1, at(9, 45), at(10, 15)},
                   {2, at(9, 10), at(9, 12)},
                   {2, at(9, 50), at(9, 55)}},
                  0,
                  "09:00 0:0 1:2|09:10 0:0 1:2 2:5|09:15 0:0 1:3|09:45 0:0 1:4|09:50 0:0 1:4 2:6|10:00 0:1 "
                  "1:4"},
             Case{"over a time without any",
                  {{0, at(9), at(9, 10)}, {1, at(12), at(13)}},
                  0,
                  "09:00 0:0|12:00 1:1"},
             Case{"the seconds before an event lie in two records",
                  {{0, at(9), at(10)}, {0, at(9, 59, 30), at(10, 30)}, {1, at(9), at(11)}},
                  0,
                  "09:00 0:0 1:2|09:59 0:1 1:2"},
             Case{"a short record inside a long one",
                  {{0, at(9), at(10)}, {0, at(9, 30), at(9, 30, 40)}},
                  0,
                  "09:00 0:0|09:30 0:1"},
             Case{"the wrong end of a damaged record",
                  {{0, at(9), at(9) + 900'000'000}, {0, at(10), at(11)}, {1, at(9), at(11)}},
                  0,
                  "09:00 0:0 1:2|10:00 0:1 1:2"},
             Case{"one hour twice",
                  {{0, at(1), at(2)},
                   {0, at(2), at(3)},
                   {0, at(2), at(3)},
                   {0, at(3), at(4)},
                   {1, at(1), at(2)},
                   {1, at(2), at(2, 30)},
                   {1, at(2), at(2, 30)},
                   {1, at(2, 30), at(3)},
                   {1, at(2, 30), at(3)},
                   {1, at(3), at(4)}},
                  0,
                  "01:00 0:0 1:4|02:00 0:1 1:5|02:30 0:1 1:7|02:00 0:2 1:6|02:30 0:2 1:8|03:00 0:3 1:9"},
             Case{"one hour twice, with files that began at the half",
                  {{0, at(1, 30), at(2, 30)},
                   {0, at(2, 30), at(3)},
                   {0, at(2), at(2, 30)},
                   {0, at(2, 30), at(3, 30)},
                   {0, at(3, 30), at(4, 30)}},
                  0,
                  "01:30 0:0|02:30 0:1|02:00 0:2|02:30 0:3|03:30 0:4"},
             Case{"one hour twice, beside a camera that recorded through it all, and one that did once",
                  {{0, at(2), at(3)},
                   {0, at(2), at(3)},
                   {0, at(3), at(4)},
                   {1, at(1), at(5)},
                   {2, at(2, 10), at(2, 20)}},
                  0,
                  "02:00 0:0 1:3|02:10 0:0 1:3 2:4|02:00 0:1 1:3|02:10 0:1 1:3 2:4|03:00 0:2 1:3"},
             Case{"one hour twice, with short records in both",
                  {{0, at(2), at(3)},
                   {0, at(2), at(3)},
                   {1, at(2, 10), at(2, 10, 40)},
                   {1, at(2, 10, 20), at(2, 11)},
                   {1, at(2, 50), at(2, 51)}},
                  0,
                  "02:00 0:0|02:10 0:0 1:2|02:50 0:0 1:4|02:00 0:1|02:10 0:1 1:3"},
             Case{"three times",
                  {{0, at(2), at(3)}, {0, at(2), at(3)}, {0, at(2), at(3)}, {0, at(3), at(4)}},
                  0,
                  "02:00 0:0|02:00 0:1|02:00 0:2|03:00 0:3"},
         }) {
        SCOPED_TRACE(c.name);
        const StepPlan plan(c.records);
        EXPECT_EQ(play(plan, plan.GetStart(c.from)), c.want);
    }
}

// Each camera's record ends where it begins for who goes back, in both hours of a clock that was set back.
TEST(StepPlan, GoesBackOverAllThatWasRecorded) {
    std::vector<StepPlan::Record> records{{0, at(1), at(2)},         {0, at(2), at(3)},
                                          {1, at(2, 10), at(2, 20)}, {0, at(2), at(3)},
                                          {1, at(2, 5), at(2, 30)},  {0, at(3, 30), at(4)}};
    for (std::uint32_t i = 0; i < records.size(); ++i) records[i].partition = 0, records[i].cluster = i;
    const StepPlan plan(records);
    std::string text;
    for (std::optional<Moment> moment{{1, at(5)}}; (moment = plan.GetPrevious(*moment));) {
        text += (text.empty() ? "" : "|") + clock(moment->time);
        for (const auto& [window, place] : plan.GetRecords(*moment))
            text += ' ' + std::to_string(window) + ':' + std::to_string(place);
    }
    EXPECT_EQ(text, "03:59 0:5|02:59 0:3|02:29 0:3 1:4|02:59 0:1|02:19 0:1 1:2|01:59 0:0");
}

TEST(StepPlan, FindsTheHourThatIsMeant) {
    const StepPlan plan({{0, at(1), at(2)}, {0, at(2), at(3)}, {0, at(2), at(3)}, {0, at(3), at(4)}});
    const Moment second = plan.GetStart(2);
    EXPECT_GT(second, plan.GetStart(1));
    EXPECT_EQ(plan.GetRecords(second).at(0), 2u);
    const auto recordAt = [&](std::uint32_t time, const Moment& near) {
        return plan.GetRecords(plan.GetMoment(time, near)).at(0);
    };
    EXPECT_EQ(recordAt(at(2, 30), plan.GetStart(0)), 1u);
    EXPECT_EQ(recordAt(at(2, 30), plan.GetStart(3)), 2u);
    EXPECT_EQ(recordAt(at(1, 30), plan.GetStart(3)), 0u);
    EXPECT_EQ(recordAt(at(3, 30), plan.GetStart(0)), 3u);
    EXPECT_TRUE(plan.IsOver({0, at(3)}));
    EXPECT_FALSE(plan.IsOver({1, at(3)}));
}

// Whatever was recorded: every record has its turn, but for those that lie inside a longer one, and time goes
// back only over what the clock showed again.
TEST(StepPlan, LeavesNothingOutAndComesToAnEnd) {
    std::mt19937 random(5);
    const auto below = [&](std::uint32_t count) { return std::uint32_t(random() % count); };
    for (int i = 0; i < 2000; ++i) {
        SCOPED_TRACE(i);
        std::vector<StepPlan::Record> records;
        for (std::uint32_t count = 1 + below(12); count > 0; --count) {
            const std::uint32_t start = at(below(6), below(4) * 15);
            records.push_back({int(below(3)), start, start + below(5) * 900});
        }
        const StepPlan plan(records);
        std::set<std::size_t> seen;
        std::optional<Moment> moment{Moment{}};
        for (int steps = 0; moment; moment = plan.GetNext(*moment)) {
            ASSERT_LT(++steps, 1000);
            for (const auto& [window, place] : plan.GetRecords(*moment)) {
                seen.insert(place);
                EXPECT_EQ(records[place].camera, window);
                EXPECT_LE(records[place].start, moment->time);
                EXPECT_GE(records[place].end, moment->time);
            }
            const auto next = plan.GetNext(*moment);
            if (next) {
                EXPECT_GT(*next, *moment);
            }
        }
        const auto isBeside = [&](const StepPlan::Record& record) {
            return std::ranges::any_of(records, [&](const StepPlan::Record& other) {
                return other.camera == record.camera && other.start <= record.start &&
                       other.end >= record.end && other.end - other.start > record.end - record.start;
            });
        };
        for (std::size_t place = 0; place < records.size(); ++place) {
            if (records[place].end > records[place].start + 60 && !isBeside(records[place])) {
                EXPECT_TRUE(seen.contains(place)) << place;
            }
        }
    }
}

// Or the user would wait for minutes, after a double click.
TEST(StepPlan, BelievesNoClockThatWasSetBackThousandsOfTimes) {
    std::vector<StepPlan::Record> records(200'000, {0, at(1), at(2)});
    for (const std::uint32_t length : {3600u, 1u, 0u}) {
        for (StepPlan::Record& record : records) record.end = at(1) + length;
        records.resize(200'000);
        records.insert(records.end(), 2, {1, at(1), at(2)});  // another camera saw the hour twice
        const StepPlan plan(records);
        std::optional<Moment> moment{Moment{}};
        for (int steps = 0; moment; moment = plan.GetNext(*moment)) {
            ASSERT_LT(++steps, 100);
            EXPECT_LE(plan.GetRecords(*moment).size(), 2u);
        }
    }
}

}  // namespace
