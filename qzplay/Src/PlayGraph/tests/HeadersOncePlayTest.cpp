// Streams that others wrote: headers that stand only at their start, or where they change, and files that
// keep them apart.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/MediaTool/LeadIn.h"
#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Box.h"
#include "testkit/HeadersOnce.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Stream = std::vector<std::uint8_t>;

// Four seconds at 25 pictures a second make 100 pictures a clip, and the tests below count on it:
// two clips joined have 200 pictures, with the border at picture 100. The space at the end lets
// further options be added directly.
constexpr char kPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";

class HeadersOncePlay : public ::testing::Test {
protected:
    // Writes the file again without the headers behind the first picture.
    void thin(const std::filesystem::path& file, bool (*isHeader)(int code), bool (*isPicture)(int code)) {
        // The file is cut at its start codes and put together again in the same order. Headers are
        // dropped once a picture has gone by, so those that lead in the first picture stay. What
        // counts as a header or a picture is told by the first byte behind the start code, which
        // each codec reads in its own way.
        const Stream bytes = testkit::readFile(file);
        Stream thinned;
        bool hasPicture = false;
        Quzon::StreamParser::Bytes rest = bytes;
        while (Quzon::StreamParser::NextUnit(rest)) {
            const auto unit = rest.first(Quzon::StreamParser::FindStartCode(rest));
            // This is asked before the unit itself is looked at as a picture, so the flag tells
            // about the units before it.
            if (hasPicture && isHeader(unit[0])) continue;
            hasPicture = hasPicture || isPicture(unit[0]);
            // A unit begins behind its start code, so the code has to be written again, here in
            // its form of three bytes.
            thinned.insert(thinned.end(), {0, 0, 1});
            thinned.insert(thinned.end(), unit.begin(), unit.end());
        }
        // A file that came out no shorter has lost no headers and would test nothing.
        ASSERT_LT(thinned.size(), bytes.size());
        testkit::writeFile(file, thinned);
    }
    // Four seconds of H.264 with four key frames, the headers with the first one.
    GraphPlayer::Sums makeH264(const std::string& options, const std::filesystem::path& file) {
        testkit::makeWithFfmpeg(kPicture + std::string("-c:v libx264 -g 25 ") + options, file);
        // Taken while the headers still stand at every key frame. The thinned file has to show the
        // same pictures, so this must come before the file is written again.
        const GraphPlayer::Sums sums = testkit::pictureSums(file);
        // The low five bits of the first byte are the type of an H.264 unit, and the mask drops
        // the bits above them. 0x67 gives 7 and 0x68 gives 8, the sequence and picture parameter
        // sets; 0x65 gives 5, a slice of a key frame.
        thin(
            file, [](int code) { return (code & 31) == 7 || (code & 31) == 8; },
            [](int code) { return (code & 31) == 5; });
        return sums;
    }

    const testkit::TempFolder folder;
};

}  // namespace

TEST_F(HeadersOncePlay, EveryPictureIsShownInBothDirections) {
    const auto raw = folder / "once.h264", file = folder / "once.mpg";
    // With B pictures, the order in the file isn't the order in which they are shown, which
    // playing backwards has to sort out too.
    GraphPlayer::Sums sums = makeH264("-bf 2", raw);
    expectPicturesInBothDirections(raw, sums);
    // A raw stream has no times of its own, so ffmpeg makes them up from 25 pictures a second.
    // Nothing is encoded again, so the sums of the raw file hold for this one as well.
    testkit::makeWithFfmpeg("-fflags +genpts -r 25 -i " + testkit::quoted(raw) + " -c copy -f vob", file);
    expectPicturesInBothDirections(file, sums);
    expectPushedPictures(testkit::readFile(file), sums);
    const auto part = folder / "part.mpg";
    {
        GraphPlayer player;
        player.open(file);
        // Picture 50 is a key frame, as one comes every 25. The jump stands before the start of
        // the recording, so that the recording begins there.
        ASSERT_EQ(player.position.SetCurrentFrameNum(50), 1);
        ASSERT_EQ(player.graph.Get<CPlayRecording>().Start(part.c_str(), qzplay::RecordType::Stream, {}), 1);
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(player.graph.Get<CPlayRecording>().Stop(), 1);
    }
    // The part is decoded on its own here, away from the file that it came from. The headers of
    // that file stand before picture 0, far in front of the part, so the 50 sums fit only if the
    // recording has brought them along.
    EXPECT_EQ(testkit::pictureSums(part), GraphPlayer::Sums(sums.begin() + 50, sums.end()));

    const auto h265 = folder / "once.h265";
    testkit::makeWithFfmpeg(
        kPicture + std::string("-c:v libx265 -x265-params keyint=25:bframes=2:log-level=none"), h265);
    sums = testkit::pictureSums(h265);
    // In H.265 the type stands one bit higher. Types 32 to 34 are the parameter sets, so bytes
    // 0x40 to 0x45 are headers here, and types below 32, which are bytes below 64, are slices of
    // pictures.
    thin(
        h265, [](int code) { return code >> 1 >= 32 && code >> 1 <= 34; },
        [](int code) { return code < 64; });
    expectPicturesInBothDirections(h265, sums);

    const auto mpeg = folder / "once.m1v";
    testkit::makeWithFfmpeg(kPicture + std::string("-c:v mpeg1video -g 25"), mpeg);
    sums = testkit::pictureSums(mpeg);
    // MPEG-1 has whole bytes as codes, so nothing is masked: 0xB3 begins a sequence header and 0 a
    // picture.
    thin(
        mpeg, [](int code) { return code == 0xB3; }, [](int code) { return code == 0; });
    expectPicturesInBothDirections(mpeg, sums);
}

