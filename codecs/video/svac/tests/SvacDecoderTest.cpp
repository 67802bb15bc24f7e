// The decoder against streams whose writer shares nothing with it.

#include "codecs/video/svac/SvacDecoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>

#include "codecs/video/svac/tests/TestStreams.h"
#include "platform/tests/Processors.h"

namespace codecs {
namespace {

using svactest::StreamFormat;
using svactest::TestStream;

// Holds the decoder against the writer in svactest, which notes for each stream what pictures have
// to come out. `decode` feeds access units to a decoder, marks them with their index and gathers
// the frames. `expectPictures` compares these with the notes, layer by layer, and finds a
// picture's number through its mark. Around that the tests vary the format, join streams, damage
// them, or look at the log and at a scene reader instead of pictures.
bool equals(const svac::Frame& frame, const svactest::Picture& want) {
    if (frame.format().width != want.width() || frame.format().height != want.height()) return false;
    for (int i = 0; i < frame.planeCount(); ++i) {
        const Plane& plane = frame.plane(i);
        const auto& samples = want.planes[static_cast<std::size_t>(i)];
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x) {
                // The stride counts bytes, also where a sample takes two, so the row is found
                // before the pointer is cast.
                const std::uint8_t* const row = plane.data + plane.stride * y;
                const int sample = want.depth > 8 ? reinterpret_cast<const std::uint16_t*>(row)[x] : row[x];
                if (sample != samples.at(x, y)) return false;
            }
    }
    return true;
}

using Frames = std::vector<std::shared_ptr<const svac::Frame>>;

// Whole packets one after the other. The mark is their number.
Frames decode(SvacDecoder& decoder, const std::vector<svactest::AccessUnit>& units) {
    Frames frames;
    for (std::size_t i = 0; i < units.size(); ++i) {
        std::span<const std::uint8_t> rest = units[i].bytes;
        while (!rest.empty()) {
            const int result = decoder.decode(rest, static_cast<std::int64_t>(i));
            // Asked for before the result is judged, so a picture that comes with a failing call
            // still counts. A positive result is the number of bytes used; what is left goes in
            // again.
            if (auto frame = decoder.takePicture()) frames.push_back(std::move(frame));
            if (result <= 0) break;
            rest = rest.subspan(static_cast<std::size_t>(result));
        }
    }
    while (auto frame = decoder.takeLast()) frames.push_back(std::move(frame));
    decoder.forget();
    return frames;
}

void setKey(SvacDecoder& decoder, const StreamFormat& format) {
    const std::string& key = format.secret.key;
    decoder.setKey({reinterpret_cast<const std::uint8_t*>(key.data()), key.size()});
}

void expectPictures(const Frames& frames, const TestStream& stream) {
    // Comparing the layers apart makes it irrelevant how their frames alternate. For a stream of
    // one layer the second round checks that no frame claims layer 1.
    for (const int layer : {0, 1}) {
        Frames own;
        std::ranges::copy_if(frames, std::back_inserter(own),
                             [&](const auto& frame) { return frame->layer == layer; });
        std::size_t at = 0;
        for (const svactest::Shown& want : stream.shown) {
            if (want.layer != layer) continue;
            ASSERT_LT(at, own.size()) << "layer " << layer;
            EXPECT_TRUE(equals(*own[at], want.picture)) << "layer " << layer << ", picture " << at;
            // Packets come in coding order, so a mark has to stay with its picture through the
            // reordering: with units numbered 0, 3, 1, 2, the frame with mark 1 is the fourth one
            // shown.
            EXPECT_EQ(stream.units[static_cast<std::size_t>(own[at]->mark)].number, want.number);
            ++at;
        }
        EXPECT_EQ(at, own.size());
    }
}

TEST(SvacDecoder, MakesThePicturesOfTheWriter) {
    constexpr auto kNone = svactest::Chroma::none, kFull = svactest::Chroma::full;
    const std::pair<const char*, StreamFormat> cases[] = {
        {"plain", {}},
        {"grey", {.chroma = kNone}},
        {"10 bits, 4:2:2, fields", {.chroma = kFull, .depth = 10, .fields = true}},
        {"regions", {.regions = true}},
        {"two layers", {.columns = 3, .rows = 3, .larger = true}},
        {"two layers with regions",
         {.columns = 3, .rows = 3, .chroma = kFull, .regions = true, .larger = true}},
        {"two layers with regions, without arithmetic coding",
         {.columns = 3, .rows = 3, .arithmetic = false, .regions = true, .larger = true}},
        {"without arithmetic coding", {.arithmetic = false, .fields = true, .regions = true}},
        {"AES", {.secret = {svactest::Cipher::aes, "0123456789abcdef"}}},
        {"DES", {.secret = {svactest::Cipher::des, "01234567"}}},
    };
    for (const auto& [name, format] : cases)
        for (const unsigned seed : {1u, 2u, 3u, 5u}) {
            SCOPED_TRACE(name + std::string(", seed ") + std::to_string(seed));
            const TestStream stream = svactest::randomStream(format, seed);
            for (const platform::Processor processor : platform::test::processors()) {
                SvacDecoder decoder(nullptr, {}, processor);
                setKey(decoder, format);
                expectPictures(decode(decoder, stream.units), stream);
            }
        }
}

// Also where nothing but key frames stands around the B pictures.
TEST(SvacDecoder, ShowsBPicturesBetweenKeyFramesInTheirOrder) {
    const TestStream stream = svactest::randomStream({}, 1, {.key = 1});
    SvacDecoder decoder;
    expectPictures(decode(decoder, stream.units), stream);
}

std::vector<std::uint8_t> desParameters() {
    std::vector<std::uint8_t> unit;
    svactest::appendUnit(unit, svactest::securityUnit, true, {0b1'0'0001'10});
    return unit;
}

TEST(SvacDecoder, WarnsOfWeakKeys) {
    using Key = std::array<std::uint8_t, 8>;
    // The second is the semi-weak key 1F E0 1F E0 0E F1 0E F1 with some parity bits changed, the
    // lowest of each byte, which DES ignores. The third has 1F E0 in its second half too, where
    // that key has 0E F1, so it is an ordinary one.
    for (const auto& [key, isWeak] : {std::pair{Key{1, 1, 1, 1, 1, 1, 1, 1}, true},
                                      {Key{0x1F, 0xE0, 0x1E, 0xE1, 0x0E, 0xF1, 0x0F, 0xF0}, true},
                                      {Key{0x1F, 0xE0, 0x1F, 0xE0, 0x1F, 0xE0, 0x1F, 0xE0}, false},
                                      {Key{1, 2, 3, 4, 5, 6, 7, 8}, false}}) {
        SvacDecoder decoder;
        decoder.setKey(key);
        // Capturing starts after setKey, so the warning has to come from decoding the security
        // unit.
        testing::internal::CaptureStdout();
        decoder.decode(desParameters(), 0);
        const std::string log = testing::internal::GetCapturedStdout();
        EXPECT_EQ(log.find("DES: weak key was set") != std::string::npos, isWeak) << log;
    }
}

// Some blocks of a cipher end in zeros, as what stands in front of the next unit does.
TEST(SvacDecoder, KeepsTheEndOfEncryptedUnits) {
    struct Scene : SvacDecoder::SceneReader {
        void readScene(svac::BitReader& reader) override {
            for (; reader.hasMore(); ++bits) reader.readBit();
        }
        int bits = 0;
    } scene;
    const StreamFormat format{.secret = {svactest::Cipher::des, "01234567"}};
    std::vector<std::uint8_t> packet = desParameters();
    constexpr int kUnits = 2000;
    // Each payload is one DES block, and the counter makes all 2000 differ. About one in 256
    // encrypted blocks ends in a zero byte, so some eight are to be expected. Were that byte cut
    // off as filling, the block would be incomplete. Of its 64 bits the last is the closing 1,
    // which leaves 63 to read.
    for (int i = 0; i < kUnits; ++i)
        svactest::appendUnit(
            packet, svactest::sceneUnit, false,
            {static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(i >> 8), 3, 4, 5, 6, 7, 1},
            format.secret);
    SvacDecoder decoder(&scene);
    setKey(decoder, format);
    EXPECT_GT(decoder.decode(packet, 0), 0);
    EXPECT_EQ(scene.bits, 63 * kUnits);
}

// Where one ends and the next begins to count anew nothing is lost, also when colours or bits are others.
TEST(SvacDecoder, ShowsAllOfJoinedRecords) {
    constexpr auto kFull = svactest::Chroma::full, kNone = svactest::Chroma::none;
    TestStream joined;
    unsigned seed = 0;
    for (const StreamFormat& format : {StreamFormat{.seekable = true}, StreamFormat{.seekable = true},
                                       StreamFormat{.chroma = kFull, .seekable = true},
                                       StreamFormat{.chroma = kFull, .depth = 10, .seekable = true},
                                       StreamFormat{.chroma = kNone, .seekable = true}}) {
        // There is one unit for each picture, so the units so far are also the pictures so far.
        // Only the test's own numbers move up, to stay unique for the lookup by mark; the bytes
        // still count from the start in each record.
        const auto before = static_cast<int>(joined.units.size());
        TestStream next = svactest::randomStream(format, ++seed, {.pictures = 7 + static_cast<int>(seed)});
        for (svactest::AccessUnit& unit : next.units) {
            unit.number += before;
            joined.units.push_back(std::move(unit));
        }
        for (svactest::Shown& shown : next.shown) {
            shown.number += before;
            joined.shown.push_back(std::move(shown));
        }
    }
    // One decoder takes all records in one go. Nothing drains it at the borders, so it has to give
    // out the waiting pictures there by itself.
    SvacDecoder decoder;
    expectPictures(decode(decoder, joined.units), joined);
}

// The places of its slices of the smaller layer.
std::vector<std::size_t> slicesOf(const std::vector<std::uint8_t>& packet) {
    std::vector<std::size_t> found;
    // The type lies in bits 2 to 5 of the byte behind the start code: 72, a key slice used for
    // reference, gives 72 >> 2 & 15 = 2. Payloads can't feign a start code, as appendUnit breaks
    // up such bytes.
    for (std::size_t at = 0; at + 3 < packet.size(); ++at)
        if (packet[at] == 0 && packet[at + 1] == 0 && packet[at + 2] == 1 && (packet[at + 3] >> 2 & 15) <= 2)
            found.push_back(at);
    return found;
}

// What is predicted from a picture that lacks one isn't shown, however sound its own slices are.
TEST(SvacDecoder, ShowsNothingWrongBehindALostSlice) {
    int lost = 0, shown = 0;
    for (unsigned seed = 1; seed <= 12; ++seed) {
        const TestStream stream = svactest::randomStream({.seekable = true}, seed, {.pictures = 19});
        auto units = stream.units;
        for (std::size_t i = seed % 5; i < units.size(); i += 5) {
            std::vector<std::uint8_t>& packet = units[i].bytes;
            const auto slices = slicesOf(packet);
            // A slice has to remain in front of the cut, so that the picture begins and then lacks
            // its end.
            if (slices.size() < 2) continue;
            packet.resize(slices.back());
            ++lost;
        }
        SvacDecoder decoder;
        for (const auto& frame : decode(decoder, units)) {
            const int number = units[static_cast<std::size_t>(frame->mark)].number;
            // Looked up by number, not by order, because pictures may be missing here. Only a
            // wrong one fails, and the counts at the end keep a decoder that shows nothing from
            // passing.
            const auto want = std::ranges::find(stream.shown, number, &svactest::Shown::number);
            EXPECT_TRUE(equals(*frame, want->picture)) << "seed " << seed << ", picture " << number;
            ++shown;
        }
    }
    EXPECT_GT(lost, 12);
    EXPECT_GT(shown, 12);
}

// Else a few bytes could hold it for hours.
TEST(SvacDecoder, RefusesTooManyAndTooLargePictures) {
    const StreamFormat format{.columns = 2, .rows = 2};
    const TestStream stream = svactest::randomStream(format, 1, {.pictures = 12, .between = 0});
    // All twelve pictures go in as a single packet, of which eight may come out. They are 32×32,
    // so the limit of the second decoder is broken by the width alone.
    const std::vector<svactest::AccessUnit> packet{{.bytes = stream.bytes()}};
    SvacDecoder decoder;
    EXPECT_EQ(decode(decoder, packet).size(), 8u);
    SvacDecoder small(nullptr, {.width = 16, .height = 32});
    EXPECT_EQ(small.decode(packet[0].bytes, 0), static_cast<int>(svac::Result::Invalid));
}

TEST(SvacDecoder, GetsOverDamageAtTheNextKeyFrame) {
    std::mt19937 random(1);
    for (const StreamFormat& format :
         {StreamFormat{}, StreamFormat{.columns = 3, .rows = 2, .regions = true, .larger = true},
          StreamFormat{.arithmetic = false}}) {
        const TestStream stream = svactest::randomStream(format, 5);
        SvacDecoder decoder;
        for (int round = 0; round < 20; ++round) {
            auto units = stream.units;
            for (svactest::AccessUnit& unit : units) {
                if (random() % 2)
                    unit.bytes[random() % unit.bytes.size()] ^= static_cast<std::uint8_t>(1 << random() % 8);
                // Cutting comes after the flip because it can leave no bytes at all, and the flip
                // takes a remainder by the size.
                if (random() % 8 == 0) unit.bytes.resize(random() % unit.bytes.size());
            }
            // The frames are dropped: these rounds ask only that decoding comes to an end, each
            // starting from what the damage before has left in the decoder.
            decode(decoder, units);
        }
        SvacDecoder another;  // damage can change the parameters, which takes a new decoder
        expectPictures(decode(another, stream.units), stream);
    }
}

}  // namespace
}  // namespace codecs
