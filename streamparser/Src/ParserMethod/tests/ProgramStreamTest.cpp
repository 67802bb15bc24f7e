// Program and transport streams of ffmpeg, frame by frame beside the elementary streams that it takes out of
// them.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <string>
#include <vector>

#include "streamparser/Src/ESParse/tests/UnitWriter.h"
#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/HikPsStream.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSPackets.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using testkit::inputClip;
using Data = std::vector<std::uint8_t>;

// The size of the pieces must not change the frames: tests call this with several sizes and
// compare. The type must be a known one, as the format is used without a check.
std::vector<SeenFrame> framesOf(int type, const Data& file, std::size_t piece = 0) {
    return parseInPieces(*FindFormat(type)->stream(), file, piece);
}

// Takes the list by value and thins out that copy, so the caller's frames stay as they are.
std::vector<SeenFrame> ofType(std::vector<SeenFrame> frames, int type) {
    std::erase_if(frames, [type](const SeenFrame& frame) { return frame.info.type != type; });
    return frames;
}

// Payloads one behind the other are what an elementary stream is, so the result can be compared
// byte by byte with what ffmpeg takes out.
Data payloadsOf(const std::vector<SeenFrame>& frames, int type) {
    Data all;
    for (const SeenFrame& frame : ofType(frames, type))
        all.insert(all.end(), frame.payload.begin(), frame.payload.end());
    return all;
}

// Unlike payloadsOf this takes the whole frames with the packets around them, which is what a
// recording writes.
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

// Files bring pictures up to a second before their sound. An index has them side by side.
void expectInStep(const std::vector<SeenFrame>& frames) {
    // Only neighbours of different types are compared: a picture at 40 ms before sound at 30
    // fails, while pictures at 80 and 40 may follow each other, as B pictures come in order of
    // decoding. The first two frames aren't compared with each other.
    for (std::size_t i = 2; i < frames.size(); ++i) {
        const SP_FRAME_INFO &before = frames[i - 1].info, &next = frames[i].info;
        if (before.type != next.type) {
            EXPECT_LE(before.timeStamp, next.timeStamp) << i;
        }
    }
}

class ProgramStream : public ::testing::Test {
protected:
    const testkit::TempFolder folder;
};

}  // namespace

TEST_F(ProgramStream, EveryFrameIsWhole) {
    const std::string pictures = kPicture, tone = "-t 2 " + inputClip("tone.aac"),
                      x264 = "-c:v libx264 -preset ultrafast -g 25 ",
                      x265 = "-c:v libx265 -preset ultrafast -x265-params log-level=none:pools=1:keyint=25 ";
    // The names for video and audio are the formats in which ffmpeg writes the elementary streams.
    // An empty one for audio means there is no sound, and its checks are left out, as ffmpeg would
    // find no stream to map.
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
          Case{"TS of cameras", StreamType::TS, pictures + x264 + "-bf 2 -f mpegts -mpegts_m2ts_mode 1",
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
        // Pieces of one byte cut every header at every place, those of 7 fit no packet, and 4096
        // is more like a real read. None may change a frame.
        for (const std::size_t piece : {1, 7, 4096})
            EXPECT_TRUE(framesOf(c.type, file, piece) == frames) << "in pieces of " << piece;
        // The index may put sound and pictures in another order than the stream has them, so each
        // type is compared by itself.
        const auto indexed = indexedFrames(path);
        for (const int type : {FrameType::Video, FrameType::Audio})
            EXPECT_TRUE(ofType(indexed, type) == ofType(frames, type)) << type;
        expectInStep(indexed);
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
        // The frames, written one after the other, must again be a file that ffmpeg can read, with
        // the same pictures and sound as the first.
        testkit::writeFile(recorded, bytesOf(frames));
        EXPECT_TRUE(streamOf(recorded, "v", c.video) == streamOf(path, "v", c.video));
        if (!c.audio.empty()) {
            EXPECT_TRUE(streamOf(recorded, "a", c.audio) == streamOf(path, "a", c.audio));
        }
    }
}