TEST_F(HeadersOncePlay, TheHeadersOfTheirPlaceCount) {
    const auto first = folder / "first.h264", second = folder / "second.h264", both = folder / "both.h264";
    // The two clips differ in their entropy coding, which the picture parameter set tells, so the
    // pictures of one can't be decoded with the headers of the other. The negated picture keeps
    // the sums of the two halves apart.
    GraphPlayer::Sums sums = makeH264("-bf 0 -coder ac", first);
    const GraphPlayer::Sums more = makeH264("-bf 0 -coder vlc -refs 1 -vf negate", second);
    Stream joined = testkit::readFile(first);
    const Stream rest = testkit::readFile(second);
    joined.insert(joined.end(), rest.begin(), rest.end());
    testkit::writeFile(both, joined);
    sums.insert(sums.end(), more.begin(), more.end());
    expectPicturesInBothDirections(both, sums);
    // Each target lies on the other side of picture 100 from the one before: 170, back to 60, on
    // to 130, back to 30. So the headers that were right for the last target are wrong for the
    // next.
    expectSeeksFindTheirPicture(both, sums, {170, 60, 130, 30});
    // These containers keep the first headers apart.
    for (const char* name : {"both.avi", "both.asf", "both.flv", "both.mpg", "both.mp4"}) {
        SCOPED_TRACE(name);
        testkit::makeWithFfmpeg("-fflags +genpts -r 25 -i " + testkit::quoted(both) + " -c copy",
                                folder / name);
        expectPicturesInBothDirections(folder / name, sums);
        expectSeeksFindTheirPicture(folder / name, sums, {170, 60, 130, 30});
    }
    // The first ones stand nowhere else: the only ones among the pictures are the new ones.
    const auto apart = folder / "both.mp4";
    Stream movie = testkit::readFile(apart);
    const auto pictures = Quzon::StreamParser::FindBox(movie, "mdat");
    // In an MP4 file each unit stands behind its length of four bytes, so its first byte is at `at
    // + 4`, and a unit of 20 bytes leads 24 bytes on. The walk ends at the first slice of a key
    // frame, so the headers of the second clip, further on, stay as they are.
    for (std::size_t at = static_cast<std::size_t>(pictures.data() - movie.data()); (movie[at + 4] & 31) != 5;
         at += 4 + Quzon::Infra::getBe<std::uint32_t>(&movie[at])) {
        const int type = movie[at + 4] & 31;
        // Just the type is overwritten, not the length. No byte moves, so the places in the file's
        // tables still hold.
        if (type == 7 || type == 8) movie[at + 4] = 12;  // bytes without a meaning
    }
    testkit::writeFile(apart, movie);
    expectSeeksFindTheirPicture(apart, sums, {170, 60, 130, 30});
}

