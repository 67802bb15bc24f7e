/*
 * Checks the rows that CDiskRecordList makes of its two sources: entries of a recorder's disk,
 * handed over by SetDiskRecords, and files of a local folder, read by ScanLocalFolder. In both
 * cases BuildRows sorts, groups and completes the records, and GetRecordsAtTime then answers with
 * indices into those rows, so the expected numbers hold only for the order that BuildRows gave.
 * The disk entries are made up by record and altered where a test needs it; the folders are real
 * ones with small files whose names carry channel and times.
 */
#include "desktop/records/DiskRecordList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "desktop/records/CameraRecords.h"
#include "desktop/records/RecordFilter.h"
#include "infra/Records/DiskRecord.h"
#include "infra/Utils/PackedTime.h"
#include "testkit/Testkit.h"

namespace {

using KW_SOFT_BASE::CKWDateTime;

// Begins so many seconds after midnight and lasts a minute.
_FILE_INFO record(int channel, int second, int type = 0) {
    _FILE_INFO info{};
    // The caller and the rows count channels from one, the disk entry from zero.
    info.channel = channel - 1;
    info.type = static_cast<std::uint8_t>(type);
    // Nothing is carried into the next day, so second has to stay below 86'340 for the end to be a
    // time of the same day.
    const auto at = [](int time) {
        return Quzon::Infra::packTime({2024, 3, 15, time / 3600, time / 60 % 60, time % 60, 0});
    };
    info.startTime = at(second);
    info.endTime = at(second + 60);
    info.kibibytes = 20480;
    info.firstCluster = 17;
    std::strcpy(info.devicePath, "PhysicalDrive0");
    std::strcpy(info.partitionName, "PhysicalDrive0-1");
    return info;
}

std::vector<RecordRow> rowsOf(const std::vector<_FILE_INFO>& records) {
    CDiskRecordList list;
    list.SetDiskRecords(records);
    EXPECT_EQ(list.GetRecordCount(), records.size());
    return list.BuildRows();
}

// "channel@second/group …"
std::string order(const std::vector<RecordRow>& rows) {
    std::string text;
    for (const RecordRow& row : rows) {
        const int second = (row.start.hour * 60 + row.start.minute) * 60 + row.start.second;
        text += std::to_string(row.channel) + '@' + std::to_string(second) + '/' + std::to_string(row.group) +
                ' ';
    }
    return text;
}

TEST(DiskRecordList, SortsAndGroupsWhateverTheOrderOfTheRecords) {
    struct Case {
        const char* name;
        std::vector<_FILE_INFO> records;
        const char* want;
    };
    // Starts up to two seconds apart share a group, and this goes on from record to record: 0, 2
    // and 4 are one group though four seconds lie between first and last. Within a group the
    // channel comes first, then the start. The cases sit in a vector because the elements of a
    // plain braced list would be const and could not be permuted.
    for (Case& c :
         std::vector<Case>{{"none", {}, ""},
                           {"two seconds apart", {record(3, 10), record(1, 12)}, "1@12/0 3@10/0 "},
                           {"three seconds apart", {record(3, 10), record(1, 13)}, "3@10/0 1@13/1 "},
                           {"each two seconds after another",
                            {record(3, 0), record(2, 2), record(1, 4)},
                            "1@4/0 2@2/0 3@0/0 "},
                           {"a channel twice in a group",
                            {record(2, 59), record(1, 60), record(2, 61), record(1, 90)},
                            "1@60/0 2@59/0 2@61/0 1@90/1 "}}) {
        SCOPED_TRACE(c.name);
        const auto isBefore = [](const _FILE_INFO& a, const _FILE_INFO& b) {
            return a.startTime < b.startTime;
        };
        // next_permutation reaches all orders only if it starts from the sorted one, so each case
        // lists its records by ascending start; four records give 24 rounds. The empty case runs
        // once.
        do {
            EXPECT_EQ(order(rowsOf(c.records)), c.want);
        } while (std::next_permutation(c.records.begin(), c.records.end(), isBefore));
    }
}

TEST(DiskRecordList, TellsWhatTheRecorderWrote) {
    const RecordRow row = rowsOf({record(2, 9 * 3600 + 5, 16)}).at(0);
    EXPECT_EQ(row.channel, 2);
    EXPECT_EQ(row.kibibytes, 20480u);
    EXPECT_EQ(row.start, (CKWDateTime{2024, 3, 15, 9, 0, 5}));
    EXPECT_EQ(row.end, (CKWDateTime{2024, 3, 15, 9, 1, 5}));
    EXPECT_EQ(row.streamKind, StreamKind::Main);
    EXPECT_EQ(row.fileKind, VEXO_OBJECT_ZAV);
    EXPECT_EQ(row.GetPath(),
              L"/mnt/PhysicalDrive0/PhysicalDrive0-1/2024-03-15/002/09.00.05-09.01.05/16/20480/17.zav");

    _FILE_INFO large = record(1, 0);
    // The largest 32-bit value must come out as 4294967295 and not as a negative number.
    large.kibibytes = large.firstCluster = 0xFFFFFFFF;
    EXPECT_TRUE(rowsOf({large}).at(0).GetPath().ends_with(L"/0/4294967295/4294967295.zav"));
}

TEST(DiskRecordList, NamesTheTypeOfARecord) {
    struct Case {
        int written;
        const wchar_t* name;
    };
    // 5 lies in a gap between known types, and 255 is the largest value that the byte holds.
    for (const Case& c : {Case{0, L"Normal"}, Case{4, L"Hand"}, Case{5, L"TypeInvalid"},
                          Case{16, L"CROSSLINE"}, Case{25, L"TypeInvalid"}, Case{255, L"TypeInvalid"}})
        EXPECT_STREQ(GetRecordTypeName(rowsOf({record(1, 0, c.written)}).at(0).type), c.name) << c.written;
}

TEST(DiskRecordList, FindsTheRowsOfAMoment) {
    std::vector<_FILE_INFO> records;
    for (int channel = 1; channel <= 20; ++channel) records.push_back(record(channel, 0));
    records.push_back(record(1, 60));
    const auto rows = rowsOf(records);

    // The last second of 20, the first of one: that camera has just changed files.
    const auto covering = GetRecordsAtTime(rows, {2024, 3, 15, 0, 1, 0});
    ASSERT_EQ(covering.size(), 16u);
    EXPECT_EQ(covering.front(), 1);
    EXPECT_EQ(covering.back(), 16);
    EXPECT_EQ(GetRecordsAtTime(rows, {2024, 3, 15, 0, 1, 1}), std::vector{20});
    EXPECT_TRUE(GetRecordsAtTime(rows, {2024, 3, 14, 23, 59, 59}).empty());
}

// However many a made-up disk has of it: the window would stand still meanwhile.
TEST(DiskRecordList, FindsTheRowsOfAMomentAmongThousands) {
    const auto rows = rowsOf(std::vector<_FILE_INFO>(200'000, record(1, 0)));
    EXPECT_EQ(GetRecordsAtTime(rows, {2024, 3, 15, 0, 0, 30}).size(), 16u);
}

// A recorder that lost its power notes no end, and damaged lists hold anything.
TEST(DiskRecordList, KeepsRecordsWithoutTheirTimes) {
    _FILE_INFO endless = record(1, 3600), last = record(1, 7200), damaged = record(2, 0);
    endless.endTime = 0;
    last.endTime = Quzon::Infra::packTime({2024, 15, 31, 27, 63, 0});
    damaged.startTime = damaged.endTime = 0;
    const auto rows = rowsOf({endless, last, damaged, record(3, 3600)});
    // The record without a start comes first, in a group of its own.
    EXPECT_EQ(order(rows), "2@0/0 1@3600/1 3@3600/1 1@7200/2 ");

    const CKWDateTime none, next{2024, 3, 15, 2, 0, 0};
    EXPECT_EQ(rows[1].GetNotedEnd(), none);
    // An unknown end is replaced by the start of the next record of the same camera, here 02:00,
    // while GetNotedEnd and the path still tell what was noted.
    EXPECT_EQ(rows[1].end, next);  // at most
    EXPECT_TRUE(rows[1].GetPath().ends_with(L"/001/01.00.00-01.00.00/0/20480/17.zav"));
    EXPECT_EQ(GetRecordsAtTime(rows, {2024, 3, 15, 1, 30, 0}), std::vector{1});
    EXPECT_EQ(rows[0].GetNotedStart(), none);

    const FilterChoices choices = GetFilterChoices(rows);
    // The record without a start does not pull the begin down, and the last one, with neither a
    // valid end nor a successor, does not move the end beyond 02:00.
    EXPECT_EQ(choices.begin, rows[1].start);
    EXPECT_EQ(choices.end, next);
    std::vector<RecordRow> kept = rows;
    FilterRecords(kept, {.begin = choices.begin, .end = choices.end});
    EXPECT_EQ(kept.size(), 4u);
    // The record without times stays under any span, as nothing tells that it lies outside.
    // Channel 3 ended at 01:01 and the last record begins at 02:00, so both go.
    FilterRecords(kept, {.begin = {2024, 3, 15, 1, 30, 0}, .end = {2024, 3, 15, 1, 40, 0}});
    EXPECT_EQ(order(kept), "2@0/0 1@3600/1 ");
}

// Both hours of a night in which the clock was set back, an event beside the record that goes on, and no
// record that is just over.
TEST(DiskRecordList, FindsAllThatACameraRecordedAtAMoment) {
    struct Lasting {
        int channel, start, end;
    };
    std::vector<_FILE_INFO> records;
    for (const Lasting& each : {Lasting{1, 0, 1000}, Lasting{3, 0, 1500}, Lasting{2, 100, 1500},
                                Lasting{3, 900, 960}, Lasting{1, 940, 2000}, Lasting{2, 100, 1500}}) {
        records.push_back(record(each.channel, each.start));
        records.back().endTime = record(1, each.end).startTime;
        // Gives the two records of channel 2, alike in all else, different clusters.
        records.back().firstCluster += static_cast<std::uint32_t>(records.size());
    }
    const auto rows = rowsOf(records);
    EXPECT_EQ(order(rows), "1@0/0 3@0/0 2@100/1 2@100/1 3@900/2 1@940/3 ");
    EXPECT_EQ(GetRecordsAtTime(rows, {2024, 3, 15, 0, 15, 30}), (std::vector{0, 1, 2, 3, 4}));
    // At second 950 row 0 still runs until 1000, but its camera began row 5 at 940, which lasts
    // longer, so row 0 counts as over. Row 1 stays beside row 4: the latter, from 900 to 960, lies
    // within it. Rows 2 and 3 cover the same time twice, and both are given.
    EXPECT_EQ(GetRecordsAtTime(rows, {2024, 3, 15, 0, 15, 50}), (std::vector{1, 2, 3, 4, 5}));
}

TEST(DiskRecordList, TellsRecordersApart) {
    const testkit::TempFolder folder;
    // Both recorders have a channel 1, so only the front of the name tells them apart. The open
    // end of the first file must become 15:00, from A, and not 13:00, from B.
    for (const char* name :
         {"A_ch1_20230101120000_00000000000000.zav", "A_ch1_20230101150000_20230101160000.zav",
          "B_ch1_20230101120000_20230101130000.zav", "B_ch1_20230101130000_20230101140000.zav"})
        std::ofstream(folder / name) << "x";
    CDiskRecordList list;
    ASSERT_EQ(list.ScanLocalFolder(testkit::wide(folder.path())).error, 0);
    const auto rows = list.BuildRows();
    ASSERT_EQ(rows.size(), 4u);
    for (const RecordRow& row : rows) {
        const bool isOfA = row.GetPath().find(L"/A_") != std::wstring::npos;
        EXPECT_EQ(row.IsOfCamera(rows.back()), isOfA);
        if (!row.isEndKnown) {
            EXPECT_EQ(row.end, rows.back().start) << "the next one of its own camera";
        }
    }
}

// In the night in which clocks are set back, the hour after 02:00 comes twice.
TEST(DiskRecordList, KnowsBothHoursOfTheNightInWhichClocksAreSetBack) {
    const testkit::TempFolder folder;
    for (const char* name :
         {"a_ch1_20241027010000_20241027020000.zav", "a_ch1_20241027020000_20241027020000.zav",
          "a_ch1_20241027020000_20241027030000.zav", "a_ch1_20241027030000_20241027040000.zav",
          "b_ch1_20241027022000_20241027021000.zav"})
        std::ofstream(folder / name) << "x";
    CDiskRecordList list;
    ASSERT_EQ(list.ScanLocalFolder(testkit::wide(folder.path())).error, 0);
    const auto rows = list.BuildRows();
    ASSERT_EQ(rows.size(), 5u);
    // An end equal to the start counts as not noted. The next file begins at the same 02:00 and
    // gives no end either, so the one at 03:00 does.
    EXPECT_EQ(rows[1].end, (CKWDateTime{2024, 10, 27, 3, 0, 0}));
    EXPECT_EQ(rows[1].GetNotedEnd(), CKWDateTime{});
    EXPECT_EQ(rows[3].recorder, L"b");
    EXPECT_EQ(rows[3].channel, 1);
    // Row 3 is the file of b, noted as ending ten minutes before it began, and it is found as
    // well.
    EXPECT_EQ(GetRecordsAtTime(rows, {2024, 10, 27, 2, 30, 0}), (std::vector{1, 2, 3}));

    // Recorder disks hold the same.
    _FILE_INFO first = record(1, 7200);
    first.endTime = first.startTime;
    const auto disk = rowsOf({first, record(1, 7200), record(1, 10800)});
    EXPECT_EQ(GetRecordsAtTime(disk, {2024, 3, 15, 2, 0, 30}), (std::vector{0, 1}));
    EXPECT_EQ(disk[0].end, (CKWDateTime{2024, 3, 15, 3, 0, 0}));
}

TEST(DiskRecordList, ListsFoldersWithLongPaths) {
    const testkit::TempFolder folder;
    for (const std::size_t length : {255, 260}) {
        std::string path = folder.path();
        // After this line the path has 201 characters, and the next one fills it up to exactly
        // length: 53 or 58 times b. The temporary folder's own path must not exceed 200, or the
        // unsigned difference wraps.
        path += '/' + std::string(200 - path.size(), 'a');
        path += '/' + std::string(length - path.size() - 1, 'b');
        std::filesystem::create_directories(path);
        std::ofstream(path + "/cam_ch2_20230101120000_20230101130000.zav") << "x";
        CDiskRecordList list;
        EXPECT_EQ(list.ScanLocalFolder(testkit::wide(std::filesystem::path(path))).error, 0);
        EXPECT_EQ(list.GetRecordCount(), 1u);
    }
}

TEST(DiskRecordList, ListsTheRecordsOfAFolder) {
    const testkit::TempFolder folder;
    for (const char* name :
         {"cam_ch2_extra1_20230101120000_20230101130000.zav", "cam_ch3_20230101120001_20230101130000.AVI",
          "holiday.avi", "notes.txt", ".hidden.zav"})
        std::ofstream(folder / name) << std::string(5000, 'x');
    std::filesystem::create_directory(folder / "folder.zav");

    CDiskRecordList list;
    ASSERT_EQ(list.ScanLocalFolder(testkit::wide(folder.path()) + L"/").error, 0);
    const auto rows = list.BuildRows();
    // The text file, the hidden file and the folder with a record's ending are not listed.
    ASSERT_EQ(rows.size(), 3u);

    EXPECT_EQ(rows[0].channel, 2);
    EXPECT_EQ(rows[0].streamKind, StreamKind::Extra);
    EXPECT_EQ(rows[0].fileKind, VEXO_OBJECT_ZAV);
    // 5000 bytes are 4.88 KiB, and the fraction is cut off.
    EXPECT_EQ(rows[0].kibibytes, 4u);
    EXPECT_EQ(rows[0].GetPath(), testkit::wide(folder / "cam_ch2_extra1_20230101120000_20230101130000.zav"));

    EXPECT_EQ(rows[1].channel, 3);
    EXPECT_EQ(rows[1].streamKind, StreamKind::Main);
    EXPECT_EQ(rows[1].fileKind, VEXO_OBJECT_AVI);
    EXPECT_EQ(rows[1].group, 0);

    EXPECT_EQ(rows[2].channel, -1);
    EXPECT_EQ(rows[2].fileKind, VEXO_OBJECT_AVI);
    EXPECT_GT(rows[2].start, (CKWDateTime{2023, 1, 1, 12, 0, 1}));
    // Its name holds no times and no other record follows, so the end is this far date.
    EXPECT_EQ(rows[2].end, (CKWDateTime{2037, 12, 31, 23, 59, 59}));
    EXPECT_EQ(rows[2].GetPath(), testkit::wide(folder / "holiday.avi"));

    // What is no folder leaves the list alone; an empty folder empties it.
    for (const auto& [other, error] : {std::pair(std::wstring(), 0),  // nobody has named one
                                       {testkit::wide(folder / "none"), ENOENT},
                                       {testkit::wide(folder / "holiday.avi"), ENOTDIR}})
        EXPECT_EQ(list.ScanLocalFolder(other).error, error);
    EXPECT_EQ(list.GetRecordCount(), 3u);
    EXPECT_EQ(list.ScanLocalFolder(testkit::wide(folder / "folder.zav")).error, 0);
    EXPECT_EQ(list.GetRecordCount(), 0u);
}

}  // namespace
