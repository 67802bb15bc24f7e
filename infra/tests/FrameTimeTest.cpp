/*
 * Covers the time between two pictures, in milliseconds, and what becomes of it when several
 * pictures carry one stamp. shownAfter compares two frames by their stamps, numbers, dates and
 * rate. Its result is handed to CBurstTime::After, which keeps state from picture to picture and
 * gives the step that counts. So After must be called once for each new picture, in order. Adding
 * up the steps gives the times that the later tests compare.
 */
#include "infra/Records/FrameTime.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct Shown {
    std::uint32_t stamp;
    int number = 1;
    SP_TIME date = {};
};

SP_TIME at(int day, int hour, int minute, int second, int millisecond = 0) {
    return {2024, 2, day, hour, minute, second, millisecond};
}

}  // namespace

TEST(FrameTime, TellsHowLongAfterTheLastOneAPictureIsShown) {
    constexpr int kKey = VideoSubType::Key, kB = VideoSubType::Bidirectional;
    // At 25 pictures a second the rate gives 40 ms, the answer where stamps make no sense. Stamps
    // of TS wrap at 32 bits: from UINT32_MAX - 9 to 30 is 40. A recorder's wrap at 16: from 65'500
    // to 9 is 45. After 602'500 ms they show only 12'676, and the dates, 602 seconds apart, supply
    // the nine missing turns of 65'536. Ten numbers farther with equal stamps and dates is 10 * 40
    // = 400.
    const struct {
        const char* name;
        int streamType;
        Shown last, next;
        double want;  // ms
        int subType = kKey;
        int frameRate = 25;
    } cases[] = {
        {"a container's stamps", StreamType::FLV, {100}, {133}, 33},
        {"with a hole", StreamType::MP4, {1'000}, {51'000}, 50'000},
        {"with many bits", StreamType::TS, {UINT32_MAX - 9}, {30}, 40},
        {"joined of two", StreamType::TS, {1'000}, {90'000}, 40},
        {"… and begins anew", StreamType::FLV, {90'000}, {0}, 40},
        {"a B picture", StreamType::TS, {160}, {80}, -80, kB},
        {"no stamps", StreamType::H264, {0, 1}, {0, 2}, 20, kKey, 50},
        {"a recorder's stamps", StreamType::QZAV, {65'500}, {9}, 45},
        {"slower than it says", StreamType::QZAV, {0}, {1'500}, 1'500},
        {"its clock was set", StreamType::QZAV, {100}, {9'000}, 40},
        {"it paused", StreamType::QZAV, {100, 1, at(28, 23, 59, 58)}, {9'000, 2, at(29, 0, 0, 7)}, 8'900},
        {"for more than 16 bits",
         StreamType::QZAV,
         {100, 1, at(29, 23, 59, 0)},
         {static_cast<std::uint16_t>(100 + 602'500), 2, {2024, 3, 1, 0, 9, 2, 0}},
         602'500},
        {"daylight saving began", StreamType::QZAV, {100, 1, at(3, 1, 59, 59)}, {140, 2, at(3, 3, 0, 0)}, 40},
        {"stamps of a second", StreamType::Dali, {900, 1, at(3, 9, 0, 0, 900)}, {0, 2, at(3, 9, 0, 1)}, 100},
        {"pictures are missing", StreamType::QZAV, {0, 1, at(3, 9, 0, 0)}, {0, 11, at(3, 9, 0, 0)}, 400},
        {"numbers begin anew", StreamType::QZAV, {0, 1, at(3, 9, 0, 0)}, {0, 90'000, at(3, 9, 0, 1)}, 2'000},
    };
    for (const auto& c : cases) {
        const auto frameOf = [&c](const Shown& shown) {
            SP_FRAME_INFO frame;
            frame.type = FrameType::Video;
            frame.subType = c.subType;
            frame.streamType = c.streamType;
            frame.frameRate = c.frameRate;
            frame.timeStamp = shown.stamp;
            frame.number = shown.number;
            frame.time = shown.date;
            return frame;
        };
        EXPECT_DOUBLE_EQ(shownAfter(frameOf(c.last), frameOf(c.next)), c.want) << c.name;
    }
}

TEST(FrameTime, PicturesOfABurstTakeTheTimeOfTheirStamps) {
    using Times = std::vector<double>;
    constexpr auto together = CBurstTime::Burst::together, spread = CBurstTime::Burst::spread;
    const std::vector<std::uint32_t> bursts = {0, 40, 40, 40, 160, 160, 160, 280}, none(5),
                                     guessed = {0, 40, 80, 120, 60, 100, 200};
    // With together, pictures of one stamp share its time; with spread they follow at 40 ms. Until
    // the first new stamp comes, the rate is used: 9, 9, 9 stand at 0, 40, 80, and 209 at 200, as
    // it lies 200 behind 9. Where stamps fall back from 120 to 60, time stands at 120 until they
    // pass it.
    const struct {
        const char* name;
        CBurstTime::Burst burst;
        int streamType;
        std::vector<std::uint32_t> stamps;
        Times want;
    } cases[] = {
        {"at once", together, StreamType::TS, bursts, {0, 40, 40, 40, 160, 160, 160, 280}},
        {"one after the other", spread, StreamType::TS, bursts, {0, 40, 80, 120, 160, 200, 240, 280}},
        {"the first ones", together, StreamType::FLV, {9, 9, 9, 209, 209}, {0, 40, 80, 200, 200}},
        {"no stamps", together, StreamType::MP4, none, {0, 40, 80, 120, 160}},
        {"guessed too late", together, StreamType::PS, guessed, {0, 40, 80, 120, 120, 120, 200}},
        {"a recorder's", together, StreamType::QZAV, none, {0, 40, 80, 120, 160}},
        {"kept in a record", together, StreamType::QZAV, bursts, {0, 40, 80, 120, 160, 200, 240, 280}},
    };
    for (const auto& c : cases) {
        CBurstTime time(c.burst);
        SP_FRAME_INFO last;
        Times times;
        for (const std::uint32_t stamp : c.stamps) {
            SP_FRAME_INFO frame;
            frame.type = FrameType::Video;
            frame.streamType = c.streamType;
            frame.frameRate = 25;
            frame.timeStamp = stamp;
            frame.number = last.number + 1;
            // The first picture has none before it and stands at 0, so After is first called for
            // the second.
            times.push_back(times.empty() ? 0
                                          : times.back() + time.After(last, frame, shownAfter(last, frame)));
            last = frame;
        }
        EXPECT_EQ(times, c.want) << c.name;
    }
}

// A stream without stamps can follow, or one begin in the middle.
TEST(FrameTime, StampsThatStandForGoodLeaveItToTheRate) {
    SP_FRAME_INFO last, frame;
    last.type = frame.type = FrameType::Video;
    last.streamType = frame.streamType = StreamType::TS;
    frame.frameRate = 25;
    frame.timeStamp = 40;
    CBurstTime time;
    double passed = time.After(last, frame, shownAfter(last, frame));
    for (int i = 0; i < 25 * 60; ++i) passed += time.After(frame, frame, shownAfter(frame, frame));
    // 1500 pictures at 40 ms would be 60'000. About ten seconds are missing, as the repeated stamp
    // first counts as a burst before the rate takes over.
    EXPECT_NEAR(passed, 50'000, 100);
}