// A packet tells the time of the first piece that begins in it, not that of the one which it ends.
TEST_F(ProgramStream, EachPieceOfSoundHasItsOwnTime) {
    const auto path = folder / "clip.mpg";
    testkit::makeWithFfmpeg(inputClip("tone.aac") + kPicture + "-c:v mpeg2video -c:a mp2 -b:a 128k -f vob",
                            path);
    // Below 0 until the first frame has come. After that it is the end of the frame before, where
    // the next must begin: MP2 has 1152 samples a frame, which at 48 kHz would be 0, 24, 48 ms and
    // so on.
    double next = -1;
    for (const SeenFrame& frame : ofType(indexedFrames(path), FrameType::Audio)) {
        if (next >= 0) {
            EXPECT_NEAR(frame.info.timeStamp, next, 1);
        }
        SP_FRAME_INFO sound = frame.info;
        // The pointer in the kept info was valid only during its call, so it is set to the kept
        // bytes before the duration is read from them.
        sound.payload = frame.payload.data();
        next = sound.timeStamp + AudioFrameDurationMs(sound);
    }
    // Proves that the loop has gone through more than 4 s of sound, and not through an empty list.
    EXPECT_GT(next, 4000);
}

// A packet of a program stream holds many small pictures and the time of the first one. Transport streams
// have a packet for each.
TEST_F(ProgramStream, EachPictureOfAPacketHasItsOwnTime) {
    const auto program = folder / "program", transport = folder / "transport";
    for (const char* codec : {"libx264 -bf 3", "libx264 -bf 3 -x264-params open-gop=1", "mpeg2video -bf 2"}) {
        SCOPED_TRACE(codec);
        testkit::makeWithFfmpeg(
            "-f lavfi -i color=size=64x48:rate=25:duration=12 -f lavfi -i sine -threads 1 "
            "-g 25 -c:a mp2 -shortest -f mpegts -c:v " +
                std::string(codec),
            transport);
        // Copies the streams without encoding them again, so both files have the same pictures,
        // and the times in the transport stream can serve as the measure. A plain colour of 64x48
        // gives pictures small enough for many to share a packet.
        testkit::makeWithFfmpeg("-i " + testkit::quoted(transport) + " -c copy -f vob", program);
        const auto frames = indexedFrames(program);
        const auto pictures = ofType(frames, FrameType::Video),
                   told = ofType(indexedFrames(transport), FrameType::Video);
        ASSERT_EQ(pictures.size(), told.size());
        // Compared from the first picture on, as the two containers needn't begin at the same
        // time.
        for (std::size_t i = 0; i < told.size(); ++i)
            ASSERT_NEAR(pictures[i].info.timeStamp - pictures[0].info.timeStamp,
                        told[i].info.timeStamp - told[0].info.timeStamp, 1)
                << i;
        expectInStep(frames);
    }
}

// Who indexes a file may look into each frame, though the index puts them in another order.
TEST_F(ProgramStream, FramesHaveTheirBytesWhileTheyAreIndexed) {
    const std::string sound = "-f lavfi -i sine=duration=15 ", pictures = "-f lavfi -i testsrc2=duration=15 ";
    for (const std::string format : {"mpegts", "vob"})
        for (const std::string& streams : {sound, pictures + sound}) {
            SCOPED_TRACE(format + " " + streams);
            const auto path = folder / "clip";
            testkit::makeWithFfmpeg(streams + "-c:v mpeg2video -q:v 2 -c:a mp2 -b:a 384k -f " + format, path);
            // Filled through the user pointer while the file is indexed. The payloads are plain
            // vectors, so they may be read only after the flag is set.
            struct Seen {
                Data payloads[4];  // by FrameType
                std::atomic<bool> ended = false;
            } seen;
            const int handle = SP_CreateFileHandle(0, path.c_str());
            const auto onFrame = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO*, int, void* user) {
                Seen& to = *static_cast<Seen*>(user);
                if (frame) {
                    // The bytes are copied during the call itself, which is the point: a frame
                    // held back for sorting must still have its own bytes when it is handed over.
                    Data& all = to.payloads[frame->type];
                    all.insert(all.end(), frame->payload, frame->payload + frame->payloadLength);
                } else {
                    to.ended = true;
                    to.ended.notify_all();
                }
                return 0;
            };
            ASSERT_EQ(SP_FileParser(handle, onFrame, nullptr, &seen), ParserResult::Ok);
            // Must come before the handle is destroyed and the payloads are compared, since until
            // then calls can still write to them.
            seen.ended.wait(false);
            SP_Destroy(handle);
            const auto frames = indexedFrames(path);
            for (const int type : {FrameType::Video, FrameType::Audio})
                EXPECT_TRUE(seen.payloads[type] == payloadsOf(frames, type)) << type;
        }
}