// Their tables tell where pictures stand, so that nobody has read the one that brought them.
TEST_F(HeadersOncePlay, HeadersThatAnMp4FileBringsOnceHoldBehindASeek) {
    struct Case {
        const char *name, *first, *second;
        bool (*isHeader)(int code);
        bool (*isPicture)(int code);
    };
    const auto isH265Header = [](int code) { return code >> 1 >= 32 && code >> 1 <= 34; };
    // In MPEG-4 Visual, codes below 0x30 begin video objects and their layers, 0xB0 a sequence and
    // 0xB5 a visual object. 0xB6 begins a picture.
    const auto isVisualHeader = [](int code) { return code < 0x30 || code == 0xB0 || code == 0xB5; };
    for (const Case& c :
         {Case{"h265", "-c:v libx265 -x265-params keyint=25:bframes=0:log-level=none",
               "-vf negate -c:v libx265 -x265-params keyint=25:bframes=0:no-sao=1:ctu=16:log-level=none",
               isH265Header, [](int code) { return code < 64; }},
          Case{"m4v", "-c:v mpeg4 -g 1", "-vf negate -c:v mpeg4 -g 1 -mpeg_quant 1", isVisualHeader,
               [](int code) { return code == 0xB6; }}}) {
        SCOPED_TRACE(c.name);
        const auto raw = folder / c.name, both = folder / "both", file = folder / "both.mp4";
        Stream joined;
        GraphPlayer::Sums sums;
        for (const char* options : {c.first, c.second}) {
            // The files have no extension from which ffmpeg could tell the format, so it is named.
            testkit::makeWithFfmpeg(
                kPicture + std::string(options) + " -f " + (c.name == std::string("h265") ? "hevc" : "m4v"),
                raw);
            const GraphPlayer::Sums own = testkit::pictureSums(raw);
            sums.insert(sums.end(), own.begin(), own.end());
            // Each clip is thinned by itself. If the joined stream were thinned instead, the
            // headers of the second clip would go as well, since they stand behind a picture.
            thin(raw, c.isHeader, c.isPicture);
            const Stream part = testkit::readFile(raw);
            joined.insert(joined.end(), part.begin(), part.end());
        }
        testkit::writeFile(both, joined);
        testkit::makeWithFfmpeg("-fflags +genpts -r 25 -i " + testkit::quoted(both) + " -c copy", file);
        expectSeeksFindTheirPicture(file, sums, {170, 60, 130, 30});
        expectPicturesInBothDirections(file, sums);
    }
}

namespace {

using Quzon::StreamParser::Bytes;
using Quzon::StreamParser::FindBox;

void append(Stream& to, Bytes bytes) { to.insert(to.end(), bytes.begin(), bytes.end()); }

// Each value takes four bytes with the highest first, as the tables of MP4 files want it: {0, 2}
// gives seven zero bytes and a 2.
Stream numbers(std::initializer_list<std::uint32_t> values) {
    Stream bytes;
    for (const std::uint32_t value : values) {
        bytes.resize(bytes.size() + 4);
        Quzon::Infra::putBe(&bytes[bytes.size() - 4], value);
    }
    return bytes;
}

// A box is its length, a name of four letters and its content. The length counts its own four
// bytes and the name, so an empty box says 8. It is known when the parts are in, and until then a
// 0 keeps its place.
Stream box(std::string_view name, std::initializer_list<Bytes> parts) {
    Stream whole = numbers({0});
    whole.insert(whole.end(), name.begin(), name.end());
    for (const Bytes part : parts) append(whole, part);
    Quzon::Infra::putBe(whole.data(), static_cast<std::uint32_t>(whole.size()));
    return whole;
}

// One track with the pictures of two files, and what each of these says of its own.
Stream joinMovies(const Stream& first, const Stream& second) {
    const auto tablesOf = [](Bytes file) {
        for (const char* name : {"moov", "trak", "mdia", "minf", "stbl"}) file = FindBox(file, name);
        return file;
    };
    // What stands before the entries: version and number of entries in "stsd", and in "stsz" a
    // common length between these two. It is skipped because the joined tables get a beginning of
    // their own.
    constexpr std::size_t kBeforeEntries = 8, kBeforeLengths = 12;
    // The first pictures stand behind the 8 bytes with which "mdat" begins, as that box is the
    // first of the file.
    constexpr std::uint32_t kPictures = 100, kBegin = 8;
    Stream formats = numbers({0, 2}), lengths = numbers({0, 0, 2 * kPictures});
    for (const Stream* file : {&first, &second}) {
        append(formats, FindBox(tablesOf(*file), "stsd").subspan(kBeforeEntries));
        append(lengths, FindBox(tablesOf(*file), "stsz").subspan(kBeforeLengths));
    }
    const Bytes movie = FindBox(first, "moov"), track = FindBox(movie, "trak"),
                media = FindBox(track, "mdia"), pictures = FindBox(first, "mdat");
    const auto copy = [](Bytes boxes, const char* name) { return box(name, {FindBox(boxes, name)}); };
    // Key frames are counted from 1, so pictures 0, 25 and 50 are 1, 26 and 51. Each file is one
    // chunk of 100 pictures: chunk 1 names format 1, chunk 2 names format 2. The second chunk
    // begins where the pictures of the first file end.
    const Stream tables = box(
        "stbl",
        {box("stsd", {formats}), box("stsz", {lengths}), box("stts", {numbers({0, 1, 2 * kPictures, 512})}),
         box("stss", {numbers({0, 8, 1, 26, 51, 76, 101, 126, 151, 176})}),
         box("stsc", {numbers({0, 2, 1, kPictures, 1, 2, kPictures, 2})}),
         box("stco", {numbers({0, 2, kBegin, kBegin + static_cast<std::uint32_t>(pictures.size())})})});
    // This box has to come first and hold the pictures in this order, or the two places in "stco"
    // point elsewhere.
    Stream whole = box("mdat", {pictures, FindBox(second, "mdat")});
    append(
        whole,
        box("moov", {copy(movie, "mvhd"),
                     box("trak", {copy(track, "tkhd"), box("mdia", {copy(media, "mdhd"), copy(media, "hdlr"),
                                                                    box("minf", {tables})})})}));
    return whole;
}

}  // namespace

