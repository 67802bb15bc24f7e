// AVI files as ffmpeg writes them, frame by frame beside what ffprobe says about them.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <sstream>
#include <string>
#include <vector>

#include "infra/Utils/Checksum.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/FileAnalzyer/AVI/AVIFile.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using Data = std::vector<std::uint8_t>;

struct Packet {
    std::string sum;
    long time = 0;  // ms
    bool isKey = false;
};
void makeAvi(const std::string& arguments, const std::filesystem::path& path) {
    testkit::outputOf("ffmpeg -nostdin -v error -y " + arguments + " -f avi " + testkit::quoted(path));
}

std::vector<Packet> packetsOf(const std::filesystem::path& path, const char* stream) {
    const Data csv = testkit::outputOf(std::string("ffprobe -v error -select_streams ") + stream +
                                       " -show_data_hash MD5 -show_entries "
                                       "packet=dts_time,size,flags,data_hash -of csv=p=0:nk=1 " +
                                       testkit::quoted(path));
    std::istringstream lines(std::string(csv.begin(), csv.end()));
    std::vector<Packet> packets;
    for (std::string time, size, flags, sum; std::getline(lines, time, ',');) {
        std::getline(lines, size, ',');
        std::getline(lines, flags, ',');
        std::getline(lines, sum);
        packets.push_back(
            {sum.substr(sum.find(':') + 1, 32), std::lround(std::stod(time) * 1000), flags[0] == 'K'});
    }
    return packets;
}

std::vector<Packet> framesOf(const std::vector<SeenFrame>& frames, int type, int channel = 0) {
    std::vector<Packet> packets;
    for (const SeenFrame& frame : frames) {
        if (frame.info.type != type || frame.info.channelIndex != channel) continue;
        const bool hasHeader = frame.info.encodeType == AudioCodec::AAC;
        const auto payload = Bytes(frame.payload).subspan(hasHeader ? kAdtsHeaderSize : 0);
        packets.push_back({Quzon::Infra::md5Hex(payload), static_cast<long>(frame.info.timeStamp),
                           type == FrameType::Audio || isKeyFrame(frame.info)});
    }
    return packets;
}

void expectSame(const std::vector<Packet>& ours, const std::vector<Packet>& theirs) {
    ASSERT_EQ(ours.size(), theirs.size());
    for (std::size_t i = 0; i < ours.size(); ++i) {
        EXPECT_EQ(ours[i].sum, theirs[i].sum) << i;
        EXPECT_EQ(ours[i].isKey, theirs[i].isKey) << i;
        EXPECT_NEAR(static_cast<double>(ours[i].time), static_cast<double>(theirs[i].time), 1) << i;
        if (::testing::Test::HasFailure()) return;
    }
}

constexpr char kPicture[] = "-f lavfi -i testsrc2=size=160x120:rate=30000/1001:duration=3 ";
constexpr char kTone[] = "-f lavfi -i sine=frequency=1000:sample_rate=44100:duration=3 ";

}  // namespace

TEST(Avi, EveryFrameHasItsBytesAndItsTime) {
    const testkit::TempFolder folder;
    const auto path = folder / "clip.avi";
    const auto copy = [](const char* clip) { return "-i " + testkit::quoted(testkit::clip(clip)) + " "; };
    const std::string pictures = kPicture, both = pictures + kTone;
    struct Case {
        const char* name;
        std::string arguments;
        int video, audio;
    };
    for (const Case& c : {
             Case{"H.264 and AAC", copy("bframes.h264") + copy("tone.aac") + "-c:v copy -c:a aac",
                  VideoCodec::H264, AudioCodec::AAC},
             Case{"H.265 and A-law",
                  copy("plain.h265") + "-f alaw -ar 8000 " + copy("tone.alaw") + "-c copy -tag:v HEVC",
                  VideoCodec::H265, AudioCodec::G711a},
             Case{"MPEG-4 and MP3", both + "-c:v mpeg4 -bf 2 -c:a libmp3lame", VideoCodec::MPEG4,
                  AudioCodec::MP3},
             Case{"MPEG-2 and stereo", both + "-c:v mpeg2video -c:a pcm_s16le -ac 2", VideoCodec::MPEG2,
                  AudioCodec::PCM16Other},
             Case{"MJPEG and 8 bits", both + "-c:v mjpeg -c:a pcm_u8", VideoCodec::MJPEG, AudioCodec::PCM8},
             Case{"WMV2 and mu-law", both + "-c:v wmv2 -c:a pcm_mulaw -ar 8000", VideoCodec::WMV2,
                  AudioCodec::G711uOther},
             Case{"WMV1", pictures + "-c:v wmv1", VideoCodec::WMV1, 0},
             Case{"MS-MPEG-4", pictures + "-c:v msmpeg4", VideoCodec::MSMPEG4v3, 0},
             Case{"MS-MPEG-4 v2", pictures + "-c:v msmpeg4v2", VideoCodec::MSMPEG4v2, 0},
             Case{"H.263", pictures + "-s 176x144 -c:v h263", VideoCodec::H263, 0},
             Case{"pictures left out",
                  pictures + "-vf \"select='lt(n,20)+gt(n,50)'\" -fps_mode vfr -c:v libx264 -bf 0",
                  VideoCodec::H264, 0},
             Case{"every other chunk empty", "-framerate 25 " + copy("plain.h264") + "-c copy",
                  VideoCodec::H264, 0},
         }) {
        SCOPED_TRACE(c.name);
        makeAvi(c.arguments, path);
        const Data file = testkit::readFile(path);
        CAVIStream stream;
        const auto frames = parseInPieces(stream, file, 0);
        for (const std::size_t piece : {1, 7, 4096}) {
            CAVIStream again;
            EXPECT_TRUE(parseInPieces(again, file, piece) == frames) << "in pieces of " << piece;
        }
        expectSame(framesOf(frames, FrameType::Video), packetsOf(path, "v"));
        ASSERT_FALSE(frames.empty());
        for (const SeenFrame& frame : frames)
            EXPECT_EQ(frame.info.encodeType, frame.info.type == FrameType::Video ? c.video : c.audio);
        if (c.audio != 0) expectSame(framesOf(frames, FrameType::Audio), packetsOf(path, "a"));
    }
}
