// The formats of other recorders: real frames in streams that are put together byte by byte.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <set>
#include <string>

#include "infra/Utils/PackedTime.h"
#include "streampackage/Src/asfpacket/AsfPacket.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorPieces.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using VendorStreams::Piece;
using VendorStreams::Stream;

namespace {

// Gives 0 when no format is recognised, so 0 must not be the number of a format.
int typeOf(Bytes data, bool ended = false, bool isLive = false) {
    const Format* format = DetectFormat(data, ended, isLive);
    return format ? format->type : 0;
}

// The parameter sets and slices of a picture, however their start codes are written.
std::vector<Stream> unitsOf(Bytes picture) {
    // TakeUnit shortens the picture with each call, and an empty unit ends the loop. The low five
    // bits of a unit's first byte are its type in H.264. SEI units are left out, so streams that
    // add or drop them still compare equal.
    std::vector<Stream> units;
    for (Bytes unit = TakeUnit(picture); !unit.empty(); unit = TakeUnit(picture))
        if ((unit[0] & 0x1F) != H264Unit::Sei) units.emplace_back(unit.begin(), unit.end());
    return units;
}

// Rewritten formats are compared unit by unit, since their start codes may differ. For sound only
// the end is compared: of 84 bytes against a piece of 80, the first 4 are skipped. A payload that
// is too short is taken whole and then fails on its length. Failures here don't stop the caller.
void expectSamePayload(const VendorStreams::Format& format, const Stream& payload, const Piece& piece) {
    if (format.isRewritten)
        EXPECT_EQ(unitsOf(payload), unitsOf(piece.bytes));
    else if (piece.type == FrameType::Audio)  // some want the header with it
        EXPECT_TRUE(std::ranges::equal(Bytes(payload).last(std::min(payload.size(), piece.bytes.size())),
                                       piece.bytes));
    else
        EXPECT_EQ(payload, piece.bytes);
}

// Asks the format for a stream parser on each call, so no state passes from one run to the next.
// The type must be known and have a stream. The default piece of 0 is the reference that runs with
// real piece sizes are compared with.
std::vector<SeenFrame> framesOf(int type, const Stream& stream, std::size_t piece = 0) {
    return parseInPieces(*FindFormat(type)->stream(), stream, piece);
}

}  // namespace

TEST(VendorStreams, EveryFrameComesOutAsItWentIn) {
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        SCOPED_TRACE(format.name);
        const auto pieces = VendorStreams::piecesFor(format);
        const Stream stream = format.build(pieces);
        EXPECT_EQ(typeOf(stream), format.type);
        // Of formats without streams only the detection is checked here. Their frames are compared
        // in the test with files.
        if (!format.hasStreams) continue;
        const auto frames = framesOf(format.type, stream);
        // Must stop on a mismatch, because the loop uses one index for both lists.
        ASSERT_EQ(frames.size(), pieces.size());
        for (std::size_t i = 0; i < frames.size(); ++i) {
            const SP_FRAME_INFO& frame = frames[i].info;
            ASSERT_EQ(std::tuple(frame.type, frame.status, isKeyFrame(frame)),
                      std::tuple(pieces[i].type, 0, pieces[i].isKey))
                << i;
            expectSamePayload(format, frames[i].payload, pieces[i]);
            // The helper's checks only record failures, so this ends the test at the first wrong
            // frame instead of repeating the message for all that follow.
            ASSERT_FALSE(::testing::Test::HasFailure()) << i;
            if (frame.type == FrameType::Video) {
                // Some formats carry frames that report another type than the stream around them.
                // For those frameType is set, and 0 means that both are the same.
                EXPECT_EQ(frame.streamType, format.frameType ? format.frameType : format.type);
            }
            if (frame.type == FrameType::Video) {
                EXPECT_EQ(std::tuple(frame.width, frame.height, frame.frameRate), std::tuple(320, 240, 25));
                EXPECT_EQ(isH264(frame.encodeType), std::string_view(format.clip) == "plain.h264");
            }
        }
        // One byte at a time cuts every header at every place. The frames must be equal in all
        // they tell, not only in number.
        for (const std::size_t piece : {1, 7, 4096})
            EXPECT_TRUE(framesOf(format.type, stream, piece) == frames) << "in pieces of " << piece;
    }
}

