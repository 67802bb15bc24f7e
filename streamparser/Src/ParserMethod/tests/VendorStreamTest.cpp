// The formats of other recorders: real frames in streams that are put together byte by byte.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <set>
#include <string>

#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using VendorStreams::Piece;
using VendorStreams::Stream;

namespace {

int typeOf(Bytes data, bool ended = false) {
    const Format* format = DetectFormat(data, ended);
    return format ? format->type : 0;
}

// The parameter sets and slices of a picture, however their start codes are written.
std::vector<Stream> unitsOf(Bytes picture) {
    std::vector<Stream> units;
    for (Bytes unit = TakeUnit(picture); !unit.empty(); unit = TakeUnit(picture))
        if ((unit[0] & 0x1F) != H264Unit::Sei) units.emplace_back(unit.begin(), unit.end());
    return units;
}

void expectSamePayload(const VendorStreams::Format& format, const Stream& payload, const Piece& piece) {
    if (format.isRewritten)
        EXPECT_EQ(unitsOf(payload), unitsOf(piece.bytes));
    else if (piece.type == FrameType::Audio)  // some want the header with it
        EXPECT_TRUE(std::ranges::equal(Bytes(payload).last(std::min(payload.size(), piece.bytes.size())),
                                       piece.bytes));
    else
        EXPECT_EQ(payload, piece.bytes);
}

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
        if (!format.hasStreams) continue;
        const auto frames = framesOf(format.type, stream);
        ASSERT_EQ(frames.size(), pieces.size());
        for (std::size_t i = 0; i < frames.size(); ++i) {
            const SP_FRAME_INFO& frame = frames[i].info;
            ASSERT_EQ(std::tuple(frame.type, frame.status, isKeyFrame(frame)),
                      std::tuple(pieces[i].type, 0, pieces[i].isKey))
                << i;
            expectSamePayload(format, frames[i].payload, pieces[i]);
            ASSERT_FALSE(::testing::Test::HasFailure()) << i;
            if (frame.type == FrameType::Video) {
                EXPECT_EQ(frame.streamType, format.frameType ? format.frameType : format.type);
            }
            if (frame.type == FrameType::Video) {
                EXPECT_EQ(std::tuple(frame.width, frame.height, frame.frameRate), std::tuple(320, 240, 25));
            }
        }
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
            EXPECT_EQ(typeOf(Bytes(stream).subspan(1000)), format.type);
        }
        // However little came first, the answer was the same or none.
        for (std::size_t size = 1; size < stream.size(); size += 1 + size / 4) {
            const int early = typeOf(Bytes(stream).first(size));
            EXPECT_TRUE(early == 0 || early == format.type) << size << " bytes show format " << early;
        }
    }
    for (const auto& file : std::filesystem::directory_iterator(testkit::clip(""))) {
        if (file.path().extension() == ".probe") continue;
        const Stream data = testkit::readFile(file.path());
        constexpr std::size_t kPlaces = 50, kEnough = 30'000;
        for (std::size_t i = 0; i <= kPlaces; ++i) {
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
        pieces.resize(30);
        const Stream stream = format.build(pieces);
        const std::size_t whole = framesOf(format.type, stream).size();
        for (int round = 0; round < 60; ++round) {
            Stream damaged = stream;
            // The first headers byte by byte, with what is least and most; then anything.
            const std::size_t at = round < 40 ? round : random() % stream.size();
            damaged[at] = static_cast<std::uint8_t>(round % 2 ? 0xFF : round % 4 ? 1 : 0);
            if (round % 10 == 9) damaged.resize(random() % stream.size());
            const auto frames = framesOf(format.type, damaged);
            EXPECT_TRUE(framesOf(format.type, damaged, 1 + random() % 5000) == frames) << "round " << round;
            if (round % 10 != 9 && format.isKnownInside) {
                EXPECT_GE(frames.size() + 3, whole) << "round " << round;
            }
        }
    }
}

TEST(VendorStreams, HeadersTellDatesAndNumbers) {
    const Piece picture{FrameType::Video, true, {0, 0, 0, 1, 0x67, 1, 2, 3}},
        sound{FrameType::Audio, false, Stream(80)};
    const auto build = [](const char* name, const std::vector<Piece>& pieces) {
        return std::ranges::find(VendorStreams::all(), std::string_view(name), &VendorStreams::Format::name)
            ->build(pieces);
    };
    Stream dali = build("Dali, H.264", {picture});
    dali[7 + 15] = 7;
    const SP_FRAME_INFO dated = framesOf(StreamType::Dali, dali).at(0).info;
    EXPECT_EQ(dated.timeStamp, 70u);
    EXPECT_EQ(Quzon::Infra::toSeconds(dated.time), 1'700'000'000);

    const auto numbered = framesOf(StreamType::HengYi, build("HengYi", {sound, sound, picture}));
    ASSERT_EQ(numbered.size(), 3u);
    EXPECT_EQ(std::tuple(numbered[0].info.number, numbered[1].info.number, numbered[2].info.number),
              std::tuple(1, 2, 1));

    Stream pu8000 = build("Pu8000", {picture, sound});
    pu8000[4] = 0;
    const auto stepped = framesOf(StreamType::Pu8000, pu8000);
    EXPECT_EQ(std::tuple(stepped.at(0).info.status, stepped[0].info.frameLength),
              std::tuple(int{FrameStatus::Damaged}, 8));
    EXPECT_EQ(stepped.back().payload, sound.bytes);
}
