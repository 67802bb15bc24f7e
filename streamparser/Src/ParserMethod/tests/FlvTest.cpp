// FLV files as ffmpeg writes them: their frames make the streams that it takes out of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "streamparser/Src/StreamAnalzyer/FLV/FlvStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using testkit::inputClip;
using Data = std::vector<std::uint8_t>;

// Two seconds at 30000/1001 pictures per second are 59.94, which makes the 60 pictures that the
// tests count.
const std::string kPicture = "-f lavfi -i testsrc2=size=160x120:rate=30000/1001:duration=2 -threads 1 ";
// B-frames put the pictures in another order than their times, and a key frame comes at least
// every 12 pictures.
const std::string kX264 = "-pix_fmt yuv420p -c:v libx264 -preset ultrafast -bf 2 -g 12 ";

// Each call has a new parser, so nothing of an earlier file or cut can help it.
std::vector<SeenFrame> framesOf(const Data& file, std::size_t piece = 0) {
    CFlvStream stream;
    return parseInPieces(stream, file, piece);
}

Data payloadsOf(const std::vector<SeenFrame>& frames, int type) {
    Data all;
    for (const SeenFrame& frame : frames)
        if (frame.info.type == type) all.insert(all.end(), frame.payload.begin(), frame.payload.end());
    return all;
}

class Flv : public ::testing::Test {
protected:
    // Replaces the clip, its bytes and its frames. A test that needs the earlier ones must copy
    // them first.
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments, path);
        file = testkit::readFile(path);
        frames = framesOf(file);
    }

    // Must stay before `path`, which is built from it.
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip.flv";
    Data file;
    std::vector<SeenFrame> frames;
};

}  // namespace

TEST_F(Flv, EveryFrameIsWhole) {
    struct Case {
        const char* name;
        std::string arguments;
        int video, audio, sampleRate;
        std::string sound;  // as ffmpeg calls it
    };
    for (const Case& c : {Case{"H.264 and AAC", inputClip("tone.aac") + kPicture + kX264 + "-c:a copy",
                               VideoCodec::H264High, AudioCodec::AAC, 48000, "adts"},
                          Case{"Sorenson and PCM", inputClip("pcm_s16le.wav") + kPicture + "-c:a copy",
                               VideoCodec::FLV1, AudioCodec::PCM16Other, 44100, "s16le"},
                          Case{"8 bits", inputClip("pcm_s16le.wav") + kPicture + "-c:a pcm_u8 -ar 22050",
                               VideoCodec::FLV1, AudioCodec::PCM8, 22050, "u8"},
                          Case{"A-law", inputClip("pcm_alaw.wav") + kPicture + kX264 + "-c:a copy",
                               VideoCodec::H264High, AudioCodec::G711a, 8000, "alaw"}}) {
        SCOPED_TRACE(c.name);
        make(c.arguments);
        // Wherever the data is cut, even after each byte, the frames must be the same as those
        // from the whole file.
        for (const std::size_t piece : {1, 7, 4096})
            EXPECT_TRUE(framesOf(file, piece) == frames) << "in pieces of " << piece;
        EXPECT_TRUE(indexedFrames(path) == frames);
        // The sound must be byte for byte what ffmpeg takes out. FLV holds AAC without ADTS
        // headers, so for "adts" the parser has to add them.
        EXPECT_TRUE(payloadsOf(frames, FrameType::Audio) ==
                    testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                      " -map 0:a -c copy -f " + c.sound + " -"));
        std::vector<std::uint32_t> times;
        for (const SeenFrame& frame : frames) {
            const SP_FRAME_INFO& info = frame.info;
            const bool isPicture = info.type == FrameType::Video;
            EXPECT_EQ(info.encodeType, isPicture ? c.video : c.audio);
            EXPECT_EQ(isPicture ? info.width : info.sampleRate, isPicture ? 160 : c.sampleRate);
            if (!isPicture) continue;
            times.push_back(info.timeStamp);
            // Pictures are numbered from 1 on their own; the sound between them doesn't count.
            EXPECT_EQ(info.number, std::ssize(times));
            EXPECT_EQ(info.rateNumerator, 30000);
        }
        ASSERT_EQ(times.size(), 60u);
        // Frames come in decoding order, so B-frames leave the times unsorted.
        std::ranges::sort(times);
        // A picture lasts 1001 / 30 = 33.37 ms, so the last one, 59, is due at 1968.6 ms. FLV
        // keeps whole milliseconds, hence the tolerance.
        for (std::size_t i = 0; i < times.size(); ++i)
            EXPECT_NEAR(times[i] - times[0], static_cast<double>(i) * 1001 / 30, 1.1);
    }
}

