// MP4 and QuickTime files as ffmpeg writes them, frame by frame beside what ffprobe says about them.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/FileAnalzyer/MP4/MP4File.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Movie.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using testkit::inputClip;
using Data = std::vector<std::uint8_t>;

// Two seconds at 30000/1001 pictures a second make 60 pictures (59.94, rounded up), and tests
// below count on that number. The space at the end lets further arguments follow directly.
constexpr char kPicture[] = "-f lavfi -i testsrc2=size=160x120:rate=30000/1001:duration=2 -threads 1 ";

// Each test has a folder of its own, so files of one can't be read by another. The name ends in
// .mov: ffmpeg writes QuickTime to it unless the arguments say -f mp4.
class Mp4 : public ::testing::Test {
protected:
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip.mov";
};

// What stands in the file, at the end of what a decoder gets of it.
std::string sumOfSample(const SeenFrame& frame, std::size_t length) {
    Data sample = frame.payload;
    const int codec = frame.info.encodeType;
    // In the file, units of H.264 and H.265 have their length in front, which the payload has in
    // another form. It is brought back to lengths before the sums are compared; payloads of other
    // codecs are compared as they are.
    if (frame.info.type == FrameType::Video && (codec == VideoCodec::H264High || codec == VideoCodec::H265)) {
        sample.clear();
        AppendWithLengths(frame.payload, sample);
    }
    // Only the last bytes count, since a payload can have more in front than the sample in the
    // file, as the ADTS header of AAC. A payload that is too short gives a word that equals no MD5
    // sum, instead of a span beyond its beginning.
    return sample.size() < length ? "short" : Quzon::Infra::md5Hex(Bytes(sample).last(length));
}

// Frames of all tracks come mixed, so each track counts its own: the n-th frame of a track must be
// the n-th packet that ffprobe lists for it. Pictures are track 0 and sound is 1 plus its channel,
// so the files must have their pictures as the first stream.
void expectSamples(const std::vector<SeenFrame>& frames, const std::filesystem::path& path) {
    const Packets theirs = packetsOf(path);
    std::map<int, std::size_t> counts;
    for (const SeenFrame& frame : frames) {
        const bool isSound = frame.info.type == FrameType::Audio;
        const int track = isSound ? 1 + frame.info.channelIndex : 0;
        const std::size_t number = counts[track]++;
        // Must come before the packet is taken, as the index could otherwise go beyond the list
        // when more frames are found than ffprobe knows.
        ASSERT_LT(number, theirs.at(track).size());
        const Packet& packet = theirs.at(track)[number];
        ASSERT_EQ(sumOfSample(frame, packet.size), packet.sum) << track << ": " << number;
        ASSERT_EQ(isSound || isKeyFrame(frame.info), packet.isKey) << track << ": " << number;
        // Theirs can begin before 0.
        ASSERT_NEAR(frame.info.timeStamp, static_cast<double>(packet.shown - theirs.at(track)[0].shown), 1);
    }
    // The loop above sees only frames that were found. This finds those missing at the end of a
    // track, and a track without a single frame, for which counts gives 0.
    for (const auto& [track, packets] : theirs) EXPECT_EQ(counts[track], packets.size()) << track;
}

}  // namespace

