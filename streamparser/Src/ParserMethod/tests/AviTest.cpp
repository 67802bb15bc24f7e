// AVI files as ffmpeg writes them, frame by frame beside what ffprobe says about them.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "infra/Utils/Checksum.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using testkit::inputClip;
using Data = std::vector<std::uint8_t>;

Data makeAvi(const std::string& arguments, const std::filesystem::path& path) {
    // Callers use both results: the bytes for the stream reader and the file at the path for the
    // indexer and ffprobe.
    testkit::makeWithFfmpeg(arguments, path);
    return testkit::readFile(path);
}

// The index has sound behind the pictures that are shown before it, wherever it stands.
std::vector<SeenFrame> picturesFirst(std::vector<SeenFrame> frames) {
    // A stable sort keeps the order within each type. Comparisons then overlook how sound and
    // pictures interleave, but still notice frames of one type that changed places.
    std::ranges::stable_sort(frames, {}, [](const SeenFrame& frame) { return frame.info.type; });
    return frames;
}

std::vector<SeenFrame> framesOf(const Data& file, std::size_t piece = 0) {
    // A new stream for each reading, so that nothing of one run reaches the next.
    CAVIStream stream;
    return parseInPieces(stream, file, piece);
}

constexpr char kPicture[] = "-f lavfi -i testsrc2=size=160x120:rate=30000/1001:duration=1 -threads 1 ";

class Avi : public ::testing::Test {
protected:
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip.avi";
};

}  // namespace

TEST_F(Avi, EveryFrameHasItsBytesAndItsTime) {
    const std::string pictures = kPicture;
    // An audio codec of 0 stands for a clip without sound.
    struct Case {
        const char* name;
        std::string arguments;
        int video, audio;
    };
    // Most cases pair a picture codec with a sound codec. In the one with pictures left out,
    // numbers 9 to 25 are dropped and the gap is kept, so the time has to jump from picture 8 to
    // picture 26.
    for (const Case& c :
         {Case{"H.264 and AAC",
               inputClip("tone.aac") + pictures + "-c:v libx264 -preset ultrafast -bf 2 -c:a aac",
               VideoCodec::H264, AudioCodec::AAC},
          Case{"H.265 and A-law", inputClip("plain.h265") + inputClip("pcm_alaw.wav") + "-c copy -tag:v HEVC",
               VideoCodec::H265, AudioCodec::G711a},
          Case{"MPEG-4 and MP3", pictures + inputClip("tone22050.mp3") + "-c:v mpeg4 -bf 2 -c:a copy",
               VideoCodec::MPEG4, AudioCodec::MP3},
          Case{"MPEG-4 by the name that MP4 has", pictures + "-c:v mpeg4 -tag:v mp4v", VideoCodec::MPEG4, 0},
          Case{"MPEG-2 and stereo", pictures + inputClip("pcm_s16le.wav") + "-c:v mpeg2video -c:a copy",
               VideoCodec::MPEG2, AudioCodec::PCM16Other},
          Case{"MJPEG and 8 bits", pictures + inputClip("pcm_u8.wav") + "-c:v mjpeg -c:a copy",
               VideoCodec::MJPEG, AudioCodec::PCM8},
          Case{"MJPEG and ADPCM", pictures + inputClip("pcm_s16le.wav") + "-c:v mjpeg -c:a adpcm_ima_wav",
               VideoCodec::MJPEG, AudioCodec::ImaAdpcm},
          Case{"WMV2 and mu-law", pictures + inputClip("pcm_mulaw.wav") + "-c:v wmv2 -c:a copy",
               VideoCodec::WMV2, AudioCodec::G711uOther},
          Case{"pictures left out", pictures + "-vf 'select=lt(n\\,9)+gt(n\\,25)' -fps_mode vfr -c:v msmpeg4",
               VideoCodec::MSMPEG4v3, 0},
          Case{"every other chunk empty", inputClip("plain.h264") + "-c copy", VideoCodec::H264, 0}}) {
        SCOPED_TRACE(c.name);
        const Data file = makeAvi(c.arguments, path);
        const auto frames = framesOf(file);
        // Pieces of 1 byte put a cut between any two bytes, 7 shifts the cuts against the fields,
        // and 4096 resembles normal reading. Where the input is cut must not show in the frames.
        for (const std::size_t piece : {1, 7, 4096})
            EXPECT_TRUE(framesOf(file, piece) == frames) << "in pieces of " << piece;
        // The indexer may interleave sound and pictures in another order than the stream, so both
        // sides are sorted before they are compared.
        EXPECT_TRUE(picturesFirst(indexedFrames(path)) == picturesFirst(frames));
        for (const SeenFrame& frame : frames)
            EXPECT_EQ(frame.info.encodeType, frame.info.type == FrameType::Video ? c.video : c.audio);
        // The comparison with ffprobe guards against errors that the stream reader and the indexer
        // have in common.
        Packets ours = packetsOf(frames), theirs = packetsOf(path);
        EXPECT_EQ(ours.size(), c.audio ? 2u : 1u);
        for (const int stream : {0, 1}) expectSame(ours[stream], theirs[stream]);
    }
}

