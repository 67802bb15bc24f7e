/*
 * Encodes short clips with the ffmpeg program, cuts them into frames and checks what Mpeg4Decoder
 * makes of them. make() writes a clip, framesOf() splits it and decode() returns whole pictures in
 * display order. peerPictures() has FFmpeg decode the same file into the same layout, Y, U and V
 * without row padding, so the two lists compare byte for byte. Where FFmpeg isn't the measure, the
 * decoder's own output for the intact stream or the header values it reports are.
 */
#include "codecs/video/mpeg4/Mpeg4Decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>
#include <string>

#include "codecs/video/tests/Mpeg4Frames.h"
#include "testkit/Testkit.h"

namespace codecs {
namespace {

using Bytes = std::vector<std::uint8_t>;
using test::framesOf;

// Pictures in the order in which they are shown, in 4:2:0.
std::vector<Bytes> decode(const std::vector<Bytes>& frames) {
    Mpeg4Decoder decoder;
    std::vector<Bytes> pictures;
    // The latest reference picture waits here until the next one arrives, because B pictures that
    // follow it in the stream are shown before it. Coded I0 P3 B1 B2 P6 comes out as 0 1 2 3 6.
    Bytes held;
    const auto show = [&](Bytes& picture) {
        if (!picture.empty()) pictures.push_back(std::move(picture));
        picture.clear();
    };
    for (const Bytes& frame : frames) {
        const Mpeg4Decoder::Result result = decoder.decode(frame);
        if (!result.picture) continue;
        Bytes picture;
        const Planes planes = result.picture->frame();
        for (std::size_t i = 0; i < 3; ++i) {
            // Copies just the visible part of each row. Chroma sizes round up, so a width of 175
            // gives 88.
            const int width = i ? (decoder.vol().width + 1) / 2 : decoder.vol().width;
            const int height = i ? (decoder.vol().height + 1) / 2 : decoder.vol().height;
            for (int y = 0; y < height; ++y)
                picture.insert(picture.end(), planes[i].at(0, y), planes[i].at(width, y));
        }
        // The first reference swaps in an empty buffer, which show() skips.
        if (result.isReference) std::swap(picture, held);
        show(picture);
    }
    show(held);
    return pictures;
}

// As FFmpeg shows them with the transform that this decoder has, too.
std::vector<Bytes> peerPictures(const std::filesystem::path& path, std::size_t pictureBytes) {
    // Inverse transforms differ in their rounding, so equal bytes need the same one. Passthrough
    // keeps FFmpeg from repeating or dropping pictures to even out their times.
    const Bytes all =
        testkit::outputOf("ffmpeg -nostdin -v error -threads 1 -cpuflags 0 -idct xvid -f m4v -i " +
                          testkit::quoted(path) + " -vsync passthrough -f rawvideo -");
    std::vector<Bytes> pictures;
    // A remainder shorter than a picture is dropped, so a truncated output shows up as a wrong
    // count.
    for (std::size_t at = 0; at + pictureBytes <= all.size(); at += pictureBytes)
        pictures.emplace_back(&all[at], &all[at] + pictureBytes);
    return pictures;
}

struct Stream {
    const char* arguments;
    int width = 176, height = 144;
    std::size_t pictureBytes() const {
        // For 175x141 this is 24675 + 2 * 88 * 71 = 37171 bytes.
        return static_cast<std::size_t>(width * height + 2 * ((width + 1) / 2) * ((height + 1) / 2));
    }
};

// With noise, so that macroblocks of all types occur.
std::filesystem::path make(const Stream& stream, const testkit::TempFolder& folder) {
    // Each call overwrites the same file, so a caller has to read the clip before it makes the
    // next one in that folder.
    const auto path = folder / "clip.m4v";
    // The fixed seed gives the same noise in each run. Without exact=1 the crop filter would round
    // odd sizes such as 175x141 to fit the chroma.
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=176x144:rate=25,noise=alls=12:allf=t:all_seed=1,crop=" +
            std::to_string(stream.width) + ":" + std::to_string(stream.height) +
            ":exact=1 -frames:v 20 -c:v mpeg4 -threads 1 " + stream.arguments + " -f m4v",
        path);
    return path;
}

TEST(Mpeg4Decoder, EqualsFfmpegBitForBit) {
    const testkit::TempFolder folder;
    for (const Stream& stream :
         {Stream{"-q:v 1"}, Stream{"-q:v 31"}, Stream{"-q:v 4 -flags +mv4+aic"}, Stream{"-q:v 4 -bf 2 -g 9"},
          Stream{"-q:v 4 -mpeg_quant 1 -bf 2"}, Stream{"-q:v 4 -bf 2", 174, 142},
          Stream{"-q:v 3 -flags +mv4", 175, 141}, Stream{"-q:v 4 -flags +ildct+ilme+mv4 -alternate_scan 1"},
          Stream{"-q:v 4 -flags +ildct+ilme -bf 2 -top 0"}, Stream{"-q:v 4 -flags +ildct+ilme -bf 2 -top 1"},
          Stream{"-q:v 4 -ps 200 -flags +mv4"}, Stream{"-q:v 4 -ps 200 -bf 2"}}) {
        SCOPED_TRACE(stream.arguments);
        const auto path = make(stream, folder);
        const auto want = peerPictures(path, stream.pictureBytes());
        // Two empty lists would be equal as well, hence the count.
        EXPECT_EQ(want.size(), 20u);
        EXPECT_TRUE(decode(framesOf(testkit::readFile(path))) == want);
    }
}

// Their vectors count in fields, whose length the first picture behind the key frame must not tell: it lacks
// a reference.
TEST(Mpeg4Decoder, ShowsTheSameInterlacedPicturesFromAnyKeyFrameOn) {
    const testkit::TempFolder folder;
    auto frames = framesOf(testkit::readFile(make({"-q:v 4 -flags +ildct+ilme -bf 2 -g 9"}, folder)));
    const auto whole = decode(frames);
    frames.erase(frames.begin(), frames.begin() + 7);  // I P B B P B B, and an I that is shown as the tenth
    EXPECT_TRUE(decode(frames) == std::vector<Bytes>(whole.begin() + 9, whole.end()));
}

TEST(Mpeg4Decoder, HoldsBackPicturesThoughTheHeadersDenyIt) {
    const testkit::TempFolder folder;
    auto frames = framesOf(testkit::readFile(make({"-q:v 4 -bf 2 -g 9"}, folder)));
    Mpeg4Decoder decoder;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        constexpr std::uint8_t kVol[] = {0, 0, 1, 0x20};
        const auto vol = std::search(frames[i].begin(), frames[i].end(), kVol, std::end(kVol));
        // In these headers 24 bits lie between the start code and low_delay, which makes it the
        // top bit of the eighth byte. Frames without this header stay as they are.
        if (vol != frames[i].end()) vol[7] |= 0x80;  // low_delay
        decoder.decode(frames[i]);
        // The order is I P B, so frame 2 is the first B picture and refutes the flag. Later key
        // frames set it again in their headers, but the decoder must not go back to believing it.
        EXPECT_EQ(decoder.vol().lowDelay, i < 2) << i;
    }
}