TEST_F(Mp4, EveryFrameHasItsBytesAndItsTime) {
    const std::string pictures = kPicture;
    struct Case {
        std::string arguments;
        int video, audio;
    };
    // Cases without -f become QuickTime by the name of the file, the others MP4. Those with 0 for
    // the sound have no input with sound, so that number is never compared.
    for (const Case& c :
         {Case{pictures + inputClip("tone.aac") + "-c:v libx264 -bf 2 -g 12 -c:a copy -f mp4",
               VideoCodec::H264High, AudioCodec::AAC},
          Case{pictures + inputClip("tone.aac") + "-c:v libx264 -bf 0 -c:a copy", VideoCodec::H264High,
               AudioCodec::AAC},
          Case{pictures + "-c:v libx264 -tag:v avc3 -f mp4", VideoCodec::H264High, 0},
          Case{pictures + "-c:v libx265 -x265-params log-level=none -f mp4", VideoCodec::H265, 0},
          Case{pictures + inputClip("tone44100.mp3") + "-c:v mpeg4 -bf 2 -c:a copy -f mp4", VideoCodec::MPEG4,
               AudioCodec::MP3},
          Case{pictures + "-c:v mpeg2video -bf 2 -g 12", VideoCodec::MPEG2, 0},
          Case{pictures + inputClip("pcm_alaw.wav") + "-c:v mjpeg -c:a mp2 -f mp4", VideoCodec::MJPEG,
               AudioCodec::MP2}}) {
        SCOPED_TRACE(c.arguments);
        testkit::makeWithFfmpeg(c.arguments, path);
        const auto frames = indexedFrames(path);
        for (const SeenFrame& frame : frames) {
            const bool isSound = frame.info.type == FrameType::Audio;
            ASSERT_EQ(frame.info.encodeType, isSound ? c.audio : c.video);
            if (isSound) continue;
            ASSERT_EQ(frame.info.width, 160);
            // The rate is told twice: rounded to a whole number, 30, and exactly as the fraction
            // 30000/1001, about 29.97.
            ASSERT_EQ(frame.info.frameRate, 30);
            ASSERT_EQ(frame.info.rateNumerator, 30000);
            ASSERT_EQ(frame.info.rateDenominator, 1001);
        }
        expectSamples(frames, path);
    }
}

// Only the first of them is read.
TEST_F(Mp4, FragmentsThatAreMissingAreTold) {
    // With a key picture every 12, frag_keyframe divides the 60 pictures into five fragments, and
    // the 12 of the first are expected. With faststart the tables only move to the front, so all
    // 60 must be there and no holes told.
    for (const auto& [flags, isWhole] : {std::pair("frag_keyframe", false), {"faststart", true}}) {
        SCOPED_TRACE(flags);
        testkit::makeWithFfmpeg(std::string(kPicture) + "-c:v libx264 -g 12 -f mp4 -movflags " + flags, path);
        // Both callbacks get this through their user pointer, as lambdas without captures. Only
        // the flag is atomic: the other fields are read after the wait below has seen it set.
        struct Indexed {
            std::atomic<bool> ended = false;
            bool hasHoles = false;
            int frames = 0;
        } indexed;
        const int handle = SP_CreateFileHandle(0, path.c_str());
        const auto onFrame = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO*, int, void* user) {
            auto& self = *static_cast<Indexed*>(user);
            // A call without a frame is the end of indexing. The comma counts the frame and still
            // returns 0.
            if (frame) return ++self.frames, 0;
            self.ended = true;
            self.ended.notify_all();
            return 0;
        };
        const auto onIndexed = [](const SP_FILE_STATISTICS* statistics, void* user) {
            static_cast<Indexed*>(user)->hasHoles = statistics->hasHoles;
            return 1;
        };
        ASSERT_EQ(SP_FileParser(handle, onFrame, onIndexed, &indexed), int{ParserResult::Ok});
        // The callbacks write to a local variable, so neither it nor the handle may go before the
        // last call has come.
        indexed.ended.wait(false);
        SP_Destroy(handle);
        EXPECT_EQ(indexed.hasHoles, !isWhole);
        EXPECT_EQ(indexed.frames, isWhole ? 60 : 12);
    }
}

