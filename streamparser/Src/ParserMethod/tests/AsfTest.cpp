// ASF files as ffmpeg writes them, frame by frame beside what ffprobe says about them.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <tuple>
#include <vector>

#include "streamparser/Src/FileAnalzyer/ASF/AsfPackets.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using testkit::inputClip;
using Data = std::vector<std::uint8_t>;

// About 45 pictures. The rate is a fraction on purpose: it shows whether times and rates survive
// without rounding. The space at the end lets further arguments follow.
const std::string kPicture = "-f lavfi -i testsrc2=size=160x120:rate=30000/1001:duration=1.5 ";

class Asf : public ::testing::Test {
protected:
    // Writes the clip over the one before. The added options stand behind all inputs, directly
    // before the path, because ffmpeg applies options to the file that follows them.
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments + " -pix_fmt yuv420p -threads 1", path);
    }

    // Has to be declared before the path, which is made from it: members are set up in the order
    // of their declaration.
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip.asf";
};

}  // namespace

TEST_F(Asf, EveryFrameHasItsBytesAndItsTime) {
    struct Case {
        const char* name;
        std::string arguments;
        int video, audio;
    };
    for (const Case& c :
         {Case{"MJPEG and stereo", kPicture + inputClip("pcm_s16le.wav") + "-c:v mjpeg -strict -1 -c:a copy",
               VideoCodec::MJPEG, AudioCodec::PCM16Other},
          Case{"WMV2 and A-law", kPicture + inputClip("pcm_alaw.wav") + "-c:v wmv2 -g 12 -c:a copy",
               VideoCodec::WMV2, AudioCodec::G711a},
          Case{"MS MPEG-4 and MP3", kPicture + inputClip("tone22050.mp3") + "-c:v msmpeg4 -c:a copy",
               VideoCodec::MSMPEG4v3, AudioCodec::MP3},
          Case{"WMV1 and IMA ADPCM", kPicture + inputClip("pcm_s16le.wav") + "-c:v wmv1 -c:a adpcm_ima_wav",
               VideoCodec::WMV1, AudioCodec::ImaAdpcm},
          Case{"AAC", kPicture + inputClip("tone.aac") + "-c:v mjpeg -strict -1 -c:a aac", VideoCodec::MJPEG,
               AudioCodec::AAC}}) {
        SCOPED_TRACE(c.name);
        make(c.arguments);
        const auto frames = indexedFrames(path);
        for (const SeenFrame& frame : frames) {
            // Anything that isn't video is held against the sound codec, so a frame of a third
            // type would fail here.
            EXPECT_EQ(frame.info.encodeType, frame.info.type == FrameType::Video ? c.video : c.audio);
            if (frame.info.type == FrameType::Video) {
                // The exact numerator, not a rounded 29.97 or 30.
                EXPECT_EQ(frame.info.rateNumerator, 30000);
            }
        }
        // Ours come from the indexed frames, theirs from what ffprobe says about the same file.
        Packets ours = packetsOf(frames), theirs = packetsOf(path);
        for (const int stream : {0, 1}) expectSame(ours[stream], theirs[stream]);
    }
}

TEST_F(Asf, AacIsWholeWithoutItsConfiguration) {
    make(inputClip("tone.aac") + "-c:a aac");
    // Read before the file is changed below, as the measure for the second reading.
    const auto frames = indexedFrames(path);
    ASSERT_FALSE(frames.empty());
    Data file = testkit::readFile(path);
    constexpr std::uint8_t kFormat[] = {0xFF, 0, 1, 0, 0x80, 0xBB, 0, 0};  // AAC, mono, 48000 Hz
    const auto format = std::ranges::search(file, kFormat);
    ASSERT_FALSE(format.empty());
    // The sound format has 18 bytes of fixed fields: tag, channels, two rates, block length, bits
    // and the size of what follows. The codec's own configuration comes right behind them, and its
    // two bytes are wiped.
    constexpr std::ptrdiff_t kConfig = 18;
    std::fill_n(format.begin() + kConfig, 2, std::uint8_t{0});
    testkit::writeFile(path, file);
    // Equal frames mean that nothing in them depended on the wiped bytes.
    EXPECT_TRUE(indexedFrames(path) == frames);
}

