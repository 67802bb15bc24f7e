/*
 * Plays the same Motion JPEG frames through MjpegDecode and FFmpegDecoder and compares results,
 * range flags and samples. The clips come from the ffmpeg program, and several tests then rewrite
 * the bytes of the frames to get streams that the encoder doesn't make. Both decoders run through
 * the same play function, each with a pool of its own, so a difference comes from the decoder. Two
 * tests go without the peer and check sizes that can't be true and the order of fields.
 */
#include "qzplay/Src/VideoDecode/MjpegDecode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "codecs/image/tests/JpegPeer.h"
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

using test::CodedFrame;
using Bytes = std::vector<std::uint8_t>;

// Neither is a multiple of 16: with halved chroma 352 x 288 samples are coded, and the last 2
// columns and rows have to be cut off. The ffmpeg command below repeats the size.
constexpr int kWidth = 350, kHeight = 286;

// 0.4 seconds at 25 pictures a second make ten frames.
std::vector<CodedFrame> makeClip(const std::string& arguments) {
    const testkit::TempFolder folder;
    const std::string path = (folder / "clip.mjpeg").string();
    testkit::outputOf("ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=350x286:rate=25:duration=0.4 " +
                      arguments + " -c:v mjpeg -q:v 3 " + testkit::quoted(path));
    return test::readClip(path, VideoCodec::MJPEG, kWidth, kHeight);
}

// The payload has to be set again, since it would still lead into the old buffer.
void replace(CodedFrame& frame, Bytes bytes) {
    frame.bytes = std::move(bytes);
    frame.info.payload = frame.bytes.data();
    frame.info.payloadLength = static_cast<int>(frame.bytes.size());
}

// As many cameras send their pictures.
void cutHuffmanTables(CodedFrame& frame) {
    static constexpr std::uint8_t kTables[] = {0xFF, 0xC4};
    Bytes bytes = frame.bytes;
    const auto find = [&] {
        return std::search(bytes.begin(), bytes.end(), std::begin(kTables), std::end(kTables));
    };
    // The two bytes behind the marker are the segment's length, which counts itself but not the
    // marker: 00 1F takes away 31 + 2 = 33 bytes. Erasing invalidates the iterators, so the search
    // starts anew each time.
    for (auto at = find(); at != bytes.end(); at = find()) bytes.erase(at, at + 2 + (at[2] << 8 | at[3]));
    // Without a table to cut, the test would prove nothing.
    ASSERT_LT(bytes.size(), frame.bytes.size());
    replace(frame, std::move(bytes));
}

struct Picture {
    int result = 0;
    bool fullRange = false;
    Bytes samples;  // of all planes
};

// Keeps a failed result beside the good ones, so that both decoders can be compared on damaged
// frames too. Rows are copied without the padding behind them, as the strides of two decoders may
// differ, and before the next frame can reuse the memory.
std::vector<Picture> play(IVideoDecode& decoder, const std::vector<CodedFrame>& frames) {
    test::TestPool pool;
    EXPECT_EQ(decoder.Open({kWidth, kHeight, VideoCodec::MJPEG, 25, 0}), 1);
    std::vector<Picture> pictures;
    for (const CodedFrame& frame : frames) {
        VideoDecodeInput input;
        input.reference = pool.GetRefFrame(nullptr, 1);
        input.payload = frame.info.payload;
        input.payloadLength = frame.info.payloadLength;
        VideoDecodeOutput output;
        Picture& picture = pictures.emplace_back();
        picture.result = decoder.Decode(frame.info, input, output);
        picture.fullRange = output.fullRange;
        for (int i = 0; i < 3; ++i) {
            for (int y = 0; y < output.heights[i]; ++y) {
                const std::uint8_t* const row = output.planes[i] + std::ptrdiff_t{output.strides[i]} * y;
                picture.samples.insert(picture.samples.end(), row, row + output.widths[i]);
            }
        }
    }
    decoder.Close();
    return pictures;
}

// `within` is the largest difference allowed for a single sample; 0 asks for identical pictures.
void expectPicturesOfFfmpeg(const std::vector<CodedFrame>& frames, int within) {
    ASSERT_FALSE(frames.empty());
    MjpegDecode decoder;
    FFmpegDecoder peer;
    const std::vector<Picture> ours = play(decoder, frames);
    const std::vector<Picture> theirs = play(peer, frames);
    for (std::size_t i = 0; i < frames.size(); ++i) {
        SCOPED_TRACE("picture " + std::to_string(i));
        EXPECT_EQ(ours[i].result, theirs[i].result);
        EXPECT_EQ(ours[i].fullRange, theirs[i].fullRange);
        // Ends the check before the loop below could read past the shorter picture.
        ASSERT_EQ(ours[i].samples.size(), theirs[i].samples.size());
        int largest = 0;
        for (std::size_t k = 0; k < ours[i].samples.size(); ++k)
            largest = std::max(largest, std::abs(ours[i].samples[k] - theirs[i].samples[k]));
        EXPECT_LE(largest, within);
    }
}