TEST_F(ProgramStream, DamageCostsOnlyWhatItHits) {
    for (const auto& [type, format] :
         {std::pair{int{StreamType::TS}, "mpegts"}, {int{StreamType::PS}, "vob"}}) {
        SCOPED_TRACE(format);
        const auto path = folder / "clip";
        testkit::makeWithFfmpeg(
            inputClip("tone.aac") + kPicture + "-c:v mpeg2video -g 5 -c:a mp2 -f " + format, path);
        const Data clip = testkit::readFile(path);
        const auto whole = framesOf(type, clip);
        // Looks for the payload alone, as times and positions may differ after a cut.
        const auto isWhole = [&](const SeenFrame& frame) {
            return std::ranges::any_of(whole,
                                       [&](const SeenFrame& one) { return one.payload == frame.payload; });
        };
        // From the middle of a packet on, and with some missing.
        Data cut(clip.begin() + 1000, clip.end());
        // The first cut begins 1000 bytes in, for a transport stream 60 bytes into the sixth
        // packet of 188. This one takes out another 1000 bytes further on. Both together may cost
        // 12 frames at most.
        cut.erase(cut.begin() + 30'000, cut.begin() + 31'000);
        const auto rest = framesOf(type, cut);
        EXPECT_GE(std::ranges::count_if(rest, isWhole) + 12, std::ssize(whole));

        // The fixed seed gives the same damage in each run, so a round that fails can be repeated.
        std::minstd_rand random(3);
        for (int round = 0; round < 100; ++round) {
            // Every third round also loses its end. The remainder is less than the size of the
            // clip, so at least one byte is left and the division by the size below is never by 0.
            // The number of changed bytes grows from 1 to 20 over the rounds.
            Data damaged(clip.begin(),
                         clip.end() - static_cast<std::ptrdiff_t>(round % 3 ? 0 : random() % clip.size()));
            for (int flips = 1 + round / 5; flips > 0; --flips)
                damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random());
            const auto frames = framesOf(type, damaged);
            EXPECT_TRUE(framesOf(type, damaged, 4096) == frames) << "round " << round;
            if (round % 10) continue;
            testkit::writeFile(path, damaged);
            const auto indexed = indexedFrames(path);
            // The index leaves out frames whose status isn't 0, which the stream still gives, so
            // only those with 0 are counted here. Only each tenth round goes through a file.
            EXPECT_EQ(indexed.size(), std::ranges::count(frames, 0, [](const SeenFrame& frame) {
                          return frame.info.status;
                      }));
        }
    }
}

// A picture whose time jumps by seconds, and none of the others.
TEST_F(ProgramStream, OneDamagedTimeStampMovesNoOther) {
    const auto path = folder / "clip";
    for (const char* between : {"0", "2"}) {
        SCOPED_TRACE(between);
        testkit::makeWithFfmpeg(
            kPicture + std::string("-c:v libx264 -preset ultrafast -g 25 -f mpegts -bf ") + between, path);
        const Data file = testkit::readFile(path);
        const auto whole = indexedFrames(path);
        const Data packet{0, 0, 1, 0xE0};
        auto at = file.begin();
        for (int picture = 0; picture < 20; ++picture) {
            // Beginning one byte further on keeps the search from finding the same packet again.
            // The first 12 pictures are passed over, and each of the next 8 is damaged alone, in a
            // fresh copy.
            at = std::search(at + 1, file.end(), packet.begin(), packet.end());
            ASSERT_NE(at, file.end());
            if (picture < 12) continue;
            Data damaged = file;
            // The time of display begins 9 bytes into the packet, and its third byte has bits 21
            // to 15 and a marker. 0x20 is bit 19 there: 524288 ticks of 90 kHz, or 5.8 s.
            std::uint8_t& stamp = damaged[static_cast<std::size_t>(at - file.begin()) + 11];
            stamp = static_cast<std::uint8_t>(stamp ^ 0x20);  // 5.8 s
            testkit::writeFile(path, damaged);
            const auto frames = indexedFrames(path);
            ASSERT_EQ(frames.size(), whole.size());
            // 80 ms are two pictures at 25 a second. That goes for the damaged picture too, so its
            // time has to be mended and not merely kept from the others.
            for (std::size_t i = 0; i < frames.size(); ++i)
                EXPECT_NEAR(frames[i].info.timeStamp, whole[i].info.timeStamp, 80) << picture << ": " << i;
        }
    }
}