TEST_F(HeadersOncePlay, PicturesOfMp4FilesHaveTheHeadersThatTheyName) {
    const auto both = folder / "both.mp4";
    GraphPlayer::Sums sums;
    Stream movies[2];
    for (const int i : {0, 1}) {
        const auto raw = folder / "raw.h264", movie = folder / "movie.mp4";
        const GraphPlayer::Sums own =
            makeH264(i == 0 ? "-bf 0 -coder ac" : "-bf 0 -coder vlc -vf negate", raw);
        sums.insert(sums.end(), own.begin(), own.end());
        testkit::makeWithFfmpeg("-fflags +genpts -r 25 -i " + testkit::quoted(raw) + " -c copy", movie);
        // Read at once, since the second round writes to the same names.
        movies[i] = testkit::readFile(movie);
    }
    testkit::writeFile(both, joinMovies(movies[0], movies[1]));
    expectSeeksFindTheirPicture(both, sums, {170, 60, 130, 30});
    expectPicturesInBothDirections(both, sums);
}

// With the frames that belong before it. And where a recorder has lost some, the headers still hold.
TEST_F(HeadersOncePlay, PartsOfRecordsPlayAlone) {
    namespace Qzav = Quzon::Qzav;
    const Stream whole = testkit::withHeadersOnce(testkit::readFile(testkit::clip("plain.zav")));
    const auto source = folder / "source.zav", part = folder / "part.zav", holed = folder / "holed.zav";
    testkit::writeFile(source, whole);
    const GraphPlayer::Sums all = testkit::pictureSums(testkit::clip("plain.h264"));
    std::size_t second = 0;  // key frame
    Stream withGap;
    int pictures = 0;
    for (const auto frame : testkit::framesOf(whole)) {
        const bool isPicture = testkit::isPicture(frame);
        if (isPicture && pictures == 25) second = static_cast<std::size_t>(frame.data() - whole.data());
        // The count goes on for pictures alone, as the right side isn't reached for other frames.
        // Picture 24 is left out, everything else is kept.
        if (!isPicture || pictures++ != 24) withGap.insert(withGap.end(), frame.begin(), frame.end());
    }
    testkit::writeFile(holed, withGap);
    GraphPlayer::Sums sums = all;
    // The lost picture is the last one before key frame 25. No later picture is built on it, so
    // just its own sum is missing.
    sums.erase(sums.begin() + 24);
    expectPicturesInBothDirections(holed, sums);

    Stream cut = FindLeadIn(source.c_str(), static_cast<std::int64_t>(second), [] { return true; }).frames;
    ASSERT_FALSE(cut.empty());
    cut.insert(cut.end(), whole.begin() + static_cast<std::ptrdiff_t>(second), whole.end());
    testkit::writeFile(part, cut);
    // Pictures count from the cut now: target 60 is picture 85 of the whole record.
    sums.assign(all.begin() + 25, all.end());
    expectPicturesInBothDirections(part, sums);
    expectSeeksFindTheirPicture(part, sums, {0, 60, 3, 74});
    expectPushedPictures(cut, sums);
}