// Small encoders write lengths of two bytes.
TEST_F(Mp4, UnitsMayHaveShortLengths) {
    using namespace Quzon::Infra;
    testkit::makeWithFfmpeg(std::string(kPicture) + "-pix_fmt yuv420p -c:v libx264 -g 12 -f mp4", path);
    const auto frames = indexedFrames(path);
    auto file = testkit::readFile(path);
    const auto behind = [&](std::string_view name) {
        return static_cast<std::size_t>(std::ranges::search(file, name).end() - file.begin());
    };
    // Behind the name stsz stand 4 bytes of version and flags, 4 of a common size and 4 of the
    // count, so the list of sizes begins after 12. Behind avcC, the fifth byte has the size of the
    // lengths less one in its two lowest bits: 1 there means two bytes.
    const std::size_t lengths = behind("stsz") + 12, config = behind("avcC") + 4;
    file[config] = static_cast<std::uint8_t>((file[config] & ~3) | 1);
    // Behind stco stand 4 bytes of version and flags and 4 of the count, then the place of the
    // first chunk. There is one track only, and its samples are taken to lie one behind the other
    // from there.
    std::size_t to = getBe<std::uint32_t>(&file[behind("stco") + 8]), from = to;
    for (std::size_t sample = 0; sample < frames.size(); ++sample) {
        std::uint8_t* const length = &file[lengths + 4 * sample];
        const std::size_t end = from + getBe<std::uint32_t>(length), begin = to;
        // Each unit moves towards the front, as its length shrinks from 4 bytes to 2. The target
        // is always before the source, so copying from the front on destroys nothing that is still
        // to be read. Units must be shorter than 65536 bytes to fit.
        while (from < end) {
            const std::size_t unit = getBe<std::uint32_t>(&file[from]);
            putBe(&file[to], static_cast<std::uint16_t>(unit));
            std::copy_n(&file[from + 4], unit, &file[to + 2]);
            from += 4 + unit;
            to += 2 + unit;
        }
        // The old size was read above and can now be replaced. A sample with units of 100 and 50
        // bytes goes from 158 bytes to 154. The next one is written right behind it, so the place
        // of the chunk stays true.
        putBe(length, static_cast<std::uint32_t>(to - begin));
    }
    testkit::writeFile(path, file);
    const auto found = indexedFrames(path);
    ASSERT_EQ(found.size(), frames.size());
    for (std::size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(found[i].payload, frames[i].payload) << i;
}

// Edit lists tell where each track begins. What encoders are late by is nothing beside that.
TEST_F(Mp4, SoundKeepsItsPlaceBesideThePictures) {
    const auto whole = folder / "whole.mp4";
    testkit::makeWithFfmpeg(
        kPicture + inputClip("tone.aac") + "-c:v libx264 -bf 0 -g 60 -c:a aac -ar 8000 -f mp4", whole);
    // The only key picture is the first one, as a group has 60. A copy from 0.7 s on must
    // therefore take pictures from before the cut, and the sound has to keep its distance to them.
    testkit::makeWithFfmpeg("-ss 0.7 -i " + testkit::quoted(whole) + " -c copy", path);
    for (const auto& file : {whole, path}) {
        SCOPED_TRACE(file);
        const Packets theirs = packetsOf(file), ours = packetsOf(indexedFrames(file));
        // Counts the packets that ffprobe lists before the first one we give, found by its sum.
        // The assertion ends the search if no packet has that sum.
        std::size_t left = 0;  // out, before the first picture
        while (theirs.at(1)[left].sum != ours.at(1)[0].sum) ASSERT_LT(++left, theirs.at(1).size());
        ASSERT_EQ(ours.at(1).size() + left, theirs.at(1).size());
        // Times of ffprobe are taken from the first picture on, and none is below 0: with that
        // picture at 100 ms, sound at 60 gives 0 and sound at 350 gives 250. A packet of 1024
        // samples lasts 128 ms at 8000 Hz, so being wrong by one goes far beyond the 2 ms allowed.
        for (std::size_t i = 0; i < ours.at(1).size(); ++i)
            EXPECT_NEAR(static_cast<double>(ours.at(1)[i].time),
                        static_cast<double>(std::max(theirs.at(1)[i + left].time - theirs.at(0)[0].time, 0L)),
                        2)
                << i;
    }
}

// Backward play and seeks depend on it.
TEST_F(Mp4, PicturesThatAreShownEarlierAreMarked) {
    for (const char* groups : {"open-gop=0", "open-gop=1"}) {
        SCOPED_TRACE(groups);
        testkit::makeWithFfmpeg(std::string(kPicture) + "-c:v libx264 -bf 3 -g 12 -x264-params " + groups,
                                path);
        const Data told = testkit::outputOf("ffprobe -v error -show_entries packet=pts,flags -of csv=p=0 " +
                                            testkit::quoted(path));
        std::istringstream lines(std::string(told.begin(), told.end()));
        long latest = -1;
        for (const SeenFrame& frame : indexedFrames(path)) {
            std::string line;
            ASSERT_TRUE(std::getline(lines, line));
            const long shown = std::stol(line);
            // Packets come in order of decoding. Shown at 0, 4, 2, 1, 3, the first is a key, 4 is
            // predicted, and the others are bidirectional because 4 came before them. The K is
            // looked for first, as a key picture counts as one whatever its time.
            const int expected = line.find('K') != std::string::npos ? VideoSubType::Key
                                 : shown < latest                    ? VideoSubType::Bidirectional
                                                                     : VideoSubType::Predicted;
            EXPECT_EQ(frame.info.subType, expected) << line;
            // The latest time so far, not that of the last picture: after 4, 2, 1 the picture at 3
            // is still shown earlier than one before it.
            latest = std::max(latest, shown);
        }
    }
}

// Older programs left that list out.
TEST_F(Mp4, PicturesTellTheirOrderWhereNoListDoes) {
    for (const char* codec :
         {"libx264 -bf 3", "libx265 -x265-params log-level=none:bframes=3", "mpeg4 -bf 2"}) {
        SCOPED_TRACE(codec);
        testkit::makeWithFfmpeg(std::string(kPicture) + "-g 12 -c:v " + codec, path);
        const auto told = indexedFrames(path);
        Data file = testkit::readFile(path);
        const auto list = std::ranges::search(file, std::string_view("ctts")).begin();
        ASSERT_NE(list, file.end());
        // Under the name of free space the list is passed over. The name has the same length, so
        // no size or place in the file changes, and the order must come from the pictures
        // themselves. What was read with the list is the measure.
        std::ranges::copy(std::string_view("free"), list);
        testkit::writeFile(path, file);
        const auto found = indexedFrames(path);
        ASSERT_EQ(found.size(), told.size());
        for (std::size_t i = 0; i < told.size(); ++i) {
            EXPECT_EQ(found[i].info.subType, told[i].info.subType) << i;
            EXPECT_NEAR(found[i].info.timeStamp, told[i].info.timeStamp, 1) << i;
        }
    }
}

// Nothing else could be shown of such a file.
TEST_F(Mp4, TheFirstPictureIsAKeyWhereNoneIsListed) {
    testkit::makeWithFfmpeg(std::string(kPicture) + "-c:v mpeg4 -g 12", path);
    Data file = testkit::readFile(path);
    const auto list = std::ranges::search(file, std::string_view("stss")).end();
    ASSERT_NE(list, file.end());
    // Behind the name come 4 bytes of version and flags, then the count, which becomes 0. The list
    // is still there but has no entries, so of the five key pictures that -g 12 makes only the
    // first is left.
    std::fill_n(list + 4, 4, std::uint8_t{0});  // so many are listed
    testkit::writeFile(path, file);
    const auto frames = indexedFrames(path);
    EXPECT_EQ(frames.size(), 60u);
    for (const SeenFrame& frame : frames) EXPECT_EQ(isKeyFrame(frame.info), frame.info.number == 1);
}

// QuickTime keeps each sample of such sound by itself.
TEST_F(Mp4, SingleSamplesOfSoundComeTogether) {
    for (const auto& [codec, encodeType] : {std::pair{"pcm_alaw -ac 2", int{AudioCodec::G711a}},
                                            {"adpcm_ima_wav -ac 1", int{AudioCodec::ImaAdpcm}}}) {
        SCOPED_TRACE(codec);
        testkit::makeWithFfmpeg(kPicture + inputClip("pcm_alaw.wav") + "-c:v mjpeg -c:a " + codec, path);
        Data sound;
        std::size_t count = 0;
        for (const SeenFrame& frame : indexedFrames(path)) {
            if (frame.info.type != FrameType::Audio) continue;
            ++count;
            EXPECT_EQ(frame.info.encodeType, encodeType);
            EXPECT_LE(frame.payload.size(), 4096u);
            sound.insert(sound.end(), frame.payload.begin(), frame.payload.end());
        }
        // A frame for each sample would make thousands. The limits on size and count show that
        // samples are put together, and the comparison below that no byte is lost or moved by it.
        EXPECT_LE(count, 40u);
        EXPECT_TRUE(sound == testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                               " -map 0:a -c copy -f data -"));
    }
}

