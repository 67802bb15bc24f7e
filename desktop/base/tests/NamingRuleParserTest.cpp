/*
 * Checks how names of exported records are read and rewritten, mostly with tables of names and
 * expected results. Parse splits a name into device, channel, extra stream and two times, and
 * yields nothing if a part is out of range. WithTimes goes the other way and puts new times into a
 * path. ParseByGroups, ParseDate and IsAcceptedExtension are tried on their own.
 */
#include "desktop/base/NamingRuleParser.h"

#include <gtest/gtest.h>

namespace {

using KW_SOFT_BASE::CKWDateTime;

TEST(NamingRuleParser, ReadsNamesOfExportedRecords) {
    struct Case {
        const wchar_t* name;
        const wchar_t* device;
        int channel;
        int extraStream;
    };
    const CNamingRuleParser parser;
    // "main" and no stream at all both give extraStream 0. The extension may be missing, and a
    // copy's suffix behind the times is ignored. 16777215 and 127 are the highest channel and
    // extra stream; one more of either is refused in RefusesOtherNames.
    for (const Case& c : {Case{L"cam1_ch2_20230101120000_20230101130000.zav", L"cam1", 2, 0},
                          Case{L"cam1_ch2_extra3_20230101120000_20230101130000.zav", L"cam1", 2, 3},
                          Case{L"cam1_ch2_main_20230101120000_20230101130000.zav", L"cam1", 2, 0},
                          Case{L"cam1_ch2_20230101120000_20230101130000", L"cam1", 2, 0},
                          Case{L"cam1_ch2_20230101120000_20230101130000_2 (copy).zav", L"cam1", 2, 0},
                          Case{L"大门[1]-10.0.0.7_ch16777215_extra127_20230101120000_20230101130000.avi",
                               L"大门[1]-10.0.0.7", 16777215, 127}}) {
        SCOPED_TRACE(testing::PrintToString(std::wstring(c.name)));
        const auto name = parser.Parse(c.name);
        ASSERT_TRUE(name);
        EXPECT_EQ(name->device, c.device);
        EXPECT_EQ(name->channel, c.channel);
        EXPECT_EQ(name->extraStream, c.extraStream);
        EXPECT_EQ(name->start, (CKWDateTime{2023, 1, 1, 12, 0, 0}));
        EXPECT_EQ(name->end, (CKWDateTime{2023, 1, 1, 13, 0, 0}));
    }
}

TEST(NamingRuleParser, ReadsWhatItsProgramWrites) {
    const CNamingRuleParser parser;
    // A CKWDateTime without values stands for a time that isn't known.
    constexpr CKWDateTime start{2023, 1, 1, 12, 0, 0}, end{2023, 1, 1, 13, 0, 0}, none;
    struct Case {
        const wchar_t* name;
        int channel;
        CKWDateTime start, end;
    };
    // Zeros mean an unknown time, and so does 20000000000000, which has month 0 and day 0. An end
    // that isn't later than the start is dropped while the start is kept: 13:00 to 12:00 gives
    // 13:00 and no end. "Cut7" carries its channel in the word itself, but "Cutter_ch3" is an
    // ordinary device name.
    for (const Case& c : {Case{L"ExternDisk_ch1_20230101120000_00000000000000[1].zav", 1, start, none},
                          Case{L"ExternDisk_ch1_20230101120000_20000000000000.zav", 1, start, none},
                          Case{L"ExternDisk_ch1_00000000000000_20230101130000.avi", 1, none, end},
                          Case{L"ExternDisk_ch1_00000000000000_00000000000000_2.avi", 1, none, none},
                          // the clock was set back
                          Case{L"cam1_ch1_20230101130000_20230101120000.zav", 1, end, none},
                          Case{L"cam1_ch1_20230101120000_20230101120000.zav", 1, start, none},
                          Case{L"Cut7_20230101120000_20230101130000[1].avi", 7, start, end},
                          Case{L"Cut0_20230101120000_20230101130000.avi", 0, start, end},
                          Case{L"Cutter_ch3_20230101120000_20230101130000.avi", 3, start, end}}) {
        SCOPED_TRACE(testing::PrintToString(std::wstring(c.name)));
        const auto name = parser.Parse(c.name);
        ASSERT_TRUE(name);
        EXPECT_EQ(name->channel, c.channel);
        EXPECT_EQ(name->start, c.start);
        EXPECT_EQ(name->end, c.end);
    }
}

TEST(NamingRuleParser, GivesOtherTimes) {
    const CNamingRuleParser parser;
    // Ten seconds before the 12:00:00 that most of the names below carry.
    const std::uint32_t start = CKWDateTime{2023, 1, 1, 11, 59, 50}.ToTime();
    // Only the file's name is changed, not the same digits in its folder, and a name without times
    // comes back as it was. A known end stays, and an unknown one is written as zeros. An end
    // equal to the new start moves one second on: with both at 11:59:50, it becomes 11:59:51, so
    // that Parse would not drop it.
    for (const auto& [path, moved] :
         {std::pair{"/a_20230101120000/Cut7_20230101120000_20230101130000[1].avi",
                    "/a_20230101120000/Cut7_20230101115950_20230101130000[1].avi"},
          {"/tür/door.avi", "/tür/door.avi"},
          {"/ExternDisk_ch1_20230101120000_20000000000000.avi",
           "/ExternDisk_ch1_20230101115950_00000000000000.avi"},
          {"/ExternDisk_ch1_00000000000000_20230101130000.avi",
           "/ExternDisk_ch1_20230101115950_20230101130000.avi"},
          {"/Cut7_20230101115950_20230101115950.avi", "/Cut7_20230101115950_20230101115951.avi"},
          {"/Cut7_20230101115949_20230101115950.avi", "/Cut7_20230101115950_20230101115951.avi"}})
        EXPECT_EQ(parser.WithTimes(path, start), moved);
    const std::string path = "/Cut7_20230101120000_20230101130000.avi";
    // A start of 0 means that no time is known, and the path is left alone.
    EXPECT_EQ(parser.WithTimes(path, 0), path);
    // A given end replaces the one in the name: 11:59:50 and 20 seconds is 12:00:10.
    EXPECT_EQ(parser.WithTimes(path, start, start + 20), "/Cut7_20230101115950_20230101120010.avi");
    // The clock was set forward within the record.
    EXPECT_EQ(parser.WithTimes(path, start + 4000), "/Cut7_20230101130630_00000000000000.avi");
}

TEST(NamingRuleParser, RefusesOtherNames) {
    const CNamingRuleParser parser;
    // A device may hold neither an underscore nor a blank. Channels begin at 1 and have no leading
    // zero, and the one of twenty digits doesn't fit into 64 bits, so it must be refused rather
    // than wrapped into range. Times need 14 digits that make a real date and hour, and both must
    // be there.
    for (const wchar_t* name : {
             L"",
             L"_ch2_20230101120000_20230101130000.zav",
             L"cam_1_ch2_20230101120000_20230101130000.zav",
             L"cam 1_ch2_20230101120000_20230101130000.zav",
             L"cam1_ch0_20230101120000_20230101130000.zav",
             L"cam1_ch02_20230101120000_20230101130000.zav",
             L"cam1_ch16777216_20230101120000_20230101130000.zav",
             L"cam1_ch99999999999999999999_20230101120000_20230101130000.zav",
             L"cam1_ch2_extra128_20230101120000_20230101130000.zav",
             L"cam1_ch2_extra_20230101120000_20230101130000.zav",
             L"cam1_ch2_sub_20230101120000_20230101130000.zav",
             L"cam1_ch2_2023101120000_20230101130000.zav",    // 13 digits
             L"cam1_ch2_20230101120000_202301011300001.zav",  // 15 digits
             L"cam1_ch2_20231301120000_20231301130000.zav",   // month 13
             L"cam1_ch2_20230101240000_20230102240000.zav",   // 24 o'clock
             L"cam1_ch2_20230101120000",
         }) {
        EXPECT_FALSE(parser.Parse(name)) << testing::PrintToString(std::wstring(name));
    }
}

TEST(NamingRuleParser, ReadsPlainNamesWhateverTheirTimes) {
    const CNamingRuleParser parser;
    // Here the end is before the start and the name is still read. The device is held to stricter
    // rules, though: a hyphen, which Parse accepts, is refused.
    const auto name = parser.ParseByGroups(L"cam1_ch2_extra3_20230101130000_20230101120000.zav");
    ASSERT_TRUE(name);
    EXPECT_EQ(name->channel, 2);
    EXPECT_EQ(name->extraStream, 3);
    EXPECT_FALSE(parser.ParseByGroups(L"cam-1_ch2_20230101120000_20230101130000.zav"));
}

TEST(NamingRuleParser, ReadsDates) {
    const CNamingRuleParser parser;
    EXPECT_EQ(parser.ParseDate(L"2023-1-31"), (CKWDateTime{2023, 1, 31}));
    EXPECT_EQ(parser.ParseDate(L"2023-12-01"), (CKWDateTime{2023, 12, 1}));
    // Month and day take one or two digits, the year four. The whole text has to match, so a blank
    // at the end is enough to refuse it.
    for (const wchar_t* text :
         {L"2023-13-1", L"2023-010-1", L"2023-1-32", L"2023-1-1 ", L"23-1-1", L"2023-1"})
        EXPECT_FALSE(parser.ParseDate(text)) << testing::PrintToString(std::wstring(text));
}

TEST(NamingRuleParser, KnowsExtensionsInAnyCase) {
    const CNamingRuleParser parser;
    for (const wchar_t* accepted : {L".zav", L".ZAV", L".Avi"})
        EXPECT_TRUE(parser.IsAcceptedExtension(accepted));
    for (const wchar_t* other : {L".zav1", L".za", L"zav", L""})
        EXPECT_FALSE(parser.IsAcceptedExtension(other));
    // Extensions given to the constructor replace the usual ones instead of adding to them.
    EXPECT_FALSE(CNamingRuleParser({L".mp4"}).IsAcceptedExtension(L".zav"));
}

}  // namespace
