/*
 * Checks the small shared helpers at their edges: the error code of each thread, dates in 32-bit
 * seconds, the test for a payload, gaps in frame numbers, and the copy of a frame into the index
 * and back. Only the error code outlasts a test, and it belongs to the thread that stored it.
 */
#include <gtest/gtest.h>

#include <thread>

#include "qzplay/Src/Common/CheckFrame.h"
#include "qzplay/Src/Common/FrameIndex.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"

namespace {

using namespace qzplay;

TEST(LastError, BelongsToItsThread) {
    CKWLastErrorInfo::SetErrorCode(2);
    CKWLastErrorInfo::SetErrorCode(5);
    std::jthread([] {
        EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 0);
        CKWLastErrorInfo::SetErrorCode(8);
        EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 8);
    }).join();
    // A thread that gets the number of one that has ended starts without its error.
    std::jthread([] { EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 0); }).join();
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 5);
    // Reading the code doesn't clear it.
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 5);
}

TEST(LocalDateTime, GoesThereAndBack) {
    LocalDateTime time;
    time.FromTime(MakeTime(2024, 2, 29, 23, 59, 58));
    EXPECT_EQ(time.year, 2024);
    EXPECT_EQ(time.month, 2);
    EXPECT_EQ(time.day, 29);
    EXPECT_EQ(time.hour, 23);
    EXPECT_EQ(time.minute, 59);
    EXPECT_EQ(time.second, 58);
    // The 9 must go: the whole record is replaced, not just the fields that whole seconds can
    // tell.
    SP_TIME withMilliseconds{.millisecond = 9};
    TimeToDateTimeMs(&withMilliseconds, time.ToTime());
    EXPECT_EQ(withMilliseconds.second, 58);
    EXPECT_EQ(withMilliseconds.millisecond, 0);
}

TEST(LocalDateTime, KeepsWithinThirtyTwoBits) {
    EXPECT_EQ((LocalDateTime{2040, 5, 6, 7, 8, 9}.ToTime()), (LocalDateTime{2037, 5, 6, 7, 8, 9}.ToTime()));
    EXPECT_GT((LocalDateTime{2040, 5, 6, 7, 8, 9}.ToTime()), 0);
    EXPECT_EQ(MakeTime(1969, 12, 30, 0, 0, 0), 0);
    EXPECT_EQ(MakeTime(0, 0, 0, 0, 0, 0), 0);
    // The year is within bounds, but so many months go far beyond 32 bits, and the -1 for that
    // becomes 0.
    EXPECT_EQ(MakeTime(2037, INT32_MAX, 1, 0, 0, 0), 0);
}

TEST(CheckFrame, WantsAPayload) {
    const std::uint8_t byte = 0;
    SP_FRAME_INFO frame;
    EXPECT_EQ(CCheckFrame::CheckFrame(nullptr), -1);
    // A length without a pointer fails, and so does a pointer without a length further down.
    frame.payloadLength = 1;
    EXPECT_EQ(CCheckFrame::CheckFrame(&frame), -1);
    frame.payload = &byte;
    EXPECT_EQ(CCheckFrame::CheckFrame(&frame), 0);
    frame.payloadLength = 0;
    EXPECT_EQ(CCheckFrame::CheckFrame(&frame), -1);
}

TEST(CheckFrame, CountsMissingFrames) {
    CCheckFrame check;
    EXPECT_EQ(check.GetFrameGap(5000), 1);
    EXPECT_EQ(check.GetIntervalFactor(5000), 1);
    check.SetDecodedFrame(100);
    check.SetShownFrame(90);
    struct Case {
        int number, gap, factor;
    };
    // Gaps count from 100, factors from 90. 150 lies 60 after the shown one and is cut to 25; for
    // the gap, 100 and 3 don't lie after the decoded one and count as 1. INT32_MIN needs the
    // 64-bit difference: less 100 it wouldn't fit into 32.
    for (const Case& c : {Case{101, 1, 11}, Case{103, 3, 13}, Case{150, 50, 25}, Case{100, 1, 10},
                          Case{3, 1, 1}, Case{INT32_MIN, 1, 1}, Case{INT32_MAX, INT32_MAX - 100, 25}}) {
        EXPECT_EQ(check.GetFrameGap(c.number), c.gap) << c.number;
        EXPECT_EQ(check.GetIntervalFactor(c.number), c.factor) << c.number;
    }
    check.Reset();
    // Without the reset it would be 4900.
    EXPECT_EQ(check.GetFrameGap(5000), 1);
}

TEST(FrameIndex, GivesANodeBackItsPlaceAndKind) {
    // The position is beyond 32 bits, and the type set below is the most that a byte holds: both
    // must come back whole.
    FrameNode node{.position = 5'000'000'000,
                   .headerLength = 24,
                   .length = 900,
                   .absoluteTime = 1'700'000'000,
                   .number = 7,
                   .time = 280,
                   .frame = {}};
    node.frame.type = 255;
    node.frame.subType = 18;
    node.frame.frameLength = 901;
    FrameIndex index;
    FrameNode back;
    back.frame.width = 352;  // no business of the index
    EXPECT_EQ(CopyFrameIndexToIndex(&index, &node), &index);
    EXPECT_EQ(CopyIndexToFrameIndex(&back, &index), &back);
    EXPECT_EQ(back.position, 5'000'000'000);
    EXPECT_EQ(back.headerLength, 24);
    EXPECT_EQ(back.length, 900);
    EXPECT_EQ(back.absoluteTime, 1'700'000'000u);
    EXPECT_EQ(back.number, 7);
    EXPECT_EQ(back.time, 280);
    EXPECT_EQ(back.frame.type, 255);
    EXPECT_EQ(back.frame.subType, 18);
    EXPECT_EQ(back.frame.frameLength, 901);
    EXPECT_EQ(back.frame.width, 352);
}

}  // namespace
