/*
 * Checks how records, and pieces cut out of them, become files. A test lists or plays records in a
 * world of its own, sets marks, asks the controller's CTakeAlong for files, and compares the
 * requests that reach the play logic or the list that the page shows. This play logic only notes
 * what it is asked; its answers come from the tests, by hand or through Exporter, and the next
 * file is asked for when the one before has ended. The first tests take whole records, the others
 * are about marks: which record they belong to, and what a cut leaves out.
 */
#include <gtest/gtest.h>

#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/NamingRuleParser.h"
#include "desktop/playback/tests/PlaybackWorld.h"
#include "testkit/Testkit.h"

// Records and pieces of them become files.

namespace {

using Answers = ICommonPlayLogicRet;
using KW_SOFT_BASE::CKWDateTime;
using World = PlaybackWorld;

std::uint32_t at(int month, int day, int hour, int minute = 0) {
    return CKWDateTime::MakeTime(2024, month, day, hour, minute, 0);
}

class TakeAlong : public testing::Test {
protected:
    std::wstring Folder() const { return testkit::wide(folder_.path()) + L"/"; }

    void Download(World& world, std::ptrdiff_t count) const {
        // The first rows of the page make up the batch, so file n of it is row n.
        const auto first = world.page->rows.begin();
        world.controller->GetTakeAlong().DownloadRecord(Folder(), {first, first + count});
    }

    // The files that were asked for, without the folder of the test: target, source, start, end, format,
    // index.
    std::string Exports(World& world) const {
        std::string text;
        // Requests come from work that waits in the loops, so the loops run first. Reading takes
        // the requests away, and a second call tells only what is new.
        world.loops.RunAll();
        for (std::string each : std::exchange(world.logic->requests, {})) {
            // Other requests, such as Task_DoDownload, are dropped.
            if (!each.starts_with("Task_DownloadRecord ")) continue;
            each.erase(0, each.find(' ') + 1);
            if (const auto at = each.find(Utf8(Folder())); at != each.npos) each.erase(at, Folder().size());
            text += (text.empty() ? "" : "|") + each;
        }
        return text;
    }

private:
    const testkit::TempFolder folder_;
};

// Does what a play logic does with the files of a batch, in steps between which anything may happen.
class Exporter {
public:
    // Each file ends with its value.
    Exporter(World& world, std::vector<int> ends) : world_(world), ends_(std::move(ends)) {}

    // False when there is nothing left to do.
    bool Step() {
        // One thing per call, so that a test can break in between any two: first a task of a loop,
        // then an answer that waits, and a percentage only when all else is quiet.
        if (world_.loops.RunOne(LumaplayBase::ML_MAIN) || world_.loops.RunOne(LumaplayBase::ML_PLAY)) {
            Look();
            return true;
        }
        if (!world_.logic->answers.empty()) return world_.logic->Deliver(), true;
        if (values_.empty()) return false;
        world_.logic->Post(&Answers::Task_DownloadPercent_Ret, index_, values_.front());
        values_.erase(values_.begin());
        // Its file has already ended, so 77 must never turn up in the page's list.
        if (values_.empty()) world_.logic->Post(&Answers::Task_DownloadPercent_Ret, index_, 77);  // late
        return true;
    }

private:
    void Look() {
        for (const std::string& request : std::exchange(world_.logic->requests, {})) {
            if (request.starts_with("Task_DownloadRecord")) {
                // The index is the last word of the request. Once file 1 is asked for, file 0
                // sends one more value, which has to be passed over like the 77.
                index_ = std::stoi(request.substr(request.rfind(' ')));
                if (index_ > 0)
                    world_.logic->Post(&Answers::Task_DownloadPercent_Ret, index_ - 1, 99);  // late
            }
            // Each file tells 50 and then the value that ends it. at() throws if more files are
            // begun than the test has values for.
            if (request == "Task_DoDownload") values_ = {50, ends_.at(static_cast<std::size_t>(index_))};
            // After a stop the current file has no more values to tell.
            if (request == "Task_StopDownload") values_.clear();
        }
    }