// Recorders leave it out where a picture is too long for it.
TEST_F(ProgramStream, PacketsMayLackTheirLength) {
    const auto path = folder / "clip";
    testkit::makeWithFfmpeg(std::string(kPicture) + "-c:v mpeg2video -f vob", path);
    Data file = testkit::readFile(path);
    const auto whole = payloadsOf(framesOf(StreamType::PS, file), FrameType::Video);
    const Data packet{0, 0, 1, 0xE0};
    // The two bytes behind the start code are the length. With 0 in them a packet no longer tells
    // where it ends, and still the same pictures must come out, however the stream is cut into
    // pieces.
    for (auto at = file.begin();
         (at = std::search(at, file.end(), packet.begin(), packet.end())) != file.end(); ++at)
        at[4] = at[5] = 0;
    for (const std::size_t piece : {0, 1, 1000})
        EXPECT_TRUE(payloadsOf(framesOf(StreamType::PS, file, piece), FrameType::Video) == whole) << piece;
}

// Whoever cuts a piece out of a stream seldom begins with its tables.
TEST_F(ProgramStream, AFileMayBeginBeforeItsTables) {
    const auto path = folder / "clip.ts";
    testkit::makeWithFfmpeg(std::string(kPicture) + "-c:v libx264 -g 12 -bf 0 -f mpegts", path);
    const Data file = testkit::readFile(path);
    const std::size_t whole = indexedFrames(path).size();
    std::size_t cut = 0;
    // The packet number is 13 bits, the lower five of the second byte and all of the third; 0 is
    // the table of programmes, behind which ffmpeg writes the map. Going two packets on from the
    // last such table in the first half, the file begins just behind both.
    for (std::size_t at = 0; at < file.size() / 2; at += kTSPacket)
        if (const int pid = (file[at + 1] & 0x1F) << 8 | file[at + 2]; pid == 0) cut = at + 2 * kTSPacket;
    testkit::writeFile(path, std::span(file).subspan(cut));
    const auto frames = indexedFrames(path);
    ASSERT_FALSE(frames.empty());
    EXPECT_EQ(frames.front().info.subType, VideoSubType::Key);
    // The first picture stands at the very beginning, before any table, so what was read before
    // the tables came must not be lost.
    EXPECT_EQ(frames.front().info.framePosition, 0);
    // There are 50 pictures in groups of 12, which leaves 2. If two groups are cut off, 26 are
    // left, which again leaves 2.
    EXPECT_EQ(frames.size() % 12, whole % 12) << "whole groups are missing, and no other pictures";
}

TEST(TransportStream, TheMapOfTheProgrammeCanTellADate) {
    // The descriptor 0xFF with 6 bytes is the date: 24, 3, 15, 9, 7, 5 for 15 March 2024,
    // 09:07:05. Two streams follow, of types 0x1B and 0x0F with the numbers 0x100 and 0x101. The
    // last four bytes are in the place of the checksum.
    const Data section{0x02, 0xB0, 31, 0,    1, 0xC1, 0,    0, 0xE1, 0, 0xF0, 8, 0xFF, 6,
                       24,   3,    15, 9,    7, 5,  //
                       0x1B, 0xE1, 0,  0xF0, 0, 0x0F, 0xE1, 1, 0xF0, 0, 1,    2, 3,    4};
    const auto program = ReadTSProgram(section);
    ASSERT_TRUE(program && program->time);
    EXPECT_EQ(std::pair(program->time->year, program->time->second), std::pair(2024, 5));
    ASSERT_EQ(program->streams.size(), 2u);
    EXPECT_EQ(std::pair(program->streams[1].pid, program->streams[1].type), std::pair(0x101, 0x0F));
    // Its lengths are claims.
    for (std::size_t at = 0; at < section.size(); ++at)
        for (const std::uint8_t value : {0, 1, 255}) {
            Data damaged = section;
            damaged[at] = value;
            ReadTSProgram(Bytes(damaged).first(section.size() - at));
        }
}

