/*
 * Feeds pictures and sound to a CMuxClock in the order a muxer would get them, and compares the
 * times it returns with those the clips or made-up stamps call for. Stamps go in as milliseconds,
 * while the times that come back are microseconds. A clock carries what it has learnt from one
 * frame to the next, so each case begins with a new one and its frames may not be reordered. Where
 * pictures are reordered, testkit::displayOrder tells their places on the screen. Some cases check
 * whole sequences, others only where sound and pictures end up.
 */
#include "streampackage/Src/tool/MuxClock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "testkit/Testkit.h"

using namespace Quzon::StreamPackage;

namespace {

using Bytes = std::vector<std::uint8_t>;

SGFrameInfo pictureOf(const Bytes& clip, const testkit::ProbedFrame& probed, int encodeType) {
    SGFrameInfo frame;
    frame.type = FrameType::Video;
    frame.subType = probed.kind == 'I' ? VideoSubType::Key : VideoSubType::Predicted;
    frame.encodeType = encodeType;
    frame.payload = &clip[probed.position];
    frame.payloadLength = probed.size;
    return frame;
}

}  // namespace

TEST(MuxClock, ShowsPicturesInTheirOrderAndEvenly) {
    struct Case {
        const char* name;
        int encodeType;
        double interval;  // µs
    };
    for (const Case& c :
         {Case{"plain.h264", VideoCodec::H264, 40'000}, Case{"bframes.h264", VideoCodec::H264, 40'000},
          Case{"opengroups.h264", VideoCodec::H264, 40'000}, Case{"bframes.h265", VideoCodec::H265, 40'000},
          Case{"bframes.m2v", VideoCodec::MPEG2, 40'000}, Case{"bframes.m4v", VideoCodec::MPEG4, 40'000},
          Case{"interlaced.h264", VideoCodec::H264, 40'000},
          Case{"cropped.h264", VideoCodec::H264, 1'001'000 / 30.0}}) {
        SCOPED_TRACE(c.name);
        const Bytes clip = testkit::readFile(testkit::clip(c.name));
        CMuxClock clock;
        std::vector<std::pair<std::int64_t, std::size_t>> shown;
        // The first decoding time may be below 0. In the order I P B B the first B is decoded
        // third but shown second, at 40 ms, so with even steps of 40 ms decoding has to begin at
        // -40 ms or earlier.
        std::int64_t decoded = INT64_MIN;
        for (const testkit::ProbedFrame& probed : testkit::probe(c.name).frames) {
            const PictureTimes times = clock.NextPicture(pictureOf(clip, probed, c.encodeType));
            EXPECT_GT(times.decoding, decoded);
            EXPECT_GE(times.display, times.decoding);
            decoded = times.decoding;
            // File positions travel with the times, so that sorting by time also gives the order
            // in which the pictures are shown.
            shown.emplace_back(times.display, probed.position);
        }
        std::ranges::sort(shown);
        const auto order = testkit::displayOrder(c.name);
        for (std::size_t i = 0; i < shown.size(); ++i) {
            // Counted from 0 with a fractional interval, so rounding may not add up: for
            // 30000/1001 pictures a second, number 3 is due at 100,100 µs, and one microsecond is
            // allowed at any place.
            EXPECT_NEAR(static_cast<double>(shown[i].first), static_cast<double>(i) * c.interval, 1) << i;
            EXPECT_EQ(shown[i].second, order[i]) << i;
        }
    }
}

// Not all headers say that pictures change their order. Sound isn't late when they do.
TEST(MuxClock, ShowsPicturesInTimeWhereNoHeaderTellsTheirOrder) {
    const Bytes clip = testkit::readFile(testkit::clip("bframes.h264"));
    CMuxClock clock;
    std::int64_t last = 0, pictures = 0;
    for (const testkit::ProbedFrame& probed : testkit::probe("bframes.h264").frames) {
        SGFrameInfo frame = pictureOf(clip, probed, VideoCodec::H264);
        frame.subType = VideoSubType::Predicted;  // the clock reads the headers of key frames alone
        // The order can't be right without headers, so only the latest time counts. For 100
        // pictures it is 99 * 40,000 = 3,960,000 µs; a delay added for reordering would push it
        // beyond that.
        last = std::max(last, clock.NextPicture(frame).display);
        ++pictures;
    }
    EXPECT_NEAR(static_cast<double>(last), static_cast<double>(pictures - 1) * 40'000, 1);
}

// 25 pictures a second, sound in pieces of 40 ms; time stamps count 16 bits.
TEST(MuxClock, KeepsSoundAndPictureInStep) {
    struct Case {
        const char* name;
        // Half-open ranges: 500 to 600 leaves out pieces 500 to 599, which is 4 s. Equal bounds
        // leave out nothing.
        int soundFrom, soundTo, picturesFrom, picturesTo;  // what is missing, in pieces
    };
    const Bytes clip = testkit::readFile(testkit::clip("plain.m2v"));
    const auto probed = testkit::probe("plain.m2v").frames;
    for (const Case& c :
         {Case{"nothing missing", 0, 0, 0, 0}, Case{"a hole in the sound", 500, 600, 0, 0},
          Case{"a hole in the pictures", 0, 0, 500, 600}, Case{"sound begins late", 0, 50, 0, 0}}) {
        SCOPED_TRACE(c.name);
        CMuxClock clock;
        std::int64_t seen = 0, heard = 0;
        for (int i = 0; i < 3000; ++i) {
            SGFrameInfo frame = pictureOf(clip, probed[0], VideoCodec::MPEG2);
            // Piece 1638 is stamped 65,521 and the next one 25, so the count wraps once in these
            // two minutes. The sum is odd, and so is what remains of it after the wrap: no stamp
            // is ever 0.
            frame.timeStamp = static_cast<std::uint16_t>(1 + i * 40);
            // A missing piece isn't put in, but i goes on, so the stamps behind the hole are those
            // of a source that kept running.
            if (i < c.picturesFrom || i >= c.picturesTo) seen = clock.NextPicture(frame).display;
            if (i < c.soundFrom || i >= c.soundTo) heard = clock.NextSound(frame, 40);
        }
        // Both must end near 119,960 ms. A clock that closed a hole of 100 pieces would be 4 s
        // early, far beyond the 100 ms allowed.
        EXPECT_NEAR(static_cast<double>(seen), 2999 * 40'000, 100'000);
        EXPECT_NEAR(static_cast<double>(heard), 2999 * 40'000, 100'000);
    }
}

// Pictures that claim to be 25 a second, each of which stands alone.
TEST(MuxClock, FollowsTheTimeStamps) {
    struct Step {
        // The stamp and number go into the frame; display is what must come out, counted from the
        // first picture.
        std::uint32_t stamp;
        int number;
        std::int64_t display;  // ms
    };
    struct Case {
        const char* name;
        std::vector<Step> steps;
    };
    const std::uint8_t picture[16] = {};
    // Stamps rule while they make sense: 65,500 to 4 is a step of 40 across 16 bits. If they go
    // back, as from 9,041 to 1, one interval of 40 ms is added instead. If they stand still, the
    // numbers tell what is missing: 10 to 12 is two intervals, 80 ms, while a number that repeats
    // or falls counts as one.
    for (const Case& c : {Case{"as told", {{1, 1, 0}, {41, 2, 40}, {82, 3, 80}, {119, 4, 120}}},
                          Case{"half the rate", {{1, 1, 0}, {81, 2, 80}, {161, 3, 160}, {241, 4, 240}}},
                          Case{"twice the rate", {{1, 1, 0}, {21, 2, 20}, {41, 3, 40}, {61, 4, 60}}},
                          Case{"a hole", {{1, 1, 0}, {41, 2, 40}, {50'041, 3, 50'040}, {50'081, 4, 50'080}}},
                          Case{"set back", {{9'001, 1, 0}, {9'041, 2, 40}, {1, 3, 80}, {41, 4, 120}}},
                          Case{"stamps of 16 bits", {{65'500, 1, 0}, {4, 2, 40}, {44, 3, 80}}},
                          Case{"stamps that stand still", {{5, 1, 0}, {5, 2, 40}, {5, 2, 80}, {5, 1, 120}}},
                          Case{"they do, and one is missing", {{5, 10, 0}, {5, 12, 80}, {5, 13, 120}}},
                          Case{"without stamps, one missing", {{0, 10, 0}, {0, 12, 80}, {0, 13, 120}}}}) {
        SCOPED_TRACE(c.name);
        CMuxClock clock;
        for (const Step& step : c.steps) {
            SGFrameInfo frame;
            frame.payload = picture;
            frame.payloadLength = sizeof(picture);
            frame.type = FrameType::Video;
            frame.encodeType = VideoCodec::MJPEG;
            frame.subType = VideoSubType::KeyJpeg;
            frame.frameRate = 25;
            frame.timeStamp = step.stamp;
            frame.number = step.number;
            const PictureTimes times = clock.NextPicture(frame);
            EXPECT_EQ(times.display, times.decoding);
            // Stamps such as 82 and 119 are a few ms off an even rate. With 3 ms allowed, the
            // clock may follow them or smooth them.
            EXPECT_NEAR(static_cast<double>(times.display) / 1000, static_cast<double>(step.display), 3);
        }
    }
}

// Films and recorders tell a rate and keep another one. Only films tell when pictures are shown.
TEST(MuxClock, ShowsPicturesAtTheirOwnTimes) {
    constexpr int kNextKey = 50;  // behind the pictures that are missing
    // Both parts meet at picture 50, at 2000 ms here and at 10,000 ms in the next one, so the rate
    // changes without a jump.
    const auto falls = [](int n) { return n < 50 ? n * 40 : 2000 + (n - 50) * 1000; };
    const auto rises = [](int n) { return n < 50 ? n * 200 : 10'000 + (n - 50) * 40; };
    const auto slow = [](int n) { return n * 1500; };
    // Picture 49 is at 1,960 ms and picture 50 at 50,000 ms.
    const auto hole = [](int n) { return n < 50 ? n * 40 : 48'000 + n * 40; };
    const auto even = [](int n) { return n * 40; };
    // Picture 22 is stamped 1,010 ms, later than 23 to 25. Its own time is still what the test
    // expects.
    const auto oneLate = [](int n) { return n * 40 + (n == 22 ? 130 : 0); };
    const auto oneEarly = [](int n) { return n * 40 - (n == 20 ? 100 : 0); };
    struct Case {
        const char* name;
        const char* clip;
        std::function<int(int)> time;  // ms
        bool isByFile = false;         // stamps tell when pictures come
        int streamType = StreamType::MP4;
        int lostFrom = 0, lostTo = 0;
    };
    for (const Case& c :
         {Case{"the rate falls", "plain.h264", falls}, Case{"it rises", "plain.h264", rises},
          Case{"it is low", "plain.h264", slow}, Case{"it is low, with B pictures", "bframes.h264", slow},
          Case{"it falls, with B pictures", "bframes.h264", falls},
          Case{"it rises, with B pictures", "bframes.h264", rises}, Case{"a hole", "bframes.h264", hole},
          Case{"one stamp is too late", "bframes.h264", oneLate},
          Case{"one is too early", "bframes.h264", oneEarly},
          Case{"of a recorder", "bframes.h264", even, true, StreamType::QZAV},
          Case{"a recorder's hole", "bframes.h264", hole, true, StreamType::QZAV},
          Case{"a recorder's pictures are missing", "bframes.h264", even, true, StreamType::QZAV, 28, 47},
          Case{"a film that is stamped as it comes", "bframes.h264", even, true}}) {
        SCOPED_TRACE(c.name);
        const Bytes clip = testkit::readFile(testkit::clip(c.clip));
        const auto order = testkit::displayOrder(c.clip);
        CMuxClock clock;
        std::int64_t decoded = INT64_MIN;
        int number = 0;
        for (const testkit::ProbedFrame& probed : testkit::probe(c.clip).frames) {
            // Where the picture stands on the screen, while number counts its place in the file.
            const auto place = static_cast<int>(std::ranges::find(order, probed.position) - order.begin());
            SGFrameInfo frame = pictureOf(clip, probed, VideoCodec::H264);
            frame.frameRate = 25;
            frame.streamType = c.streamType;
            frame.isStamped = true;
            // By file, the second picture of I P B B is stamped 40 ms although it is shown fourth,
            // at 120 ms. The expected time goes by place in both cases.
            frame.timeStamp = static_cast<std::uint32_t>(c.time(c.isByFile ? number : place));
            // The first half increments number before the second half reads it. With 28 and 47,
            // the pictures 28 to 46, counted from 0, are left out; with 0 and 0, none are, but
            // number still rises.
            if (number++ < c.lostTo && number > c.lostFrom) continue;
            const PictureTimes times = clock.NextPicture(frame);
            EXPECT_GT(times.decoding, decoded);
            EXPECT_GE(times.display, times.decoding);
            decoded = times.decoding;
            if (c.isByFile && c.streamType == StreamType::MP4 && number <= 3) continue;  // they tell it
            // Behind the loss and up to the next key frame, 100 ms are allowed instead of 10.
            const bool isUnsure = c.lostTo > 0 && number > c.lostTo && place < kNextKey;
            EXPECT_NEAR(static_cast<double>(times.display) / 1000, c.time(place), isUnsure ? 100 : 10)
                << place;
        }
    }
}
