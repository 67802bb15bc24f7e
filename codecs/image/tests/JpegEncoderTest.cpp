/*
 * Encodes generated pictures through the QZ_JPEGENC calls and judges the files with a peer codec:
 * by identical scan bytes, by equal decoded samples or by signal to noise ratio. Most tests build
 * parameters and a picture view from the same planes, and `encode` opens an encoder, writes one
 * file and closes it again. Lossless files go back through the project's own decoder instead. Two
 * tests work below that interface, on the forward transform for each processor and on the building
 * of Huffman tables. The last ones check refused parameters and pictures, buffers that are too
 * small, and the version.
 */
#include "codecs/image/jpegenc/JpegEncoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <set>
#include <string>
#include <utility>

#include "codecs/image/jpegdec/JpegDecoder.h"
#include "codecs/image/jpegenc/HuffmanEncoder.h"
#include "codecs/image/tests/JpegPeer.h"
#include "platform/tests/Processors.h"

namespace codecs {
namespace {

using test::PeerFile;
using test::Plane;
using test::Planes;
using Bytes = std::vector<std::uint8_t>;
namespace Csp = JpegColourSpace;

// The size limits are taken from the luma plane, so a picture of these planes just fits and one
// more column or line does not.
jpg_enc_param paramsFor(int colourSpace, const Planes& picture) {
    jpg_enc_param params;
    params.csp = colourSpace;
    params.maxwidth = static_cast<std::uint32_t>(picture[0].width);
    params.maxheight = static_cast<std::uint32_t>(picture[0].height);
    return params;
}

// Only borrows the samples: the planes must outlive the picture. Strides equal the plane widths,
// as the rows lie without gaps, and a single plane leaves `u` and `v` null.
jpg_enc_picture pictureOf(const Planes& planes) {
    jpg_enc_picture picture{};
    picture.width = picture.yStride = planes[0].width;
    picture.height = planes[0].height;
    picture.y = planes[0].samples.data();
    if (planes.size() > 1) {
        picture.uStride = picture.vStride = static_cast<std::uint32_t>(planes[1].width);
        picture.u = planes[1].samples.data();
        picture.v = planes[2].samples.data();
    }
    return picture;
}

// The file, empty after a failure.
Bytes encode(const jpg_enc_param& params, const jpg_enc_picture& picture) {
    JpegEncoder* encoder = nullptr;
    EXPECT_EQ(QZ_JPEGENC_Open(&encoder, &params), 0);
    // Six bytes for each pixel and 4096 for the headers, so that room is no matter even at quality
    // 100. A picture of 48 x 16 gets 4608 + 4096 = 8704 bytes.
    Bytes file(static_cast<std::size_t>(picture.width * picture.height * 6 + 4096));
    const jpg_enc_stream stream{file.data(), static_cast<int>(file.size())};
    const int size = QZ_JPEGENC_Encode(encoder, &picture, &stream);
    QZ_JPEGENC_Close(encoder);
    // EXPECT rather than ASSERT, since the latter returns without a value and cannot stand in a
    // function that gives one back. A negative size then becomes an empty file.
    EXPECT_GT(size, 0);
    file.resize(static_cast<std::size_t>(std::max(size, 0)));
    return file;
}

// The coded picture with the marker before it and the one behind it.
Bytes scanOf(const Bytes& file) {
    // Leaves out the headers, which may differ between two encoders although the coded data agree.
    // Without a scan marker the result is empty.
    static constexpr std::uint8_t kScan[] = {0xFF, 0xDA};
    return {std::search(file.begin(), file.end(), std::begin(kScan), std::end(kScan)), file.end()};
}

// `divideX` and `divideY` say by how much the chroma planes are smaller than luma. The same
// numbers serve as the peer's sampling factors.
struct Layout {
    const char* name;
    int colourSpace;
    int count, divideX, divideY;
};
constexpr Layout kLayouts[] = {
    {"4:2:0", Csp::Yuv420Full, 3, 2, 2},        {"4:2:2", Csp::Yuv422Full, 3, 2, 1},
    {"4:4:4", Csp::Yuv444Full, 3, 1, 1},        {"components", Csp::Components, 3, 1, 1},
    {"grey", Csp::JPEG_PIX_TYPE_GRAY, 1, 1, 1},
};

TEST(JpegEncoder, AccurateModeWritesWhatThePeerWrites) {
    for (const Layout& layout : kLayouts) {
        const Planes planes = test::makePicture(320, 240, layout.count, layout.divideX, layout.divideY);
        for (const int quality : {5, 50, 75, 93, 100}) {
            SCOPED_TRACE(layout.name + std::string(" ") + std::to_string(quality));
            jpg_enc_param params = paramsFor(layout.colourSpace, planes);
            params.fdct_mode = 1;
            params.quality = quality;
            // The peer gets the raw planes too, so no colour conversion or resampling of its own
            // can make the bytes differ.
            PeerFile peer{.horizontal = layout.divideX, .vertical = layout.divideY, .quality = quality};
            EXPECT_EQ(scanOf(encode(params, pictureOf(planes))),
                      scanOf(test::peerFileOfRawPlanes(peer, planes)));
            // The entropy coder is switched on both sides at once. Transform and quality stay, so
            // a difference that shows only here lies in the arithmetic coding.
            params.encode_type = JpegEncodeType::Arithmetic;
            peer.isArithmetic = true;
            EXPECT_EQ(scanOf(encode(params, pictureOf(planes))),
                      scanOf(test::peerFileOfRawPlanes(peer, planes)));
        }
    }
}

TEST(JpegEncoder, AllProcessorsFindTheSameLevels) {
    // A fixed seed keeps the blocks the same from run to run.
    std::minstd_rand random(1);
    // Pairs of transform and quality mode. Modes 0 and 3 appear with quality mode 1 only; the
    // scale of mode 0 runs from 1 to 31 with small values fine, hence 2 there and 95 otherwise.
    for (const auto& [dctMode, qualityMode] : {std::pair{0, 1}, {1, 1}, {2, 1}, {3, 1}, {1, 0}, {2, 0}}) {
        SCOPED_TRACE(std::to_string(dctMode) + " " + std::to_string(qualityMode));
        // The reference that each processor's variant has to match.
        const ForwardDct plain(dctMode, qualityMode, qualityMode ? 95 : 2, platform::Processor::Any);
        for (const platform::Processor processor : platform::test::processors()) {
            const ForwardDct dct(dctMode, qualityMode, qualityMode ? 95 : 2, processor);
            // The range of the samples grows from 0..1 to 0..255, so that both nearly flat blocks,
            // with few levels left, and full contrast come up.
            for (int largest = 1; largest < 256; ++largest) {
                SampleBlock samples;
                for (std::int16_t& sample : samples)
                    sample = static_cast<std::int16_t>(static_cast<int>(random()) % (largest + 1) -
                                                       dct.levelShift());
                CodedBlock expected, found;
                // Both get the very same samples, so any difference comes from the transform and
                // quantisation.
                plain.transform(samples, 0, expected);
                dct.transform(samples, 0, found);
                ASSERT_EQ(found.levels, expected.levels);
                // `used` has a bit for each level that is not zero, and must agree as well as the
                // levels.
                ASSERT_EQ(found.used, expected.used);
            }
        }
    }
}

TEST(JpegEncoder, EveryModeAndSizeIsAsGoodAsThePeer) {
    // `mode` is the encoder's transform, `peer` the one it is measured against.
    struct Mode {
        int mode, peer;
        double within;  // dB
    };
    constexpr Mode kModes[] = {{0, 0, 0.1}, {1, 0, 0.001}, {2, 1, 0.5}, {3, 2, 0.5}};
    // No side is a multiple of 16, so blocks at the right and lower edge have to be filled up
    // beyond the picture.
    for (const auto& [width, height] : {std::pair{1366, 767}, {75, 33}, {17, 17}}) {
        for (const Layout& layout : kLayouts) {
            const Planes planes =
                test::makePicture(width, height, layout.count, layout.divideX, layout.divideY);
            for (const int quality : {30, 90}) {
                for (const Mode& mode : kModes) {
                    SCOPED_TRACE(layout.name + std::string(" ") + std::to_string(width) + " quality " +
                                 std::to_string(quality) + " mode " + std::to_string(mode.mode));
                    jpg_enc_param params = paramsFor(layout.colourSpace, planes);
                    params.fdct_mode = mode.mode;
                    params.quality = quality;
                    const PeerFile peer{.horizontal = layout.divideX,
                                        .vertical = layout.divideY,
                                        .quality = quality,
                                        .dct = mode.peer};
                    const Planes ours = test::peerPlanes(encode(params, pictureOf(planes)));
                    const Planes theirs = test::peerPlanes(test::peerFileOfRawPlanes(peer, planes));
                    // Both files are decoded by the peer, so only the encoders differ. The ratio
                    // is taken against the source: ours may be better by any amount but worse by
                    // no more than the margin.
                    EXPECT_GT(test::psnr(planes, ours), test::psnr(planes, theirs) - mode.within);
                }
            }
        }
    }
}

TEST(JpegEncoder, OptimisedTablesGiveTheSamePictureInFewerBytes) {
    for (const Layout& layout : kLayouts) {
        SCOPED_TRACE(layout.name);
        const Planes planes = test::makePicture(333, 250, layout.count, layout.divideX, layout.divideY);
        jpg_enc_param params = paramsFor(layout.colourSpace, planes);
        const Bytes standard = encode(params, pictureOf(planes));
        params.optimise = 1;
        const Bytes optimised = encode(params, pictureOf(planes));
        EXPECT_LT(optimised.size(), standard.size());
        // Tables change only how the levels are written, not the levels, so the decoded samples
        // must be equal.
        EXPECT_EQ(test::largestDifference(test::peerPlanes(optimised), test::peerPlanes(standard)), 0);
        // With the statistics switched on as well, the file must not change by a byte.
        params.statistics = 1;
        EXPECT_EQ(encode(params, pictureOf(planes)), optimised);
    }
}

TEST(JpegEncoder, NoSymbolsAreTooRareForACode) {
    // Each as frequent as the two before together: the codes would grow by a bit from one to the next.
    constexpr int kSymbols = 36;
    HuffmanCounter counter;
    int count = 1, before = 1;
    for (int i = 0; i < kSymbols; ++i) {
        // Four runs of zeros times nine sizes give the 36 symbols. For i = 35 the step is 4 and
        // the level 1 << 8 = 256: three zeros, then a level of nine bits.
        const int step = 1 + i % 4;  // zeros before a level, and the level
        for (int left = count; left > 0;) {
            CodedBlock block{};
            // Starts at `step` and not at 0, as position 0 is the DC level, which is coded apart.
            // A step of 4 fills positions 4 to 60, that is 15 symbols a block.
            for (int at = step; at < kBlockSize && left > 0; at += step, --left) {
                // Levels are stored in raster order, but the bits of `used` follow the zigzag
                // order, so each position has to be set in both ways.
                block.levels[kRasterOfZigzag[static_cast<std::size_t>(at)]] =
                    static_cast<std::int16_t>(1 << (i / 4));
                block.used |= std::uint64_t{1} << at;
            }
            counter.count(block, 0);
        }
        // The sum is formed before `count` is replaced, and `before` receives the old count: 2 and
        // 1 become 3 and 2.
        before = std::exchange(count, count + before);
    }
    const HuffmanTable table = counter.tables()[1][0];
    EXPECT_EQ(table.size(), kSymbols + 1U);  // and the end of a block
    // A set drops duplicates, so an equal size proves that each symbol has just one code.
    EXPECT_EQ(std::set<int>(table.symbols.begin(), table.symbols.begin() + kSymbols + 1).size(),
              kSymbols + 1U);
    // Measured in codes of 16 bits, of which there are 65536. A code of one bit takes 32768 of
    // them and one of 16 bits takes 1; what remains is unused.
    int room = 1 << 16;
    for (std::size_t i = 0; i < 16; ++i) room -= table.counts[i] << (15 - i);
    EXPECT_GT(room, 0) << "the code of all ones must stay free";
}

TEST(JpegEncoder, InterleavedChromaIsTakenApart) {
    const Planes planes = test::makePicture(37, 21, 3, 2, 2);
    const jpg_enc_picture apart = pictureOf(planes);
    // The same samples in three planes set the file that both interleaved orders have to give.
    const Bytes expected = encode(paramsFor(Csp::Yuv420, planes), apart);
    for (const int colourSpace : {int{Csp::InterleavedUV}, int{Csp::InterleavedVU}}) {
        const bool uFirst = colourSpace == Csp::InterleavedUV;
        Bytes pairs;
        for (std::size_t i = 0; i < planes[1].samples.size(); ++i) {
            pairs.push_back(planes[uFirst ? 1 : 2].samples[i]);
            pairs.push_back(planes[uFirst ? 2 : 1].samples[i]);
        }
        jpg_enc_picture picture = apart;
        // A row of pairs is twice as long as a row of one chroma plane. The stride goes into
        // `uStride` for both orders.
        picture.uStride = 2 * apart.uStride;
        picture.vStride = 0;
        // Only the pointer of the component that comes first is set, and the other stays null.
        picture.u = uFirst ? pairs.data() : nullptr;
        picture.v = uFirst ? nullptr : pairs.data();
        EXPECT_EQ(encode(paramsFor(colourSpace, planes), picture), expected);
    }
}

TEST(JpegEncoder, LimitedRangeIsStretched) {
    // Columns of the values that the ranges begin and end with.
    Planes planes = test::makePicture(48, 16, 3, 1, 1);
    // Three columns of 16 samples, so their edges fall between blocks and no block mixes two
    // values.
    for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 48; ++x) {
            planes[0].at(x, y) = x < 16 ? 16 : x < 32 ? 235 : 255;
            planes[1].at(x, y) = x < 16 ? 128 : x < 32 ? 16 : 240;
        }
    }
    jpg_enc_param params = paramsFor(Csp::Yuv444, planes);
    // The finest quality, so that quantisation cannot hide an error in the stretching; 1 is left
    // for rounding.
    params.quality = 100;
    params.convertRange = 1;
    const Planes out = test::peerPlanes(encode(params, pictureOf(planes)));
    // Read in the middle of each column. Luma 16 becomes 0 and 235 becomes 255, and 255 lies above
    // the range and is clamped. Chroma keeps 128 in place, while 16 and 240 move to 0 and 255.
    for (const auto& [x, luma, chroma] : {std::array{8, 0, 128}, {24, 255, 0}, {40, 255, 255}}) {
        EXPECT_NEAR(out[0].at(x, 8), luma, 1);
        EXPECT_NEAR(out[1].at(x, 8), chroma, 1);
    }
    // What is said to be of full range already stays as it is.
    params.csp = Csp::Yuv444Full;
    // `convertRange` is still 1 here; the colour space alone makes the difference.
    EXPECT_NEAR(test::peerPlanes(encode(params, pictureOf(planes)))[0].at(8, 8), 16, 1);
}