// ADTS headers have no room for the later profiles: sound of these has one of the first ones within.
TEST(Mp4SampleEntry, HighEfficiencyAacTellsItsCore) {
    Data entry(28);
    // The last four bytes are the configuration. 0x2B92 begins with 00101 (profile 5, SBR), 0111
    // (22050 Hz) and 0010 (2 channels); then follow 0100 (44100 Hz) and 00010, the AAC-LC within.
    // Written for that core alone it is 00010 0111 0010 000, or 0x13 0x90, as expected below.
    const Data descriptor{0,  0, 0, 38, 'e', 's', 'd',  's',  0,    0,    0,    0,   3,
                          24, 0, 1, 0,  4,   19,  0x40, 0x15, 0,    0,    0,    0,   0,
                          0,  0, 0, 0,  0,   0,   5,    4,    0x2B, 0x92, 0x08, 0x00};
    entry.insert(entry.end(), descriptor.begin(), descriptor.end());
    Mp4Track track;
    track.type = FrameType::Audio;
    ReadMp4SampleEntry("mp4a", entry, track);
    EXPECT_EQ(track.encodeType, AudioCodec::AAC);
    EXPECT_EQ(track.codecData, (Data{0x13, 0x90}));
    EXPECT_EQ(track.sampleRate, 22050);
    EXPECT_EQ(track.channels, 2);
}

