/*
 * Tests how rows of zeros in a frame's payload are judged: none worth noting, zeros that may be
 * the picture's own, or a hole. The first test goes through the rules by frame type, codec and
 * place of the row. The second compares the answer for random payloads with a plain search for 512
 * zeros.
 */
#include "infra/Records/FrameHole.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <random>
#include <vector>

namespace {

using Bytes = std::vector<std::uint8_t>;

// Of pictures: bytes that are no zeros, and so many that are.
struct Row {
    std::size_t data, zeros;
};
Bytes payloadOf(std::initializer_list<Row> rows) {
    Bytes payload;
    for (const Row& row : rows) {
        payload.resize(payload.size() + row.data, 0x65);
        payload.resize(payload.size() + row.zeros, 0);
    }
    return payload;
}

}  // namespace

TEST(FrameHole, IsASectorOfZerosInsideAPicture) {
    constexpr int kVideo = FrameType::Video, kH264 = VideoCodec::H264High;
    constexpr Zeros kNone = Zeros::None, kMayBeOwn = Zeros::MayBeOwn, kHole = Zeros::Hole;
    Bytes units = payloadOf({{300, 900}, {300, 0}});
    // Index 1200 is the first byte behind 300 + 900, so the zeros now run into 00 00 01 and may be
    // padding before the next unit.
    units[1200] = 1;  // a start code
    // In H.264, 512 zeros in a row make a hole, 511 don't, and shorter rows aren't added up. Zeros
    // up to the end may be padding, unless the whole payload is zeros. In JPEG and raw pictures
    // long rows may be picture content. With codec 0 a row at the start is a hole, one farther in
    // may be the picture's own.
    const struct {
        const char* name;
        Bytes payload;
        Zeros want;
        int codec = kH264, type = kVideo;
    } cases[] = {
        {"a sound picture", payloadOf({{9000, 0}}), kNone},
        {"a page", payloadOf({{700, 4096}, {20, 0}}), kHole},
        {"a sector", payloadOf({{700, 512}, {1, 0}}), kHole},
        {"less than that", payloadOf({{700, 511}, {700, 511}, {700, 0}}), kNone},
        {"behind a shorter row", payloadOf({{511, 300}, {1, 512}, {1, 0}}), kHole},
        {"at the start", payloadOf({{0, 600}, {100, 0}}), kHole},
        {"all of it", payloadOf({{0, 600}}), kHole},
        {"padding at the end", payloadOf({{700, 5000}}), kMayBeOwn},
        {"padding between two units", units, kMayBeOwn},
        {"H.265", payloadOf({{700, 600}, {20, 0}}), kHole, VideoCodec::H265},
        {"MPEG-4", payloadOf({{700, 600}, {20, 0}}), kHole, VideoCodec::MPEG4},
        {"SVAC", payloadOf({{700, 600}, {20, 0}}), kHole, VideoCodec::SVAC2},
        {"a black JPEG picture", payloadOf({{700, 5000}, {20, 0}}), kMayBeOwn, VideoCodec::MJPEG},
        {"a black raw picture", payloadOf({{0, 5000}, {20, 0}}), kMayBeOwn, VideoCodec::Raw},
        {"with the codec, too", payloadOf({{0, 600}, {100, 0}}), kHole, 0},
        {"of an unknown codec", payloadOf({{700, 600}, {100, 0}}), kMayBeOwn, 0},
        {"silence", payloadOf({{0, 640}}), kNone, AudioCodec::PCM16, FrameType::Audio},
        {"data", payloadOf({{40, 640}, {9, 0}}), kNone, 0, FrameType::Data},
        {"nothing", {}, kNone},
    };
    for (const auto& c : cases) EXPECT_EQ(findZeros(c.type, c.codec, c.payload), c.want) << c.name;
}

// It looks at few bytes: here all are looked at.
TEST(FrameHole, IsFoundWhereverItLies) {
    std::mt19937 random(7);
    for (int i = 0; i < 3'000; ++i) {
        const auto below = [&](std::size_t most) { return random() % most; };
        // The rows of zeros are 0 to 599 long, on both sides of 512. The last row has data and no
        // zeros, or the end could be taken for padding and the answer would be MayBeOwn.
        const Bytes payload =
            payloadOf({{1 + below(1500), below(600)}, {2, below(600)}, {1 + below(600), 0}});
        const Bytes sector(512);
        const bool want =
            std::search(payload.begin(), payload.end(), sector.begin(), sector.end()) != payload.end();
        ASSERT_EQ(findZeros(FrameType::Video, VideoCodec::H265, payload), want ? Zeros::Hole : Zeros::None)
            << i;
    }
}