TEST(JpegEncoder, QualityIsClampedAndMpegScalesWork) {
    const Planes planes = test::makePicture(160, 120, 3, 2, 2);
    // `given` lies outside the range of its scale, except for none of the cases, and must act like
    // `meant`, the nearest end of it.
    struct Case {
        std::uint32_t qmode;
        int dct, given, meant;
    };
    for (const Case& c : {Case{1, 0, 0, 1}, Case{1, 0, 150, 100}, Case{0, 1, 40, 31}, Case{0, 2, -5, 1}}) {
        jpg_enc_param params = paramsFor(Csp::Yuv420Full, planes);
        params.qmode = c.qmode;
        params.fdct_mode = c.dct;
        params.quality = c.given;
        const Bytes file = encode(params, pictureOf(planes));
        params.quality = c.meant;
        EXPECT_EQ(encode(params, pictureOf(planes)), file);
        // The floor shows which way a scale runs. In quality mode 1 the value 1 is the coarsest,
        // for 15 dB, but in mode 0 it is the finest, for 40, and 31 is the coarse end, for 24.
        EXPECT_GT(test::psnr(planes, test::peerPlanes(file)), c.meant == 1 && c.qmode ? 15
                                                              : c.meant == 31         ? 24
                                                                                      : 40);
    }
}