TEST(VendorStreams, FilesGiveTheSameFrames) {
    const testkit::TempFolder folder;
    const auto path = folder / "record";
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        if (!format.hasFiles) continue;
        SCOPED_TRACE(format.name);
        const auto pieces = VendorStreams::piecesFor(format);
        const Stream stream = format.build(pieces);
        testkit::writeFile(path, stream);
        const auto frames = indexedFrames(path);
        // With a stream parser at hand, both ways must agree in everything. Otherwise the pieces
        // are the only measure, and just their payloads are compared.
        if (format.hasStreams) {
            EXPECT_TRUE(frames == framesOf(format.type, stream));
            continue;
        }
        ASSERT_EQ(frames.size(), pieces.size());
        for (std::size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].payload, pieces[i].bytes);
    }
}

TEST(VendorStreams, AreKnownFromTheMiddleAndTakeNothingElse) {
    std::set<int> types;
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        SCOPED_TRACE(format.name);
        types.insert(format.type);
        const Stream stream = format.build(VendorStreams::piecesFor(format));
        if (format.isKnownInside) {
            // Skips the first 1000 bytes, so the format must be told without the beginning of the
            // stream.
            EXPECT_EQ(typeOf(Bytes(stream).subspan(1000)), format.type);
            constexpr std::size_t kPlaces = 10;
            for (std::size_t place = 0; place < kPlaces; ++place) {
                // The places lie in the first half: with 100,000 bytes the last is 50,000 * 9 / 10
                // = 45,000, so more than half of the stream is left to judge by.
                const Bytes joined = Bytes(stream).subspan(stream.size() / 2 * place / kPlaces);
                // A live stream that may still go on must get the same answer as the same bytes
                // when nothing more will come.
                EXPECT_EQ(typeOf(joined, false, true), typeOf(joined, true)) << "joined at place " << place;
            }
        }
        // However little came first, the answer was the same or none.
        for (std::size_t size = 1; size < stream.size(); size += 1 + size / 4) {
            const int early = typeOf(Bytes(stream).first(size));
            EXPECT_TRUE(early == 0 || early == format.type) << size << " bytes show format " << early;
        }
    }
    // Runs after the loop above, which has collected the types that must not be found in these
    // clips. Other types, or none, are fine.
    for (const auto& file : std::filesystem::directory_iterator(testkit::clip(""))) {
        if (file.path().extension() == ".probe") continue;
        const Stream data = testkit::readFile(file.path());
        constexpr std::size_t kPlaces = 50, kEnough = 30'000;
        for (std::size_t i = 0; i <= kPlaces; ++i) {
            // Dividing by 51 keeps the last place in front of the end: in a clip of 51,000 bytes
            // the places are 0, 1000 and so on up to 50,000.
            const Bytes rest = Bytes(data).subspan(data.size() * i / (kPlaces + 1));
            const int type = typeOf(rest.first(std::min(rest.size(), kEnough)), true);
            EXPECT_FALSE(types.contains(type)) << file.path() << ", place " << i << ": format " << type;
        }
    }
}