// Recorders change the format without beginning a new file.
TEST_F(Flv, EachPictureHasTheHeadersOfItsPlace) {
    make(kPicture + kX264);
    // A copy, as the next make() replaces `file`.
    Data both = file;
    make("-f lavfi -i testsrc2=size=320x240:duration=1 " + kX264);
    both.insert(both.end(), file.begin(), file.end());
    testkit::writeFile(path, both);
    frames = framesOf(both);
    EXPECT_TRUE(indexedFrames(path) == frames);
    // 60 pictures of the first clip, and one second at the source's default rate of 25.
    ASSERT_EQ(frames.size(), 85u);
    for (std::size_t i = 0; i < frames.size(); ++i) {
        EXPECT_EQ(frames[i].info.width, i < 60 ? 160 : 320);
        if (!isKeyFrame(frames[i].info)) continue;
        // Reads the size from the payload itself: a key frame must carry the headers of its own
        // clip, although FLV stores them apart from the pictures.
        const auto format = FindVideoFormat(VideoCodec::H264, frames[i].payload);
        ASSERT_TRUE(format);
        EXPECT_EQ(format->width, i < 60 ? 160 : 320);
    }
}

TEST_F(Flv, DamageCostsOnlyWhatItHits) {
    make(inputClip("tone.aac") + kPicture + kX264 + "-c:a copy");
    // Holds a copy of the undamaged frames and compares payloads only, since damage may shift
    // numbers and times.
    const auto isWhole = [whole = frames](const SeenFrame& frame) {
        return std::ranges::any_of(whole, [&](const SeenFrame& one) { return one.payload == frame.payload; });
    };
    const auto count = std::ssize(frames);
    Data cut = file;
    // The lengths around the gap no longer fit. Finding the next tag again may cost ten frames at
    // most.
    cut.erase(cut.begin() + 30'000, cut.begin() + 31'000);
    EXPECT_GE(std::ranges::count_if(framesOf(cut), isWhole) + 10, count);

    std::minstd_rand random(5);
    for (int round = 0; round < 100; ++round) {
        Data damaged = file;
        // Every third round also cuts the file short, maybe to nothing, which is why the loop
        // below checks for empty data.
        if (round % 3 == 0) damaged.resize(random() % file.size());
        for (int flips = 1 + round / 5; flips > 0 && !damaged.empty(); --flips)
            damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random());
        const auto rest = framesOf(damaged);
        EXPECT_TRUE(framesOf(damaged, 4096) == rest) << "round " << round;
        // A cut file has lost an unknown number of frames, so only the others are counted. Each
        // changed byte may cost three frames: round 50 changes 1 + 50 / 5 = 11 bytes and may lose
        // 33.
        if (round % 3) {
            EXPECT_GE(std::ranges::count_if(rest, isWhole) + 3 * (1 + round / 5), count) << "round " << round;
        }
        if (round % 10) continue;
        // Every tenth round also goes through the index, which must list just the frames with
        // status 0.
        testkit::writeFile(path, damaged);
        EXPECT_EQ(std::ssize(indexedFrames(path)),
                  std::ranges::count(rest, 0, [](const SeenFrame& frame) { return frame.info.status; }));
    }
}