TEST(JpegEncoder, LosslessFilesComeBackAsTheyWere) {
    struct Case {
        const char* name;
        int type, colourSpace;
        int count, divideX, divideY;  // planes; none for packed R, G, B
        int pictureType;
    };
    constexpr int kLossless = JpegEncodeType::Lossless, kJpegLs = JpegEncodeType::JpegLs;
    for (const Case& c : {
             Case{"4:2:0", kLossless, Csp::Yuv420Full, 3, 2, 2, JpegPictureType::Yuv420 + 1},
             Case{"4:2:2", kLossless, Csp::Yuv422Full, 3, 2, 1, JpegPictureType::Yuv422 + 1},
             Case{"4:4:4", kLossless, Csp::Yuv444Full, 3, 1, 1, JpegPictureType::Yuv444 + 1},
             Case{"RGB", kLossless, Csp::Packed, 1, 1, 1, JpegPictureType::PackedRgb},
             Case{"grey, JPEG-LS", kJpegLs, Csp::JPEG_PIX_TYPE_GRAY, 1, 1, 1, JpegPictureType::Grey},
             Case{"RGB, JPEG-LS", kJpegLs, Csp::Packed, 1, 1, 1, JpegPictureType::PackedJpegLs},
         }) {
        SCOPED_TRACE(c.name);
        constexpr int kWidth = 70, kHeight = 42;
        const bool isPacked = c.colourSpace == Csp::Packed;
        // Packed R, G, B is one plane with three samples a pixel, 210 to a row.
        const Planes planes =
            test::makePicture(isPacked ? 3 * kWidth : kWidth, kHeight, c.count, c.divideX, c.divideY);
        jpg_enc_picture picture = pictureOf(planes);
        // pictureOf took the plane's width, which for packed samples is 210. The width must count
        // pixels, while the stride of 210 bytes stays.
        picture.width = kWidth;
        jpg_enc_param params = paramsFor(c.colourSpace, planes);
        params.encode_type = c.type;
        params.losslessPredictor = 0;  // left out
        const Bytes file = encode(params, picture);

        const JpegDecOpenParams size{kWidth, kHeight};
        JpegDecoder* const decoder = QZJPEG_DEC_Open(&size);
        Bytes room[3];
        JpegDecPicture decoded{};
        for (int i = 0; i < 3; ++i) {
            // Room for the worst of the cases: 70 rounded up to 80, three bytes a pixel, 42 lines,
            // which makes 10080 bytes.
            room[i].resize(std::size_t{80} * 3 * kHeight);
            decoded.planes[i] = room[i].data();
            decoded.planeSizes[i] = static_cast<int>(room[i].size());
        }
        const JpegDecInput input{file.data(), static_cast<int>(file.size()), JpegDecFormat::Own, 0};
        EXPECT_EQ(QZJPEG_DEC_Decode(decoder, &input, &decoded), static_cast<int>(file.size()));
        QZJPEG_DEC_Close(decoder);
        EXPECT_EQ(decoded.type, c.pictureType);
        EXPECT_EQ(decoded.width, kWidth);
        // Goes by the planes that were put in, so packed samples are compared as one plane of 210
        // columns.
        for (std::size_t i = 0; i < planes.size(); ++i) {
            Plane back(planes[i].width, planes[i].height);
            for (int y = 0; y < back.height; ++y)
                std::copy_n(decoded.planes[i] + y * decoded.strides[i], back.width, &back.at(0, y));
            EXPECT_EQ(back.samples, planes[i].samples) << "plane " << i;
        }
    }
}

