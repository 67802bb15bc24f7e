/*
 * Checks the small helpers that the muxers build on: a growing buffer, writers of numbers in both
 * byte orders, conversions between clocks, and the length of a sound frame in milliseconds. The
 * tests share no state, apart from the time zone that the clock test sets for the process. Most
 * compare a result with fixed bytes or numbers.
 */
#include <gtest/gtest.h>

#include <stdlib.h>
#include <time.h>

#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streampackage/Src/tool/ByteWriter.h"
#include "streampackage/Src/tool/GrowBuffer.h"
#include "streampackage/Src/tool/MuxServices.h"

using namespace Quzon::StreamPackage;

namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(GrowBuffer, GrowsByItsRuleAndKeepsWhatItHolds) {
    CGrowBuffer buffer;
    const Bytes data(20000, 7);
    // `Append` never makes room by itself, so an empty buffer refuses even one byte;
    // `AppendGrowing` does.
    EXPECT_EQ(buffer.Append(data.data(), 1), SGResult::OutOfMemory);
    EXPECT_EQ(buffer.AppendGrowing(nullptr, 1), SGResult::NullArgument);
    EXPECT_EQ(buffer.AppendGrowing(data.data(), 0), SGResult::Ok);
    EXPECT_EQ(buffer.Capacity(), 0u);
    EXPECT_EQ(buffer.AppendGrowing(data.data(), data.size()), SGResult::Ok);
    // 20000 bytes end up in 32768, a power of two.
    EXPECT_EQ(buffer.Capacity(), 32768u);
    // 40000 bytes would not fit in 32768. The refusal must leave the first 20000 untouched, as the
    // comparison below shows.
    EXPECT_EQ(buffer.Append(data.data(), data.size()), SGResult::OutOfMemory);
    EXPECT_EQ(buffer.Grow(), SGResult::Ok);
    EXPECT_EQ(buffer.Capacity(), 65536u);
    EXPECT_EQ(Bytes(buffer.Data().begin(), buffer.Data().end()), data);

    EXPECT_EQ(buffer.Reserve(300000), SGResult::Ok);
    // `Reserve` drops what the buffer held, unlike `Grow`.
    EXPECT_EQ(buffer.Length(), 0u);
    EXPECT_EQ(buffer.Grow(), SGResult::Ok);
    // A large buffer grows by 65536 instead of doubling: 300000 + 65536.
    EXPECT_EQ(buffer.Capacity(), 365536u);
}

TEST(ByteWriter, WritesFieldsAndTellsTheirLength) {
    Bytes out(64);
    std::size_t at = 0;
    // Each writer returns the number of bytes it wrote, so the calls chain by adding to `at`: 2 +
    // 2 + 3 + 8 + 8 = 23.
    at += WriteLe<std::uint16_t>(out.data() + at, 0x0102);
    at += WriteBe<std::uint16_t>(out.data() + at, 0x0102);
    at += WriteBe24(out.data() + at, 0x010203);
    at += WriteLe<std::uint64_t>(out.data() + at, 0x0102030405060708);
    at += WriteBe<std::uint64_t>(out.data() + at, 0x0102030405060708);
    out.resize(at);
    EXPECT_EQ(out, (Bytes{2, 1, 1, 2, 1, 2, 3, 8, 7, 6, 5, 4, 3, 2, 1, 1, 2, 3, 4, 5, 6, 7, 8}));
    EXPECT_EQ(WriteBe24(nullptr, 1), 0u);
}

// The highest seven bits come first, and the top bit says that another byte follows: 200 = 1 * 128
// + 72 becomes 0x81, 0x48.
TEST(ByteWriter, DescriptorLengthsTakeSevenBitsAByte) {
    struct Case {
        std::uint32_t length;
        Bytes bytes;
    };
    for (const Case& c : {Case{100, {0x64}}, Case{200, {0x81, 0x48}}, Case{16383, {0xFF, 0x7F}},
                          Case{16384, {0x81, 0x80, 0x00}}, Case{2097152, {0x81, 0x80, 0x80, 0x00}}}) {
        Bytes out(4);
        out.resize(WriteDescriptorLength(out.data(), c.length));
        EXPECT_EQ(out, c.bytes) << c.length;
    }
}