// Camcorders have them where recorders have sound.
TEST(TransportStream, SubtitlesAreNoSound) {
    // Types 0x90 to 0x92 are dropped where the programme is registered as HDMV and kept where it
    // is GA94. The type 0x81 is kept in both.
    for (const auto& [format, types] :
         {std::pair{"HDMV", Data{0x1B, 0x81}}, {"GA94", Data{0x1B, 0x90, 0x91, 0x92, 0x81}}}) {
        // The programme has 10 bytes of descriptors: one of type 0x88 with two bytes, then the
        // registration, type 5, whose four letters are added next. The 0xFF is content of the
        // first, so it must not be taken for the descriptor of a date.
        Data section{0x02, 0xB0, 52, 0, 1, 0xC1, 0, 0, 0xE1, 0, 0xF0, 10, 0x88, 2, 4, 0xFF, 5, 4};
        section.insert(section.end(), format, format + 4);
        for (const std::uint8_t type : {0x1B, 0x90, 0x91, 0x92, 0x81})
            section.insert(section.end(), {type, 0xE1, type, 0xF0, 0});
        section.insert(section.end(), 4, 0);
        const auto program = ReadTSProgram(section);
        ASSERT_TRUE(program);
        Data found;
        for (const auto& stream : program->streams) found.push_back(static_cast<std::uint8_t>(stream.type));
        EXPECT_EQ(found, types) << format;
    }
}

TEST_F(ProgramStream, TheFirstProgrammeWithPicturesPlays) {
    const auto path = folder / "clip";
    // The first programme has only AAC, the second MP3 and MPEG-2 pictures, the third MPEG-4
    // pictures. So the second must play, with its own sound and not that of the first, while all
    // three are counted.
    testkit::makeWithFfmpeg(inputClip("tone.aac") + inputClip("tone44100.mp3") +
                                "-f lavfi -i testsrc2=duration=2 " + kPicture +
                                "-map 0 -map 1 -map 2 -map 3 -c:a copy -c:v:0 mpeg2video -c:v:1 mpeg4 "
                                "-program st=0 -program st=1:st=2 -program st=3 -f mpegts",
                            path);
    const auto frames = framesOf(StreamType::TS, testkit::readFile(path));
    EXPECT_TRUE(payloadsOf(frames, FrameType::Video) == streamOf(path, "v:0", "mpeg2video"));
    for (const SeenFrame& frame : frames) {
        EXPECT_EQ(frame.info.encodeType,
                  frame.info.type == FrameType::Video ? int{VideoCodec::MPEG2} : int{AudioCodec::MP3});
        EXPECT_EQ(frame.info.programCount, 3);
    }
}