TEST(JpegEncoder, RefusesWhatItCannotDo) {
    const Planes planes = test::makePicture(64, 48, 3, 2, 2);
    // `spoil` changes parameters that were good before, so the code is due to that change alone.
    struct Case {
        int code;
        void (*spoil)(jpg_enc_param& params);
    };
    for (const Case& c : {
             Case{-12, [](jpg_enc_param& p) { p.csp = 16; }},
             Case{-12, [](jpg_enc_param& p) { p.encode_type = 4; }},
             Case{-12, [](jpg_enc_param& p) { p.maxwidth = 0x80000000U; }},
             Case{-14, [](jpg_enc_param& p) { p.encode_type = 1; }},
             Case{-14, [](jpg_enc_param& p) { p.csp = 12; }},
             Case{-14, [](jpg_enc_param& p) { p.qmode = 0; }},
             Case{-14, [](jpg_enc_param& p) { p.qmode = 0, p.fdct_mode = 3; }},
             Case{-14, [](jpg_enc_param& p) { p.restart_interval_dc_diff = 1; }},
             Case{-10, [](jpg_enc_param& p) { p.optimise = 1, p.maxwidth = p.maxheight = 65535; }},
         }) {
        jpg_enc_param params = paramsFor(Csp::Yuv420, planes);
        JpegEncoder* good = nullptr;
        // Opened before the parameters are spoilt, to serve below as the encoder in use.
        ASSERT_EQ(QZ_JPEGENC_Open(&good, &params), 0);
        c.spoil(params);
        // Starts out as a copy of a valid pointer, so the null check proves that a failed Open
        // clears it. The encoder itself still belongs to `good`, which closes it.
        auto* bad = good;
        EXPECT_EQ(QZ_JPEGENC_Open(&bad, &params), c.code);
        EXPECT_EQ(bad, nullptr);
        // An open one goes on as before.
        EXPECT_EQ(QZ_JPEGENC_SetParams(good, &params), c.code);
        Bytes file(20000);
        const jpg_enc_stream stream{file.data(), static_cast<int>(file.size())};
        const jpg_enc_picture picture = pictureOf(planes);
        // The refused parameters must not have been taken over even in part, so the old picture
        // still encodes.
        EXPECT_GT(QZ_JPEGENC_Encode(good, &picture, &stream), 0);
        QZ_JPEGENC_Close(good);
    }
}

