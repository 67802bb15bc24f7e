/*
 * Checks which record a window goes on with when its own has ended, and from which moment on. A
 * test lists records by hand; Recorded lays them into the page's rows, plays one, lets its player
 * tell its times and end, and reads from the play logic what the window has then. A record is
 * known by its place in the list, however the rows are sorted, so a whole evening can be written
 * as "1 0@21 2". Later tests put several windows side by side, and the last one draws its lists at
 * random.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "desktop/base/KWDateTime.h"
#include "desktop/playback/tests/PlaybackWorld.h"
#include "desktop/records/ClockChanges.h"

// What follows by itself in the window of a record that has ended, and from which moment on.

namespace {

using KW_SOFT_BASE::CKWDateTime;

// Seconds behind nine o'clock.
constexpr int kMinute = 60, kHour = 3600;

struct Listed {
    int channel, type;  // as recorders write it: 0 is continuous
    // Both count seconds from nine o'clock, so 20 * kMinute to 21 * kMinute is a record from 9:20
    // to 9:21.
    int start, end;
    bool isEndKnown = true;  // or only its player knows it
};

// Records as they lie on a disk, or in a folder, where nobody knows their types.
class Recorded {
public:
    // ahead moves what the players tell, but not the rows: with seven hours a row says 9:00 while
    // its pictures say 16:00.
    explicit Recorded(const std::vector<Listed>& records, bool isOnDisk = true, int ahead = 0)
        : records_(records), ahead_(ahead) {
        const auto disk = std::make_shared<std::wstring>(L"disk");
        std::vector<RecordRow>& rows = world.page->rows;
        // The page comes with rows of its own, which would otherwise be there to be chosen, too.
        rows.clear();
        for (const Listed& record : records) {
            RecordRow& row = rows.emplace_back();
            row.channel = record.channel;
            row.kibibytes = 1000;
            row.start = at(record.start);
            // An unknown end stands far in the future. Whoever took it for the real one would see
            // this record beside all that follows.
            row.end = record.isEndKnown ? at(record.end) : CKWDateTime{2037, 12, 31, 23, 59, 59};
            row.isEndKnown = record.isEndKnown;
            // The place in the list, noted before the sort moves the rows. Records on a disk share
            // one location, so there this number is what tells their paths apart.
            row.firstCluster = static_cast<std::uint32_t>(rows.size() - 1);
            // -1 is a type that nobody knows, as for files in a folder.
            row.diskType = isOnDisk ? record.type : -1;
            row.location =
                isOnDisk ? disk : std::make_shared<std::wstring>(L"/" + std::to_wstring(row.firstCluster));
        }
        // Stable, so that records that begin in the same second keep the order of the list. In
        // "two hours" the starts at 0, 30, 0 and 30 minutes therefore lie as 0 2 1 3.
        std::ranges::stable_sort(rows, {}, &RecordRow::start);
        FindClockChanges(rows);
    }

    // Double clicks these.
    void Play(const std::vector<std::size_t>& records) {
        std::vector<int> rows;
        for (const std::size_t record : records) {
            // The window wants rows, not places in the list, so each record is looked up by its
            // number. It has to be there, as the result is used without a check.
            const auto found = std::ranges::find(world.page->rows, record, &RecordRow::firstCluster);
            rows.push_back(static_cast<int>(found - world.page->rows.begin()));
        }
        world.Play(0, rows);
    }
    void End(const std::vector<int>& windows) {
        for (const int window : windows) {
            // Each player tells the times of its record before it ends. For a record whose end
            // nobody noted, this is where the real end is first heard of.
            const Listed& record = records_[Get(window)];
            world.Times(window, Tell(record.start), Tell(record.end));
            world.End(window);
        }
        // Once, behind the loop, so that windows that end together have all ended before the
        // waiting work is run to its end.
        world.Settle();
    }
    bool Plays(int window) const { return world.logic->players.contains(window); }
    // The record of a window.
    std::size_t Get(int window) const {
        // The digits behind the last slash are the record's number, in "disk/3" as well as in
        // "/3".
        const std::wstring& path = world.logic->players.at(window).path;
        return static_cast<std::size_t>(std::wcstol(path.c_str() + path.rfind(L'/') + 1, nullptr, 10));
    }
    // "3", or "3@21" from 9:21 on.
    std::string Describe(int window) const {
        // startAt is on the clock of the pictures, so nine o'clock is taken on that clock, too. 0
        // means from the beginning and adds nothing. Seconds are dropped: 3594 of them after nine
        // give "@59".
        const std::uint32_t startAt = world.logic->players.at(window).startAt;
        const std::string from = startAt ? "@" + std::to_string((startAt - Tell(0)) / kMinute) : "";
        return std::to_string(Get(window)) + from;
    }

    PlaybackWorld world;

private:
    static std::uint32_t Time(int seconds) {
        return CKWDateTime::MakeTime(2024, 3, 15, 9, 0, 0) + static_cast<std::uint32_t>(seconds);
    }
    static CKWDateTime at(int seconds) { return CKWDateTime::FromTime(Time(seconds)); }
    // For what players say; the rows use at(), which leaves ahead_ out.
    std::uint32_t Tell(int seconds) const { return Time(seconds + ahead_); }

    std::vector<Listed> records_;
    int ahead_;  // by so much the clock of the pictures
};

// All that the window of a record shows by itself.
std::string watch(Recorded& recorded, std::size_t first) {
    recorded.Play({first});
    std::string shown;
    // Ends when the window has nothing more to play. 20 is more than a list here has records, so a
    // choice that went in circles would fail the comparison instead of hanging.
    for (int i = 0; i < 20 && recorded.Plays(0); ++i) {
        shown += (i ? " " : "") + recorded.Describe(0);
        recorded.End({0});
    }
    return shown;
}

TEST(RecordChoice, GoesOnWhereTheLastRecordEnded) {
    struct Case {
        const char* name;
        std::vector<Listed> records;
        std::size_t first;
        const char *onDisk, *inFolder;
    };
    const Listed nine{1, 0, 0, kHour}, ten{1, 0, kHour, 2 * kHour};
    // Takes fractions, too: 59.9 minutes end at second 3594, six seconds before the hour is full.
    const auto minutes = [](int type, double start, double end) {
        return Listed{1, type, static_cast<int>(start * kMinute), static_cast<int>(end * kMinute)};
    };
    for (const Case& c : {
             // In "1 0@21 2" the event ends at 9:21, the window goes on in the hour from there,
             // and then comes the next hour. In a folder, without types, an event that reaches
             // into the next hour is followed by that hour from its beginning: "2 1" in place of
             // "2 1@61".
             Case{"files", {nine, ten}, 0, "0 1", "0 1"},
             Case{"an event beside its hour", {nine, minutes(1, 20, 21), ten}, 1, "1 0@21 2", "1 0@21 2"},
             Case{"an hour that has events", {nine, minutes(1, 20, 21), ten}, 0, "0 2", "0 2"},
             Case{
                 "an event that began with its hour", {nine, minutes(1, 0, 1), ten}, 1, "1 0@1 2", "1 0@1 2"},
             Case{"an event over the change of files", {nine, ten, minutes(1, 59, 61)}, 2, "2 1@61", "2 1"},
             Case{"beside files that leave out a few seconds",
                  {minutes(0, 0, 59.9), minutes(1, 50, 61), minutes(0, 60, 120)},
                  0,
                  "0 1@59 2@61",
                  "0 1 2"},
             Case{"an event in place of the continuous record",
                  {minutes(0, 0, 20), minutes(1, 20, 30), minutes(0, 30, 60)},
                  0,
                  "0 1 2",
                  "0 1 2"},
             Case{"a clock that was corrected by a minute",
                  {minutes(0, 0, 30), minutes(0, 29, 60), minutes(0, 60, 90)},
                  0,
                  "0 1 2",
                  "0 1 2"},
             Case{"records of the same times", {nine, minutes(1, 0, 60), ten}, 0, "0 1 2", "0 1 2"},
             Case{"two hours",
                  {minutes(0, 0, 30), minutes(0, 30, 60), minutes(0, 0, 30), minutes(0, 30, 60), ten},
                  0,
                  "0 1 2 3 4",
                  "0 2 1 3 4"},
             Case{"an event in the second of two hours",
                  {minutes(0, 0, 30), minutes(0, 30, 60), minutes(0, 0, 30), minutes(1, 10, 11),
                   minutes(0, 30, 60), ten},
                  3,
                  "3 2@11 4 5",
                  "3 0@11 2 1 4 5"},
         }) {
        SCOPED_TRACE(c.name);
        for (const bool isOnDisk : {true, false}) {
            // In the folder the players are seven hours ahead of the rows, so a choice that
            // compared a player's time with a row's as they stand would go wrong there.
            Recorded recorded(c.records, isOnDisk, isOnDisk ? 0 : 7 * kHour);
            EXPECT_EQ(watch(recorded, c.first), isOnDisk ? c.onDisk : c.inFolder);
        }
    }
}

// Two records have the same times, as in the night in which clocks are set back, and one is there as AVI,
// too.
TEST(RecordChoice, PlaysNoCopyOfWhatTheWindowCameFrom) {
    Recorded recorded({{1, 0, 0, kHour}, {1, 0, 0, kHour}, {1, 0, 0, kHour}}, false);
    std::vector<RecordRow>& rows = recorded.world.page->rows;
    // 900 bytes came out of the 1000 of record 2, which is therefore left out as already seen.
    // Record 1, with 2000, is the other hour and follows.
    rows[0].fileKind = VEXO_OBJECT_AVI;  // of the third, for that is the smaller one
    rows[0].bytes = 900;
    rows[1].bytes = 2000;
    rows[2].bytes = 1000;
    EXPECT_EQ(watch(recorded, 0), "0 1");
}

// Several windows, which "One moment" has filled or the user one by one.
TEST(RecordChoice, LeavesToAnotherWindowWhatThatShows) {
    const std::vector<Listed> records{{1, 0, 0, kHour},
                                      {1, 1, 20 * kMinute, 21 * kMinute},
                                      {1, 1, 50 * kMinute, kHour},
                                      {1, 1, 59 * kMinute, 61 * kMinute},
                                      {1, 0, kHour, 2 * kHour},
                                      {1, 0, 2 * kHour, 3 * kHour},
                                      {1, 0, 3 * kHour, 4 * kHour}};
    struct Case {
        const char* name;
        std::vector<std::size_t> chosen;
        std::vector<int> ended;
        const char* want;
    };
    // chosen fills the windows from 0 on, ended names the windows that end, and want is what plays
    // afterwards. With 4 and 5 chosen and window 0 ended, 5 is already in window 1, so window 0
    // goes on to 6.
    for (const Case& c : {
             Case{"an event beside its hour", {0, 1}, {1}, "0"},
             Case{"two events", {1, 2}, {0}, "0@21 2"},
             Case{"an event that ends with its hour", {0, 2}, {0, 1}, "4"},
             Case{"an event over the change of files", {0, 3}, {0, 1}, "4"},
             Case{"the hour before the one that plays", {4, 5}, {0}, "6 5"},
         }) {
        SCOPED_TRACE(c.name);
        Recorded recorded(records);
        recorded.Play(c.chosen);
        recorded.End(c.ended);
        std::string shown;
        // A window for which nothing was left has no player any more and adds nothing. So two
        // windows that end together at ten leave a single "4".
        for (const auto& [window, player] : recorded.world.logic->players)
            shown += (shown.empty() ? "" : " ") + recorded.Describe(window);
        EXPECT_EQ(shown, c.want);
    }
}

// Nobody noted when the power went: only players know.
TEST(RecordChoice, PassesWhatEndedWithThePower) {
    // Both really end at 9:32, but their rows can't say so.
    const Listed nine{1, 0, 0, 32 * kMinute, false}, motion{1, 2, 30 * kMinute, 32 * kMinute, false};
    const Listed later{1, 2, 40 * kMinute, 41 * kMinute}, ten{1, 0, kHour, 2 * kHour};
    struct Case {
        const char* name;
        std::vector<Listed> records;
        std::size_t first;
        const char* want;
    };
    // Once record 0 has told its end at 9:32, the event that began at 9:30 lies beside it and is
    // passed over, while the one of 9:40 lies behind it and is shown.
    for (const Case& c : {
             Case{"an event beside", {nine, motion, ten}, 0, "0 2"},
             Case{"from that event on", {nine, motion, ten}, 1, "1 2"},
             Case{"the last records of a disk", {nine, motion}, 0, "0"},
             Case{"an event before the continuous record begins again", {nine, later, ten}, 0, "0 1 2"},
         }) {
        SCOPED_TRACE(c.name);
        Recorded recorded(c.records);
        EXPECT_EQ(watch(recorded, c.first), c.want);
    }
}

TEST(RecordChoice, ShowsNothingTwice) {
    // Has its default seed, so each run draws the same disks, and the number in a failure leads
    // back to one of them.
    std::mt19937 random;
    const auto below = [&](int count) { return std::uniform_int_distribution(0, count - 1)(random); };
    for (int i = 0; i < 3000; ++i) {
        const bool isOnDisk = below(2) == 0, isClockSetBack = below(2) == 0;
        std::vector<Listed> records;
        // Three to ten records on three channels. Starts lie on tens of minutes plus up to four
        // seconds and lengths are about 5, 15 or 25 minutes, so overlaps and small gaps are
        // frequent. About one end in five is unknown.
        for (int left = 3 + below(8); left > 0; --left) {
            const int start = below(6) * 10 * kMinute + below(5);
            const int length = (5 + 10 * below(3)) * kMinute + below(5);
            records.push_back({1 + below(3), below(3), start, start + length, below(5) != 0});
        }
        // The place in the list becomes the first cluster. Left unsorted, later clusters may have
        // earlier times, as after a clock was set back.
        if (!isClockSetBack) std::ranges::sort(records, {}, &Listed::start);
        Recorded recorded(records, isOnDisk);
        recorded.Play({static_cast<std::size_t>(below(static_cast<int>(records.size())))});
        std::set<std::size_t> seen;
        // A record that comes again ends the test at once. Without one the loop has to end, since
        // each round uses up one of at most ten records.
        for (; recorded.Plays(0); recorded.End({0}))
            ASSERT_TRUE(seen.insert(recorded.Get(0)).second) << "disk " << i << ": " << recorded.Get(0);
    }
}

}  // namespace
