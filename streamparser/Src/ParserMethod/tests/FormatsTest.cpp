/*
 * Tests how the format of a stream is found from its bytes, and how the parser for the legacy
 * format takes on the kind of stream it meets. Small helpers build the input from the beginnings
 * of clips, from made-up packets and from ffmpeg's output, and typeOf() turns the answer of
 * DetectFormat into a number, 0 for none. Two flags steer that answer: whether the data has ended,
 * and whether it is a live stream. A wrong early answer is worse than none, so many tests check
 * both when a format is named and when it isn't yet.
 */
#include "streamparser/Src/ParserMethod/Formats.h"

#include <gtest/gtest.h>

#include <array>

#include <algorithm>
#include <string>

#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using Stream = std::vector<std::uint8_t>;

namespace {

// Takes a view, so literals with the suffix sv keep their zero bytes; a plain literal would end at
// the first one.
Stream text(std::string_view s) { return {s.begin(), s.end()}; }
Stream join(const Stream& a, const Stream& b) {
    Stream all = a;
    all.insert(all.end(), b.begin(), b.end());
    return all;
}
Stream head(const char* clip) {
    Stream bytes = testkit::readFile(testkit::clip(clip));
    // The minimum keeps a clip shorter than 4096 bytes from being filled up with zeros.
    bytes.resize(std::min<std::size_t>(bytes.size(), 4096));
    return bytes;
}
// As ffmpeg writes it, but from its first object on.
Stream withoutSequence(std::uint8_t object) {
    const Stream clip = head("plain.m4v");
    const Stream mark{0, 0, 1, 0, 0, 0, 1, 0x20};
    // Cuts off what comes before the first object. If the mark weren't there, `rest` would be
    // empty and at() below would throw instead of testing nothing.
    Stream rest(std::ranges::search(clip, mark).begin(), clip.end());
    rest.at(3) = object;
    return rest;
}
// What a port for talks makes of the pieces that it is given.
Stream talk(std::uint16_t length, int pieces) {
    // Each piece is a header of 8 bytes, with the length in its last two, low byte first, and then
    // the sound: 300 is written as 0x2C, 0x01 and makes 308 bytes.
    Stream all;
    for (int i = 0; i < pieces; ++i) {
        all = join(all, {0, 0, 1, 0xF0, 0x1E, 2, static_cast<std::uint8_t>(length),
                         static_cast<std::uint8_t>(length >> 8)});
        // Whatever the sound says, such as the beginning of an H.264 stream.
        all = join(all, {0, 0, 1, 0x67});
        // The four bytes just added belong to the sound, so the length must be at least 4.
        all.resize(all.size() + length - 4, 0x55);
    }
    return all;
}
// As the tables and the quiet sound inside a recording: their values make headers of recorders' frames.
Stream smallNumbers(const Stream& number, std::size_t count) {
    Stream all;
    for (; count > 0; --count) all.insert(all.end(), number.begin(), number.end());
    return all;
}
// By default more data may follow and the stream isn't live, so 0 can also mean that it is too
// early to tell.
int typeOf(Bytes data, bool ended = false, bool isLive = false) {
    const Format* format = DetectFormat(data, ended, isLive);
    return format ? format->type : 0;
}

}  // namespace