TEST(JpegEncoder, RefusesPicturesThatDoNotFit) {
    const Planes planes = test::makePicture(64, 48, 3, 2, 2);
    const jpg_enc_param params = paramsFor(Csp::Yuv420, planes);
    JpegEncoder* encoder = nullptr;
    ASSERT_EQ(QZ_JPEGENC_Open(&encoder, &params), 0);
    Bytes file(20000);
    // The plus turns each lambda into a plain function pointer; without it the list would hold
    // five different types. The second case raises the stride along with the width, so that only
    // the limit of 64 is broken.
    for (void (*spoil)(jpg_enc_picture&) : {
             +[](jpg_enc_picture& p) { p.yStride = 63; },
             +[](jpg_enc_picture& p) { p.width = 65, p.yStride = 65; },
             +[](jpg_enc_picture& p) { p.height = 49; },
             +[](jpg_enc_picture& p) { p.y = nullptr; },
             +[](jpg_enc_picture& p) { p.v = nullptr; },
         }) {
        jpg_enc_picture picture = pictureOf(planes);
        spoil(picture);
        const jpg_enc_stream stream{file.data(), static_cast<int>(file.size())};
        // One encoder meets all of the pictures, so a refusal must leave it able to check the
        // next.
        EXPECT_EQ(QZ_JPEGENC_Encode(encoder, &picture, &stream), JpegEncError::Argument);
    }
    QZ_JPEGENC_Close(encoder);
}

