#include "streampackage/Src/tool/StreamClock.h"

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
        std::int64_t decoded = INT64_MIN;
        for (const testkit::ProbedFrame& probed : testkit::probe(c.name).frames) {
            const PictureTimes times = clock.NextPicture(pictureOf(clip, probed, c.encodeType));
            EXPECT_GT(times.decoding, decoded);
            EXPECT_GE(times.display, times.decoding);
            decoded = times.decoding;
            shown.emplace_back(times.display, probed.position);
        }
        std::ranges::sort(shown);
        const auto order = testkit::displayOrder(c.name);
        for (std::size_t i = 0; i < shown.size(); ++i) {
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
        last = std::max(last, clock.NextPicture(frame).display);
        ++pictures;
    }
    EXPECT_NEAR(static_cast<double>(last), static_cast<double>(pictures - 1) * 40'000, 1);
}

// 25 pictures a second, sound in pieces of 40 ms; time stamps count 16 bits.
TEST(MuxClock, KeepsSoundAndPictureInStep) {
    struct Case {
        const char* name;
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
            frame.timeStamp = static_cast<std::uint16_t>(1 + i * 40);
            if (i < c.picturesFrom || i >= c.picturesTo) seen = clock.NextPicture(frame).display;
            if (i < c.soundFrom || i >= c.soundTo) heard = clock.NextSound(frame, 40);
        }
        EXPECT_NEAR(static_cast<double>(seen), 2999 * 40'000, 100'000);
        EXPECT_NEAR(static_cast<double>(heard), 2999 * 40'000, 100'000);
    }
}

// Recorders tell a rate and keep another one: cameras need longer for each picture in the dark.
TEST(MuxClock, ShowsPicturesAtTheirOwnTimes) {
    const auto falls = [](int n) { return n < 50 ? n * 40 : 2000 + (n - 50) * 1000; };
    const auto rises = [](int n) { return n < 50 ? n * 200 : 10'000 + (n - 50) * 40; };
    const auto slow = [](int n) { return n * 1500; };
    struct Case {
        const char* name;
        const char* clip;
        std::function<int(int)> time;  // ms
        bool isStampedAsItComes = false;
    };
    for (const Case& c :
         {Case{"the rate falls", "plain.h264", falls}, Case{"it rises", "plain.h264", rises},
          Case{"it is low", "plain.h264", slow}, Case{"it falls, with B pictures", "bframes.h264", falls},
          Case{"it rises, with B pictures", "bframes.h264", rises},
          Case{"it falls, stamped by file", "bframes.h264", falls, true}}) {
        SCOPED_TRACE(c.name);
        const Bytes clip = testkit::readFile(testkit::clip(c.clip));
        const auto order = testkit::displayOrder(c.clip);
        CMuxClock clock;
        CStreamClock stream;  // of program and transport streams
        stream.Start(90'000);
        std::int64_t decoded = INT64_MIN, last = 0, begin = 0;
        int number = 0;
        for (const testkit::ProbedFrame& probed : testkit::probe(c.clip).frames) {
            const auto place = static_cast<int>(std::ranges::find(order, probed.position) - order.begin());
            SGFrameInfo frame = pictureOf(clip, probed, VideoCodec::H264);
            frame.frameRate = 25;
            frame.streamType = c.isStampedAsItComes ? StreamType::QZAV : StreamType::MP4;
            frame.timeStamp = static_cast<std::uint32_t>(c.time(c.isStampedAsItComes ? number : place));
            ++number;
            const PictureTimes times = clock.NextPicture(frame);
            const std::int64_t ticks = stream.NextPicture(frame).display;
            if (number == 1) begin = ticks;
            EXPECT_GT(times.decoding, decoded);
            EXPECT_GE(times.display, times.decoding);
            decoded = times.decoding;
            last = std::max(last, times.display);
            if (!c.isStampedAsItComes && number > 2) {  // the first B picture tells what stamps stand for
                EXPECT_NEAR(static_cast<double>(times.display) / 1000, c.time(place), 10) << place;
                EXPECT_NEAR(static_cast<double>(ticks - begin) / 90, c.time(place), 10) << place;
            }
        }
        EXPECT_NEAR(static_cast<double>(last) / 1000, c.time(number - 1), 600);
    }
}

// 25 a second are told, and slightly more or fewer come: also where their stamps are of another order, no
// sound is ahead of them.
TEST(MuxClock, ShowsBPicturesInStepWithTheirStamps) {
    constexpr int kRounds = 30;
    const Bytes clip = testkit::readFile(testkit::clip("bframes.h264"));
    const auto order = testkit::displayOrder("bframes.h264");
    const auto pictures = testkit::probe("bframes.h264").frames;
    const int count = static_cast<int>(pictures.size());
    for (const double interval : {39.8, 40.2}) {
        for (const bool isStampedAsItComes : {true, false}) {
            SCOPED_TRACE(testing::Message() << interval << " ms, by file: " << isStampedAsItComes);
            CMuxClock clock;
            CStreamClock stream;
            stream.Start(90'000);
            std::int64_t begin = 0;
            for (int i = 0; i < kRounds * count; ++i) {
                const testkit::ProbedFrame& probed = pictures[static_cast<std::size_t>(i % count)];
                const auto place =
                    static_cast<int>(std::ranges::find(order, probed.position) - order.begin());
                const int shown = i / count * count + place;
                SGFrameInfo frame = pictureOf(clip, probed, VideoCodec::H264);
                if (probed.kind == 'B') frame.subType = VideoSubType::Bidirectional;
                frame.frameRate = 25;
                frame.streamType = StreamType::QZAV;
                frame.isStamped = true;
                frame.number = i + 1;
                frame.timeStamp =
                    static_cast<std::uint16_t>(std::lround((isStampedAsItComes ? i : shown) * interval));
                const double time = static_cast<double>(clock.NextPicture(frame).display) / 1000;
                const std::int64_t ticks = stream.NextPicture(frame).display;
                if (i == 0) begin = ticks;
                EXPECT_NEAR(time, shown * interval, 40);
                EXPECT_NEAR(static_cast<double>(ticks - begin) / 90, shown * interval, 40);
            }
        }
    }
}
