/*
 * Checks what the filter dialog works with: FilterRecords drops rows from a list in place,
 * GetFilterChoices collects the values that the rows offer, and CHelperLogic does the filtering
 * for a caller on another loop. A request is posted to ML_HELPER, and its answer comes back to the
 * IHelperLogicRet through ML_MAIN. The expected texts show channel, start and group, so they also
 * pin the order and the new numbers of the groups.
 */
#include "desktop/records/RecordFilter.h"

#include <gtest/gtest.h>

#include "desktop/base/standin/StandInLoops.h"
#include "desktop/records/HelperLogic.h"

namespace {

using namespace LumaplayBase;
using KW_SOFT_BASE::CKWDateTime;

// In an hour that computers in Berlin left out.
CKWDateTime at(int minute, int second = 0) { return {2024, 3, 31, 2, minute, second}; }

RecordRow row(int channel, ENUM_RECORDTYPES_EX type, int group, int minute) {
    RecordRow row;
    row.channel = channel;
    row.type = type;
    row.group = group;
    row.start = at(minute);
    row.end = at(minute + 10);
    return row;
}

// Three groups at minutes 0, 10 and 20, each row ten minutes long, so rows of one channel touch at
// their ends.
const std::vector<RecordRow> kRows = {row(1, RECORDTYPE_NORMAL, 0, 0),  row(2, RECORDTYPE_MOTION, 0, 0),
                                      row(1, RECORDTYPE_MOTION, 1, 10), row(1, RECORDTYPE_NORMAL, 2, 20),
                                      row(2, RECORDTYPE_NORMAL, 2, 20), row(3, RECORDTYPE_INVALID, 2, 20)};
const RecordFilter kAll = {.begin = at(0), .end = at(30)};

// "channel@minute/group …"
std::string list(const std::vector<RecordRow>& rows) {
    std::string text;
    for (const RecordRow& row : rows)
        text += std::to_string(row.channel) + '@' + std::to_string(row.start.minute) + '/' +
                std::to_string(row.group) + ' ';
    return text;
}

TEST(RecordFilter, KeepsWhatAllConditionsAllow) {
    struct Case {
        const char* name;
        RecordFilter filter;
        const char* want;
    };
    const auto channels = [](std::vector<int> chosen) {
        RecordFilter filter = kAll;
        filter.allChannels = false;
        filter.channels = std::move(chosen);
        return filter;
    };
    const auto type = [](ENUM_RECORDTYPES_EX chosen) {
        RecordFilter filter = kAll;
        filter.type = chosen;
        return filter;
    };
    // Groups are numbered anew without gaps: with channels 2 and 3, groups 0 and 2 become 0 and 1.
    // The span includes both its ends: an end at 20:00 keeps the rows that begin then, one at
    // 19:59 does not, and a begin at 20:00 keeps the row that ends then.
    for (const Case& c :
         {Case{"everything", kAll, "1@0/0 2@0/0 1@10/1 1@20/2 2@20/2 3@20/2 "},
          Case{"some channels", channels({3, 2}), "2@0/0 2@20/1 3@20/1 "},
          Case{"no channel", channels({}), ""}, Case{"a type", type(RECORDTYPE_MOTION), "2@0/0 1@10/1 "},
          Case{"unknown types", type(RECORDTYPE_INVALID), "3@20/0 "},
          Case{"ends as a row begins", {.begin = at(11), .end = at(20)}, "1@10/0 1@20/1 2@20/1 3@20/1 "},
          Case{"ends a second before", {.begin = at(11), .end = at(19, 59)}, "1@10/0 "},
          Case{"begins as a row ends", {.begin = at(20), .end = at(20)}, "1@10/0 1@20/1 2@20/1 3@20/1 "},
          Case{"begins a second later", {.begin = at(10, 1), .end = at(11)}, "1@10/0 "}}) {
        SCOPED_TRACE(c.name);
        std::vector<RecordRow> rows = kRows;
        FilterRecords(rows, c.filter);
        EXPECT_EQ(list(rows), c.want);
    }
}

TEST(RecordFilter, OffersWhatTheRowsHave) {
    std::vector<RecordRow> rows = kRows;
    rows[0].end = at(50);  // longer than the last one
    const FilterChoices choices = GetFilterChoices(rows);
    EXPECT_EQ(choices.channels, (std::vector{1, 2, 3}));
    EXPECT_EQ(choices.types, (std::vector{RECORDTYPE_NORMAL, RECORDTYPE_MOTION, RECORDTYPE_INVALID}));
    EXPECT_EQ(choices.begin, at(0));
    // The latest end of all rows, not the end of the last row, which is minute 30.
    EXPECT_EQ(choices.end, at(50));

    const FilterChoices none = GetFilterChoices({});
    EXPECT_TRUE(none.channels.empty() && none.types.empty());
    EXPECT_EQ(none.begin, none.end);
    EXPECT_GT(none.begin, at(0));
}

struct Asker : IHelperLogicRet {
    void Task_FileListFilter_Ret(std::vector<RecordRow>& rows) override { answers.push_back(list(rows)); }
    std::vector<std::string> answers;
};

TEST(RecordFilter, AnswersEachRequestOnTheGuiThread) {
    CStandInLoops loops;
    auto asker = std::make_shared<Asker>();
    const auto helper = std::make_shared<CHelperLogic>(asker);
    for (const auto type : {RECORDTYPE_INVALID, RECORDTYPE_ALARM}) {
        RecordFilter filter = kAll;
        filter.type = type;
        KW_POST_TASK(ML_HELPER, helper, &CHelperLogic::Task_FileListFilter, kRows, filter);
    }
    loops.Run(ML_HELPER);
    // The helper has filtered both lists, but the answers wait in the main loop until that runs.
    // They come in the order of the requests, and an empty result is answered, too.
    EXPECT_TRUE(asker->answers.empty());
    loops.Run(ML_MAIN);
    EXPECT_EQ(asker->answers, (std::vector<std::string>{"3@20/0 ", ""}));

    KW_POST_TASK(ML_HELPER, helper, &CHelperLogic::Task_FileListFilter, kRows, kAll);
    loops.Run(ML_HELPER);
    // At this point the answer is already under way. The test drops its asker first, so the main
    // loop has to cope with a receiver that is gone.
    asker.reset();
    loops.Run(ML_MAIN);  // nobody is there any more
}

}  // namespace