// What the file says of itself is changed, one number after the other: all ends soon, and gives no more than
// there is.
TEST_F(Mp4, NoNumberIsBelievedWithoutProof) {
    testkit::makeWithFfmpeg("-f lavfi -i testsrc2=size=32x32:rate=25:duration=0.4 " + inputClip("tone.aac") +
                                "-t 0.4 -c:v libx264 -bf 2 -g 5 -c:a copy -f mp4",
                            path);
    const Data clip = testkit::readFile(path);
    // Four bytes before the name, so that the size of the box itself is among the numbers to be
    // changed.
    const auto movie = std::ranges::search(clip, std::string_view("moov")).begin() - clip.begin() - 4;
    const std::size_t whole = indexedFrames(path).size();
    EXPECT_GT(whole, 20u);
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Error);
    // Parses in this thread, without the handles of the library. Each frame needs at least one
    // byte of the file, which bounds the count. The checksum of each payload has no use but to
    // touch all its bytes, so that a memory checker notices a length that goes too far.
    const auto tryWith = [&](const Data& bytes) {
        testkit::writeFile(path, bytes);
        CMP4File file;
        file.ParseFile(OpenFileManipulate(path, FileMode::Read), nullptr);
        const std::int64_t count = file.GetIndexCount(IndexFilter::All);
        EXPECT_LE(count, static_cast<std::int64_t>(bytes.size()));
        SP_INDEX_INFO index;
        SP_FRAME_INFO frame;
        for (std::int64_t i = 0; i < count; ++i)
            if (file.GetFrameByIndex(i, index, frame) == ParserResult::Ok)
                Quzon::Infra::crc32(payloadOf(frame));
        return static_cast<std::size_t>(count);
    };
    // Each group of four bytes from there to the end becomes 0, 1, the greatest signed and the
    // greatest unsigned number in turn, always in a fresh copy. The loop after it cuts the file
    // short instead, beginning with an empty one.
    for (std::size_t at = static_cast<std::size_t>(movie); at + 4 <= clip.size(); at += 4)
        for (const std::uint32_t value : {0u, 1u, 0x7FFFFFFFu, UINT32_MAX}) {
            Data damaged = clip;
            Quzon::Infra::putBe(&damaged[at], value);
            tryWith(damaged);
        }
    for (std::size_t length = 0; length < clip.size(); length += 97)
        tryWith({clip.begin(), clip.begin() + static_cast<std::ptrdiff_t>(length)});

    // Where a size is damaged the tables are found by their name.
    Data damaged = clip;
    // The highest byte of the size before the name: 0x7F makes the box claim about 2 GB, far
    // beyond the end of the file and over the tables behind it. All frames must still be found.
    const auto data = std::ranges::search(damaged, std::string_view("mdat")).begin();
    *(data - 4) = 0x7F;
    EXPECT_EQ(tryWith(damaged), whole);
}