// Decoders take a block of ADPCM at a time; many writers put several into a chunk.
TEST_F(Avi, BlocksOfAdpcmComeApart) {
    Data file =
        makeAvi(std::string(kPicture) + inputClip("pcm_s16le.wav") + "-c:v mjpeg -c:a adpcm_ima_wav", path);
    // Read before the header changes, to know how many pieces of sound there are with one block in
    // each.
    const auto whole = framesOf(file);
    // The format of the sound: its tag, and the length of a block at 12, of which there are now two a chunk.
    auto format = std::ranges::search(file, Data{'s', 't', 'r', 'f', 20, 0, 0, 0, 0x11, 0}).begin();
    // Stepping on from the end of the data would be undefined, so the test stops here if the
    // format wasn't found.
    ASSERT_NE(format, file.end());
    // Skips the chunk's name and length, 4 bytes each, so that index 0 is the tag.
    format += 8;
    // Two bytes, low one first. A block of 1024 is stored as 0 and 4; halved to 512 it becomes 0
    // and 2. The chunks themselves stay as they are and so hold two blocks each.
    const int length = (format[12] | format[13] << 8) / 2;
    format[12] = static_cast<std::uint8_t>(length);
    format[13] = static_cast<std::uint8_t>(length >> 8);
    testkit::writeFile(path, file);
    const auto soundsOf = [](std::vector<SeenFrame> frames) {
        std::erase_if(frames, [](const SeenFrame& frame) { return frame.info.type != FrameType::Audio; });
        return frames;
    };
    const auto halves = soundsOf(framesOf(file));
    EXPECT_TRUE(soundsOf(indexedFrames(path)) == halves);
    // The last chunk may be short and give a single block: ten chunks then make 19 frames, and 19
    // + 1 still reaches 20.
    EXPECT_GE(halves.size() + 1, 2 * soundsOf(whole).size());
    for (std::size_t i = 0; i < halves.size(); ++i) {
        EXPECT_LE(std::ssize(halves[i].payload), length);
        // Numbers count the blocks, not the chunks that they came in.
        EXPECT_EQ(halves[i].info.number, static_cast<int>(i));
    }
}

// Play has no room for half a second of it before the first picture.
TEST_F(Avi, SoundThatIsStoredAheadIsIndexedBesideItsPictures) {
    // The preload is in microseconds, so sound is stored half a second ahead of its pictures.
    const Data file = makeAvi("-f lavfi -i testsrc2=size=160x120:duration=4 " + inputClip("pcm_alaw.wav") +
                                  "-c:v mjpeg -c:a copy -audio_preload 500000",
                              path);
    // Finds how far, in milliseconds, any frame runs ahead of the last picture before it. Sound at
    // 540 behind a picture at 40 gives 500. Before the first picture the sound is measured from 0.
    const auto farthest = [](const std::vector<SeenFrame>& frames) {
        int farthest = 0, picture = 0;
        for (const SeenFrame& frame : frames) {
            const int time = static_cast<int>(frame.info.timeStamp);
            if (frame.info.type == FrameType::Video) picture = time;
            farthest = std::max(farthest, time - picture);
        }
        return farthest;
    };
    // Proves that the file really has the lead; otherwise the limit for the indexer below would
    // say nothing.
    EXPECT_GT(farthest(framesOf(file)), 400);
    const auto indexed = indexedFrames(path);
    // The pictures come at ffmpeg's default of 25 a second, so 40 ms is the time of one picture.
    EXPECT_LE(farthest(indexed), 40);
    EXPECT_EQ(indexed.front().info.type, int{FrameType::Video}) << "nothing is heard before it";
}

