// Program and transport streams of ffmpeg, frame by frame beside the elementary streams that it takes out of
// them.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using testkit::inputClip;
using Data = std::vector<std::uint8_t>;

std::vector<SeenFrame> framesOf(int type, const Data& file, std::size_t piece = 0) {
    return parseInPieces(*FindFormat(type)->stream(), file, piece);
}

Data payloadsOf(const std::vector<SeenFrame>& frames, int type) {
    Data all;
    for (const SeenFrame& frame : frames)
        if (frame.info.type == type) all.insert(all.end(), frame.payload.begin(), frame.payload.end());
    return all;
}

Data bytesOf(const std::vector<SeenFrame>& frames) {
    Data all;
    for (const SeenFrame& frame : frames) all.insert(all.end(), frame.frame.begin(), frame.frame.end());
    return all;
}

// One elementary stream as ffmpeg takes it out.
Data streamOf(const std::filesystem::path& path, const std::string& map, const std::string& format) {
    return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) + " -map 0:" + map +
                             " -c copy -f " + format + " -");
}

constexpr char kPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=2 -pix_fmt yuv420p -threads 1 ";

class ProgramStream : public ::testing::Test {
protected:
    const testkit::TempFolder folder;
};

}  // namespace

TEST_F(ProgramStream, EveryFrameIsWhole) {
    const std::string pictures = kPicture, tone = inputClip("tone.aac"),
                      x264 = "-c:v libx264 -preset ultrafast -g 25 ",
                      x265 = "-c:v libx265 -preset ultrafast -x265-params log-level=none:pools=1:keyint=25 ";
    struct Case {
        const char* name;
        int type;
        std::string arguments, video, audio;
        int rate;
    };
    for (const Case& c :
         {Case{"TS, H.264 with B pictures, AAC", StreamType::TS,
               tone + pictures + x264 + "-bf 2 -c:a copy -f mpegts", "h264", "adts", 25},
          Case{"TS, open groups", StreamType::TS, pictures + x264 + "-bf 3 -x264-params open-gop=1 -f mpegts",
               "h264", "", 25},
          Case{"TS, H.265, MP2", StreamType::TS, tone + pictures + x265 + "-c:a mp2 -f mpegts", "hevc", "mp2",
               25},
          Case{"TS, 50 pictures a second", StreamType::TS,
               "-f lavfi -i testsrc2=size=160x120:rate=50:duration=3 -threads 1 -c:v mpeg2video -bf 2 -f "
               "mpegts",
               "mpeg2video", "", 50},
          Case{"VOB, MPEG-2, MP2", StreamType::PS, tone + pictures + "-c:v mpeg2video -bf 2 -c:a mp2 -f vob",
               "mpeg2video", "mp2", 25},
          Case{"VOB, H.264", StreamType::PS, pictures + x264 + "-bf 2 -f vob", "h264", "", 25},
          Case{"MPEG-1", StreamType::PS, tone + pictures + "-c:v mpeg1video -bf 2 -c:a mp2 -f mpeg",
               "mpeg1video", "mp2", 25}}) {
        SCOPED_TRACE(c.name);
        const auto path = folder / "clip";
        testkit::makeWithFfmpeg(c.arguments, path);
        const Data file = testkit::readFile(path);
        EXPECT_EQ(DetectFormat(file, true)->type, c.type);
        const auto frames = framesOf(c.type, file);
        for (const std::size_t piece : {1, 7, 4096})
            EXPECT_TRUE(framesOf(c.type, file, piece) == frames) << "in pieces of " << piece;
        EXPECT_TRUE(indexedFrames(path) == frames);
        EXPECT_TRUE(payloadsOf(frames, FrameType::Video) == streamOf(path, "v", c.video));
        if (!c.audio.empty()) {
            EXPECT_TRUE(payloadsOf(frames, FrameType::Audio) == streamOf(path, "a", c.audio));
        }
        for (const SeenFrame& frame : frames)
            if (frame.info.type == FrameType::Video) {
                EXPECT_EQ(frame.info.frameRate, c.rate);
            }
        // Recordings keep the packets.
        const auto recorded = folder / "recorded";
        testkit::writeFile(recorded, bytesOf(frames));
        EXPECT_TRUE(streamOf(recorded, "v", c.video) == streamOf(path, "v", c.video));
        if (!c.audio.empty()) {
            EXPECT_TRUE(streamOf(recorded, "a", c.audio) == streamOf(path, "a", c.audio));
        }
    }
}
