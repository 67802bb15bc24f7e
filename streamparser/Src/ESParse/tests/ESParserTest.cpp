/*
 * Checks the video parsers through their common interface and then one by one. Recorded clips are
 * compared with what ffprobe tells of them, while headers with special values are written bit by
 * bit with UnitWriter. The parsers keep parameter sets and picture counts between calls, so within
 * a test the order of the calls matters, and several cases depend on a set that an earlier call
 * took in. Damaged input is checked merely for being survived.
 */
#include "streamparser/Src/ESParse/ESParser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>
#include <string>

#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/PictureDelay.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/tests/ReadAllHeaders.h"
#include "streamparser/Src/ESParse/tests/UnitWriter.h"
#include "testkit/Testkit.h"
#include "testkit/UntoldDelay.h"

using namespace Quzon::StreamParser;

namespace {

using Data = std::vector<std::uint8_t>;

Data startCode(const Data& unit) {
    Data out{0, 0, 0, 1};
    out.insert(out.end(), unit.begin(), unit.end());
    return out;
}
Data operator+(Data left, const Data& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

}  // namespace

TEST(ESParser, DescribesEveryFrameAsFfprobeDoes) {
    struct Case {
        const char* name;
        int encodeType, detected, interlace;
    };
    for (const Case& c :
         {Case{"plain.h264", VideoCodec::H264High, DetectedCodec::H264, ScanMode::Progressive},
          Case{"bframes.h264", VideoCodec::H264, DetectedCodec::H264, ScanMode::Progressive},
          Case{"interlaced.h264", VideoCodec::H264, DetectedCodec::H264, ScanMode::Interlaced},
          Case{"cropped.h264", VideoCodec::H264, DetectedCodec::H264, ScanMode::Progressive},
          Case{"plain.h265", VideoCodec::H265, DetectedCodec::H265, ScanMode::Progressive},
          Case{"bframes.h265", VideoCodec::H265, DetectedCodec::H265, ScanMode::Progressive},
          Case{"plain.m4v", VideoCodec::MPEG4, DetectedCodec::MPEG4, ScanMode::Progressive},
          Case{"plain.m2v", VideoCodec::MPEG2, DetectedCodec::MPEG2, ScanMode::Progressive}}) {
        SCOPED_TRACE(c.name);
        const Data clip = testkit::readFile(testkit::clip(c.name));
        const testkit::Probe probe = testkit::probe(c.name);
        EXPECT_EQ(DetectVideoCodec(clip), c.detected);
        const auto parser = CreateESParser(c.encodeType);
        ASSERT_TRUE(parser);
        for (const testkit::ProbedFrame& want : probe.frames) {
            const Bytes data = Bytes(clip).subspan(want.position, want.size);
            SP_FRAME_INFO frame;
            ASSERT_EQ(parser->ParseFrameInfo(data, frame), 0);
            EXPECT_EQ(frame.width, want.width);
            EXPECT_EQ(frame.height, want.height);
            // Rounds to the nearest whole rate: 30000 / 1001 becomes (30000 + 500) / 1001 = 30.
            EXPECT_EQ(frame.frameRate, (probe.rate + probe.per / 2) / probe.per);
            EXPECT_EQ(frame.interlace, c.interlace);
            EXPECT_EQ(frame.fieldFlags, 0);
            // Works as long as Key, Predicted and Bidirectional are 0, 1 and 2.
            EXPECT_EQ("IPB"[frame.subType], want.kind);
            EXPECT_EQ(parser->GetFrameType(data), frame.subType);
            EXPECT_TRUE(parser->HasPicture(data));
            EXPECT_TRUE(parser->IsFrameStart(data));
            // Three bytes can't hold a start code and a unit's header.
            EXPECT_FALSE(parser->HasPicture(data.first(3)));
        }
        const auto format = FindVideoFormat(c.encodeType, clip);
        ASSERT_TRUE(format);
        // Multiplied crosswise, so that equal rates match however their fractions are written: 50
        // / 2 and 25 / 1 give 50 * 1 and 2 * 25.
        EXPECT_EQ(format->rate * static_cast<unsigned>(probe.per),
                  format->per * static_cast<unsigned>(probe.rate));
    }
}

TEST(ESParser, SurvivesDamage) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    std::mt19937 random(5);
    for (const char* name :
         {"interlaced.h264", "bframes.h265", "plain.m4v", "plain.m2v", "picture.jpg", "tone.aac"}) {
        SCOPED_TRACE(name);
        const Data clip = testkit::readFile(testkit::clip(name));
        // Each length gets a copy of its own, so that a read past the end doesn't quietly land in
        // the rest of the clip.
        for (std::size_t length = 0; length < 300; ++length)
            readAllHeaders(Data(clip.begin(), clip.begin() + static_cast<std::ptrdiff_t>(length)));
        for (int round = 0; round < 2000; ++round) {
            Data damaged(clip.begin(), clip.begin() + 300);
            // Up to nine bytes are overwritten, about a third of them with 0, which makes false
            // start codes and long codes likelier. Nothing is compared: the test fails by a crash
            // or a hang.
            for (unsigned flips = random() % 10; flips > 0; --flips)
                damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random() % 3 ? random() : 0);
            readAllHeaders(damaged);
        }
    }
}

