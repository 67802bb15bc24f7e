/*
 * Tests the decoder against streams made by the test writer, whose packets carry the picture that
 * must come out, sample for sample. Sound streams are decoded from start to end with one decoder,
 * since later frames build on earlier ones. Other tests write single frames by hand, to reach the
 * limits of vectors, skipping and lengths. The last one damages packets at random and checks that
 * the pictures are right again as soon as their references are.
 */
#include "codecs/video/h26l/H26LDecoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>

#include "codecs/video/h26l/tests/PictureWriter.h"
#include "codecs/video/h26l/tests/StreamWriter.h"
#include "testkit/Testkit.h"

namespace {

using namespace h26ltest;
using Bytes = std::vector<std::uint8_t>;

codecs::H26LDecoder::Picture decode(codecs::H26LDecoder& decoder, const Bytes& bytes, FrameType type,
                                    int between) {
    using codecs::h26l::PictureType;
    // Indexed by the value of FrameType, so both must keep the same order.
    static constexpr PictureType kTypes[] = {PictureType::Intra, PictureType::Predicted,
                                             PictureType::Bidirectional};
    return decoder.decode(bytes, kTypes[int(type)], between);
}

// Where the decoder's picture first differs; nothing when it is the same.
std::string difference(const codecs::H26LDecoder::Picture& got, const Picture& want) {
    // A frame that failed to decode gives a text too, so tests can also expect exactly that.
    if (!got) return "no picture";
    const auto planes = got->frame();
    for (std::size_t p = 0; p < 3; ++p) {
        if (planes[p].width != want[p].width || planes[p].height != want[p].height) return "another size";
        for (int y = 0; y < want[p].height; ++y)
            for (int x = 0; x < want[p].width; ++x)
                if (const int sample = *planes[p].at(x, y); sample != want[p].at(x, y))
                    return "plane " + std::to_string(p) + " at " + std::to_string(x) + ", " +
                           std::to_string(y) + ": " + std::to_string(sample) + ", not " +
                           std::to_string(want[p].at(x, y));
    }
    return {};
}

// Packets come in the order of decoding, and each is compared with its own picture at once. The
// assertion leaves only this function, so a caller goes on with its next stream.
void expectSamePictures(const Stream& stream, const std::vector<Packet>& packets) {
    codecs::H26LDecoder decoder(stream.format.width, stream.format.height);
    for (const Packet& packet : packets) {
        const auto picture = decode(decoder, packet.bytes, packet.type, stream.between);
        ASSERT_EQ(difference(picture, packet.picture), "") << "picture " << packet.shown;
    }
}

double signalToNoise(const Plane& plane, const Plane& source) {
    double sum = 0;
    for (std::size_t i = 0; i < plane.samples.size(); ++i)
        sum += std::pow(int(plane.samples[i]) - int(source.samples[i]), 2);
    // In decibels. If every sample is off by 1 the result is about 48; the limit of 38 used below
    // allows a mean squared error of about 10. Equal planes would divide by zero, hence the least
    // sum of 1.
    return 10 * std::log10(255 * 255 * double(plane.samples.size()) / std::max(sum, 1.));
}

// As large as the largest format below.
std::vector<Picture> movingPictures(int count) {
    // Raw pictures follow each other without headers, each plane after plane: 9216 bytes of luma
    // and twice 2304 of chroma. The copy below takes its lengths from the blank pictures, so size
    // and pixel format in the command must match them.
    const Bytes all =
        testkit::outputOf("ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=96x96:rate=25 -frames:v " +
                          std::to_string(count) + " -pix_fmt yuv420p -f rawvideo -");
    std::vector<Picture> pictures(std::size_t(count), blankPicture(96, 96));
    auto next = all.begin();
    for (Picture& picture : pictures)
        for (Plane& plane : picture) {
            std::copy_n(next, plane.samples.size(), plane.samples.begin());
            next += std::ptrdiff_t(plane.samples.size());
        }
    return pictures;
}

// Takes the upper left corner of each plane, so a format may not be larger than the 96 by 96 of
// the source.
std::vector<Picture> cut(const std::vector<Picture>& pictures, const Format& format) {
    std::vector<Picture> corners(pictures.size(), blankPicture(format.width, format.height));
    for (std::size_t i = 0; i < pictures.size(); ++i)
        for (std::size_t p = 0; p < 3; ++p)
            for (int y = 0; y < corners[i][p].height; ++y)
                for (int x = 0; x < corners[i][p].width; ++x)
                    corners[i][p].at(x, y) = std::uint8_t(pictures[i][p].at(x, y));
    return corners;
}

// There are seven, which shares no factor with the three values of `between`. So 21 seeds in a
// row, taken modulo 7 and modulo 3, meet each combination once. Another number of formats may need
// other counts of seeds.
const Format kFormats[] = {
    {.width = 96},
    {.height = 48, .quarterSamples = false},
    {.width = 48, .height = 80, .quarterSamples = false, .oddVectors = true},
    {.bigBlocks = true},
    {.quarterSamples = false, .bigBlocks = true},
    {.width = 80, .interlaced = true},
    {.height = 96, .bigBlocks = true, .interlaced = true},
};

std::string nameOf(const Stream& stream) {
    const Format& format = stream.format;
    return std::string(format.quarterSamples ? "quarter" : "half") + " samples, " +
           (format.bigBlocks ? "8 × 8, " : "4 × 4, ") + (format.interlaced ? "fields, " : "frames, ") +
           std::to_string(stream.between) + " between, seed " + std::to_string(stream.seed);
}

TEST(H26LDecoder, ShowsWhatAnEncoderWasGiven) {
    const std::vector<Picture> moving = movingPictures(5);
    for (int i = 0; const Format& format : kFormats) {
        const Stream stream{.format = format, .style = Style::Careful, .between = i++ % 3};
        SCOPED_TRACE(nameOf(stream));
        const std::vector<Picture> sources = cut(moving, format);
        const std::vector<Packet> packets = writeStream(stream, sources);
        // First the writer's own pictures must be close to the sources; then the decoder must
        // match the writer exactly. Packets aren't in the order of display, so `shown` finds the
        // source.
        for (const Packet& packet : packets)
            for (std::size_t p = 0; p < 3; ++p)
                EXPECT_GT(signalToNoise(packet.picture[p], sources[packet.shown][p]), 38)
                    << "picture " << packet.shown << " plane " << p;
        expectSamePictures(stream, packets);
    }
}

TEST(H26LDecoder, FollowsEverythingThatAStreamMayHold) {
    // 84 seeds go four times through the combinations of format and `between`. As 11 and 48 share
    // no factor, the quantiser also takes all its values from -8 to 39: seed 1 gives 3, seed 5
    // gives 55 % 48 - 8 = -1. The cast comes before the subtraction, which would wrap around if
    // unsigned.
    for (unsigned seed = 1; seed <= 84; ++seed) {
        const Stream stream{.format = kFormats[seed % std::size(kFormats)],
                            .between = int(seed % 3),
                            .intraEvery = 3,
                            .quantiser = int(seed * 11 % 48) - 8,
                            .seed = seed};
        SCOPED_TRACE(nameOf(stream));
        expectSamePictures(stream, writeStream(stream, spottedPictures(stream.format, 7, seed)));
    }
}

// A predicted frame of one macroblock after an intra one.
codecs::H26LDecoder::Picture decodeOneBlock(const BitWriter& predicted) {
    // The intra frame is there only as the reference. Its success is checked here, so a null
    // result can only come from the frame under test.
    const Stream stream{.format = {.width = 16, .height = 16}};
    codecs::H26LDecoder decoder(16, 16);
    const Packet first = writeStream(stream, spottedPictures(stream.format, 1, 1))[0];
    EXPECT_TRUE(decode(decoder, first.bytes, first.type, 0));
    return decode(decoder, wrap(stream.format, 0, predicted.bytes()), FrameType::Predicted, 0);
}

TEST(H26LDecoder, VectorsEndThirtyTwoSamplesOutside) {
    // In quarters of a sample, for a macroblock at 0 in a picture of 16: -128 is 32 samples to the
    // left, and 192 is 48 to the right, 32 beyond the edge. One quarter more must fail. The test
    // counts on a predicted vector of zero, so that the codes are the vector itself.
    constexpr int kLow = -4 * 32, kHigh = 4 * (16 + 32);
    struct Case {
        int x, y;
        bool good;
    };
    for (const Case& c : {Case{kLow, kHigh, true}, Case{kHigh, kLow, true}, Case{kLow - 1, 0, false},
                          Case{kHigh + 1, 0, false}, Case{0, kLow - 1, false}, Case{0, kHigh + 1, false}}) {
        BitWriter bits;
        bits.code(0);  // nothing skipped
        bits.code(0);  // one vector for all
        bits.signedCode(c.x);
        bits.signedCode(c.y);
        bits.code(0);  // no differences
        EXPECT_EQ(decodeOneBlock(bits) != nullptr, c.good) << c.x << ", " << c.y;
    }
}

TEST(H26LDecoder, FrameThatEndsEarlyFails) {
    const Stream stream{.format = {.width = 64, .height = 32}};
    const Packet first = writeStream(stream, spottedPictures(stream.format, 1, 1))[0];
    // The picture has 4 by 2 macroblocks. Skipping all eight repeats the reference, while after
    // seven the data end with one still to come. A new decoder each time keeps the cases apart.
    for (const unsigned skipped : {7u, 8u}) {
        codecs::H26LDecoder decoder(64, 32);
        ASSERT_TRUE(decode(decoder, first.bytes, first.type, 0));
        BitWriter bits;
        bits.code(skipped);
        const auto picture = decode(decoder, wrap(stream.format, 0, bits.bytes()), FrameType::Predicted, 0);
        EXPECT_EQ(difference(picture, first.picture), skipped == 8 ? "" : "no picture");
    }
}

TEST(H26LDecoder, FramesWithoutTheirReferencesFail) {
    const Stream stream{.between = 1};
    const std::vector<Packet> packets = writeStream(stream, spottedPictures(stream.format, 3, 1));  // I P B
    codecs::H26LDecoder decoder(stream.format.width, stream.format.height);
    // Any picture that does come out must be the right one, even where the caller expects none.
    const auto isDecoded = [&](std::size_t i) {
        const auto picture = decode(decoder, packets[i].bytes, packets[i].type, stream.between);
        EXPECT_TRUE(!picture || difference(picture, packets[i].picture).empty());
        return picture != nullptr;
    };
    // P needs one reference and B two, so both fail until those are there, and the failures must
    // not spoil what follows. The second pass shows that forget() leaves nothing behind to predict
    // from.
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_FALSE(isDecoded(1));
        EXPECT_TRUE(isDecoded(0));
        EXPECT_FALSE(isDecoded(2));
        EXPECT_TRUE(isDecoded(1));
        EXPECT_TRUE(isDecoded(2));
        decoder.forget();
    }
}

