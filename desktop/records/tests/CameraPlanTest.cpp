/*
 * Checks which of a camera's overlapping records a CameraPlan plays at a moment, which one follows
 * when a record is over, and when it calls the choice doubtful. Each test builds its plan from a
 * short list of times within one day. A record is known by its place in that list, and the
 * expected results are written with these numbers.
 */
#include "desktop/records/CameraPlan.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr std::uint32_t at(std::uint32_t hour, std::uint32_t minute = 0, std::uint32_t second = 0) {
    // The division rounds down to a whole number of kDay, so hours count from the beginning of a
    // day.
    return 1'700'000'000 / kDay * kDay + (hour * 60 + minute) * 60 + second;
}

struct Listed {
    std::uint32_t start, end;
    int type = 0;
    bool isEndKnown = true;
};

CameraPlan plan(const std::vector<Listed>& records) {
    std::vector<TimedRecord> timed;
    // The size before the push is the record's place in the list. The order of the fields differs
    // from that in Listed, where the type comes before isEndKnown.
    for (const Listed& each : records)
        timed.push_back({timed.size(), each.start, each.end, each.isEndKnown, each.type});
    return CameraPlan(timed);
}

// One character for each record, as long as a case lists no more than ten.
std::string name(std::optional<std::size_t> record) { return record ? std::to_string(*record) : "-"; }

// What plays in the middle of each quarter of an hour from nine o'clock on, and what follows by itself from
// the first record on.
TEST(CameraPlan, PlaysOneRecordOfEachMoment) {
    struct Case {
        const char* name;
        std::vector<Listed> records;
        // "01-2" means that nothing plays at 9:37, in the pause from 9:30 to 9:45, while "012"
        // shows that playing by itself goes on across that pause. A number that is only in
        // quarters, such as the 1 of the event over the change of two files, plays when its moment
        // is asked for but is passed over otherwise.
        const char *quarters, *alone;
    };
    for (const Case& c : {
             Case{"files with a pause",
                  {{at(9), at(9, 15)}, {at(9, 15), at(9, 30)}, {at(9, 45), at(10)}},
                  "01-2",
                  "012"},
             Case{"an event that ends with the file",
                  {{at(9), at(9, 30)}, {at(9, 5), at(9, 30, 1), 2}, {at(9, 30), at(10)}},
                  "0022",
                  "02"},
             Case{"an event over the change of two files",
                  {{at(9), at(9, 30)}, {at(9, 15), at(9, 35), 2}, {at(9, 30, 1), at(10)}},
                  "0122",
                  "02"},
             Case{"an event that goes on for longer than files",
                  {{at(9), at(9, 15)},
                   {at(9, 5), at(9, 45), 2},
                   {at(9, 15), at(9, 30)},
                   {at(9, 30), at(9, 45)},
                   {at(9, 45), at(10)}},
                  "1114",
                  "014"},
             Case{"late footage beside what was there",
                  {{at(9), at(9, 15)}, {at(9, 45), at(10)}, {at(9, 14), at(9, 46)}},
                  "0221",
                  "021"},
             Case{"a wrong end",
                  {{at(9), at(9) + 900'000'000}, {at(9, 15), at(9, 30), 2}, {at(9, 45), at(10)}},
                  "0102",
                  "02"},
             Case{"a power cut during an event",
                  {{at(9), 0, 0, false}, {at(9, 10), 0, 2, false}, {at(9, 30), at(10)}, {at(11), at(12), 2}},
                  "0122",
                  "023"},
             Case{"an alarm in the last hour of an unplugged recorder",
                  {{at(9), 0, 0, false}, {at(9, 20), at(9, 25), 1}},
                  "0100",
                  "0"},
             Case{"the same times",
                  {{at(9), at(9, 30)}, {at(9), at(9, 30)}, {at(9, 30), at(10)}},
                  "0022",
                  "012"},
         }) {
        SCOPED_TRACE(c.name);
        const CameraPlan camera = plan(c.records);
        std::string quarters, alone;
        for (const std::uint32_t minute : {7, 22, 37, 52}) quarters += name(camera.GetRecord(at(9, minute)));
        EXPECT_EQ(quarters, c.quarters);
        // Nine steps are more than any case expects. If GetNext went round in a circle, the
        // comparison would fail instead of the loop running for ever.
        for (std::optional<std::size_t> record = 0; record && alone.size() < 9;
             record = camera.GetNext(*record, {}))
            alone += name(record);
        EXPECT_EQ(alone, c.alone);
    }
}

TEST(CameraPlan, PlaysTheChosenRecordAndWhatIsLeft) {
    const CameraPlan camera = plan({{at(9), at(10)}, {at(9, 10), at(9, 20), 2}, {at(10), at(11)}});
    // The chosen event wins over the file around it while it lasts. It ends at 9:20, so at 9:30
    // the file plays although the event is still the chosen one.
    EXPECT_EQ(camera.GetRecord(at(9, 15), {}, 1), 1u);
    EXPECT_EQ(camera.GetRecord(at(9, 30), {}, 1), 0u);
    // Record 0 is left out here, so the event plays without being chosen.
    EXPECT_EQ(camera.GetRecord(at(9, 15), {0}), 1u);
    // After the event comes the file in which it lies, as that goes on until 10:00, and not yet
    // record 2.
    EXPECT_EQ(camera.GetNext(1, {}), 0u);
    // Record 2 is the only one that could follow, and it is left out.
    EXPECT_EQ(camera.GetNext(0, {2}), std::nullopt);
}

// A recorder writes one record of a type at a time. Of others nobody knows whether they show the same.
TEST(CameraPlan, DoubtsWhatNothingExplains) {
    struct Case {
        const char* name;
        std::vector<Listed> records;
        bool isDoubtful;
    };
    // What counts is the overlap at 9:30. In the two rows of files, records 2 and 3 both run from
    // 9:25 to 9:40 and each has time of its own, which is doubtful. The seconds before an event
    // overlap only from 9:29:50 to 9:30:20, and that is not.
    for (const Case& c : {
             Case{"one", {{at(9), at(10)}}, false},
             Case{"alarm and motion", {{at(9), at(10), 1}, {at(9, 10), at(10, 10), 2}}, false},
             Case{"a shorter cut", {{at(9), at(10)}, {at(9), at(9, 40)}}, false},
             Case{"the same times", {{at(9), at(10)}, {at(9), at(10)}}, true},
             Case{"each with something of its own", {{at(9), at(10)}, {at(9, 10), at(10, 10)}}, true},
             Case{"an event while the files change",
                  {{at(9), at(9, 30)}, {at(9, 25), at(9, 35)}, {at(9, 30), at(10)}},
                  false},
             Case{"two rows of files",
                  {{at(9), at(9, 20)}, {at(9, 5), at(9, 25)}, {at(9, 20), at(9, 40)}, {at(9, 25), at(9, 45)}},
                  true},
             Case{"the seconds before an event", {{at(9), at(9, 30, 20)}, {at(9, 29, 50), at(10)}}, false},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(plan(c.records).IsDoubtful(at(9, 30)), c.isDoubtful);
    }
}

}  // namespace