TEST(MjpegDecode, PicturesAreThoseOfFfmpeg) {
    expectPicturesOfFfmpeg(makeClip("-pix_fmt yuvj420p"), 2);
    expectPicturesOfFfmpeg(makeClip("-pix_fmt yuv420p -strict unofficial"), 2);  // limited range
}

// The clip must be coded with the standard tables: a decoder can put those in where they are
// missing, but could not guess tables made for the picture.
TEST(MjpegDecode, HuffmanTablesMayBeMissing) {
    std::vector<CodedFrame> frames = makeClip("-pix_fmt yuvj420p -huffman default");
    for (CodedFrame& frame : frames) cutHuffmanTables(frame);
    expectPicturesOfFfmpeg(frames, 2);
}

TEST(MjpegDecode, GreyPicturesPlay) {
    std::vector<CodedFrame> frames = makeClip("-pix_fmt yuvj420p");
    const codecs::test::Planes grey = codecs::test::makePicture(kWidth, kHeight, 1);
    for (CodedFrame& frame : frames) replace(frame, codecs::test::peerFile({.isGrey = true}, grey));
    expectPicturesOfFfmpeg(frames, 2);
}

TEST(MjpegDecode, OneDamagedFrameLeavesTheOthersAlone) {
    std::vector<CodedFrame> frames = makeClip("-pix_fmt yuvj420p");
    // Only the markers for start and end of an image, with no picture between them. The result
    // must be that of the peer, and the frames behind it must still match.
    replace(frames[3], {0xFF, 0xD8, 0xFF, 0xD9});
    expectPicturesOfFfmpeg(frames, 2);
}

// Nobody shall pay with his memory for what a few bytes claim.
TEST(MjpegDecode, PicturesThatCannotBeThereAreRefused) {
    constexpr int kSide = 12'000;
    const codecs::test::Planes small = codecs::test::makePicture(64, 64);
    // The size in the file is too large each time; the one told to Open agrees with it in the
    // first two cases and is the true 64 in the third.
    for (const auto& [isProgressive, told] : {std::pair{false, kSide}, {true, kSide}, {true, 64}}) {
        Bytes file = codecs::test::peerFile({.isProgressive = isProgressive}, small);
        const std::uint8_t start[] = {0xFF, static_cast<std::uint8_t>(isProgressive ? 0xC2 : 0xC0)};
        // Behind the marker stand two bytes of length and one of precision, then the height and
        // the width with two bytes each, higher byte first. 12000 becomes 0x2E, 0xE0.
        const auto size = std::search(file.begin(), file.end(), std::begin(start), std::end(start)) + 5;
        for (const int at : {0, 2}) {
            size[at] = kSide >> 8;
            size[at + 1] = kSide & 255;
        }
        test::TestPool pool;
        MjpegDecode decoder;
        ASSERT_EQ(decoder.Open({told, told, VideoCodec::MJPEG, 25, 0}), 1);
        VideoDecodeInput input;
        input.reference = pool.GetRefFrame(nullptr, 1);
        input.payload = file.data();
        input.payloadLength = static_cast<int>(file.size());
        VideoDecodeOutput output;
        EXPECT_LE(decoder.Decode({}, input, output), 0);
        EXPECT_EQ(output.planes[0], nullptr);
    }
}

TEST(MjpegDecode, TwoPicturesInAFrameGoToFfmpeg) {
    std::vector<CodedFrame> frames = makeClip("-pix_fmt yuvj420p");
    // Goes forward, so that frame i + 1 still holds a single picture when it is appended. The last
    // frame stays as it was.
    for (std::size_t i = 0; i + 1 < frames.size(); ++i) {
        Bytes both = frames[i].bytes;
        both.insert(both.end(), frames[i + 1].bytes.begin(), frames[i + 1].bytes.end());
        replace(frames[i], std::move(both));
    }
    expectPicturesOfFfmpeg(frames, 0);
}

// As capture cards write them: the lower field comes first.
TEST(MjpegDecode, FieldsComeIntoTheirPlaces) {
    std::vector<CodedFrame> frames = makeClip("-vf scale=350:143,lutyuv=y=40 -pix_fmt yuvj420p");
    const std::vector<CodedFrame> upper = makeClip("-vf scale=350:143,lutyuv=y=200 -pix_fmt yuvj420p");
    // Each field has 143 rows, half of the 286 told to the decoder. The dark one, with luma 40,
    // comes first in the data, yet belongs in the odd rows.
    for (std::size_t i = 0; i < frames.size(); ++i) {
        Bytes both = frames[i].bytes;
        both.insert(both.end(), upper[i].bytes.begin(), upper[i].bytes.end());
        replace(frames[i], std::move(both));
    }
    MjpegDecode decoder;
    for (const Picture& picture : play(decoder, frames)) {
        ASSERT_GT(picture.samples.size(), 2U * kWidth);
        // The first sample of row 0 must come from the bright field, that of row 1 from the dark
        // one.
        EXPECT_GT(picture.samples[0], 150);
        EXPECT_LT(picture.samples[kWidth], 90);
    }
}

}  // namespace
}  // namespace qzplay