TEST(ESParser, ReadsTheSizeOfJpegPictures) {
    const Data picture = testkit::readFile(testkit::clip("picture.jpg"));
    const auto format = FindVideoFormat(VideoCodec::MJPEG, picture);
    ASSERT_TRUE(format);
    EXPECT_EQ(format->width, 350);
    EXPECT_EQ(format->height, 286);
    EXPECT_EQ(format->bitDepth, 8);
    // Without its first byte the picture lacks the marker that a JPEG begins with.
    EXPECT_FALSE(FindVideoFormat(VideoCodec::MJPEG, Bytes(picture).subspan(1)));
}

namespace {

// The values of a sequence parameter set that the tests vary. The defaults give 120 * 16 = 1920
// columns and, as rows count in pairs of fields, 34 * 32 = 1088 lines. A crop unit is then 4
// lines, so cropBottom 2 leaves 1080.
struct H264Set {
    std::uint32_t id = 0, chroma = 1, lumaDepth = 0, chromaDepth = 0;
    std::uint32_t columns = 120, rows = 34;
    bool frames = false, scalingLists = false;
    std::uint32_t cropBottom = 2;
};

// Writes the fields in the order of the standard. Those that depend on others, such as the extra
// bit for chroma 3, must appear exactly when the reader expects them, or all behind them shifts.
Data write(const H264Set& set) {
    UnitWriter out;
    out.bits(8, 0x67).bits(8, 100).bits(8, 0).bits(8, 41).ue(set.id);
    out.ue(set.chroma);
    if (set.chroma == 3) out.bits(1, 0);
    out.ue(set.lumaDepth).ue(set.chromaDepth).bits(1, 0).bits(1, set.scalingLists);
    if (set.scalingLists) {
        // A list starts from 8, so -8 brings the next value to 0, which ends the list after one
        // code.
        out.bits(1, 1).se(-8);  // the first list ends at once
        out.bits(1, 1);
        // The second list is written in full with 16 steps. The rest are marked as absent: 4:4:4
        // has 12 lists in all, other formats 8.
        for (int i = 0; i < 16; ++i) out.se(1);
        for (int i = 2; i < (set.chroma == 3 ? 12 : 8); ++i) out.bits(1, 0);
    }
    // The first 0 behind the id of the frame number's size means 4 bits, and the 4 means 4 + 4 = 8
    // bits for the display order. The slices written in the tests below use these widths and must
    // change along with them.
    out.ue(0).ue(0).ue(4).ue(1).bits(1, 0);
    out.ue(set.columns - 1).ue(set.rows - 1).bits(1, set.frames);
    if (!set.frames) out.bits(1, 1);
    out.bits(1, 1).bits(1, 1).ue(0).ue(0).ue(0).ue(set.cropBottom).bits(1, 0);
    return out.unit();
}

// Fits sets with frames left false, since only they have the field bit in their slices. The 32
// bits at the end give the parser something to read behind the fields that matter.
Data slice(int type, std::uint32_t first, std::uint32_t sliceType, std::uint32_t frameNumber, int structure) {
    UnitWriter out;
    out.bits(8, static_cast<std::uint32_t>(0x60 | type)).ue(first).ue(sliceType).ue(0).bits(4, frameNumber);
    out.bits(1, structure != PictureStructure::Frame);
    if (structure != PictureStructure::Frame) out.bits(1, structure == PictureStructure::BottomField);
    return out.bits(32, 0x12345678).unit();
}

}  // namespace