// "-c copy" leaves each unit behind its length, where these containers have start codes.
TEST_F(HeadersOncePlay, PicturesOfMp4FilesPlayInOtherContainers) {
    const auto phone = folder / "phone.mp4";
    testkit::makeWithFfmpeg(testkit::inputClip("tone.aac") + kPicture + "-c:v libx264 -bf 2 -g 25 -c:a copy",
                            phone);
    const GraphPlayer::Sums sums = testkit::pictureSums(phone);
    for (const char* name : {"copy.avi", "copy.asf"}) {
        SCOPED_TRACE(name);
        testkit::makeWithFfmpeg("-i " + testkit::quoted(phone) + " -c copy", folder / name);
        expectPicturesInBothDirections(folder / name, sums);
    }
}

TEST_F(HeadersOncePlay, JoinedTransportStreamsPlayToTheirEnd) {
    const auto first = folder / "first.ts", second = folder / "second.ts", both = folder / "both.ts";
    const std::string h264 = "-c:v libx264 -g 25 ";
    // The second stream has another program number and other packet ids, so behind the border its
    // pictures come under ids that the tables of the first one don't name.
    testkit::makeWithFfmpeg(kPicture + h264 + "-mpegts_service_id 1", first);
    testkit::makeWithFfmpeg(
        kPicture + h264 +
            "-vf negate -mpegts_service_id 7 -mpegts_start_pid 0x200 -mpegts_pmt_start_pid 0x300",
        second);
    GraphPlayer::Sums sums = testkit::pictureSums(first);
    const GraphPlayer::Sums more = testkit::pictureSums(second);
    sums.insert(sums.end(), more.begin(), more.end());
    Stream joined = testkit::readFile(first);
    const Stream rest = testkit::readFile(second);
    joined.insert(joined.end(), rest.begin(), rest.end());
    testkit::writeFile(both, joined);
    expectPicturesInBothDirections(both, sums);
}

// The index is at hand, and was not made by reading the file.
TEST_F(HeadersOncePlay, TheHeadersOfTheirPlaceCountWhereTheIndexComesFromElsewhere) {
    const auto both = folder / "both.zav";
    Stream record;
    GraphPlayer::Sums sums;
    for (const auto& [clip, video] : {std::pair{"plain.zav", "plain.h264"}, {"camera1.zav", "camera.h264"}}) {
        append(record, testkit::withHeadersOnce(testkit::readFile(testkit::clip(clip))));
        const GraphPlayer::Sums more = testkit::pictureSums(testkit::clip(video));
        sums.insert(sums.end(), more.begin(), more.end());
    }
    testkit::writeFile(both, record);
    expectSeeksFindTheirPicture(both, sums, {170, 60, 130, 30});
    Stream index;
    {
        GraphPlayer player;
        player.open(both);
        int length = 0;
        // Without a buffer the call tells the length, and the second call fills a buffer of that
        // size.
        ASSERT_EQ(player.index.GetRefValue(nullptr, &length), 1);
        index.resize(static_cast<std::size_t>(length));
        ASSERT_EQ(player.index.GetRefValue(index.data(), &length), 1);
    }
    GraphPlayer player;
    // The index has to be there before the file is opened, or the file would be read for it after
    // all.
    ASSERT_EQ(
        player.graph.Get<CFileStreamSource>().SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    player.open(both);
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    player.pause();
    for (const std::size_t target : {170, 60, 130, 30, 400, 99, 100}) {
        // What has been shown so far is thrown away, so that the wait is for a picture of this
        // jump. Play is paused, so exactly one may come, and one shown on the way would make the
        // comparison fail.
        player.take();
        ASSERT_EQ(player.position.SetCurrentFrameNum(static_cast<int>(target)), 1);
        ASSERT_TRUE(player.waitForPictures(1)) << target;
        EXPECT_EQ(player.take(), GraphPlayer::Sums{sums[target]}) << target;
    }
}