using Bits = std::vector<bool>;
// The highest bit of each byte comes first, as in the stream.
Bits bitsOf(const Bytes& bytes) {
    Bits bits;
    for (const int byte : bytes)
        for (int i = 7; i >= 0; --i) bits.push_back(byte >> i & 1);
    return bits;
}
// Stuffed to a whole number of bytes.
Bytes bytesOf(Bits bits) {
    // The zero is added even when the bits already fill their bytes, which then costs a whole
    // byte, 0x7F. So the end of the data can be found again by dropping the ones and then one
    // zero.
    bits.push_back(false);
    while (bits.size() % 8 != 0) bits.push_back(true);
    Bytes bytes(bits.size() / 8);
    for (std::size_t i = 0; i < bits.size(); ++i)
        bytes[i / 8] = static_cast<std::uint8_t>(bytes[i / 8] | bits[i] << (7 - i % 8));
    return bytes;
}
// Lets each packet of a predicted picture say again what the picture's header says.
Bytes withRepeatedHeaders(const Bytes& frame) {
    // These widths hold for make()'s clips alone: 176x144 has 99 macroblocks, whose number takes 7
    // bits, and the marker has 17 bits when fcode is 1. The frame must begin with the picture's
    // start code, without other headers before it.
    constexpr std::size_t kMarker = 17, kNumberAndQuantiser = 7 + 5;
    const Bits bits = bitsOf(frame);
    // Behind the start code: type, time (0, marker, 5 bits, marker), coded, rounding, threshold, quantiser,
    // fcode
    const auto header = bits.begin() + 32;
    // The leading one says that a repeated header follows. Then come time, type, threshold and
    // fcode, in the order of a packet header, which isn't that of the picture header.
    Bits repeated{true};
    repeated.insert(repeated.end(), header + 2, header + 10);
    repeated.insert(repeated.end(), header, header + 2);
    repeated.insert(repeated.end(), header + 12, header + 15);
    repeated.insert(repeated.end(), header + 20, header + 23);

    Bytes result;
    std::size_t begin = 0;
    for (std::size_t i = 4; i <= frame.size(); ++i) {
        // A marker starts on a byte boundary with 16 zeros and a one. The search begins behind the
        // start code, and the pass at frame.size() closes the last packet.
        const bool isMarker = i + 2 < frame.size() && !frame[i] && !frame[i + 1] && frame[i + 2] & 0x80;
        if (!isMarker && i < frame.size()) continue;
        if (begin == 0) {
            result.assign(frame.begin(), frame.begin() + static_cast<std::ptrdiff_t>(i));
        } else {
            Bits packet(bits.begin() + static_cast<std::ptrdiff_t>(begin * 8),
                        bits.begin() + static_cast<std::ptrdiff_t>(i * 8));
            while (packet.back()) packet.pop_back();
            // With the ones gone, this removes the zero of the stuffing; bytesOf() stuffs the
            // longer packet anew.
            packet.pop_back();
            const auto at = packet.begin() + kMarker + kNumberAndQuantiser;
            *at = repeated[0];
            // Since the flag itself is overwritten, 16 bits are added and each packet grows by
            // exactly two bytes.
            packet.insert(at + 1, repeated.begin() + 1, repeated.end());
            const Bytes bytes = bytesOf(packet);
            result.insert(result.end(), bytes.begin(), bytes.end());
        }
        begin = i;
    }
    return result;
}