TEST(Formats, AreKnownByTheirMarks) {
    // The payload is H.264 itself, so the container must win over what it carries.
    const Stream h264 = head("plain.h264"), qzav = QzavBuilder{.payload = h264}.bytes();
    // Four packets with nothing but their first byte set: the distance of 188 bytes alone must
    // give them away.
    Stream packets(188 * 4);
    for (std::size_t at = 0; at < packets.size(); at += 188) packets[at] = 0x47;
    // The first of eight packet marks is wrong. The seven others must still win over the H.264
    // behind them.
    Stream damaged = join(join(packets, packets), h264);
    damaged[0] = 0x46;
    const Stream mpeg2 = testkit::readFile(testkit::clip("plain.m2v"));
    // From here on the stream begins without a sequence header, as for someone who joins in the
    // middle.
    const auto slice = std::ranges::search(mpeg2, std::array<std::uint8_t, 4>{0, 0, 1, 1}).begin();
    struct Case {
        const char* name;
        Stream data;
        int type;
    };
    using namespace std::string_view_literals;
    for (const Case& c : {
             Case{"QZAV", qzav, StreamType::QZAV},
             Case{"QZAV from the middle of a frame", join({qzav.begin() + 30, qzav.end()}, qzav),
                  StreamType::QZAV},
             Case{"QZAV behind ones",
                  join(smallNumbers({1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0},
                                    9),
                       qzav),
                  StreamType::QZAV},
             Case{"QZAV behind twos",
                  join(smallNumbers({0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                     8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
                                    9),
                       qzav),
                  StreamType::QZAV},
             Case{"program stream", join(text("\0\0\1\xBA\x44"sv), h264), StreamType::PS},
             Case{"program stream from the middle",
                  join(Stream(50, 'x'), join(h264, text("\0\0\1\xBA\x44"sv))), StreamType::PS},
             Case{"transport stream", packets, StreamType::TS},
             Case{"transport stream from the middle", {packets.begin() + 100, packets.end()}, StreamType::TS},
             Case{"transport stream with a wrong byte", damaged, StreamType::TS},
             Case{"AVI", text("RIFF....AVI LIST"), StreamType::AVI},
             Case{"WAVE", text("RIFF....WAVEfmt "), StreamType::WAV},
             Case{"FLV", text("FLV\1\5\0\0\0\x9"sv), StreamType::FLV},
             Case{"MP4",
                  text("\0\0\0\x20"
                       "ftypisom"sv),
                  StreamType::MP4},
             Case{"H.264", h264, StreamType::H264},
             Case{"H.265", head("plain.h265"), StreamType::H265},
             Case{"SVAC", head("svac.svac"), StreamType::SVAC},
             Case{"MPEG-4", head("plain.m4v"), StreamType::MPEG4},
             Case{"MPEG-4 without its sequence header", withoutSequence(0), StreamType::MPEG4},
             Case{"MPEG-4 from its second object on", withoutSequence(1), StreamType::MPEG4},
             Case{"sound of a talk", talk(300, 3), StreamType::MPEG4},
             Case{"MPEG-2", head("plain.m2v"), StreamType::MPEG2},
             Case{"MPEG-2 from its first slice on", {slice, mpeg2.end()}, StreamType::MPEG2},
             Case{"AAC", head("tone.aac"), StreamType::AAC},
             Case{"MP3", head("tone44100.mp3"), StreamType::MP3},
             Case{"text", text("To whom it may concern"), 0},
             Case{"nothing", {}, 0},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(typeOf(c.data), c.type);
        // However little of the data came first, the answer was the same or none.
        for (std::size_t size = 0; size < c.data.size(); size += 1 + size / 10) {
            // The sizes grow by 1 up to 10 and then by about a tenth (12, 14, 16, 18, 20, 23),
            // which is dense where the marks are and quick for whole clips.
            const int early = typeOf(Bytes(c.data).first(size));
            EXPECT_TRUE(early == 0 || early == c.type) << size << " bytes show format " << early;
        }
    }
}

// Each mark announces an index of 1.3 MB behind it.
TEST(Formats, NothingIsReadAgainForEachMark) {
    Stream marks = text("FGGF");
    marks.resize(5, 0xFF);
    // 100,000 marks of 5 bytes. Following each one to the end of the data would make the work grow
    // with the square of the size.
    const Stream crafted = smallNumbers(marks, 100'000);
    EXPECT_EQ(typeOf(crafted, true), 0);
}

TEST(Formats, WaitBeforeTheyTakeAStreamForABareOne) {
    // The stream doesn't begin with a mark, so a container could still show up further on.
    const Stream cut = join(Stream(50, 'x'), head("plain.h264"));
    EXPECT_EQ(typeOf(cut), 0);
    // The same bytes are enough once nothing can follow them, or once a further megabyte has shown
    // no container.
    EXPECT_EQ(typeOf(cut, true), int{StreamType::H264});
    EXPECT_EQ(typeOf(join(cut, Stream(1 << 20))), int{StreamType::H264});
}

// Large pictures have the marks of their container far apart.
TEST(Formats, StreamsAreKnownWhereverTheyAreJoined) {
    const testkit::TempFolder folder;
    // 0.4 seconds at 25 pictures per second are ten pictures; the noise makes them hard to
    // compress and so large.
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=640x480:duration=0.4,noise=alls=60:allf=t -threads 1 -c:v libx264 -preset "
        "ultrafast -qp 16 -bf 0 -g 5 -f h264",
        folder / "clip");
    testkit::makeWithFfmpeg("-i " + testkit::quoted((folder / "clip").string()) + " -c copy -f mpegts",
                            folder / "clip.ts");
    const Stream clip = testkit::readFile(folder / "clip");
    const auto pictures = parseInPieces(*FindFormat(StreamType::H264)->stream(), clip, 0);
    ASSERT_EQ(pictures.size(), 10u);
    // Makes sure that the pictures have more than 64 KiB on average. With smaller ones the marks
    // would be close together and the test would prove little.
    ASSERT_GT(clip.size(), pictures.size() * 64 * 1024);
    Stream qzav, program;
    for (const SeenFrame& picture : pictures) {
        qzav = join(qzav, QzavBuilder{.payload = picture.payload}.bytes());
        // One pack header for each picture, so these marks are as far apart as the pictures are
        // large.
        program = join(program, {0, 0, 1, 0xBA, 0x44, 0, 4, 0, 4, 1, 0, 0, 3, 0xF8});
        // The packet length has 16 bits and also counts the three header bytes behind it: 65,003
        // still fits.
        constexpr std::size_t kPacket = 65'000;
        for (std::size_t at = 0; at < picture.payload.size(); at += kPacket) {
            const Bytes part = Bytes(picture.payload).subspan(at);
            const std::size_t length = std::min(part.size(), kPacket);
            program = join(program, {0, 0, 1, 0xE0, static_cast<std::uint8_t>((length + 3) >> 8),
                                     static_cast<std::uint8_t>(length + 3), 0x80, 0, 0});
            program.insert(program.end(), part.begin(), part.begin() + static_cast<std::ptrdiff_t>(length));
        }
    }
    for (const auto& [stream, type] : {std::pair{qzav, int{StreamType::QZAV}},
                                       {program, int{StreamType::PS}},
                                       {testkit::readFile(folder / "clip.ts"), int{StreamType::TS}},
                                       {clip, int{StreamType::H264}}}) {
        constexpr std::size_t kPlaces = 20;
        // The places spread over the first half, the last at 19/40 of the stream, so more than
        // half of the data always follows. It counts as live and not ended.
        for (std::size_t place = 0; place < kPlaces; ++place)
            EXPECT_EQ(typeOf(Bytes(stream).subspan(stream.size() / 2 * place / kPlaces), false, true), type)
                << "place " << place;
    }
}

// Whoever joins a camera of 0.3 Mbit/s waits for two seconds and not for half a minute.
TEST(Formats, BareStreamsAreKnownSoonWhereTheyAreJoined) {
    for (const auto& [clip, type] :
         {std::pair{"plain.h264", int{StreamType::H264}}, {"plain.h265", int{StreamType::H265}}}) {
        SCOPED_TRACE(clip);
        // Doubles the clip until there is enough data, whatever its size.
        Stream stream = testkit::readFile(testkit::clip(clip));
        while (stream.size() < 150'000) stream = join(stream, stream);
        // Starts 100 bytes in, so that the stream doesn't begin at its first mark.
        const Bytes joined = Bytes(stream).subspan(100);
        // At 0.3 Mbit/s, 60,000 bytes take 1.6 seconds and 70,000 take 1.9; the answer has to come
        // between them.
        EXPECT_EQ(typeOf(joined.first(60'000), false, true), 0);
        EXPECT_EQ(typeOf(joined.first(70'000), false, true), type);
        // For a file, even all of the at least 149,900 bytes are too few while more can follow.
        EXPECT_EQ(typeOf(joined, false), 0) << "a file can have a damaged beginning";
    }
}

// Each picture has its length before it, too.
TEST(Formats, AviFromTheMiddleIsNoRecordersStream) {
    const testkit::TempFolder folder;
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=320x240:duration=2 -threads 1 -c:v libx264 -bf 0 -f avi", folder / "clip");
    const Stream clip = testkit::readFile(folder / "clip");
    // Behind the four letters the first chunk begins, so the AVI header that would name the format
    // is cut off.
    const auto pictures = std::ranges::search(clip, std::string_view("movi")).begin() + 4;
    EXPECT_EQ(typeOf({pictures, clip.end()}, true), int{StreamType::H264});
    // 9,000 bytes further the data can begin inside a picture and must still give the same answer.
    EXPECT_EQ(typeOf({pictures + 9'000, clip.end()}, true), int{StreamType::H264});
}

TEST(Formats, TheLegacyFormatHasTwoHeadersForSound) {
    const Stream picture{0, 0, 1, 0xB6, 0x10, 1, 2, 3};
    for (const std::size_t header : {8, 16}) {
        Stream sound{0, 0, 1, 0xF0, AudioCodec::G711a, 2, 40, 0};
        // Leaves the short header as it is, or fills the long one up with zeros. The length 40
        // counts the sound alone in both, so the parser must find out by itself where the sound
        // begins.
        sound.resize(header);
        sound.resize(header + 40, 0x55);
        const Stream stream = join(join(picture, sound), join(picture, sound));
        // Cut into single bytes, the header arrives before what follows it, and the choice between
        // 8 and 16 must not change.
        for (const std::size_t piece : {0, 1, 7}) {
            const auto frames = parseInPieces(*FindFormat(StreamType::Legacy)->stream(), stream, piece);
            ASSERT_EQ(frames.size(), 4u) << header << " in pieces of " << piece;
            // Pictures and sound take turns, so the sound is at 1 and 3. The payload leaves the
            // header out, while the frame includes it: 48 or 56 bytes.
            for (const std::size_t i : {1, 3}) {
                EXPECT_EQ(frames[i].payload, Stream(40, 0x55));
                EXPECT_EQ(frames[i].frame, sound);
            }
        }
    }
}

TEST(Formats, FlavoursOfTheLegacyFormatShowInTheStream) {
    for (const auto& [clip, type] :
         {std::pair{"plain.m4v", int{StreamType::MPEG4}}, {"plain.h264", int{StreamType::H264}}}) {
        const Stream data = testkit::readFile(testkit::clip(clip));
        const auto legacy = FindFormat(StreamType::Legacy)->stream();
        // The type is 0 until data has shown the flavour, and then the type of the stream found.
        EXPECT_EQ(legacy->GetStreamType(), 0);
        // Despite the 20 foreign bytes in front, the legacy parser must give the same frames as
        // the parser made for that type, with nothing lost while it was still deciding.
        EXPECT_EQ(parseInPieces(*legacy, join(Stream(20, 'x'), data), 1000),
                  parseInPieces(*FindFormat(type)->stream(), join(Stream(20, 'x'), data), 1000));
        EXPECT_EQ(legacy->GetStreamType(), type);
    }
}