TEST(JpegEncoder, WritesNothingBehindTheBuffer) {
    const Planes planes = test::makePicture(64, 48, 3, 2, 2);
    const jpg_enc_picture picture = pictureOf(planes);
    for (const int type :
         {int{JpegEncodeType::Baseline}, int{JpegEncodeType::Arithmetic}, int{JpegEncodeType::Lossless}}) {
        jpg_enc_param params = paramsFor(Csp::Yuv420, planes);
        params.encode_type = type;
        // The length with ample room is the least size that may succeed.
        const int whole = static_cast<int>(encode(params, picture).size());
        JpegEncoder* encoder = nullptr;
        ASSERT_EQ(QZ_JPEGENC_Open(&encoder, &params), 0);
        // Steps of 37 through the first 700 bytes, then 11, and single bytes over the last 20. A
        // step of 11 is taken only with more than 20 bytes to go, so it cannot jump over `whole`.
        for (int size = 1; size <= whole; size += size < 700 ? 37 : size < whole - 20 ? 11 : 1) {
            // Eight bytes more than the encoder is told of; they must keep their 0x55 after
            // success and failure alike.
            Bytes file(static_cast<std::size_t>(size) + 8, 0x55);
            const jpg_enc_stream stream{file.data(), size};
            EXPECT_EQ(QZ_JPEGENC_Encode(encoder, &picture, &stream),
                      size < whole ? int{JpegEncError::NoRoom} : whole);
            EXPECT_EQ(Bytes(file.end() - 8, file.end()), Bytes(8, 0x55));
        }
        QZ_JPEGENC_Close(encoder);
    }
}

TEST(JpegEncoder, ChecksItsVersion) {
    EXPECT_EQ(QZ_JPEGENC_CheckVersion(0x2000000), 0);
    EXPECT_EQ(QZ_JPEGENC_CheckVersion(0x2000001), JpegEncError::Version);
    // Being found at 0 means that the text begins with this; what follows the bracket is left
    // open.
    EXPECT_EQ(std::string(QZ_JPEGENC_GetVersion()).find("2.0.228495 ("), 0U);
}

}  // namespace
}  // namespace codecs
