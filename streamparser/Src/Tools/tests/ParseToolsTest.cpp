#include "streamparser/Src/Tools/ParseTools.h"

#include <gtest/gtest.h>

#include <vector>

#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/Tools/FrameRateEstimator.h"

using namespace Quzon::StreamParser;
using Data = std::vector<std::uint8_t>;

TEST(ParseTools, ReadsTimeStampsFrom1904And1970) {
    EXPECT_EQ(Quzon::Infra::toSystemSeconds(Mp4TimeToDateTime(2082844800)), 0);
    EXPECT_EQ(Quzon::Infra::toSystemSeconds(Mp4TimeToDateTime(2082844800u + 1'700'000'000u)), 1'700'000'000);
    EXPECT_EQ(Quzon::Infra::toSystemSeconds(Mp4TimeToDateTime(100)), 100);
}

TEST(ParseTools, FindsBoxes) {
    const Data data{'a', 'v', 'c', 'C', 0, 0, 0, 9, 'a', 'v', 'c', 'C', 1};
    EXPECT_EQ(FindBoxType(data, "avcC"), 4u);  // no size stands before the first one
    EXPECT_FALSE(FindBoxType(data, "hvcC"));
    EXPECT_FALSE(FindBoxType(Data{'a', 'v'}, "avcC"));
    EXPECT_EQ(FindBoxType(Data{0, 0, 0, 8, 'f', 'r', 'e', 'e'}, "free"), 0u);
}

TEST(ParseTools, ReplacesLengthsByStartCodes) {
    struct Case {
        const char* name;
        Data in, out;
    };
    for (const Case& c :
         {Case{"two units", {0, 0, 0, 2, 7, 8, 0, 0, 0, 1, 9}, {0, 0, 0, 1, 7, 8, 0, 0, 0, 1, 9}},
          Case{"first too long", {0, 0, 0, 3, 7, 8}, {0, 0, 0, 3, 7, 8}},
          Case{"second too long", {0, 0, 0, 1, 7, 0, 0, 0, 4, 9, 9, 9}, {0, 0, 0, 1, 7, 0, 0, 0, 4, 9, 9, 9}},
          Case{"negative", {0xFF, 0xFF, 0xFF, 0xFF, 1}, {0xFF, 0xFF, 0xFF, 0xFF, 1}},
          Case{"empty unit", {0, 0, 0, 0, 1}, {0, 0, 0, 0, 1}}}) {
        Data sample = c.in;
        AvccToAnnexB(sample);
        EXPECT_EQ(sample, c.out) << c.name;
    }
}

TEST(ParseTools, OddRatesStayExact) {
    struct Case {
        std::uint32_t rate, scale;
        std::pair<std::uint16_t, std::uint16_t> fitted;
    };
    for (const Case& c : {Case{30000, 1001, {30000, 1001}}, Case{50'000'000, 2'000'000, {25, 1}},
                          Case{1'000'000, 33'367, {54455, 1817}}, Case{1, 60, {1, 60}},
                          Case{UINT32_MAX, 1, {UINT16_MAX, 1}}, Case{1, UINT32_MAX, {0, 1}}}) {
        EXPECT_EQ(FitFraction(c.rate, c.scale), c.fitted) << c.rate << "/" << c.scale;
    }
}

TEST(FrameRateEstimator, MeasuresPicturesInAnotherOrder) {
    CFrameRateEstimator estimator;
    SP_FRAME_INFO frame;
    float rate = 0;
    for (unsigned group = 0; group < 50; ++group)
        for (const unsigned place : {2, 0, 1}) {
            frame.timeStamp = (3 * group + place) * 20;
            frame.subType = place == 2 ? VideoSubType::Predicted : VideoSubType::Bidirectional;
            rate = estimator.InputFrame(frame);
            ++frame.number;
        }
    EXPECT_NEAR(rate, 50, 0.5);
}

TEST(FrameRateEstimator, CountsFramesOverASecond) {
    CFrameRateEstimator estimator;
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    std::vector<int> rates;
    const auto feed = [&](int frames, unsigned interval) {
        for (int i = 0; i < frames; ++i, ++frame.number, frame.timeStamp += interval) {
            const int rate = static_cast<int>(estimator.InputFrame(frame));
            if (rates.empty() || rates.back() != rate) rates.push_back(rate);
        }
    };
    feed(100, 40);
    EXPECT_EQ(rates, (std::vector{0, 26, 25}));  // the frame that opens the first second counts in full
    rates.clear();
    ++frame.number;  // one is lost: the second begins anew
    feed(20, 100);
    EXPECT_EQ(rates, (std::vector{25, 11}));
}