// ffprobe lists pictures in the order in which they are shown.
TEST(ESParser, TellsTheOrderOfDisplay) {
    struct Case {
        const char* name;
        int encodeType, reordered;
    };
    for (const Case& c :
         {Case{"plain.h264", VideoCodec::H264, 0}, Case{"bframes.h264", VideoCodec::H264, 2},
          Case{"opengroups.h264", VideoCodec::H264, 2}, Case{"bframes.h265", VideoCodec::H265, 2},
          Case{"bframes.m2v", VideoCodec::MPEG2, 1}, Case{"bframes.m4v", VideoCodec::MPEG4, 1}}) {
        SCOPED_TRACE(c.name);
        const Data clip = testkit::readFile(testkit::clip(c.name));
        const auto format = FindVideoFormat(c.encodeType, clip);
        ASSERT_TRUE(format);
        EXPECT_EQ(format->reordered, c.reordered);

        std::vector<std::pair<DisplayPlace, std::size_t>> shown;
        const auto parser = CreateESParser(c.encodeType);
        for (const testkit::ProbedFrame& frame : testkit::probe(c.name).frames) {
            // Each place counts on from the picture before, so the calls must follow the order of
            // the stream.
            const auto place = parser->GetDisplayPlace(Bytes(clip).subspan(frame.position, frame.size));
            ASSERT_TRUE(place);
            shown.emplace_back(*place, frame.position);
        }
        // Sorting by place alone must yield the order that ffprobe tells. Two pictures with equal
        // places could come out either way round.
        std::ranges::sort(shown, [](const auto& a, const auto& b) { return a.first.IsBefore(b.first); });
        std::vector<std::size_t> positions;
        for (const auto& [place, position] : shown) positions.push_back(position);
        EXPECT_EQ(positions, testkit::displayOrder(c.name));
    }
}

TEST(PictureDelay, IsToldByTheFirstPicturesWhereNoHeaderDoes) {
    // The number is how many pictures are held back. It can be less than the header claims:
    // bframes.h264 tells 2 there, but its pictures show a need for 1.
    for (const auto& [name, held] :
         {std::pair{"plain.h264", 0}, {"bframes.h264", 1}, {"opengroups.h264", 2}}) {
        const Data untold = testkit::withoutDelay(testkit::readFile(testkit::clip(name)));
        // -1 means that the header doesn't tell, which makes sure that the delay below comes from
        // the pictures.
        ASSERT_EQ(FindVideoFormat(VideoCodec::H264, untold)->reordered, -1);
        CPictureDelay delay;
        std::size_t needed = 0;
        for (const testkit::ProbedFrame& frame : testkit::probe(name).frames) {
            // Asked before counting, so needed is the number of pictures it took to become
            // certain.
            if (delay.IsCertain()) break;
            ++needed;
            SP_FRAME_INFO picture;
            picture.type = FrameType::Video;
            picture.encodeType = VideoCodec::H264;
            // The positions were probed in the clip as recorded, so taking out the delay must not
            // move any frame.
            picture.payload = &untold[frame.position];
            picture.payloadLength = static_cast<int>(frame.size);
            delay.Add(picture);
        }
        EXPECT_EQ(delay.Count(), held) << name;
        EXPECT_LT(needed, 20U);
    }
}

TEST(ESParser, TellsCodecsByTheirFirstUnit) {
    // 0x40 and 0x44 are the H.265 types 32 and 34, both parameter sets, as the type lies above the
    // lowest bit. 0x45 differs from 0x44 in just that bit, which belongs to the layer number, and
    // must not be taken for H.265.
    for (const auto& [header, codec] : {std::pair{0x67, DetectedCodec::H264},
                                        {0x21, DetectedCodec::H264},
                                        {0x40, DetectedCodec::H265},
                                        {0x44, DetectedCodec::H265},
                                        {0x45, DetectedCodec::None},
                                        {0x65, DetectedCodec::None}})
        EXPECT_EQ(DetectVideoCodec(startCode({static_cast<std::uint8_t>(header), 0, 0})), codec) << header;
    // A slice of SVAC begins like an H.265 parameter set.
    EXPECT_EQ(DetectVideoCodec(startCode({0x44, 0x80, 0})), DetectedCodec::None);
}