TEST(VendorStreams, DamageCostsOnlyWhatItHits) {
    std::minstd_rand random(7);
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        if (!format.hasStreams) continue;
        SCOPED_TRACE(format.name);
        auto pieces = VendorStreams::piecesFor(format);
        // Expects at least 30 pieces. With fewer, this would add empty ones instead of cutting the
        // list.
        pieces.resize(30);
        const Stream stream = format.build(pieces);
        const std::size_t whole = framesOf(format.type, stream).size();
        for (int round = 0; round < 60; ++round) {
            // A fresh copy for each round, so that damage doesn't add up.
            Stream damaged = stream;
            // The first headers byte by byte, with what is least and most; then anything.
            const std::size_t at = round < 40 ? round : random() % stream.size();
            // Rounds 0 to 3 write 0, 0xFF, 1 and 0xFF, and so on in fours.
            damaged[at] = static_cast<std::uint8_t>(round % 2 ? 0xFF : round % 4 ? 1 : 0);
            // Every tenth round also cuts the stream, perhaps down to nothing. This has to come
            // after the write, whose place may lie behind the new end.
            if (round % 10 == 9) damaged.resize(random() % stream.size());
            const auto frames = framesOf(format.type, damaged);
            // Damage must be judged by the bytes alone, not by where an input happened to end.
            EXPECT_TRUE(framesOf(format.type, damaged, 1 + random() % 5000) == frames) << "round " << round;
            if (round % 10 != 9 && format.isKnownInside) {
                // One wrong byte may cost three frames at most. Added on the left because the
                // sizes are unsigned and a difference could wrap around. Frames that report damage
                // count, too.
                EXPECT_GE(frames.size() + 3, whole) << "round " << round;
            }
        }
    }
}

TEST(VendorStreams, DamageComesOutAlikeHoweverTheInputIsCut) {
    // Puts the damage behind a good stream, so that the parser is in step when it gets there. The
    // type must be one that has a builder, as the search is not checked.
    const auto with = [](int type, const Stream& damage) {
        const auto format = std::ranges::find(VendorStreams::all(), type, &VendorStreams::Format::type);
        Stream stream = format->build(VendorStreams::piecesFor(*format));
        stream.insert(stream.end(), damage.begin(), damage.end());
        return stream;
    };
    // Start codes that are closer than a header is long.
    const Stream close = with(StreamType::DongYang,
                              {0xFF, 0xFF, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0xC1, 0x56, 0x56, 0x56});
    // An index whose second frame is too long to be one, and the next index.
    Stream tooLong =
        with(StreamType::Star, {'F', 'G', 'G', 'F', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0});
    // Adds two index entries of 20 bytes, matching the count of 2 above. Numbers have their low
    // byte first: 64, 1 is 320. So the first length is 4, and the second, with 0xFF on top, is
    // 4,278,190,084.
    for (const std::uint8_t length : {0, 0xFF})
        tooLong.insert(tooLong.end(),
                       {4, 0, 0, length, 0, 0, 0, 0, 'X', '2', '6', '4', 0, 0, 64, 1, 240, 0, 2, 0});
    // The first four bytes fill the frame of length 4, and nine more stand where the second should
    // be. The next index breaks off after six bytes, so the parser must also cope with a mark
    // whose rest hasn't come.
    tooLong.insert(tooLong.end(), {0, 0, 1, 0x41, 1, 2, 3, 4, 5, 6, 7, 8, 9, 'F', 'G', 'G', 'F', 0, 0});
    // All pieces are shorter than an index entry, so each entry arrives in parts.
    for (const auto& [type, stream] : {std::pair{StreamType::DongYang, close}, {StreamType::Star, tooLong}})
        for (const std::size_t piece : {1, 2, 7, 16})
            EXPECT_TRUE(framesOf(type, stream, piece) == framesOf(type, stream))
                << type << " in pieces of " << piece;
}

// However wrong an index or a length is, there is an end, and no more comes out than went in.
TEST(VendorStreams, DamagedFilesGiveWhatIsThere) {
    const testkit::TempFolder folder;
    const auto path = folder / "record";
    std::minstd_rand random(3);
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        if (!format.hasFiles) continue;
        SCOPED_TRACE(format.name);
        const auto pieces = VendorStreams::piecesFor(format, 30);
        const Stream stream = format.build(pieces);
        for (int round = 0; round < 20; ++round) {
            Stream damaged = stream;
            // Three bytes are hit in each round: among the first 400 in odd rounds, where the
            // headers of a file begin, and anywhere in even ones. The stream must be longer than
            // 400 bytes.
            for (int i = 0; i < 3; ++i)
                damaged[random() % (round % 2 ? 400 : stream.size())] =
                    static_cast<std::uint8_t>(round % 3 == 0 ? 0xFF : random());
            // Rounds 4, 9, 14 and 19 also lose their end, so places that an index names may lie
            // behind the end of the file.
            if (round % 5 == 4) damaged.resize(random() % stream.size());
            testkit::writeFile(path, damaged);
            // Allows two frames for each piece, so 60 for 30. What they contain is not checked.
            EXPECT_LE(indexedFrames(path).size(), 2 * pieces.size()) << round;
        }
    }
}