// There is only one part, whatever its length in the header.
TEST(H26LDecoder, FramesEndWithTheirPacket) {
    const Stream stream;
    Packet packet = writeStream(stream, spottedPictures(stream.format, 1, 1))[0];
    // Overwrites the length of the data, the last four bytes before the payload, with zero. The
    // picture must still come out whole.
    std::fill_n(packet.bytes.begin() + 16, 4, std::uint8_t{0});
    codecs::H26LDecoder decoder(stream.format.width, stream.format.height);
    EXPECT_EQ(difference(decode(decoder, packet.bytes, packet.type, 0), packet.picture), "");
}

TEST(H26LDecoder, FirstFieldThatClaimsTooMuchHasHalf) {
    const Stream stream{.format = {.interlaced = true}};
    const Packet packet = writeStream(stream, spottedPictures(stream.format, 1, 1))[0];
    // Both fields filled up to the same length.
    const auto payload = std::span(packet.bytes).subspan(20);
    // The length of the first field has its lowest byte first. Two bytes are enough for a picture
    // this small.
    const std::size_t first = packet.bytes[4] | packet.bytes[5] << 8, second = payload.size() - first;
    // The shorter field is followed by zeros, which must not disturb it. The second one starts
    // exactly in the middle.
    Bytes even(2 * std::max(first, second));
    std::ranges::copy(payload.first(first), even.begin());
    std::ranges::copy(payload.subspan(first), even.begin() + std::ptrdiff_t(even.size() / 2));
    codecs::H26LDecoder decoder(stream.format.width, stream.format.height);
    // The length given for the first field is one byte more than both have together, so it can't
    // be used and the decoder has to split the data in half.
    const Bytes bytes = wrap(stream.format, stream.quantiser, even, even.size() + 1);
    EXPECT_EQ(difference(decode(decoder, bytes, packet.type, 0), packet.picture), "");
}