TEST(H264ESParser, ReadsParameterSets) {
    struct Case {
        const char* name;
        H264Set set;
        bool good;
        int width, height;
    };
    // In 4:4:4 a crop unit is 2 lines for fields, so 1088 - 2 * 2 leaves 1084. A cropBottom of 272
    // takes 272 * 4 = 1088 lines, the whole picture. Each bad case changes one thing, so that no
    // other check can refuse it first.
    for (const Case& c :
         {Case{"1080 lines coded as 1088", {}, true, 1920, 1080},
          Case{"scaling lists", {.scalingLists = true}, true, 1920, 1080},
          Case{"4:4:4 crops single lines", {.chroma = 3, .scalingLists = true}, true, 1920, 1084},
          Case{"id out of range", {.id = 32}, false, 0, 0},
          Case{"unequal bit depths", {.lumaDepth = 2}, false, 0, 0},
          Case{"bit depth out of range", {.lumaDepth = 7, .chromaDepth = 7}, false, 0, 0},
          Case{"no picture left by cropping", {.cropBottom = 272}, false, 0, 0},
          Case{"size out of range", {.columns = 1 << 30}, false, 0, 0}}) {
        SCOPED_TRACE(c.name);
        const H264SpsResult result = ReadH264Sps(write(c.set));
        // A fault is a text, and null means success. The text is printed if a set is refused
        // against expectation.
        EXPECT_EQ(result.fault == nullptr, c.good) << (result.fault ? result.fault : "");
        if (!c.good) continue;
        EXPECT_EQ(result.sps.format.width, c.width);
        EXPECT_EQ(result.sps.format.height, c.height);
        EXPECT_TRUE(result.sps.format.interlaced);
    }
}

TEST(H264ESParser, JoinsTheFieldsOfAFrame) {
    CH264ESParser parser;
    // The key frame brings the parameter set that later calls on this parser rely on: the slice in
    // second can't be told for a field without it.
    const Data key = startCode(write({})) + startCode(slice(5, 0, 7, 0, PictureStructure::TopField));
    const Data second = startCode(slice(1, 0, 5, 0, PictureStructure::BottomField));
    SP_FRAME_INFO frame;
    EXPECT_EQ(parser.GetPictureStructure(key), PictureStructure::TopField);
    ASSERT_EQ(parser.ParseFrameInfo(key, frame), 0);
    EXPECT_EQ(frame.fieldFlags, 1);
    // Flag 1 is the top field and 2 the bottom one, so both together give 3. The frame stays a key
    // frame though its second field is a P slice.
    ASSERT_EQ(parser.ParseFrameInfo(key + second, frame), 0);
    EXPECT_EQ(frame.fieldFlags, 3);
    EXPECT_EQ(frame.subType, VideoSubType::Key);
    // Alone, the second field must give 2: flags and type come from this call's data and not from
    // the frame before.
    ASSERT_EQ(parser.ParseFrameInfo(second, frame), 0);
    EXPECT_EQ(frame.fieldFlags, 2);
    EXPECT_EQ(frame.subType, VideoSubType::Predicted);
    EXPECT_TRUE(parser.IsFrameStart(second));
    // This slice begins at macroblock 60, so it continues a picture.
    EXPECT_FALSE(parser.IsFrameStart(startCode(slice(1, 60, 5, 0, PictureStructure::BottomField))));
}