namespace {

void append(Data& to, const UnitWriter& bits) { std::ranges::copy(bits.plain(), std::back_inserter(to)); }

// The map of one maker's recorders, as far as it is read, and some sound.
Data hikMap() {
    UnitWriter date, streams;
    // These two lines make 12 bytes: two of type and length, then the 10 that the length tells.
    // The date is 29 February 2024, 23:59:59 and 900 ms, chosen so that a few pictures later day
    // and month change.
    date.bits(16, 0x400A).bits(16, 0x484B).bits(16, 1).bits(8, 24).bits(4, 2).bits(5, 29).bits(5, 23);
    date.bits(6, 59).bits(6, 59).bits(1, 1).bits(10, 900).bits(3, 0);
    // The entry for the pictures has 4 bytes and 16 of description, with 160x120, two B pictures
    // and 1800 ticks of 90 kHz for each picture, which is 50 a second. That for the sound has 4
    // and 11. Together they are the 35 bytes told below, so whoever adds a field must change these
    // lengths too.
    streams.bits(16, 0x02E0).bits(16, 16);
    streams.bits(16, 0x420E).bits(32, 0).bits(16, 160).bits(16, 120).bits(1, 0).bits(2, 2).bits(5, 0);
    streams.bits(16, 0).bits(23, 1800).bits(1, 0);
    streams.bits(16, 0x90C0).bits(16, 11).bits(16, 0x4309).bits(24, 0).bits(22, 64'000).bits(2, 0);
    streams.bits(22, 8'000).bits(2, 0);
    Data map;
    // The length counts all that follows it: 2 bytes, 2 for the length of the date, 12 of date, 2
    // for the length of the streams, 35 of streams and 4 in the place of the checksum, 57 in all.
    append(map, UnitWriter().bits(32, 0x1BC).bits(16, 6 + 12 + 2 + 35 + 4 - 2).bits(16, 0xE0FF).bits(16, 12));
    append(map, date);
    append(map, UnitWriter().bits(16, 35));
    append(map, streams);
    append(map, UnitWriter().bits(32, 0));
    // A packet of sound of 48 bytes: 8 of header, with a time of 0, and 40 of 0x55, which the test
    // looks for.
    append(map, UnitWriter().bits(32, 0x1C0).bits(16, 48).bits(32, 0x80800521).bits(32, 0x00010001));
    map.resize(map.size() + 40, 0x55);
    return map;
}

}  // namespace

// No recorder of that make is at hand: its header and its map stand in a stream of ffmpeg.
TEST_F(ProgramStream, RecordersTellDateAndFormat) {
    const auto path = folder / "clip";
    testkit::makeWithFfmpeg(std::string(kPicture) + "-c:v mpeg2video -f vob", path);
    constexpr std::ptrdiff_t kPackHeader = 14;
    Data stream = testkit::readFile(path);
    const Data map = hikMap();
    // The pack header of MPEG-2 has 14 bytes, and the map goes right behind it, before the first
    // pictures, so that they already get its date and format.
    stream.insert(stream.begin() + kPackHeader, map.begin(), map.end());
    Data file(40);
    std::ranges::copy(std::string_view("IMKH"), file.begin());
    file[14] = 2;
    file[15] = 8;
    std::ranges::copy(stream, std::back_inserter(file));

    for (const std::size_t piece : {0, 1, 1000}) {
        const auto frames = framesOf(StreamType::HikPS, file, piece);
        // The 50 pictures of two seconds, and the one packet of sound that came with the map and
        // is the first frame.
        ASSERT_EQ(frames.size(), 51u);
        const SP_FRAME_INFO &sound = frames[0].info, &first = frames[1].info, &later = frames[11].info;
        EXPECT_EQ(frames[0].payload, Data(40, 0x55));
        EXPECT_EQ(sound.encodeType, AudioCodec::G711a);
        EXPECT_EQ(std::tuple(sound.sampleRate, sound.channels, sound.bitsPerSample, sound.audioBitRate),
                  std::tuple(8'000, 2, 8, 64'000));
        // The rate is that of the map, 90000 / 1800 = 50, though ffmpeg made 25 pictures a second.
        // This shows that the map is believed.
        EXPECT_EQ(std::tuple(first.streamType, first.frameRate, first.bPictures), std::tuple(145, 50, 2));
        const auto dateOf = [](const SP_TIME& t) {
            return std::tuple(t.year, t.month, t.day, t.hour, t.minute, t.second, t.millisecond);
        };
        EXPECT_EQ(dateOf(first.time), std::tuple(2024, 2, 29, 23, 59, 59, 900));
        // Ten pictures after the first are 400 ms at 25 a second: 900 + 400 ms goes over the
        // second, and with it over the day and, 2024 being a leap year, from 29 February to 1
        // March.
        EXPECT_EQ(dateOf(later.time), std::tuple(2024, 3, 1, 0, 0, 0, 300));
    }

    // Inside frames of other recorders.
    CHikPsStream inner;
    FrameList list;
    SP_FRAME_INFO container;
    // A container without a frame is refused. After that the same object must still parse a good
    // one, here the stream without the 40 bytes of file header.
    EXPECT_EQ(inner.ParseFrame(container, list), ParserResult::BadArgument);
    container.frame = stream.data();
    container.frameLength = static_cast<int>(stream.size());
    EXPECT_EQ(inner.ParseFrame(container, list), ParserResult::Ok);
    EXPECT_EQ(payloadsOf(list.frames, FrameType::Video), streamOf(path, "v", "mpeg2video"));
}