// Spoils a packet in one of four ways: cut short, perhaps to nothing, exchanged for another, given
// a wrong length, or changed in up to three bytes. It needs a packet with its whole header, as the
// lengths are written at fixed places.
void damage(Bytes& bytes, const std::vector<Packet>& others, std::mt19937& random) {
    const auto below = [&](std::size_t limit) { return random() % limit; };
    switch (below(4)) {
        case 0:
            bytes.resize(below(bytes.size()));
            break;
        case 1:
            bytes = others[below(others.size())].bytes;
            break;
        case 2: {  // a length: of the first field, or of all
            static constexpr std::uint8_t kLengths[][4] = {{0, 0, 0, 0}, {1, 0, 0, 0}, {255, 255, 255, 255}};
            std::ranges::copy(kLengths[below(3)], bytes.begin() + (below(2) ? 4 : 16));
            break;
        }
        default:
            // The mask is 1 to 255 and so never leaves a byte as it was.
            for (int i = 0; i < 3; ++i) bytes[below(bytes.size())] ^= std::uint8_t(1 + below(255));
    }
}

TEST(H26LDecoder, DamageEndsWithTheNextIntraFrame) {
    // A fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    for (unsigned seed = 0; seed < 21; ++seed) {
        const Stream stream{.format = kFormats[seed % std::size(kFormats)],
                            .between = int(seed % 3),
                            .intraEvery = 3,
                            .seed = seed};
        SCOPED_TRACE(nameOf(stream));
        const std::vector<Packet> packets = writeStream(stream, spottedPictures(stream.format, 16, seed));
        codecs::H26LDecoder decoder(stream.format.width, stream.format.height);
        int references = 0;  // since the last damage
        for (std::size_t i = 0; i < packets.size(); ++i) {
            const Packet& packet = packets[i];
            const bool isReference = packet.type != FrameType::Bidirectional;
            // The stream's first packet tells its format.
            if (i > 0 && random() % 4 == 0) {
                Bytes bytes = packet.bytes;
                damage(bytes, packets, random);
                // The result doesn't matter, only that the decoder survives. `between` is random
                // as well, from -1 to 2.
                decode(decoder, bytes, packet.type, int(random() % 4) - 1);
                // A damaged B frame leaves the count alone, because nothing is predicted from it.
                if (isReference) references = 0;
                continue;
            }
            const auto picture = decode(decoder, packet.bytes, packet.type, stream.between);
            // If a P frame is damaged, the next intra frame must be right at once and makes the
            // count 1. B frames between the two still lack a reference and aren't compared; after
            // one more good P frame they are.
            const int needed = packet.type == FrameType::Intra ? 0 : isReference ? 1 : 2;
            // Such a frame was decoded all the same, but it doesn't count as a reference either,
            // since it may rest on damaged ones.
            if (references < needed) continue;
            ASSERT_EQ(difference(picture, packet.picture), "") << "picture " << packet.shown;
            if (isReference) ++references;
        }
    }
}

}  // namespace
