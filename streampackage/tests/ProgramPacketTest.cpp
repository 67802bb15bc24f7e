// Bare streams become program and transport streams, and must be the same to ffmpeg and to the demultiplexer.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Quzon::StreamParser::indexedFrames;
using testkit::inputClip;

// Pictures and sound of two clips as a recorder would give them.
std::vector<SeenFrame> recorded(const std::filesystem::path& video, const std::filesystem::path& sound) {
    std::vector<SeenFrame> frames = indexedFrames(video);
    // Stamped in file order, 40 ms apart, so with B pictures a stamp tells when a picture comes
    // and not when it is shown. Sound keeps the stamps its clip was read with.
    for (std::size_t i = 0; i < frames.size(); ++i)
        frames[i].info.timeStamp = static_cast<std::uint32_t>(i * 40);
    if (!sound.empty()) std::ranges::copy(indexedFrames(sound), std::back_inserter(frames));
    // Pictures were put in first, and the stable sort keeps them ahead of sound with the same
    // stamp.
    std::ranges::stable_sort(frames, {}, [](const SeenFrame& frame) { return frame.info.timeStamp; });
    return frames;
}

// Takes a muxer through header, frames and tailer by way of the SG_ functions. The header is made
// in the constructor, so a test can put single frames before or instead of calling write.
struct Writer {
    explicit Writer(int type, std::int64_t start = -1) {
        const SGCallbacks callbacks = file.callbacks();
        muxer.reset(SG_CreateHandle(type, &callbacks));
        SGHeaderInfo header;
        header.startTime = start;
        // A negative start means that no header is passed, and the muxer chooses the first time
        // itself.
        EXPECT_EQ(SG_CreateHeader(muxer.get(), start < 0 ? nullptr : &header), SGResult::Ok);
    }
    int put(const SeenFrame& frame, std::uint32_t stamp) {
        SGFrameInfo info = frameToMux(frame.info, frame.payload);
        info.timeStamp = stamp;
        // In seconds, and taken from the frame's own stamp, so it doesn't move with the offset
        // that write adds. One test reads it back and expects the year 2024.
        info.wallClock = 1'710'493'200 + frame.info.timeStamp / 1000;
        return SG_InputFrame(muxer.get(), &info);
    }
    // The default offset is 65,536 ms, so stamps begin beyond 16 bits. Tests that use it compare
    // times with the first one in the file or set a start of their own.
    void write(const std::vector<SeenFrame>& frames, const std::filesystem::path& path,
               std::uint32_t from = 0x10000) {
        for (const SeenFrame& frame : frames)
            ASSERT_EQ(put(frame, frame.info.timeStamp + from), SGResult::Ok);
        ASSERT_EQ(SG_CreateTailer(muxer.get()), SGResult::Ok);
        testkit::writeFile(path, file.bytes);
    }

    // Stands before muxer so that it is destroyed after it: the callbacks hold its address.
    MuxedFile file;
    std::unique_ptr<Quzon::StreamPackage::CPackage> muxer;
};

// Joins the payloads, so a comparison doesn't notice if the reader cuts the same bytes into other
// frames.
Bytes payloadsOf(const std::vector<SeenFrame>& frames, int type) {
    Bytes all;
    for (const SeenFrame& frame : frames)
        if (frame.info.type == type) all.insert(all.end(), frame.payload.begin(), frame.payload.end());
    return all;
}

// Numbers that ffprobe tells of the packets of a stream, one a packet.
std::vector<double> probed(const std::filesystem::path& path, const std::string& track,
                           const std::string& entry) {
    const Bytes told =
        testkit::outputOf("ffprobe -v error -select_streams " + track + " -show_entries packet=" + entry +
                          " -of default=nw=1:nk=1 " + testkit::quoted(path));
    std::istringstream lines(std::string(told.begin(), told.end()));
    std::vector<double> numbers;
    // Stops at the first word that isn't a number, such as N/A, and drops what follows. A result
    // that is too short may come from that.
    for (double number; lines >> number;) numbers.push_back(number);
    return numbers;
}

class ProgramPacket : public ::testing::Test {
protected:
    const testkit::TempFolder folder;
    // Without an extension, as streams of several kinds are written here and readers must tell
    // them by their content.
    const std::filesystem::path path = folder / "ours";
};

}  // namespace