TEST_F(Avi, SeveralSoundsStayApart) {
    const auto frames =
        framesOf(makeAvi(std::string(kPicture) + inputClip("pcm_alaw.wav") + inputClip("tone.aac") +
                             "-map 0 -map 1 -map 2 -map 0 -c:v mjpeg -c:a:0 copy -c:a:1 aac",
                         path));
    Packets ours = packetsOf(frames), theirs = packetsOf(path);
    for (const int stream : {0, 1, 2}) expectSame(ours[stream], theirs[stream]);
    for (const SeenFrame& frame : frames) {
        if (frame.info.type == FrameType::Audio) {
            EXPECT_EQ(frame.info.channelCount, 2);
        }
    }
}

// Players tell of a codec that they don't know; a file without frames would only look empty.
TEST_F(Avi, PicturesWithoutAHeaderAreStillThere) {
    Data file = makeAvi(std::string(kPicture) + "-c:v mjpeg", path);
    // Counted while the header is still readable.
    const std::size_t count = framesOf(file).size();
    // With its name changed, the header list is no longer recognised. No length changes, so the
    // chunks behind it can still be found.
    std::ranges::search(file, std::string_view("hdrl")).front() = 'x';
    const auto frames = framesOf(file);
    EXPECT_EQ(frames.size(), count);
    // 0 is the answer for a codec that no header named.
    EXPECT_TRUE(
        std::ranges::all_of(frames, [](const SeenFrame& frame) { return frame.info.encodeType == 0; }));
}

TEST_F(Avi, DamageCostsOnlyWhatItHits) {
    const Data clip =
        makeAvi(std::string(kPicture) + ::inputClip("pcm_alaw.wav") + "-c:v mjpeg -c:a copy", path);
    const auto whole = framesOf(clip);
    // Leaves only frames with status Ok, so that what came out damaged doesn't disturb the
    // comparison with the clean clip.
    const auto intactFrames = [](std::vector<SeenFrame> frames) {
        std::erase_if(frames, [](const SeenFrame& frame) { return frame.info.status != FrameStatus::Ok; });
        return frames;
    };
    Data damaged;
    // A picture and a piece of sound, and sound that now seems to go on behind the end.
    for (const std::size_t hit : {whole.size() / 2, whole.size() / 2 + 1, whole.size() - 3}) {
        damaged = clip;
        // The length follows the 4 letters of the chunk's name, low byte first, so 5 is its second
        // byte. The XOR is sure to change it: a length of 512, 0x0200, becomes 0x7D00, which is
        // 32000.
        damaged.at(static_cast<std::size_t>(whole[hit].info.framePosition) + 5) ^= 0x7F;  // its length
        auto others = whole;
        // All frames but the one that was hit must come out unchanged, even though the wrong
        // length points into or behind its neighbours.
        others.erase(others.begin() + static_cast<std::ptrdiff_t>(hit));
        EXPECT_TRUE(intactFrames(framesOf(damaged)) == others) << hit;
    }

    std::minstd_rand random(3);
    // The generator starts from a fixed seed, so each round does the same damage on each run.
    for (int round = 0; round < 200; ++round) {
        // Every third round also loses its end. The remainder is smaller than the clip, so at
        // least one byte is left.
        damaged.assign(clip.begin(),
                       clip.end() - static_cast<std::ptrdiff_t>(round % 3 ? 0 : random() % clip.size()));
        // From 1 change in the first rounds up to 20 in the last. Odd counts aim at the first 2000
        // bytes and even ones anywhere; the countdown ends at 1, so each round strikes near the
        // beginning at least once.
        for (int flips = 1 + round / 10; flips > 0 && !damaged.empty(); --flips)
            damaged[random() % std::min<std::size_t>(damaged.size(), flips % 2 ? 2000 : damaged.size())] =
                static_cast<std::uint8_t>(random());
        const auto frames = framesOf(damaged);
        // Holds for damaged data as well: finding the way back after an error must not depend on
        // how much has arrived.
        EXPECT_TRUE(framesOf(damaged, 4096) == frames) << "round " << round;
        // Writing and indexing a file is left to every twentieth round, 10 in all.
        if (round % 20) continue;
        testkit::writeFile(path, damaged);
        // The indexer lists intact frames only, while the stream also reports the others by their
        // status. Just the counts are compared.
        EXPECT_EQ(indexedFrames(path).size(), intactFrames(frames).size()) << "round " << round;
    }
}