TEST(MuxServices, TellsBothClocksApart) {
    ::setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    ::tzset();
    // The fields are year less 2000, month, day and hour, with minutes and seconds zero below
    // them. The hour is 10, that of UTC, though the zone set above is two hours ahead.
    EXPECT_EQ(PackClock(1721037600), 24u << 26 | 7 << 22 | 15 << 17 | 10 << 12);
    // A time whose year can't be packed gives 0.
    EXPECT_EQ(PackClock(INT64_MAX), 0u);
    // Here the number is taken as local time, and summer time is two hours ahead of UTC.
    EXPECT_EQ(ToSystemTime(1721037600), 1721037600 - 2 * 3600);
    const std::int64_t ahead = CurrentClock() - CurrentTime();
    // One hour ahead in winter and two in summer, so the test holds all year; 600 seconds are
    // slack.
    EXPECT_TRUE(ahead >= 3600 && ahead <= 2 * 3600 + 600) << ahead;
}

TEST(AudioTool, TellsHowLongAFrameLasts) {
    // Each frame is the header filled up with zeros to `length`, which has to agree with the
    // length that the header tells, or the next frame wouldn't be found.
    const auto repeat = [](const Bytes& header, std::size_t length, int times) {
        Bytes data;
        for (int i = 0; i < times; ++i) {
            data.insert(data.end(), header.begin(), header.end());
            data.resize(data.size() + length - header.size());
        }
        return data;
    };
    struct Case {
        const char* name;
        int encodeType;
        int rate, bits, channels;
        Bytes data;
        double ms;
    };
    // AAC has 1024 samples a frame and Layer II 1152, so three Layer II frames at 48000 last 3 *
    // 24 = 72 ms. Plain samples go by size: 320 / (8000 * 2 * 2) is 10 ms. Layer III, a missing
    // rate and missing channels give 0.
    for (const Case& c : {
             Case{"AAC", AudioCodec::AAC, 8000, 16, 1, repeat({0xFF, 0xF1, 0x6C, 0x40, 0x08, 0x00}, 64, 1),
                  128},
             Case{"two AAC frames behind junk", AudioCodec::AAC, 48000, 16, 1,
                  [&] {
                      Bytes data = repeat({0xFF, 0xF1, 0x4C, 0x40, 0x08, 0x00}, 64, 2);
                      // 0xFF is also the first byte of the sync word, so the search must not trip
                      // over a false start.
                      data.insert(data.begin(), 3, 0xFF);
                      return data;
                  }(),
                  2 * 1024 / 48.0},
             Case{"A-law", AudioCodec::G711a, 8000, 8, 1, Bytes(320), 40},
             Case{"PCM", AudioCodec::PCM16Other, 8000, 16, 2, Bytes(320), 10},
             Case{"PCM without channels", AudioCodec::PCM16Other, 8000, 16, 0, Bytes(320), 0},
             Case{"MPEG-1 Layer II, 192 kbit/s", AudioCodec::MP2, 48000, 16, 2,
                  repeat({0xFF, 0xFD, 0xA4}, 576, 3), 72},
             Case{"MPEG-2 Layer II, 64 kbit/s", AudioCodec::MP2, 24000, 16, 1,
                  repeat({0xFF, 0xF5, 0x84}, 384, 2), 96},
             Case{"MPEG-1 Layer III", AudioCodec::MP2, 48000, 16, 2, repeat({0xFF, 0xFB, 0x94}, 384, 1), 0},
             Case{"no sample rate", AudioCodec::G711a, 0, 8, 1, Bytes(320), 0},
         }) {
        SGFrameInfo frame;
        frame.payload = c.data.data();
        frame.payloadLength = static_cast<int>(c.data.size());
        frame.encodeType = c.encodeType;
        frame.sampleRate = c.rate;
        frame.bitsPerSample = c.bits;
        frame.channels = c.channels;
        EXPECT_DOUBLE_EQ(GetAudioFrameDuration(frame), c.ms) << c.name;
    }
}

}  // namespace