// Those that callers know by their numbers.
TEST(VendorStreams, EveryFormatHasItsStream) {
    // These types can be read from files as well as from streams, while the second set has streams
    // only. A type belongs in just one of them.
    const std::set<int> files = {129, 130, 131, 132, 133, 134, 137, 138,
                                 139, 140, 142, 143, 144, 146, 148, 150};
    const std::set<int> streams = {135, 147, 149, 152, 153, 154, 157, 158};
    std::set<int> built;
    for (const VendorStreams::Format& format : VendorStreams::all()) built.insert(format.type);
    std::set<int> wanted = files;
    wanted.insert(streams.begin(), streams.end());
    // Fails in both directions: for a type that has no builder, and for a builder whose type is
    // not listed above. Several builders may share a type.
    EXPECT_EQ(built, wanted);
    for (const int type : wanted) {
        const Format* const format = FindFormat(type);
        ASSERT_TRUE(format) << type;
        // Holds for all types, even those whose builder says that it has no streams to compare.
        EXPECT_TRUE(format->stream) << type;
        EXPECT_EQ(format->file != nullptr, files.contains(type)) << type;
    }
}

namespace {

// The smallest key picture: a start code and a unit whose first byte, 0x67, gives type 7 (0x67 &
// 0x1F), a sequence parameter set. It is 8 bytes long.
const Piece kKey{FrameType::Video, true, {0, 0, 0, 1, 0x67, 1, 2, 3}};
const Piece kSound{FrameType::Audio, false, Stream(80)};

// The name must match a builder exactly. The result of the search is used unchecked, so a
// misspelled name is undefined behaviour, not a failed test.
Stream build(std::string_view name, const std::vector<Piece>& pieces) {
    return std::ranges::find(VendorStreams::all(), name, &VendorStreams::Format::name)->build(pieces);
}

}  // namespace