// What a key frame says of its place, and those behind it.
TEST(H264ESParser, CountsFromEachKeyFrame) {
    using Orders = std::vector<std::uint32_t>;  // of a key frame, and up to the next one
    using Places = std::vector<std::int64_t>;
    // Counts within a group, measured from its key frame and listed in coding order. With B
    // pictures the second one coded is the last one shown.
    const Places inOrder{0, 2, 4, 6}, withB{0, 6, 2, 4};
    struct Case {
        const char* name;
        std::vector<Orders> groups;
        Places places;  // in each of them
    };
    // Beyond its bits, the key frame 254 is followed by 4, which stands for 260 and gives 260 -
    // 254 = 6. In the damaged case the key frame's number doesn't fit those behind it: after 254,
    // the 6 must still give 6 and not 8.
    for (const Case& c :
         {Case{"begins anew", {{0, 2, 4, 6}, {0, 2, 4, 6}}, inOrder},
          Case{"counts on", {{0, 2, 4, 6}, {8, 10, 12, 14}, {16, 18, 20, 22}}, inOrder},
          Case{"counts on, with B pictures", {{0, 6, 2, 4}, {8, 14, 10, 12}}, withB},
          Case{"counts on beyond its bits", {{248, 254, 250, 252}, {254, 4, 0, 2}, {6, 12, 8, 10}}, withB},
          Case{"number damaged", {{0, 6, 2, 4}, {64, 6, 2, 4}, {128, 6, 2, 4}, {254, 6, 2, 4}}, withB}}) {
        SCOPED_TRACE(c.name);
        CH264ESParser parser;
        std::int64_t sequence = 0;
        // Put in front of the first picture alone. For the others the parser must remember it, as
        // data is emptied after each one.
        Data data = startCode(write({.frames = true}));
        for (const Orders& group : c.groups) {
            ++sequence;
            for (std::size_t i = 0; i < group.size(); ++i) {
                UnitWriter slice;
                slice.bits(8, i == 0 ? 0x65 : 0x61).ue(0).ue(i == 0 ? 7 : 5).ue(0).bits(4, 0);
                // A key slice has one more number ahead of its display order.
                if (i == 0) slice.ue(0);
                data = data + startCode(slice.bits(8, group[i]).bits(32, 0x12345678).unit());
                const auto place = parser.GetDisplayPlace(data);
                ASSERT_TRUE(place);
                // Each key frame opens a new sequence, even where its number simply counts on.
                EXPECT_EQ(place->sequence, sequence);
                EXPECT_EQ(place->count, c.places[i]) << group[0] << ", picture " << i;
                data.clear();
            }
        }
    }
}

// Graphics processors write all between two key frames in B slices.
TEST(H265ESParser, TellsBPicturesByTheOrderOfDisplay) {
    // The values are the codes that a slice header uses for its type.
    enum : std::uint32_t { B, P };
    struct Picture {
        std::uint32_t order, slices;
        int subType;
    };
    const Data clip = testkit::readFile(testkit::clip("plain.h265"));
    CH265ESParser parser;
    SP_FRAME_INFO frame;
    // Supplies the parameter sets for the slices below, and a key picture from which their order
    // counts.
    ASSERT_EQ(parser.ParseFrameInfo(clip, frame), 0);
    EXPECT_EQ(frame.subType, VideoSubType::Key);
    // A B slice counts as Predicted if its picture is shown later than those so far: 5 follows 1,
    // but 3 lies before 5 and is a true B picture. The order has 8 bits, so the 2 after 240 means
    // 258 and is later again. P slices are Predicted wherever they stand.
    for (const Picture& picture :
         {Picture{1, B, VideoSubType::Predicted}, Picture{5, B, VideoSubType::Predicted},
          Picture{3, B, VideoSubType::Bidirectional}, Picture{4, P, VideoSubType::Predicted},
          Picture{6, P, VideoSubType::Predicted}, Picture{120, B, VideoSubType::Predicted},
          Picture{240, B, VideoSubType::Predicted}, Picture{2, B, VideoSubType::Predicted}}) {
        UnitWriter slice;
        slice.bits(16, 0x0201)
            .bits(1, 1)
            .ue(0)
            .ue(picture.slices)
            .bits(8, picture.order)
            .bits(32, 0x12345678);
        const Data unit = startCode(slice.unit());
        // Asked first on purpose of the check: had this call moved the parser's state on,
        // ParseFrameInfo would find the same order number no longer new and answer differently.
        EXPECT_EQ(parser.GetFrameType(unit), picture.subType) << picture.order;
        ASSERT_EQ(parser.ParseFrameInfo(unit, frame), 0);
        EXPECT_EQ(frame.subType, picture.subType) << picture.order;
    }
    // A key picture must be told as one even after higher order numbers.
    ASSERT_EQ(parser.ParseFrameInfo(clip, frame), 0);
    EXPECT_EQ(frame.subType, VideoSubType::Key);
}