// What FFmpeg reads, but doesn't write.
TEST(Mpeg4Decoder, ReadsRepeatedHeadersAndPicturesThatAreNotCoded) {
    const testkit::TempFolder folder;
    const Stream stream{"-q:v 4 -ps 200 -g 100"};
    const auto path = make(stream, folder);
    std::vector<Bytes> frames = framesOf(testkit::readFile(path));
    Bytes all = frames[0];
    for (std::size_t i = 1; i < frames.size(); ++i) {
        const std::size_t before = frames[i].size();
        frames[i] = withRepeatedHeaders(frames[i]);
        // Fails if a frame had no second packet, as nothing would have been repeated.
        EXPECT_GT(frames[i].size(), before);
        all.insert(all.end(), frames[i].begin(), frames[i].end());
    }
    testkit::writeFile(path, all);
    auto want = peerPictures(path, stream.pictureBytes());
    ASSERT_EQ(want.size(), 20u);
    EXPECT_TRUE(decode(frames) == want);

    // Predicted, no whole second, marker, time 0, marker, not coded.
    frames.insert(frames.begin() + 7, Bytes{0, 0, 1, 0xB6, 0b01010000, 0b01011111});
    // Without B pictures both lists have the same order, and a picture that isn't coded repeats
    // the one before it.
    want.insert(want.begin() + 7, want[6]);
    EXPECT_TRUE(decode(frames) == want);
}

TEST(Mpeg4Decoder, ShowsEveryPictureOfADamagedStream) {
    const testkit::TempFolder folder;
    for (const Stream& stream : {Stream{"-q:v 4 -g 10"}, Stream{"-q:v 4 -ps 200 -bf 2 -g 10"},
                                 Stream{"-q:v 4 -bf 2 -g 10 -flags +ildct+ilme"}}) {
        SCOPED_TRACE(stream.arguments);
        const std::vector<Bytes> whole = framesOf(testkit::readFile(make(stream, folder)));
        const std::vector<Bytes> want = decode(whole);
        auto frames = whole;
        // Damage spreads through prediction until a key frame, so exact equality is asked from
        // picture 12 on, while the number of pictures must not change at all.
        frames[4].resize(frames[4].size() / 2);
        frames[6].resize(frames[6].size() / 2);
        const std::vector<Bytes> halves = decode(frames);
        ASSERT_EQ(halves.size(), want.size());
        EXPECT_TRUE(std::equal(want.begin() + 12, want.end(), halves.begin() + 12))
            << "behind the next key frame";
        EXPECT_LT(testkit::difference(halves[6], want[6]), 40);

        // The fixed seed makes a failing round repeatable. About a third of the frames get one
        // flipped bit; the pictures go unchecked, as the decoder just has to get through.
        std::mt19937 random(1);
        for (int round = 0; round < 30; ++round) {
            frames = whole;
            for (Bytes& frame : frames)
                if (random() % 3 == 0)
                    frame[random() % frame.size()] ^= static_cast<std::uint8_t>(1 << random() % 8);
            decode(frames);
        }
    }
}

TEST(Mpeg4Decoder, TellsWhatItHasNoToolsFor) {
    const testkit::TempFolder folder;
    // Folds three answers into one number: the width, 0 for a frame without a size header, and -1
    // for a stream that the decoder can't handle.
    const auto widthOf = [](const Bytes& frame) {
        const auto size = Mpeg4Decoder::sizeOf(frame);
        return size ? size->width : -1;
    };
    const Bytes plain = testkit::readFile(make({"-bf 2"}, folder));
    EXPECT_EQ(widthOf(plain), 176);
    EXPECT_EQ(widthOf(framesOf(plain)[1]), 0);
    for (const char* options : {"-flags +qpel", "-data_partitioning 1"})
        EXPECT_EQ(widthOf(testkit::readFile(make({options}, folder))), -1) << options;
}

}  // namespace
}  // namespace codecs