// Small pictures and pieces of sound share a part of the packet.
TEST(AsfPackets, EachSmallObjectIsOne) {
    const Data packet{0x82, 0,   0,    0x11, 0x5D, 2, 0, 0,  0, 0, 0, 0,   0,   0x81,  // one part
                      0x81, 5,   0xE8, 3,    0,    0, 1, 40, 7, 0, 3, 'a', 'b', 'c',
                      2,    'd', 'e',  // with two of them
                      0,    0};
    AsfPacketReader reader(packet);
    // Both objects lie in one part. The second has the next number, 6 after 5, and a time 40
    // later, 1040 after 1000.
    for (const auto& [object, time, text] : {std::tuple(5u, 1000u, "abc"), {6u, 1040u, "de"}}) {
        const auto part = reader.Next();
        ASSERT_TRUE(part);
        EXPECT_EQ(part->object, object);
        EXPECT_EQ(part->time, time);
        EXPECT_TRUE(part->isKey);
        // Starting at 0 and being as long as its object makes a part a whole object, not a piece
        // to be joined with others.
        EXPECT_EQ(part->offset, 0u);
        EXPECT_EQ(part->objectLength, part->length);
        EXPECT_EQ(std::string(&packet[part->position], &packet[part->position] + part->length), text);
    }
    // What stands behind the two objects must not come out as a third.
    EXPECT_FALSE(reader.Next());
}

// "-c copy" puts together what fits into 4 KB. Decoders take one block.
TEST_F(Asf, EachBlockOfAdpcmIsAFrame) {
    const auto sound = folder / "sound.wav";
    // The blocks are made in a WAV file first, so that the next step can copy them and ffmpeg
    // decides how many go together.
    testkit::makeWithFfmpeg(inputClip("pcm_s16le.wav") + "-c:a adpcm_ms -block_size 512", sound);
    make(kPicture + "-i " + testkit::quoted(sound) + " -c:v mjpeg -strict -1 -c:a copy");
    Data all;
    double last = -1;
    for (const SeenFrame& frame : indexedFrames(path)) {
        if (frame.info.type != FrameType::Audio) continue;
        // Not an exact length, because the last block may be shorter.
        EXPECT_LE(frame.payload.size(), 512u);
        // Blocks that were stored together must each have a time of their own. Starting from -1
        // lets the first one be 0.
        EXPECT_GT(frame.info.timeStamp, last);
        last = frame.info.timeStamp;
        all.insert(all.end(), frame.payload.begin(), frame.payload.end());
    }
    // Without this, two empty results would pass as equal below.
    EXPECT_GT(all.size(), 10'000u);
    // ffmpeg writes the bare sound bytes to its output. Equality shows that cutting them into
    // blocks lost, doubled and reordered nothing.
    EXPECT_TRUE(all == testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                         " -map 0:a -c copy -f data -"));
}

// Whatever a length says, there is an end, and no more memory is taken than the file is long.
TEST_F(Asf, DamagedFilesGiveWhatIsThere) {
    make(kPicture + inputClip("pcm_alaw.wav") + "-c:v libx264 -preset ultrafast -bf 2 -g 12 -c:a copy");
    const Data made = testkit::readFile(path);
    // This recording need not be there; the clip just made then stands in for it.
    const auto other = testkit::footage("small-objects.asf");
    const Data small = exists(other) ? testkit::readFile(other) : made;
    // Counted before the first round overwrites the path.
    const std::size_t whole =
        std::max(indexedFrames(path).size(), indexedFrames(exists(other) ? other : path).size());
    // A fixed seed gives the same damage on each run, so a round that fails can be repeated by its
    // number.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        const Data& file = round % 5 == 0 ? small : made;
        Data damaged = file;
        // Odd rounds aim at the first 5000 bytes, where the headers are, and even ones at the
        // whole file. One to four bytes are hit, with 0xFF, 0 or a random value by turns.
        const std::size_t range = round % 2 ? 5000 : file.size();
        for (int i = 0; i < 1 + round % 4; ++i)
            damaged[random() % range] = static_cast<std::uint8_t>(round % 3 == 0   ? 0xFF
                                                                  : round % 3 == 1 ? 0
                                                                                   : random());
        // A remainder of 0 is possible, so that even an empty file may be read.
        if (round % 7 == 0) damaged.resize(random() % file.size());
        testkit::writeFile(path, damaged);
        // Damage may split frames or make up new ones, so more than the intact count is allowed,
        // but not without bound.
        EXPECT_LE(indexedFrames(path).size(), 3 * whole);
    }
}