TEST(VendorStreams, HeadersTellDatesAndNumbers) {
    Stream dali = build("Dali, H.264", {kKey});
    // The header counts time in steps of ten: the 7 written here comes out as a time stamp of 70.
    dali[7 + 15] = 7;
    const SP_FRAME_INFO dated = framesOf(StreamType::Dali, dali).at(0).info;
    EXPECT_EQ(dated.timeStamp, 70u);
    EXPECT_EQ(Quzon::Infra::toSystemSeconds(dated.time), 1'700'000'000);

    // Sound and video are counted apart: the second sound gets 2, but the picture after it starts
    // again at 1.
    const auto numbered = framesOf(StreamType::HengYi, build("HengYi", {kSound, kSound, kKey}));
    ASSERT_EQ(numbered.size(), 3u);
    EXPECT_EQ(std::tuple(numbered[0].info.number, numbered[1].info.number, numbered[2].info.number),
              std::tuple(1, 2, 1));

    Stream pu8000 = build("Pu8000", {kKey, kSound});
    // Spoils the first frame's header. It must come out as damaged, and the sound behind it must
    // still be found whole.
    pu8000[4] = 0;
    const auto stepped = framesOf(StreamType::Pu8000, pu8000);
    EXPECT_EQ(std::tuple(stepped.at(0).info.status, stepped[0].info.frameLength),
              std::tuple(int{FrameStatus::Damaged}, 8));
    EXPECT_EQ(stepped.back().payload, kSound.bytes);

    Stream liyuan = build("Liyuan, MPEG-4", {kKey});
    // The rate must stay 25 whatever this byte says, so 60 is not passed on.
    liyuan[9] = 60;
    EXPECT_EQ(framesOf(StreamType::Liyuan, liyuan).at(0).info.frameRate, 25);

    // The expected values are those of 1,700,000,000 seconds since 1970, which is 22:13:20 on 14
    // November 2023 in UTC.
    const SP_FRAME_INFO described = framesOf(StreamType::HBV30, build("HB V3.0", {kKey})).at(0).info;
    EXPECT_EQ(std::tuple(described.time.year, described.time.day, described.time.hour),
              std::tuple(2023, 14, 22));
}

// What sound is called there nobody knows.
TEST(VendorStreams, AreKnownWhenTheyBeginWithSound) {
    Stream star = build("Star", {kSound, kKey});
    // The index begins with 20 bytes, and the name stands 8 bytes into an entry: 20 + 8 = 28 is
    // the name of the first frame, the sound.
    constexpr std::size_t kTag = 28;
    // With this name blank, the picture's entry behind it has to be enough to tell the format.
    std::fill_n(&star[kTag], 4, std::uint8_t{0});
    EXPECT_EQ(typeOf(star), StreamType::Star);
}

// The lengths of frames stand before the first of them, so that all behind the hole are cut wrongly.
TEST(VendorStreams, LostBytesCostNoMoreThanTheirGroup) {
    const std::vector<Piece> group = VendorStreams::piecesFor({.name = "", .type = 0, .build = nullptr}, 30);
    Stream stream = build("Star", group);
    // Copied before the hole is made, since this is the intact stream that follows the damaged
    // one.
    const Stream next = stream;
    const auto hole = stream.begin() + static_cast<std::ptrdiff_t>(stream.size() / 2);
    stream.erase(hole, hole + 500);
    stream.insert(stream.end(), next.begin(), next.end());
    auto frames = framesOf(StreamType::Star, stream);
    // Must stop here when there are too few frames, because the next line steps back from the end
    // by that many.
    ASSERT_GE(frames.size(), group.size());
    // Keeps the last 30 frames, which are those of the intact copy. What became of the damaged
    // half is left open.
    frames.erase(frames.begin(), frames.end() - std::ssize(group));
    for (std::size_t i = 0; i < group.size(); ++i) EXPECT_TRUE(frames[i].payload == group[i].bytes) << i;
}

// Nothing can be read of this one before a marked frame has told what is inside.
TEST(VendorStreams, WrappedStreamsWaitForTheirHeader) {
    const std::vector<Piece> pieces = VendorStreams::piecesFor({.name = "", .type = 0, .build = nullptr}, 30);
    const Stream stream = build("SSAV, Hik private", pieces);
    constexpr std::ptrdiff_t kFrame = 5025;
    // Takes the bytes from 5025 up to 15,075, which are the second and third frame.
    Stream late(stream.begin() + kFrame, stream.begin() + 3 * kFrame);  // without the first one
    EXPECT_TRUE(framesOf(StreamType::Ssav, late).empty());
    late.insert(late.end(), stream.begin(), stream.end());
    // Exactly the frames of the whole stream come out. The two that came too early are dropped,
    // not delivered late.
    EXPECT_EQ(framesOf(StreamType::Ssav, late).size(), pieces.size());
}

// However the stream comes in, what can't be read stands behind the frames before it.
TEST(VendorStreams, DamageAroundAnotherStreamKeepsItsPlace) {
    const auto pieces = VendorStreams::piecesFor({.name = "", .type = 0, .build = nullptr}, 3);
    Stream stream = build("SSAV, Hik private", pieces);
    const Stream whole = stream;
    // The mark of a header followed by 40 bytes that can't be one. All 44 bytes must be reported
    // as a single damaged piece.
    stream.insert(stream.end(), {'S', 'S', 'A', 'V'});
    stream.insert(stream.end(), 40, 0xFF);
    stream.insert(stream.end(), whole.begin(), whole.end());
    for (const std::size_t piece : {0, 1, 1000}) {
        std::string order;
        // Writes one letter for each frame, so the comparison shows order and number at once. The
        // dash must stand between the two groups of three.
        for (const SeenFrame& frame : framesOf(StreamType::Ssav, stream, piece))
            order += frame.info.status == FrameStatus::Damaged ? '-' : 'f';
        EXPECT_EQ(order, "fff-fff") << piece;
    }
}

// Their lengths have 16 bits.
TEST(VendorStreams, LargeUnitsStayWhole) {
    std::vector<Piece> pieces = VendorStreams::piecesFor({.name = "", .type = 0, .build = nullptr}, 3);
    // 70,000 more bytes don't fit into 16 bits, where only 70,000 - 65,536 = 4464 would be left.
    // The filling has no zeros, so it can't look like a start code and stays part of the last
    // unit.
    for (Piece& piece : pieces) piece.bytes.resize(piece.bytes.size() + 70'000, 0x55);
    for (const auto& [name, type] : {std::pair{"DongYang", int{StreamType::DongYang}},
                                     {"Liyuan, short lengths", int{StreamType::Liyuan}}}) {
        SCOPED_TRACE(name);
        const auto frames = framesOf(type, build(name, pieces));
        ASSERT_EQ(frames.size(), pieces.size());
        for (std::size_t i = 0; i < frames.size(); ++i)
            EXPECT_EQ(unitsOf(frames[i].payload), unitsOf(pieces[i].bytes)) << i;
    }
}

// Recorders leave the frames of another maker's encoder as they are.
TEST(VendorStreams, AsfFilesHoldFramesOfOtherMakers) {
    const testkit::TempFolder folder;
    const auto path = folder / "record.asf";
    const auto pieces = VendorStreams::piecesFor({.name = "", .type = 0, .build = nullptr}, 30);
    // The name is the four letters that the file gives for its codec, and wrap puts a picture into
    // that maker's packing. HKH4 comes with two packings, so the name alone can't tell how to
    // unpack.
    struct Case {
        const char* name;
        Stream (*wrap)(const Piece&);
    };
    for (const Case& c : {Case{"HKH4", VendorStreams::programPack}, Case{"HKH4", VendorStreams::hikGroup},
                          Case{"n264", VendorStreams::shortN264}}) {
        SCOPED_TRACE(c.name);
        MuxedFile file;
        Quzon::StreamPackage::CAsfPacket muxer(file.callbacks(), false);
        ASSERT_EQ(muxer.WriteHeader(nullptr), SGResult::Ok);
        for (std::size_t i = 0; i < pieces.size(); ++i) {
            SP_FRAME_INFO picture;
            picture.type = FrameType::Video;
            picture.subType = pieces[i].isKey ? VideoSubType::Key : VideoSubType::Predicted;
            picture.encodeType = VideoCodec::H264;
            picture.frameRate = 25;
            picture.width = 320;
            picture.height = 240;
            // Has a name of its own so that the bytes live until the muxer has been called, even
            // if info only points at them.
            const Stream wrapped = c.wrap(pieces[i]);
            SGFrameInfo info = frameToMux(picture, wrapped);
            // 25 pictures a second are 40 ms apart, so the third one has 1000 + 40 * 2 = 1080.
            info.timeStamp = static_cast<std::uint32_t>(1000 + 40 * i);
            ASSERT_EQ(muxer.InputData(info), SGResult::Ok);
        }
        ASSERT_EQ(muxer.Finish(), SGResult::Ok);
        const std::string_view known = "H264";
        // Takes the first match, which has to be the codec's name in the header and not bytes of a
        // picture.
        auto rest = std::ranges::search(file.bytes, known);
        ASSERT_FALSE(rest.empty());
        // Both names have four letters, so nothing in the file moves and its lengths stay right.
        std::copy_n(c.name, 4, rest.begin());
        testkit::writeFile(path, file.bytes);

        const auto frames = indexedFrames(path);
        ASSERT_EQ(frames.size(), pieces.size());
        for (std::size_t i = 0; i < frames.size(); ++i) {
            // The packing must be gone again: the units are those of the plain picture, not of
            // what was muxed.
            EXPECT_EQ(unitsOf(frames[i].payload), unitsOf(pieces[i].bytes)) << i;
            EXPECT_EQ(std::tuple(frames[i].info.width, isKeyFrame(frames[i].info)),
                      std::tuple(320, pieces[i].isKey));
        }
    }
}