    World& world_;
    const std::vector<int> ends_;
    int index_ = 0;
    std::vector<int> values_;
};

TEST_F(TakeAlong, GoesOnUntilNothingMoreCanCome) {
    struct Case {
        const char* name;
        std::vector<int> ends;
        const char* told;
        bool keepsRows = true;
    };
    // After 100, 101, -3, -5 or -6 the next file follows; -2, -1 and 102 end the whole batch. With
    // -1 and 102 the disk itself is gone, so the page's rows are emptied, too.
    for (const Case& c : {Case{"all is well", {100, 100, 100}, "Download 3 0:50 0:100 1:50 1:100 2:50 2:100"},
                          {"damaged records", {101, -3, 100}, "Download 3 0:50 0:101 1:50 1:-3 2:50 2:100"},
                          {"no room for one, and one that can't be read",
                           {-5, -6, 100},
                           "Download 3 0:50 0:-5 1:50 1:-6 2:50 2:100"},
                          {"no target", {100, -2, 100}, "Download 3 0:50 0:100 1:50 1:-2"},
                          {"no disk", {-1, 100, 100}, "Download 3 0:50 0:-1", false},
                          {"the disk goes meanwhile", {102, 100, 100}, "Download 3 0:50 0:102", false}}) {
        SCOPED_TRACE(c.name);
        World world;
        Download(world, 3);
        EXPECT_FALSE(world.controller->IsAtRest());
        EXPECT_EQ(world.controller->CheckBusy(), CPlayManagerUILogic::BUSY_DOWNLOADING);
        // Set to 0 here, so that the 1 below can only come from the end of the batch. It must not
        // be told once per file.
        world.page->rests = 0;
        for (Exporter exporter(world, c.ends); exporter.Step();) {
        }
        EXPECT_EQ(world.page->exports, c.told);
        EXPECT_EQ(!world.page->rows.empty(), c.keepsRows);
        EXPECT_TRUE(world.controller->IsAtRest());
        EXPECT_EQ(world.page->rests, 1);
    }
}

TEST_F(TakeAlong, StopsAtEveryMoment) {
    // Becomes true when the batch had finished by itself before the stop. By then a stop has been
    // tried after each number of steps, from none at all to the last.
    bool wasDone = false;
    for (int moment = 0; !wasDone; ++moment) {
        SCOPED_TRACE(moment);
        World world;
        Download(world, 2);
        Exporter exporter(world, {100, 100});
        for (int step = 0; step < moment; ++step) wasDone = !exporter.Step();
        world.controller->GetTakeAlong().StopDownload();
        world.controller->GetTakeAlong().StopDownload();  // the list is closed, and then the program
        // What was on its way when the stop came still arrives, and must not set the batch going
        // again.
        while (exporter.Step()) {
        }
        EXPECT_EQ(world.controller->CheckBusy(), CPlayManagerUILogic::BUSY_NONE);

        // A new batch in the same world shows that nothing of the old one is left: the list begins
        // anew and has just the two values of its own file.
        Download(world, 1);
        for (Exporter next(world, {100}); next.Step();) {
        }
        EXPECT_EQ(world.page->exports, "Download 1 0:50 0:100");
        EXPECT_TRUE(world.controller->IsAtRest());
    }
}

TEST_F(TakeAlong, NamesRecordsByTheirChannelsAndTimes) {
    World world;
    // All rows get the same channel and times, so both files of the batch below are asked for
    // under one name.
    for (RecordRow& row : world.page->rows) {
        row.start = {2024, 3, 15, 9, 0, 0};
        row.end = {2024, 3, 15, 10, 30, 5};
        row.channel = 7;
    }
    // 0 is a type that a disk tells, and the page lists the record by channel and start. For the
    // batch below the row gets -1, a type that nobody knows.
    world.page->rows.front().diskType = 0;
    Download(world, 1);
    EXPECT_EQ(world.page->firstExport, "Channel 7, 2024-03-15 09:00:00");
    world.controller->GetTakeAlong().StopDownload();
    world.Settle();
    // Takes away what the stopped batch has asked for, so that the next call finds only the new
    // one.
    Exports(world);
    world.page->rows.front().diskType = -1;

    Download(world, 2);
    const std::string name = "ExternDisk_ch7_20240315090000_20240315103005";
    // Start and end are 0 here, as the whole record is wanted; a cut has its two times in their
    // place.
    EXPECT_EQ(Exports(world), name + ".zav disk/0 0 0 0 0");
    world.logic->DeliverAll();
    // Ends file 0, and only then is file 1 asked for.
    world.logic->Post(&Answers::Task_DownloadPercent_Ret, 0, 100);
    world.Settle();
    EXPECT_EQ(Exports(world), name + ".zav disk/1 0 0 0 1");
    // Names carry the index of their file, as percentages do. File 0 has ended, so its name is
    // dropped, while that of file 1 appears in the list.
    world.logic->Post(&Answers::Task_DownloadName_Ret, 0, std::wstring(L"late"));
    world.logic->Post(&Answers::Task_DownloadName_Ret, 1, std::wstring(L"name[1].zav"));
    world.Settle();
    EXPECT_EQ(world.page->exports, "Download 2 0:100 1:name[1].zav");
}

TEST_F(TakeAlong, CutsWhatLiesBetweenTheMarks) {
    struct Case {
        const char* name;
        std::uint32_t record[2], marks[2], cut[2];
    };
    // Marks of another day are laid onto the record by their time of day, and then kept within it.
    // 10:00 to 10:05 of the 14th become 10:00 to 10:03 of the 15th, where that record ends. 23:00
    // to 1:00 on a record that begins at midnight leave 0:00 to 1:00. Marks that meet no part of
    // the record, as in "never", are passed on as they are.
    for (const Case& c : {
             Case{"inside",
                  {at(3, 15, 9), at(3, 15, 11)},
                  {at(3, 15, 10), at(3, 15, 10, 5)},
                  {at(3, 15, 10), at(3, 15, 10, 5)}},
             {"one second",
              {at(3, 15, 9), at(3, 15, 11)},
              {at(3, 15, 10), at(3, 15, 10)},
              {at(3, 15, 10), at(3, 15, 10)}},
             {"another day",
              {at(3, 15, 9, 58), at(3, 15, 10, 3)},
              {at(3, 14, 10), at(3, 14, 10, 5)},
              {at(3, 15, 10), at(3, 15, 10, 3)}},
             {"over midnight",
              {at(3, 15, 22), at(3, 16, 6)},
              {at(3, 15, 22), at(3, 16, 6)},
              {at(3, 15, 22), at(3, 16, 6)}},
             {"behind the midnight of a record",
              {at(3, 15, 22), at(3, 16, 6)},
              {at(3, 20, 2), at(3, 20, 3)},
              {at(3, 16, 2), at(3, 16, 3)}},
             {"marks around midnight",
              {at(3, 16, 0), at(3, 16, 6)},
              {at(3, 20, 23), at(3, 21, 1)},
              {at(3, 16, 0), at(3, 16, 1)}},
             {"the beginning of summer time between",
              {at(4, 1, 9), at(4, 1, 11)},
              {at(3, 30, 10), at(3, 30, 10, 5)},
              {at(4, 1, 10), at(4, 1, 10, 5)}},
             {"an hour that computers leave out",
              {at(3, 31, 0), at(3, 31, 6)},
              {at(3, 30, 2, 10), at(3, 30, 3, 5)},
              {at(3, 31, 2, 10), at(3, 31, 3, 5)}},
             {"never",
              {at(3, 15, 9), at(3, 15, 11)},
              {at(3, 15, 12), at(3, 15, 13)},
              {at(3, 15, 12), at(3, 15, 13)}},
         }) {
        SCOPED_TRACE(c.name);
        World world;
        world.page->folder = Folder();
        // Neither the window nor the row is 0, so a mixed-up number would show in the request.
        world.Play(2, {5});
        world.Times(2, c.record[0], c.record[1]);
        world.Settle();
        // The marks have to stand before they can be moved. In SetCutMark, 0 is the one where the
        // piece begins and 1 the one where it ends.
        world.controller->GetTakeAlong().SelectCutTimeRange();
        world.controller->GetTakeAlong().SetCutMark(c.marks[0], 0);
        world.controller->GetTakeAlong().SetCutMark(c.marks[1], 1);
        world.controller->GetTakeAlong().CutRecord(0);
        EXPECT_EQ(world.page->exports, "Cut 1");
        EXPECT_TRUE(world.controller->GetTakeAlong().IsCutting());
        const std::string exports = Exports(world);
        EXPECT_NE(
            exports.find(" disk/5 " + std::to_string(c.cut[0]) + " " + std::to_string(c.cut[1]) + " 0 0"),
            exports.npos)
            << exports;
        // The parser for names of records has to understand the new file's name, and to read from
        // it the moment at which the piece begins.
        const auto name = CNamingRuleParser().Parse(KW_SOFT_BASE::FromUtf8(exports));
        ASSERT_TRUE(name) << exports;
        EXPECT_EQ(name->start.ToTime(), c.cut[0]);
        world.controller->GetTakeAlong().StopDownload();
        world.Settle();
        // Stopping puts away the marks as well, not only the export.
        EXPECT_EQ(world.controller->GetTakeAlong().GetCutState(), CTakeAlong::CUT_IDLE);
        EXPECT_FALSE(world.page->areMarksShown);
    }
}

// Marks that the user has dragged: what was marked is cut out, however far play has gone on. Others stand
// around each record anew.
TEST_F(TakeAlong, MarksStayWhilePlayGoesOn) {
    const std::uint32_t nine = at(3, 15, 9), ten = at(3, 15, 10), eleven = at(3, 15, 11);
    using Span = std::pair<std::uint32_t, std::uint32_t>;
    struct Case {
        const char* name;
        Span before, marks, after, cut;
        int record;
    };
    const Span hour{nine, ten}, next{ten, eleven};
    // Marks at the edges of their record go along with play, here to record 8. Once one has been
    // dragged, both stay with record 0, even if the next record has the same times. Marks from
    // 9:59 to 10:01 reach into the record that plays by then, and give 10:00 to 10:01 out of that
    // one.
    for (const Case& c :
         {Case{"where they were", hour, hour, next, next, 8},
          {"dragged", hour, {nine + 60, nine + 120}, next, {nine + 60, nine + 120}, 0},
          {"one of them", hour, {nine + 60, ten}, next, {nine + 60, ten}, 0},
          {"records overlap", hour, {nine + 60, ten}, {ten - 5, eleven}, {nine + 60, ten}, 0},
          {"into the next record", hour, {ten - 60, ten + 60}, next, {ten, ten + 60}, 8},
          {"the clock was set back", hour, {nine + 60, nine + 120}, hour, {nine + 60, nine + 120}, 0}}) {
        SCOPED_TRACE(c.name);
        World world;
        world.page->folder = Folder();
        world.Play(0, {0});
        world.Times(0, c.before.first, c.before.second);
        world.Settle();
        CTakeAlong& cuts = world.controller->GetTakeAlong();
        cuts.SelectCutTimeRange();
        cuts.SetCutMark(c.marks.first, 0);
        cuts.SetCutMark(c.marks.second, 1);
        // Play goes on twice, from row 0 over 4 to 8, since the rows of a camera lie four apart.
        // Marks have to outlast more than one change.
        for (int records = 0; records < 2; ++records) {
            world.End(0);
            world.Settle();
            world.Times(0, c.after.first, c.after.second);
            world.Settle();
        }
        // Makes sure that play has left record 0 before anything is cut.
        EXPECT_EQ(world.Playing(), "0:8");
        cuts.CutRecord(0);
        const std::string exports = Exports(world);
        const std::string wanted = " disk/" + std::to_string(c.record) + " " + std::to_string(c.cut.first) +
                                   " " + std::to_string(c.cut.second) + " ";
        EXPECT_NE(exports.find(wanted), exports.npos) << exports;
    }
}

// Where the recorder's clock was set back, two records have the marked minutes: the cut is out of the one
// that the user saw when he marked them.
TEST_F(TakeAlong, CutsTheHourThatWasMarked) {
    const std::uint32_t nine = at(3, 15, 9), ten = at(3, 15, 10);
    for (const bool isMarkedAgain : {false, true}) {
        SCOPED_TRACE(isMarkedAgain);
        World world;
        world.page->folder = Folder();
        // Rows 0 to 3 are the first records of the four cameras. Those behind them were made after
        // the clock went back by an hour.
        for (std::size_t i = 4; i < world.page->rows.size(); ++i) world.page->rows[i].setBack = 3600;
        world.Play(0, {0});
        world.Times(0, nine, ten);
        world.Settle();
        CTakeAlong& cuts = world.controller->GetTakeAlong();
        cuts.SelectCutTimeRange();
        cuts.SetCutMark(ten - 120, 0);
        // In the first round the end is dragged to 10:01, a minute behind the end of record 0. The
        // cut then stops at 10:00.
        cuts.SetCutMark(isMarkedAgain ? ten - 60 : ten + 60, 1);
        world.End(0);
        world.Settle();
        // Record 4 runs from 9:30 to 10:30, so it has the marked minutes, too, and the times alone
        // can't tell which record is meant.
        world.Times(0, ten - 1800, ten + 1800);
        world.Settle();
        EXPECT_EQ(world.Playing(), "0:4");
        // Marks that are moved while record 4 plays belong to record 4, so the piece is 9:58:30 to
        // 9:59:30 out of that one.
        if (isMarkedAgain)
            for (const int which : {0, 1}) cuts.SetCutMark(which ? ten - 30 : ten - 90, which);
        cuts.CutRecord(0);
        const std::string exports = Exports(world);
        const auto piece = [](int record, std::uint32_t from, std::uint32_t to) {
            return " disk/" + std::to_string(record) + " " + std::to_string(from) + " " + std::to_string(to) +
                   " ";
        };
        const std::string wanted = isMarkedAgain ? piece(4, ten - 90, ten - 30) : piece(0, ten - 120, ten);
        EXPECT_NE(exports.find(wanted), exports.npos) << exports;
    }
}

// From the windows of cameras that record now and then, too. The user lets the marks go where he chooses
// other records.
TEST_F(TakeAlong, MarksStayInAllWindows) {
    const std::uint32_t nine = at(3, 15, 9);
    const std::string minute = " " + std::to_string(nine + 60) + " " + std::to_string(nine + 120) + " ";
    const auto mark = [&](World& world) {
        // Pieces of all windows go into a folder, while for a single one the page is asked for a
        // file. Cases of both kinds follow, so both answers are set.
        world.page->folder = world.page->file = Folder();
        world.Play(0, {20, 1});
        for (const int window : {0, 1}) world.Times(window, nine, nine + 3600);
        world.Settle();
        world.page->SetFocusWindow(0);
        world.controller->GetTakeAlong().SelectCutTimeRange();
        world.controller->GetTakeAlong().SetCutMark(nine + 60, 0);
        world.controller->GetTakeAlong().SetCutMark(nine + 120, 1);
        // Both windows end, but only the second goes on, from row 1 to row 5. The first stays
        // empty, and its marks are all that is left of record 20.
        for (const int window : {0, 1}) world.End(window);  // nothing follows in the first
        world.Settle();
        world.Times(1, nine + 3600, nine + 7200);
        world.Settle();
        EXPECT_EQ(world.Playing(), "1:5");
    };
    struct Case {
        const char* name;
        std::function<void(World&)> act;
        int single;
        std::vector<std::string> cut;
    };
    const auto choose = [](World& world, int window) {
        world.page->SetFocusWindow(window);
        world.controller->GetTakeAlong().OnTimesChanged();  // as the time line does
    };
    // single 0 cuts in all windows, 1 only in the one in focus. Window 0 is empty by now, and its
    // minute is cut out of record 20 all the same. Closing a window takes its piece away.
    for (const Case& c : {
             Case{"all", [](World&) {}, 0, {"disk/20" + minute, "disk/1" + minute}},
             {"the empty one", [](World&) {}, 1, {"disk/20" + minute}},
             {"another one", [&](World& world) { choose(world, 1); }, 1, {"disk/1" + minute}},
             {"put away and shown again",
              [](World& world) {
                  // Hiding puts the marks out of sight, but doesn't forget them: shown again, they
                  // stand where the user had dragged them.
                  world.controller->GetTakeAlong().HideCutMarks();
                  world.controller->GetTakeAlong().SelectCutTimeRange();
              },
              0,
              {"disk/20" + minute, "disk/1" + minute}},
             {"one was closed",
              [](World& world) {
                  world.controller->CloseChannel(1);
                  world.Settle();
              },
              0,
              {"disk/20" + minute}},
             {"all were closed, and others chosen",
              [&](World& world) {
                  // No window is left that had the old marks, so the new record gets marks at its
                  // own edges, 11:00 to 12:00.
                  world.Play(0, {2});
                  world.Times(0, nine + 7200, nine + 10800);
                  world.Settle();
                  world.controller->GetTakeAlong().SelectCutTimeRange();
              },
              1,
              {"disk/2 " + std::to_string(nine + 7200) + " " + std::to_string(nine + 10800) + " "}},
         }) {
        SCOPED_TRACE(c.name);
        World world;
        mark(world);
        c.act(world);
        world.controller->GetTakeAlong().CutRecord(c.single);
        for (const std::string& wanted : c.cut) {
            const std::string exports = Exports(world);
            EXPECT_NE(exports.find(wanted), exports.npos) << exports;
            // The next file is asked for only when this one has come to 100, so each round has one
            // request to look at.
            world.logic->DeliverAll();
            // wanted refers to an element of c.cut, so the difference is its place there, which is
            // also the index of the file.
            world.logic->Post(&Answers::Task_DownloadPercent_Ret, static_cast<int>(&wanted - c.cut.data()),
                              100);
            world.Settle();
        }
        // Nothing may follow beyond the pieces that the case lists.
        EXPECT_EQ(Exports(world), "");
        EXPECT_FALSE(world.controller->GetTakeAlong().IsCutting());
    }
}

TEST_F(TakeAlong, MarksStandAroundTheChosenRecord) {
    World world;
    world.page->folder = Folder();
    world.page->file = Folder();
    const std::uint32_t nine = at(3, 15, 9), noon = at(3, 15, 12), evening = at(3, 16, 18);
    world.Play(0, {0, 1, 2});
    for (const auto& [window, start] : {std::pair{0, nine}, {1, noon}, {2, evening}})
        world.Times(window, start, start + 3600);
    world.Settle();
    CTakeAlong& cuts = world.controller->GetTakeAlong();
    const auto choose = [&](int window) {
        world.page->SetFocusWindow(window);
        cuts.OnTimesChanged();  // as the time line does
    };
    // Expects the whole hour, since untouched marks stand at both edges of the record. The stop
    // puts them away, so SelectCutTimeRange() has to come before each further cut.
    const auto cut = [&](std::uint32_t from) {
        cuts.CutRecord(1);
        const std::string exports = Exports(world);
        const std::string wanted = " " + std::to_string(from) + " " + std::to_string(from + 3600) + " ";
        EXPECT_NE(exports.find(wanted), exports.npos) << exports;
        cuts.StopDownload();
        world.Settle();
    };
    choose(1);
    cuts.SelectCutTimeRange();
    cut(noon);
    cuts.SelectCutTimeRange();
    // The marks already stand here, around the record at noon, and have to move to the evening
    // with the choice.
    choose(2);
    cut(evening);
    cuts.SelectCutTimeRange();
    // The marks lose their record while they are shown, and have to find the one that is chosen
    // next.
    world.controller->CloseChannel(2);
    world.Settle();
    choose(0);
    cut(nine);

    // An empty window is chosen: the first record has them. It is closed, and they go on to the next.
    choose(5);
    cuts.SelectCutTimeRange();
    // Window 1 comes next, so the hour from noon is cut, although the focus is still on empty
    // window 5.
    world.controller->CloseChannel(0);
    world.Settle();
    cuts.CutRecord(0);
    EXPECT_NE(Exports(world).find(" " + std::to_string(noon) + " " + std::to_string(noon + 3600) + " "),
              std::string::npos);
}

// Windows 0 and 2 play, 0 an AVI file.
TEST_F(TakeAlong, AsksWhereCutsShallGo) {
    const std::string name = "Cut8_20240315090000_20240315100000",
                      piece = " disk/5 " + std::to_string(at(3, 15, 9)) + " " + std::to_string(at(3, 15, 10));
    // Filled up to 200 characters, so the case doesn't depend on where temporary folders lie.
    // Their own path has to be shorter than that.
    const std::wstring tooLong = Folder() + std::wstring(200 - Folder().size(), L'x');
    struct Case {
        const char* name;
        int single, focus;
        std::wstring target;
        std::string exports, notices;
        int state = CTakeAlong::CUT_IDLE;
    };
    constexpr int kMarks = CTakeAlong::CUT_MARKS, kCuts = CTakeAlong::CUT_RUNNING;
    // With "all", the AVI file in window 0 is left out and only window 2 gives a piece; asked for
    // alone, it gets a notice. A name such as "my" is put before the one that the program forms.
    // After an empty window the marks stay for another try, while a refused target, an AVI file or
    // a cancelled question ends the cutting.
    for (const Case& c :
         {Case{"all", 0, 0, Folder(), name + ".avi" + piece + " 1 0", "", kCuts},
          {"one", 1, 2, Folder() + L"my", "my" + name + ".avi" + piece + " 1 0", "", kCuts},
          {"a folder that isn't there yet", 0, 0, Folder() + L"a/b/", "a/b/" + name + ".avi" + piece + " 1 0",
           "", kCuts},
          {"an AVI file", 1, 0, Folder(), "", "This format is not supported by the cut!"},
          {"an empty window", 1, 1, Folder(), "", "No record played in focus window...", kMarks},
          {"cancelled", 0, 0, L"", "", ""},
          {"cancelled one", 1, 2, L"", "", ""},
          {"too long", 0, 0, tooLong + L"/", "", "The path is too long. Please select again!"},
          {"no folder", 0, 0, L"/dev/null/", "", "Failed to create path!\n/dev/null/"}}) {
        SCOPED_TRACE(c.name);
        World world;
        // The format of the new files: it gives them ".avi" and the 1 behind the times. A record
        // that is itself an AVI file can't be cut even so.
        world.settings.VideoFormat = 1;
        world.page->rows[4].fileKind = VEXO_OBJECT_AVI;
        world.page->rows[5].channel = 8;
        // An empty answer is that of a user who has cancelled the question.
        world.page->folder = world.page->file = c.target;
        world.Play(0, {4});
        world.Play(2, {5});
        world.page->focus = c.focus;
        // The marks take their places from what the players tell, so both windows need their times
        // before SelectCutTimeRange().
        for (const int window : {0, 2}) world.Times(window, at(3, 15, 9), at(3, 15, 10));
        world.Settle();
        world.controller->GetTakeAlong().SelectCutTimeRange();
        world.controller->GetTakeAlong().CutRecord(c.single);
        EXPECT_EQ(Exports(world), c.exports);
        EXPECT_EQ(world.page->notices, c.notices);
        EXPECT_EQ(world.controller->GetTakeAlong().GetCutState(), c.state);
    }
}

// The rows behind the files tell what lies between the marks and isn't cut out: -7 an AVI file, -8 more of a
// camera. Each camera has a record from 1000 to 2000, and one from then on.
TEST_F(TakeAlong, NamesWhatItLeavesOut) {
    struct Case {
        const char* name;
        bool isInStep;
        int single;
        std::uint32_t end;  // the marks begin at 1100
        std::function<void(std::vector<RecordRow>&)> change;
        std::string told;
    };
    const auto asTheyAre = [](std::vector<RecordRow>&) {};
    // The fourth camera now has nothing between 1000 and 1500. Its window is empty when play
    // begins, although its record reaches into the marks.
    const auto laterLast = [](std::vector<RecordRow>& rows) { rows[3].start = CKWDateTime::FromTime(1500); };
    // The number behind "Cut" counts the rows of what is left out, too. Marks from 1100 to 2500
    // give four files, which end at 2000, and four rows with -8 for the records that go on from
    // there: 8 in all. Marks that end at 2002 reach just two seconds into the next records, and
    // nothing is named for that.
    for (const Case& c :
         {Case{"nothing", true, 0, 1900, asTheyAre, "Cut 4"},
          {"files change there", true, 0, 2500, asTheyAre, "Cut 8 4:-8 5:-8 6:-8 7:-8"},
          {"one camera's does", true, 1, 2500, asTheyAre, "Cut 2 1:-8"},
          {"a camera that records nothing now", true, 0, 1900, laterLast, "Cut 4 3:-8"},
          {"it isn't asked for", true, 1, 1900, laterLast, "Cut 1"},
          {"it isn't watched", false, 0, 1900, laterLast, "Cut 2"},
          {"an AVI file", false, 0, 1900,
           [](std::vector<RecordRow>& rows) { rows[0].fileKind = VEXO_OBJECT_AVI; }, "Cut 2 1:-7"},
          {"by seconds", false, 0, 2002, asTheyAre, "Cut 2"},
          {"names of files follow another clock", false, 0, 2500,
           [](std::vector<RecordRow>& rows) {
               // Rows are now 1000 seconds behind what the players tell. The two clocks don't
               // agree, so nothing is named as left out.
               for (RecordRow& row : rows)
                   for (CKWDateTime* const time : {&row.start, &row.end})
                       *time = CKWDateTime::FromTime(time->ToTime() - 1000);
           },
           "Cut 2"},
          {"nobody knows which camera", false, 0, 2500,
           [](std::vector<RecordRow>& rows) {
               // Without a channel no other record can be said to be of the same camera, so again
               // nothing is named.
               for (RecordRow& row : rows) row.channel = -1;
           },
           "Cut 2"}}) {
        SCOPED_TRACE(c.name);
        World world;
        world.page->folder = world.page->file = Folder();
        // Before Play(), so that the records are already chosen from the changed rows.
        c.change(world.page->rows);
        if (c.isInStep) world.controller->SetSynPlay(1);
        // In step, one chosen record brings those of the other cameras along. Otherwise just the
        // two chosen windows play, and only their cameras matter.
        world.Play(0, c.isInStep ? std::vector{0} : std::vector{0, 1});
        for (const auto& [window, player] : world.logic->players) world.Times(window, 1000, 2000);
        world.Settle();
        CTakeAlong& cuts = world.controller->GetTakeAlong();
        cuts.SelectCutTimeRange();
        cuts.SetCutMark(1100, 0);
        cuts.SetCutMark(c.end, 1);
        cuts.CutRecord(c.single);
        world.Settle();
        EXPECT_EQ(world.page->exports, c.told);
    }
}

// Out of the ZAV file it can be cut, though its AVI file stands before it in the list.
TEST_F(TakeAlong, NamesTheZavFileOfWhatItLeavesOut) {
    World world;
    std::vector<RecordRow> rows(world.page->rows.begin(), world.page->rows.begin() + 3);
    // Row 0 is the record that is cut. Rows 1 and 2 have the same later times, as one record that
    // is there in both formats.
    for (std::size_t i = 0; i < rows.size(); ++i) {
        rows[i].channel = 1;
        rows[i].start = CKWDateTime::FromTime(i == 0 ? 1000 : 2000);
        rows[i].end = CKWDateTime::FromTime(i == 0 ? 2000 : 3000);
        rows[i].bytes = 500 + i;
    }
    rows[1].fileKind = VEXO_OBJECT_AVI;
    // The marks reach from 1500 to 2500, but the piece ends with record 0 at 2000. So 2000 to 2500
    // is left out, and that lies in rows 1 and 2.
    const CCutMarks::Cut cut{0, ChooseRecord(rows, 0), {1500, 2500}, {1500, 2000}};
    const std::vector<ChosenRecord> uncut = FindUncut(rows, {&cut, 1});
    ASSERT_EQ(uncut.size(), 1U);
    EXPECT_EQ(uncut.front().row, 2);
}

TEST_F(TakeAlong, BeginsNothingWhenTheProgramHasClosedMeanwhile) {
    World world;
    world.page->folder = Folder();
    // Runs while the page is asked for the folder, in the middle of CutRecord(). The answer still
    // comes back afterwards and is a good folder, so only the closed program can keep the cut from
    // beginning.
    world.page->whenAsked = [&] {
        world.controller->SetAppClosing();
        world.controller->GetTakeAlong().StopDownload();
        world.controller->CloseAllChannel();
    };
    world.Play(0, {0});
    world.Times(0, at(3, 15, 9), at(3, 15, 10));
    world.Settle();
    world.controller->GetTakeAlong().SelectCutTimeRange();
    world.controller->GetTakeAlong().CutRecord(0);
    EXPECT_EQ(Exports(world), "");
    world.Settle();
    // The cut has to be given up altogether. If it still counted as running, the program would
    // never come to rest.
    EXPECT_TRUE(world.controller->IsAtRest());
    EXPECT_FALSE(world.controller->GetTakeAlong().IsCutting());
}

}  // namespace
