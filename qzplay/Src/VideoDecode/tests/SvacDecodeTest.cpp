/*
 * Plays generated SVAC streams through CVideoDecode and checks which pictures come out, in what
 * order and with what samples. SvacPlayer takes the part of the port: it passes access units in
 * coding order, notes which pool frame went in with each, and uses that to name the pictures that
 * come out later. After the last unit finish has to be called, as the decoder may still hold
 * pictures back. The tests then look at what was collected, and some of them cut units or slices
 * out of the stream beforehand to imitate losses.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>

#include "codecs/video/svac/tests/TestStreams.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using svactest::StreamFormat;

// Plays a stream as a port does, and keeps the luma of each picture by the number of its coded frame.
class SvacPlayer : public IVideoDecodeListener {
public:
    // Only whole macroblocks are coded: so many columns of them aren't part of the picture.
    explicit SvacPlayer(const StreamFormat& format, int excess = 6) : decoder_(pool, this) {
        frame_.type = FrameType::Video;
        frame_.encodeType = VideoCodec::SVAC;
        // Three columns with an excess of 6 are told as 42, while 48 are coded.
        frame_.width = format.columns * 16 - excess;
        frame_.height = format.rows * 16;
    }

    // Gives -1 when DecodeBegin refuses the unit, otherwise what Decode answers; 0 means no
    // picture yet and is no failure.
    int play(const svactest::AccessUnit& unit) {
        frame_.subType = unit.kind == svactest::PictureKind::i   ? VideoSubType::Key
                         : unit.kind == svactest::PictureKind::b ? VideoSubType::Bidirectional
                                                                 : VideoSubType::Predicted;
        frame_.payload = unit.bytes.data();
        frame_.payloadLength = static_cast<int>(unit.bytes.size());
        VideoDecodeInput input;
        input.payload = frame_.payload;
        input.payloadLength = frame_.payloadLength;
        if (decoder_.DecodeBegin(frame_, input) < 1) return -1;
        // Has to be noted before Decode, which may already bring this very picture. Numbers of
        // earlier frames are overwritten when their pool frame is used again.
        numbers_[input.reference->index] = unit.number;
        VideoDecodeOutput picture;
        const int result = decoder_.Decode(frame_, input, picture);
        if (result > 0) show(picture);
        return result;
    }
    void finish() {
        VideoDecodeOutput picture;
        while (decoder_.GetFrame(picture) > 0) show(picture);
    }

    // Pictures still held back are taken before the decoder goes, so that they count as shown.
    void OnDecoderClosing(int) override { finish(); }
    void OnLatePicture(const VideoDecodeOutput&) override {}
    void OnDecoderInfo(int type, int value, const void* data) override {
        EXPECT_EQ(type, VEXO_DECODER_SCENE);
        // Copied, so that the tests can read it after the call.
        scenes.push_back(*static_cast<const SvacExtData*>(data));
        EXPECT_EQ(scenes.back().kinds, static_cast<std::uint32_t>(value));
    }

    void setKey(const std::string& key) {
        decoder_.SetDecodeKey(reinterpret_cast<const std::uint8_t*>(key.data()),
                              static_cast<int>(key.size()));
    }

    // Stands before decoder_, which keeps a reference to it: members are destroyed in reverse
    // order, so the pool outlives the decoder.
    test::TestPool pool;
    std::vector<std::pair<int, VideoDecodeOutput>> shown;  // with the numbers of their coded frames
    std::vector<std::vector<std::uint8_t>> luma;           // of each
    std::vector<SvacExtData> scenes;

private:
    // Copies the luma right away, because the pool frame can be filled again later. Of the
    // pictures in `shown` the tests read the sizes, not the planes.
    void show(const VideoDecodeOutput& picture) {
        shown.emplace_back(numbers_[picture.poolIndex], picture);
        std::vector<std::uint8_t>& samples = luma.emplace_back();
        for (int y = 0; y < picture.heights[0]; ++y) {
            const std::uint8_t* const row = picture.planes[0] + picture.strides[0] * y;
            samples.insert(samples.end(), row, row + picture.widths[0]);
        }
    }

    CVideoDecode decoder_;
    SP_FRAME_INFO frame_;
    std::map<int, int> numbers_;
};

// The packet must begin with a start code. Each unit reaches up to the next start code, and its
// type is in four bits of the byte behind its own: 0x18 >> 2 & 15 gives 6.
std::vector<std::uint8_t> withoutLargerPictures(const std::vector<std::uint8_t>& packet) {
    constexpr std::uint8_t kStart[]{0, 0, 1};
    std::vector<std::uint8_t> kept;
    for (auto at = packet.begin(); at != packet.end();) {
        // Starts behind the unit's own start code, which would otherwise be found again and leave
        // the loop standing still.
        const auto end = std::search(at + 3, packet.end(), kStart, std::end(kStart));
        const int type = at[3] >> 2 & 15;
        if (type != svactest::largerSliceUnit && type != svactest::largerKeySliceUnit)
            kept.insert(kept.end(), at, end);
        at = end;
    }
    return kept;
}

// Units are played in coding order but carry their place in display order, so the i-th picture
// shown must have number i.
TEST(SvacDecode, ShowsEachPictureOnceAndInOrder) {
    for (const StreamFormat& format : {StreamFormat{}, StreamFormat{.columns = 3, .rows = 3, .larger = true},
                                       StreamFormat{.chroma = svactest::Chroma::full, .depth = 10},
                                       StreamFormat{.chroma = svactest::Chroma::none}}) {
        const auto stream = svactest::randomStream(format, 7);
        SvacPlayer player(format);
        for (const auto& unit : stream.units) EXPECT_GE(player.play(unit), 0);
        player.finish();
        // With two layers the larger picture is expected, twice as wide and high: 3 columns give 2
        // * (48 - 6) = 84 samples.
        const int scale = format.larger ? 2 : 1;
        ASSERT_EQ(player.shown.size(), stream.units.size());
        for (std::size_t i = 0; i < player.shown.size(); ++i) {
            const auto& [number, picture] = player.shown[i];
            EXPECT_EQ(number, static_cast<int>(i));
            EXPECT_EQ(picture.widths[0], scale * (format.columns * 16 - 6));
            // Holds for the stream without chroma as well: its pictures also come with chroma
            // planes, half as high as the luma.
            EXPECT_EQ(picture.heights[1], scale * format.rows * 8);
            const auto want = std::ranges::find_if(stream.shown, [&](const svactest::Shown& shown) {
                return shown.number == number && shown.layer == scale - 1;
            });
            const int sample = want->picture.planes[0].at(0, 0);
            // Ten bits are rounded to eight: 513 gives 515 >> 2 = 128 and 514 gives 129. 1023
            // would become 256, hence the limit.
            EXPECT_EQ(player.luma[i][0], format.depth > 8 ? std::min((sample + 2) >> 2, 255) : sample);
        }
        // After the last picture no pool frame may stay with the decoder, or a port would run out
        // of them.
        EXPECT_EQ(player.pool.held(), 0);
    }
}

// 23 rows of macroblocks are 368 lines, and that is what the decoder is told. The picture must
// still come out with 360.
TEST(SvacDecode, CutsUsualSizesThatAreToldInMacroblocks) {
    const StreamFormat format{.columns = 40, .rows = 23};
    SvacPlayer player(format, 0);
    player.play(svactest::randomStream(format, 1, {.pictures = 1}).units[0]);
    player.finish();
    ASSERT_EQ(player.shown.size(), 1u);
    EXPECT_EQ(player.shown[0].second.widths[0], 640);
    EXPECT_EQ(player.shown[0].second.heights[0], 360);
}

// Starts a new player at every key frame and plays from there to the end. With a key frame of
// number 9, exactly the pictures 9 to 18 have to be shown.
TEST(SvacDecode, GoesOnAtEachKeyFrameAsAfterASeek) {
    // Of tiny pictures some need no more than the key frame behind them.
    for (unsigned seed = 1; seed <= 8; ++seed) {
        SCOPED_TRACE(seed);
        const StreamFormat format{.columns = seed > 1 ? 1 : 6, .rows = seed > 1 ? 1 : 4, .seekable = true};
        const auto stream = svactest::randomStream(format, seed, {.pictures = 19});
        std::size_t keys = 0;
        for (std::size_t i = 0; i < stream.units.size(); ++i) {
            if (stream.units[i].kind != svactest::PictureKind::i) continue;
            ++keys;
            SvacPlayer player(format);
            for (std::size_t k = i; k < stream.units.size(); ++k) player.play(stream.units[k]);
            player.finish();
            ASSERT_FALSE(player.shown.empty());
            int next = stream.units[i].number;  // those before it lack a reference
            for (const auto& [number, picture] : player.shown) EXPECT_EQ(number, next++);
            EXPECT_EQ(next, 19);
            EXPECT_EQ(player.pool.held(), 0);
        }
        // With a single key frame nothing but the start of the stream would have been tried.
        EXPECT_GT(keys, 1u);
    }
}

// The places of its slices, in both layers, and its end.
std::vector<std::ptrdiff_t> slicesOf(const std::vector<std::uint8_t>& packet) {
    std::vector<std::ptrdiff_t> found;
    for (std::size_t at = 0; at + 3 < packet.size(); ++at)
        if (packet[at] == 0 && packet[at + 1] == 0 && packet[at + 2] == 1 && (packet[at + 3] >> 2 & 15) <= 4)
            found.push_back(static_cast<std::ptrdiff_t>(at));
    // Makes each slice a range up to the next entry: slices at 10 and 50 in a packet of 90 bytes
    // give 10, 50, 90. So there is one entry more than slices.
    found.push_back(std::ssize(packet));
    return found;
}

// What is predicted from a picture that lacks a slice isn't shown, however sound its own slices are. Where a
// whole picture never came, nobody can know that of the P pictures behind it.
TEST(SvacDecode, ShowsNothingWrongAndNeverGoesBackBehindALoss) {
    for (const bool isWhole : {false, true})
        for (const StreamFormat& format :
             {StreamFormat{.seekable = true}, StreamFormat{.regions = true, .seekable = true},
              StreamFormat{.columns = 3, .rows = 3, .larger = true, .seekable = true}}) {
            std::size_t lost = 0, shown = 0;
            for (unsigned seed = 1; seed <= 12; ++seed) {
                SCOPED_TRACE(testing::Message() << (isWhole ? "pictures" : "slices") << ", seed " << seed);
                std::mt19937 random(seed);
                const auto stream = svactest::randomStream(format, seed, {.pictures = 19});
                SvacPlayer player(format, 0);
                // By value, since the bytes are cut below while the stream stays whole.
                for (svactest::AccessUnit unit : stream.units) {
                    const auto slices = slicesOf(unit.bytes);
                    // About one unit in five is hit. Where slices are lost, the unit needs at
                    // least two of them, which is three entries, so that part of the picture
                    // remains.
                    const bool isHit = random() % 5 == 0 && (isWhole || slices.size() > 2);
                    lost += isHit;
                    if (isHit && isWhole) continue;
                    if (isHit) {
                        // The last entry is the end of the packet and is left out of the choice,
                        // so slice[1] exists for whichever slice is taken.
                        const auto slice =
                            slices.begin() + static_cast<std::ptrdiff_t>(random() % (slices.size() - 1));
                        unit.bytes.erase(unit.bytes.begin() + slice[0], unit.bytes.begin() + slice[1]);
                    }
                    // The answer isn't checked, as a unit may well be refused after a loss.
                    player.play(unit);
                }
                player.finish();
                shown += player.shown.size();
                for (std::size_t i = 0; i < player.shown.size(); ++i) {
                    const int number = player.shown[i].first;
                    // Strictly greater: no picture may come twice, nor one that belongs before
                    // another already shown.
                    EXPECT_GT(number, i > 0 ? player.shown[i - 1].first : -1);
                    if (isWhole) continue;
                    // In a stream of two layers a number stands for two pictures, and either may
                    // be shown. The count of samples tells which: 48 * 48 = 2304 or 96 * 96 =
                    // 9216.
                    const auto want = std::ranges::find_if(stream.shown, [&](const svactest::Shown& one) {
                        return one.number == number &&
                               std::ssize(one.picture.planes[0].samples) == std::ssize(player.luma[i]);
                    });
                    EXPECT_TRUE(std::ranges::equal(player.luma[i], want->picture.planes[0].samples))
                        << number;
                }
                EXPECT_EQ(player.pool.held(), 0);
            }
            // Both bounds keep the test honest: too few losses would try nothing, and a decoder
            // that showed next to nothing would pass the checks above.
            EXPECT_GT(lost, 12u);
            EXPECT_GT(shown, 50u);
        }
}

// A recorder that keeps the smaller pictures alone still announces both.
TEST(SvacDecode, ShowsSmallerPicturesWhereTheLargerOnesAreMissing) {
    const StreamFormat format{.columns = 3, .rows = 3, .larger = true, .seekable = true};
    const auto whole = svactest::randomStream(format, 7);
    const auto isKey = [](const auto& unit) { return unit.kind == svactest::PictureKind::i; };
    // The search begins behind the first unit, which is a key frame itself.
    const auto secondKey =
        std::find_if(whole.units.begin() + 1, whole.units.end(), isKey) - whole.units.begin();
    // `kept` counts the units that keep both layers. With 0 the larger pictures are missing from
    // the start, otherwise they end at the second key frame, in the middle of playing.
    for (const std::ptrdiff_t kept : {std::ptrdiff_t{0}, secondKey}) {
        SvacPlayer player(format, 0);
        for (std::size_t i = 0; i < whole.units.size(); ++i) {
            svactest::AccessUnit unit = whole.units[i];
            if (static_cast<std::ptrdiff_t>(i) >= kept) unit.bytes = withoutLargerPictures(unit.bytes);
            EXPECT_GE(player.play(unit), 0);
        }
        player.finish();
        ASSERT_EQ(player.shown.size(), whole.units.size());
        for (std::size_t i = 0; i < player.shown.size(); ++i)
            EXPECT_EQ(player.shown[i].first, static_cast<int>(i));
        // 3 columns of 16, the width of the smaller layer; the larger one would have 96.
        EXPECT_EQ(player.shown.back().second.widths[0], 48);
    }
}

TEST(SvacDecode, TheRightKeyHelpsAfterAWrongOne) {
    const StreamFormat format{.secret = {svactest::Cipher::aes, "0123456789abcdef"}};
    const auto stream = svactest::randomStream(format, 1);
    SvacPlayer player(format);
    // Each round ends with finish, so the next can begin at the key frame with nothing held back
    // from the last.
    const auto playAll = [&] {
        for (const auto& unit : stream.units) player.play(unit);
        player.finish();
    };
    // Without a key at first, then with a wrong one; neither round may show a picture. The third
    // uses the same player, so nothing of the failed rounds may stand in its way.
    playAll();
    player.setKey("fedcba9876543210");
    playAll();
    EXPECT_TRUE(player.shown.empty());
    player.setKey(format.secret.key);
    playAll();
    EXPECT_EQ(player.shown.size(), stream.units.size());
}

TEST(SvacDecode, TellsWhatACameraSendsBesideItsPictures) {
    auto unit = svactest::randomStream({}, 1, {.pictures = 1}).units[0];
    // The quotes part the fields, which run across the bytes: 01100 is the hour 12, 000 and 101
    // make the minute 5, 00011 and 1 the second 7. Before the last quote 0 and 011 make the month
    // 3, and 01111 is the day 15.
    std::vector<std::uint8_t> records = {
        1,           0,  0,  0,  0,  0b01100'000, 0b101'00011, 0b1'0000000, 0b0000000'1, 0b0011000'0,
        0b011'01111, 0,  // time
        0x83,        33, 6,  1,  2,  3,           4,           5,           6,           7,
        8,           9,  10, 11, 12, 13,          14,          15,          16,          17,
        18,          19, 20, 21, 22, 23,          24,          25,          26,          27,
        28,          29, 30, 31, 32, 33,  // a kind of plate that nobody knows
    };
    constexpr int kCard = 164;
    records.insert(records.end(), {0x81, kCard, 0});
    // The bytes count up from 1, so that the last one is 164 only when the record was read in full
    // and from the right place.
    for (int i = 1; i <= kCard; ++i) records.push_back(static_cast<std::uint8_t>(i));
    records.insert(records.end(), {0x87, 9, 0, 1, 2, 3, 4, 5, 6, 1, 2});  // an address
    records.push_back(0x80);                                              // the end, and the stop bit, too
    std::vector<std::uint8_t> scene;
    svactest::appendUnit(scene, svactest::sceneUnit, false, records);
    // The scene goes ahead of the picture in the same access unit.
    unit.bytes.insert(unit.bytes.begin(), scene.begin(), scene.end());
    SvacPlayer player({});
    EXPECT_GE(player.play(unit), 0);
    ASSERT_EQ(player.scenes.size(), 1u);
    const SvacExtData& data = player.scenes[0];
    // The unknown plate leaves no flag and no entry, yet the card and the address behind it must
    // be found: it has to be skipped by its exact length.
    EXPECT_EQ(data.kinds, std::uint32_t{VEXO_SCENE_TIME | VEXO_SCENE_CARD | VEXO_SCENE_WIFI});
    EXPECT_EQ(data.time.hour, 12);
    EXPECT_EQ(data.time.minute, 5);
    EXPECT_EQ(data.time.second, 7);
    EXPECT_EQ(data.time.year, 2024);
    EXPECT_EQ(data.time.month, 3);
    EXPECT_EQ(data.time.day, 15);
    EXPECT_EQ(data.plateCount, 0);
    ASSERT_EQ(data.cardCount, 1);
    EXPECT_EQ(data.cards[0][kCard - 1], kCard);
    ASSERT_EQ(data.addressCount, 1);
    // The bytes 1 and 2, the higher one first: 1 * 256 + 2 = 258.
    EXPECT_EQ(data.addresses[0].value, 0x102);
}

}  // namespace
}  // namespace qzplay