TEST_F(ProgramPacket, PlayersSeeEveryPictureAndHearTheSame) {
    struct Case {
        int type;
        const char *video, *sound;
    };
    // Several cases share a clip, whose pictures are decoded just once this way.
    std::map<std::string, std::vector<std::string>> sumsOf;
    for (const Case& c :
         {Case{SGContainer::TS, "bframes.h264", "tone.aac"}, Case{SGContainer::TS, "opengroups.h264", ""},
          Case{SGContainer::TS, "bframes.h265", ""}, Case{SGContainer::TS, "bframes.m2v", ""},
          Case{SGContainer::TS, "bframes.m4v", ""}, Case{SGContainer::CdjfTS, "plain.h264", "pcm_alaw.wav"},
          Case{SGContainer::QzTS, "bframes.h264", "pcm_mulaw.wav"},
          Case{SGContainer::TzdzTS, "bframes.h264", "tone.aac"},
          Case{SGContainer::PS, "bframes.h264", "tone.aac"},
          Case{SGContainer::PS, "bframes.h265", "tone.aac"},
          Case{SGContainer::QzPS, "bframes.h264", "tone.aac"},
          Case{SGContainer::GaysPS, "plain.h264", "pcm_alaw.wav"},
          Case{SGContainer::GdPS, "bframes.h264", "pcm_alaw.wav"},
          Case{SGContainer::CdjfPS, "plain.h265", "pcm_alaw.wav"}}) {
        SCOPED_TRACE(std::string(c.video) + " as " + std::to_string(c.type));
        // An empty name becomes an empty path, at which recorded gives pictures alone.
        const auto sound = *c.sound ? testkit::clip(c.sound) : std::filesystem::path();
        const std::vector<SeenFrame> frames = recorded(testkit::clip(c.video), sound);
        Writer(c.type).write(frames, path);

        auto& sums = sumsOf[c.video];
        if (sums.empty()) sums = testkit::pictureSums(testkit::clip(c.video));
        EXPECT_EQ(testkit::pictureSums(path), sums);
        auto times = probed(path, "v", "pts_time");
        std::ranges::sort(times);
        ASSERT_FALSE(times.empty());
        // Measured from the first picture, since these streams needn't begin at 0. A tick of 90
        // kHz is about 0.011 ms, so 0.1 ms leaves room for rounding.
        for (std::size_t i = 0; i < times.size(); ++i)
            ASSERT_NEAR(times[i], times[0] + static_cast<double>(i) * 0.04, 1e-4);

        // ffmpeg doesn't know all sound in these streams.
        const std::vector<SeenFrame> again = indexedFrames(path);
        EXPECT_TRUE(payloadsOf(again, FrameType::Audio) == payloadsOf(frames, FrameType::Audio));
        if (c.sound == std::string_view("tone.aac")) {
            // Compared with the whole clip, so the ADTS headers must come back unchanged as well.
            EXPECT_TRUE(testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                          " -map 0:a -c copy -f adts -") == testkit::readFile(sound));
            EXPECT_NEAR(probed(path, "a", "pts_time").front(), times.front(), 0.1);
        }
    }
}

TEST_F(ProgramPacket, ReadersGetWhatNoOtherPlayerKnows) {
    std::vector<SeenFrame> frames = recorded(testkit::clip("plain.h264"), {});
    frames.resize(60);
    // Only the label changes; the payload is still H.264. It must come back byte for byte along
    // with its kind, which ffmpeg isn't asked about.
    for (SeenFrame& frame : frames) frame.info.encodeType = VideoCodec::H26L;
    Writer(SGContainer::QzPS).write(frames, path);
    const auto again = indexedFrames(path);
    ASSERT_EQ(again.size(), frames.size());
    for (std::size_t i = 0; i < frames.size(); ++i) {
        EXPECT_EQ(again[i].payload, frames[i].payload) << i;
        EXPECT_EQ(again[i].info.subType, frames[i].info.subType) << i;
        EXPECT_EQ(again[i].info.time.year, 2024);
    }

    const auto jpeg = folder / "jpeg.avi";
    testkit::makeWithFfmpeg("-f lavfi -i testsrc2=size=160x120:rate=25:duration=1 -c:v mjpeg", jpeg);
    const std::vector<SeenFrame> pictures = recorded(jpeg, {});
    Writer(SGContainer::QzPS).write(pictures, path);
    EXPECT_TRUE(payloadsOf(indexedFrames(path), FrameType::Video) == payloadsOf(pictures, FrameType::Video));
}