// Where a B picture is packed into the frame before it, an empty one keeps its place.
TEST(MPEG4ESParser, TellsPicturesByTheirHeaders) {
    CMPEG4ESParser parser;
    SP_FRAME_INFO frame;
    const Data clip = testkit::readFile(testkit::clip("plain.m4v"));
    ASSERT_EQ(parser.ParseFrameInfo(clip, frame), 0);
    const auto layer = [&] {
        // NextUnit moves unit to the next header and returns false at the end, where the empty
        // result below makes the assertion fail.
        for (Bytes unit = clip; NextUnit(unit);)
            if (unit[0] >= Mpeg4Code::FirstLayer && unit[0] <= Mpeg4Code::LastLayer)
                return ReadMpeg4Layer(unit);
        return std::optional<Mpeg4Layer>();
    }();
    ASSERT_TRUE(layer);
    // The clock field is as wide as its largest value needs, and at least one bit: 25 ticks need
    // bit_width(24) = 5. A wrong width would shift isCoded.
    const int ticks = std::max(1, static_cast<int>(std::bit_width(layer->ticks - 1)));
    const auto picture = [&](std::uint32_t kind, std::uint32_t isCoded) {
        UnitWriter writer;
        writer.bits(8, Mpeg4Code::Picture)
            .bits(2, kind)
            .bits(2, 1)
            .bits(ticks, 0)
            .bits(1, 1)
            .bits(1, isCoded);
        // Written plain, as MPEG-4 has no emulation-prevention bytes.
        return startCode(writer.bits(16, 0x7FFF).plain());
    };
    EXPECT_EQ(parser.GetFrameType(picture(0, 1)), int{VideoSubType::Key});
    // A picture that isn't coded repeats the one before, so it is no key picture even if its kind
    // says so.
    EXPECT_EQ(parser.GetFrameType(picture(0, 0)), int{VideoSubType::Predicted});
    // Objects of the simple kind are shown as they come, whatever their clock says.
    for (int place = 0; place < 3; ++place) {
        // Every picture written here has clock 0, so places that rise by one can come only from
        // the order of arrival.
        const auto found = parser.GetDisplayPlace(place == 0 ? clip + picture(0, 1) : picture(1, 1));
        ASSERT_TRUE(found);
        EXPECT_EQ(found->count, place);
    }
    EXPECT_FALSE(HasMpeg4BPicture(picture(1, 1) + picture(1, 0)));
    EXPECT_TRUE(HasMpeg4BPicture(picture(1, 1) + picture(2, 1)));
}

TEST(MPEG4ESParser, TellsWhichPackedPicturesWait) {
    const auto picture = [](std::uint8_t kind, std::size_t length) {
        // The filler has no zeros, so the start code copied to the front is the only one. The kind
        // takes the top two bits behind it: 1 becomes 0x40 and 2 becomes 0x80.
        Data bytes(length, 0x55);
        std::ranges::copy(Data{0, 0, 1, Mpeg4Code::Picture, static_cast<std::uint8_t>(kind << 6)},
                          bytes.begin());
        return bytes;
    };
    const Data p = picture(1, 50), b = picture(2, 30), smallB = picture(2, 12), standIn = picture(1, 7);
    struct Case {
        const char* name;
        Data frame;
        bool waits;
        std::size_t own;
    };
    for (const Case& c :
         {Case{"alone", p, false, 50}, Case{"packed", p + b, false, 50},
          Case{"packed, of a still film", p + smallB, false, 50},
          Case{"nothing behind it", p + standIn, false, 57}, Case{"not packed", b, false, 30},
          Case{"second of a row", b, true, 0}, Case{"the same of a still film", smallB, true, 0},
          Case{"end of the row", standIn, true, 0}, Case{"left empty", {}, true, 0},
          Case{"end missing", p, true, 50}, Case{"end missing before the next row", p + b, true, 50}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(FindPackedPicture(c.frame, c.waits), c.own);
    }
    EXPECT_TRUE(IsMpeg4StandIn(standIn));
    EXPECT_FALSE(IsMpeg4StandIn(smallB));
}
