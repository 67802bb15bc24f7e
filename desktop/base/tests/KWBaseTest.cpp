/*
 * Checks the small helpers for text, time and timers with plain values. Text goes between UTF-8
 * bytes and wide characters and has to come back unchanged, even where the bytes are no valid
 * text. Times are turned into seconds without regard to a time zone, and a gate lets a call
 * through when enough milliseconds have passed. The tests share nothing and can run in any order.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <string>

#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/TimerManager.h"

namespace {

using namespace KW_SOFT_BASE;

TEST(KWStreamConvert, HoldsOneTextInBothForms) {
    struct Case {
        const char* multiByte;
        const wchar_t* wide;
    };
    // Together the cases have characters of one, two, three and four bytes.
    for (const Case& c : {Case{"abc", L"abc"}, Case{"", L""}, Case{"\xE5\xBD\x95\xE5\x83\x8F", L"录像"},
                          Case{"caf\xC3\xA9 \xF0\x9F\x8E\xA5", L"café 🎥"}}) {
        SCOPED_TRACE(c.multiByte);
        const CKWStreamConvert fromBytes(c.multiByte, CodePage::Utf8);
        EXPECT_STREQ(fromBytes.GetWideChar(), c.wide);
        EXPECT_STREQ(fromBytes.GetMultiByte(), c.multiByte);
        const CKWStreamConvert fromWide(c.wide, CodePage::System);
        EXPECT_EQ(fromWide.ToString(), c.multiByte);
        EXPECT_EQ(fromWide.ToWString(), c.wide);
    }
}

TEST(KWStreamConvert, NothingIsNotAnEmptyText) {
    // A null pointer stays null in both forms, while an empty text gives a pointer to an empty
    // string. ToString can't tell them apart.
    CKWStreamConvert text(static_cast<const char*>(nullptr), CodePage::Utf8);
    EXPECT_EQ(text.GetMultiByte(), nullptr);
    EXPECT_EQ(text.GetWideChar(), nullptr);
    EXPECT_EQ(text.ToString(), "");

    EXPECT_STREQ(text.MultiByteToWide("", CodePage::Utf8), L"");
    // The result points into the object's own buffer, and the next call reads from there, two
    // letters on. The new text must be complete before the old buffer is given up.
    EXPECT_STREQ(text.WideToMultiByte(L"a text that is set from itself", CodePage::Utf8),
                 "a text that is set from itself");
    EXPECT_STREQ(text.MultiByteToWide(text.GetMultiByte() + 2, CodePage::Utf8),
                 L"text that is set from itself");
    text.Clear();
    EXPECT_EQ(text.GetMultiByte(), nullptr);
}

TEST(KWStreamConvert, BytesThatAreNoTextComeBackAsTheyWere) {
    // A byte that fits no character becomes one from the private use area, here 0xFF as U+EFFF, so
    // that it can be turned back.
    EXPECT_EQ(FromUtf8("a\xFF"), L"a\xEFFF");
    // The last case is valid UTF-8 for U+EF80, U+FFFD and U+F000. They must survive as well,
    // though characters like the first stand for stray bytes.
    for (const char* bytes : {"\xC2\xBC\xCF\xF1_ch1.zav",                      // two letters in an older code
                              "\xE5\xBD", "\xE5\xBD\xE5\xBD\x95",              // cut short
                              "\xC0\xAF", "\xE0\x80\xAF", "\xF0\x80\x80\xAF",  // '/' with too many bytes
                              "\xED\xA0\x80", "\xF4\x90\x80\x80", "\xF5\x80\x80\x80",  // no characters
                              "\xEE\xBE\x80\xEF\xBF\xBD\xEF\x80\x80"}) {  // what stands for others
        const std::wstring wide = FromUtf8(bytes);
        EXPECT_EQ(ToUtf8(wide), bytes);
        // A lax decoder would read C0 AF as '/', and a file name would then turn into a path.
        EXPECT_EQ(wide.find(L'/'), std::wstring::npos);
    }
}

TEST(KWDateTime, ConvertsToSecondsAndBack) {
    // In zones that change their clocks that night, 2:30 on 31 March 2024 doesn't exist; it must
    // come back all the same.
    for (const CKWDateTime& time : {CKWDateTime{2024, 7, 1, 12, 0, 0}, CKWDateTime{2024, 3, 31, 2, 30, 0}})
        EXPECT_EQ(CKWDateTime::FromTime(time.ToTime()), time);
    EXPECT_EQ((CKWDateTime{2024, 7, 1, 12, 0, 0}.ToTime()), 1719835200u);
    EXPECT_EQ(CKWDateTime::FromTime(0), (CKWDateTime{1970, 1, 1, 0, 0, 0}));

    // Years out of range are held at the ends: 2040 gives the seconds of the start of 2037, and
    // 1960 gives 0.
    EXPECT_EQ((CKWDateTime{2040, 1, 1, 0, 0, 0}.ToTime()), (CKWDateTime{2037, 1, 1, 0, 0, 0}.ToTime()));
    EXPECT_EQ((CKWDateTime{1960, 1, 1, 0, 0, 0}.ToTime()), 0u);

    CKWDateTime now;
    GetLocalDateTime(&now);
    const std::time_t system = std::time(nullptr);
    // Local clock time is counted as if it were UTC, so it is off from the system's time by the
    // zone's offset. Ten minutes are allowed for the rest.
    EXPECT_NEAR(static_cast<double>(now.ToTime()),
                static_cast<double>(system + std::localtime(&system)->tm_gmtoff), 600);
}

TEST(KWDateTime, LooseValuesAreChecked) {
    const auto lastOfFebruary = CKWDateTime{2020, 2, 29, 0, 0, 0}.ToTime();
    // Day 0 is the day before the first, and hour 24 is the next midnight; both lead to 29
    // February 2020. A month 13, a minute -1 or a year out of range gives 0 instead.
    EXPECT_EQ(CKWDateTime::MakeTime(2020, 3, 0, 0, 0, 0), lastOfFebruary);
    EXPECT_EQ(CKWDateTime::MakeTime(2020, 2, 28, 24, 0, 0), lastOfFebruary);
    EXPECT_EQ(CKWDateTime::MakeTime(2020, 13, 1, 0, 0, 0), 0u);
    EXPECT_EQ(CKWDateTime::MakeTime(1899, 1, 1, 0, 0, 0), 0u);
    EXPECT_EQ(CKWDateTime::MakeTime(3001, 1, 1, 0, 0, 0), 0u);
    EXPECT_EQ(CKWDateTime::MakeTime(2020, 1, 1, 0, -1, 0), 0u);
}

TEST(KWDateTime, KnowsTodayAndRealDates) {
    CKWDateTime before, after;
    std::uint32_t today = 0;
    // Goes round again if midnight fell between the two readings, as it would be unclear which day
    // today belongs to.
    do {
        GetLocalDateTime(&before);
        today = GetTodayStartTime();
        GetLocalDateTime(&after);
    } while (before.day != after.day);
    EXPECT_EQ(CKWDateTime::FromTime(today), (CKWDateTime{before.year, before.month, before.day}));

    EXPECT_TRUE(IsValidDate(1970, 1, 1));
    // The day isn't held against the length of its month, so 31 February passes.
    EXPECT_TRUE(IsValidDate(3000, 2, 31));
    EXPECT_FALSE(IsValidDate(3001, 1, 1));
    EXPECT_FALSE(IsValidDate(2024, 13, 1));
    EXPECT_FALSE(IsValidDate(2024, 1, 32));
    EXPECT_FALSE(IsValidDate(2024, 0, 0));
}

TEST(TimerManager, OpensOnceASecond) {
    CTimerManager gate;
    // A new gate counts from 0 and stays shut at a gap of exactly 1000. It opens at 1001, and the
    // next gap is counted from there: 2001 is too early, 2002 is not.
    EXPECT_FALSE(gate.TryDoTimer(1000));
    EXPECT_TRUE(gate.TryDoTimer(1001));
    EXPECT_FALSE(gate.TryDoTimer(2001));
    EXPECT_TRUE(gate.TryDoTimer(2002));
    EXPECT_TRUE(gate.TryDoTimer(0xFFFFFFFF));
    // The counter has wrapped round. From 0xFFFFFFFF to 999 are 1000 ms in unsigned arithmetic,
    // and to 1000 are 1001.
    EXPECT_FALSE(gate.TryDoTimer(999));
    EXPECT_TRUE(gate.TryDoTimer(1000));
    // With an interval set to 50, a gap of 49 is too short and one of 50 is enough.
    gate.SetInterval(50);
    EXPECT_FALSE(gate.TryDoTimer(1049));
    EXPECT_TRUE(gate.TryDoTimer(1050));
}

}  // namespace