// 33 bits of 90 kHz: the upper one is needed from 13 h 15 min on.
TEST_F(ProgramPacket, TimesRiseHoweverLongARecordIs) {
    const std::vector<SeenFrame> frames = recorded(testkit::clip("bframes.h264"), testkit::clip("tone.aac"));
    // In ms. 47,720 s are 4,294,800,000 ticks, 167,296 short of 2^32, so the upper bit is first
    // needed about 1.86 s into this clip of 4 s.
    constexpr std::uint32_t kJustBefore = 47'720'000;
    for (const int type : {SGContainer::TS, SGContainer::TzdzTS, SGContainer::PS}) {
        SCOPED_TRACE(type);
        Writer(type).write(frames, path, kJustBefore);
        const auto times = probed(path, "v", "dts_time");
        ASSERT_EQ(times.size(), 100u);
        // Not sorted before, unlike display times: decoding times must rise in the order of the
        // file.
        EXPECT_TRUE(std::ranges::is_sorted(times));
        EXPECT_NEAR(times.back() - times.front(), 99 * 0.04, 0.001);
        // Times that had lost the upper bits would start far lower. A second is left for decoding
        // ahead of display.
        EXPECT_GT(times.front(), 47'719);
    }
    // The start wins over the stamps, which begin at 65,536 ms here.
    Writer first(SGContainer::TS, 5'000);
    first.write(frames, path);
    EXPECT_NEAR(probed(path, "v", "dts_time").front(), 5, 0.001) << "as the caller wants it";
}

// A picture that is many times as large as the others takes long to arrive: players follow that clock.
TEST_F(ProgramPacket, TheClockNeverGoesBack) {
    std::vector<SeenFrame> frames = recorded(testkit::clip("plain.h264"), testkit::clip("tone.aac"));
    // Key frames grow to a million bytes. The filling of 0xFF can't be mistaken for a start code
    // in the search below.
    for (SeenFrame& frame : frames)
        if (isKeyFrame(frame.info)) frame.payload.resize(1'000'000, 0xFF);
    Writer writer(SGContainer::PS);
    writer.write(frames, path);
    const Bytes& stream = writer.file.bytes;
    const Bytes pack{0, 0, 1, 0xBA};
    std::int64_t last = 0;
    int packs = 0;
    // Finds pack headers by their start code and steps over the 14 bytes of each. The clock is put
    // together in 64 bits because its top bit, bit 32, wouldn't fit an int.
    for (auto at = stream.begin();
         (at = std::search(at, stream.end(), pack.begin(), pack.end())) != stream.end(); at += 14, ++packs) {
        // 33 bits in three parts, behind each of which stands a marker.
        const std::int64_t clock = std::int64_t{at[4] & 0x38} << 27 | (at[4] & 3) << 28 | at[5] << 20 |
                                   (at[6] & 0xF8) << 12 | (at[6] & 3) << 13 | at[7] << 5 | at[8] >> 3;
        EXPECT_GE(clock, last);
        last = clock;
    }
    // One pack for each frame, which also shows that the loop has found something to compare.
    EXPECT_EQ(packs, std::ssize(frames));
}

// A stream that is read and packed again with its time stamps, which go up and down with B pictures.
TEST_F(ProgramPacket, AStreamPackedAgainLastsAsLong) {
    const auto source = folder / "source";
    const std::string picture = "-f lavfi -i testsrc2=size=160x120:rate=25:duration=6 -threads 1 ";
    // The second filter drops pictures 50 to 100, a hole of about 2 s, and vfr keeps ffmpeg from
    // filling it with copies. Both sources run from picture 0 to 149, so both last 5.96 s between
    // the first and the last.
    for (const std::string& filter :
         {std::string(), std::string("-vf 'select=lt(n\\,50)+gt(n\\,100)' -fps_mode vfr ")}) {
        SCOPED_TRACE(filter);
        testkit::makeWithFfmpeg(picture + filter + "-c:v libx264 -preset ultrafast -bf 2 -g 25 -f mpegts",
                                source);
        const std::vector<SeenFrame> frames = indexedFrames(source);
        // An offset of 0 passes the stamps on as they were read.
        Writer(SGContainer::TS).write(frames, path, 0);
        auto theirs = probed(source, "v", "pts_time"), ours = probed(path, "v", "pts_time");
        std::ranges::sort(theirs);
        std::ranges::sort(ours);
        ASSERT_EQ(ours.size(), theirs.size());
        // Only the lengths are compared, as the two streams may begin at different times. Closing
        // the hole would make ours about 2 s shorter.
        EXPECT_NEAR(ours.back() - ours.front(), theirs.back() - theirs.front(), 0.1);
        EXPECT_EQ(testkit::pictureSums(path), testkit::pictureSums(source));
    }
}

TEST_F(ProgramPacket, RefusesWhatCantBePacked) {
    std::vector<SeenFrame> frames = recorded(testkit::clip("plain.h264"), {});
    for (const int type : {SGContainer::TS, SGContainer::PS}) {
        Writer writer(type);
        EXPECT_EQ(writer.put(frames[1], 1), SGResult::Unsupported) << "no key frame yet";
        // The header was made in the constructor, yet nothing may be written before the first key
        // frame.
        EXPECT_TRUE(writer.file.bytes.empty());
        EXPECT_EQ(writer.put(frames[0], 1), SGResult::Ok);
        SeenFrame sound;
        sound.info.type = FrameType::Audio;
        sound.info.encodeType = AudioCodec::AAC;
        // The length field of a packet has 16 bits and also counts what follows it in the header:
        // 3 bytes of flags and length and 5 of time stamp make 65,536, one more than 65,535.
        sound.payload.resize(65'528);
        EXPECT_EQ(writer.put(sound, 1), SGResult::Unsupported) << "too long for its packet";
        sound.info.encodeType = AudioCodec::G711a;
        EXPECT_EQ(writer.put(sound, 1), SGResult::Unsupported);
        const std::size_t length = writer.file.bytes.size();
        writer.file.room = 10;
        // The receiver takes 10 bytes at a time and reports so, which the muxer must pass on as a
        // failure.
        EXPECT_EQ(writer.put(frames[1], 41), SGResult::Failure) << "the disk is full";
        writer.file.room = SIZE_MAX;
        // A predicted picture is accepted right after the failure, without a new key frame. Growth
        // by more than 10 bytes shows that it was written, not just the start of the refused one.
        EXPECT_EQ(writer.put(frames[2], 81), SGResult::Ok);
        EXPECT_GT(writer.file.bytes.size(), length + 10);
    }
}
