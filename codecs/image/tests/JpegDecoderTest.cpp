/*
 * Decodes generated JPEG files through the QZJPEG_DEC calls and holds the planes against those a
 * peer codec gives for the same bytes. The Decoder helper keeps one open handle, lends it four
 * freshly filled buffers for each decode, and copies the visible rows out, so strides and padding
 * are gone before a comparison. Some tests cut bytes out of a file or change one header byte, then
 * check the result code, the message on stdout and that the same handle still decodes afterwards.
 * Others check the bounds of the caller's buffers and the picture type that marker segments lead
 * to.
 */
#include "codecs/image/jpegdec/JpegDecoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>

#include "codecs/image/tests/JpegPeer.h"

namespace codecs {
namespace {

using test::PeerFile;
using test::Plane;
using test::Planes;
using Bytes = std::vector<std::uint8_t>;

// The pointers in `picture` lead into the buffers of the Decoder that made it, so they hold only
// until its next decode or its end. `planes` is a copy of its own, and stays empty when `result`
// is negative.
struct Decoded {
    int result = 0;
    JpegDecPicture picture{};
    Planes planes;
};

class Decoder {
public:
    // Only the width is rounded up to a multiple of 16, for the room per plane: 145 x 91 gives 160
    // * 91 = 14560 bytes. The handle itself is opened with the size as given.
    explicit Decoder(int width = 1024, int height = 1024) : width_((width + 15) / 16 * 16), height_(height) {
        const JpegDecOpenParams params{width, height};
        decoder_.reset(QZJPEG_DEC_Open(&params));
    }

    Decoded decode(const Bytes& file, int format = JpegDecFormat::Own, int idct = JpegIdct::Accurate) {
        Decoded out;
        // Exactly so much room as is promised to be enough.
        const auto room = static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_);
        for (std::size_t i = 0; i < 4; ++i) {
            // Filled anew each time, so that samples left by the last picture cannot pass for
            // output of this one.
            memory_[i].assign(room, 7);
            out.picture.planes[i] = memory_[i].data();
            out.picture.planeSizes[i] = static_cast<int>(room);
        }
        const JpegDecInput input{file.data(), static_cast<int>(file.size()), format, idct};
        out.result = QZJPEG_DEC_Decode(decoder_.get(), &input, &out.picture);
        // The picture is handed back even after a failure, as RefusesWhatItCannotDecode looks at
        // its width.
        if (out.result < 0) return out;
        const int type = out.picture.type;
        // Types 0 and 1 have chroma halved both ways, 2 and 3 only across, 7 and 8 only down. When
        // 4:2:0 is asked for, that decides the layout whatever type is reported.
        const bool is420 = format == JpegDecFormat::Yuv420 || type < 2;
        // A grey picture fills one plane, unless 4:2:0 was asked for, which brings two chroma
        // planes with it.
        const int count = type == JpegPictureType::Grey && !is420 ? 1 : 3;
        for (int i = 0; i < count; ++i) {
            const bool halfWidth = i && (is420 || type < 4);
            const bool halfHeight = i && (is420 || type == 7 || type == 8);
            // The flag serves as shift and as rounding: 145 becomes (145 + 1) >> 1 = 73 when
            // halved, and (145 + 0) >> 0 = 145 when not.
            Plane plane((out.picture.width + halfWidth) >> halfWidth,
                        (out.picture.height + halfHeight) >> halfHeight);
            // Row by row, because a stride may be wider than the plane.
            for (int y = 0; y < plane.height; ++y)
                std::copy_n(out.picture.planes[i] + y * out.picture.strides[i], plane.width, &plane.at(0, y));
            out.planes.push_back(std::move(plane));
        }
        return out;
    }

private:
    struct Close {
        void operator()(JpegDecoder* decoder) const { QZJPEG_DEC_Close(decoder); }
    };
    const int width_, height_;
    std::unique_ptr<JpegDecoder, Close> decoder_;
    Bytes memory_[4];
};

// Fields not named keep the defaults of PeerFile. A lone component is coded one block at a time
// whatever sampling factors it states, so the sampled grey files must not be read in groups of 2 x
// 2 blocks.
constexpr PeerFile kKinds[] = {
    {.name = "4:4:4"},
    {.name = "4:2:2", .horizontal = 2},
    {.name = "4:4:0", .vertical = 2},
    {.name = "4:2:0", .horizontal = 2, .vertical = 2},
    {.name = "restarts", .horizontal = 2, .vertical = 2, .restartInterval = 3},
    {.name = "grey", .isGrey = true},
    {.name = "grey, sampled", .horizontal = 2, .vertical = 2, .isGrey = true},
    {.name = "grey, sampled, progressive",
     .horizontal = 2,
     .vertical = 2,
     .isGrey = true,
     .isProgressive = true},
    {.name = "separate scans", .horizontal = 2, .vertical = 2, .hasSeparateScans = true},
    {.name = "progressive", .horizontal = 2, .vertical = 2, .isProgressive = true},
    {.name = "arithmetic", .horizontal = 2, .vertical = 2, .isArithmetic = true},
    {.name = "arithmetic, progressive", .horizontal = 2, .isProgressive = true, .isArithmetic = true},
    {.name = "coarse", .horizontal = 2, .vertical = 2, .quality = 12},
    {.name = "fine", .horizontal = 2, .vertical = 2, .quality = 100},
};

TEST(JpegDecoder, PlanesAreThoseOfThePeer) {
    // `idct` goes to the decoder and `peer` to peerPlanes; `within` is the largest difference
    // allowed for a single sample.
    struct Way {
        int idct, peer, within;
    };
    // Only the accurate transform has to agree to the bit. The others round differently and may be
    // off by up to 2.
    constexpr Way kWays[] = {{JpegIdct::Accurate, 0, 0},
                             {JpegIdct::JPEG_IDCT_QZ_DEFAULT, 0, 2},
                             {JpegIdct::Fast, 1, 2},
                             {JpegIdct::Float, 2, 2}};
    Decoder decoder;  // one for all: nothing but tables may stay
    // 641 x 481 and 17 x 17 reach one sample beyond a multiple of 16, so their last blocks are
    // mostly padding. Going from large to small would also bring leftovers of a bigger picture to
    // light.
    for (const auto& [width, height] : {std::pair{320, 240}, {641, 481}, {17, 17}, {1, 1}}) {
        const Planes source = test::makePicture(width, height);
        for (const PeerFile& kind : kKinds) {
            SCOPED_TRACE(kind.name + std::string(" ") + std::to_string(width));
            const Bytes file = test::peerFile(kind, source);
            for (const Way& way : kWays) {
                const Decoded decoded = decoder.decode(file, JpegDecFormat::Own, way.idct);
                // Success returns the number of bytes read, here the whole file. It has to stop
                // the test, since a failed decode has no planes to compare.
                ASSERT_EQ(decoded.result, static_cast<int>(file.size()));
                EXPECT_LE(test::largestDifference(decoded.planes, test::peerPlanes(file, way.peer)),
                          way.within)
                    << "way " << way.idct;
            }
        }
    }
}

// The file with `size` bytes cut out, or all from `at` on.
Bytes cut(Bytes file, std::size_t at, std::size_t size = ~std::size_t{0}) {
    // `at` must not lie behind the end, or the subtraction below would wrap around.
    const auto first = file.begin() + static_cast<std::ptrdiff_t>(at);
    // `size` is compared with what is left rather than added to `at`, because the default of all
    // ones would overflow. With 100 bytes and `at` 98, 2 are left, so the default cuts to the end.
    file.erase(first, size < file.size() - at ? first + static_cast<std::ptrdiff_t>(size) : file.end());
    return file;
}

// Gives the first place of the marker, or the size of the file if there is none. Within coded data
// a 0xFF is followed by a stuffed zero, so no sample data is taken for a marker.
std::size_t placeOf(const Bytes& file, int marker) {
    const std::uint8_t bytes[] = {0xFF, static_cast<std::uint8_t>(marker)};
    return static_cast<std::size_t>(
        std::search(file.begin(), file.end(), std::begin(bytes), std::end(bytes)) - file.begin());
}

TEST(JpegDecoder, MissingDataCostNoMoreThanWithThePeer) {
    Decoder decoder;
    const Planes source = test::makePicture(320, 240);
    const Bytes plain = test::peerFile({.horizontal = 2, .vertical = 2}, source);
    const Bytes restarts = test::peerFile({.horizontal = 2, .vertical = 2, .restartInterval = 5}, source);
    const Bytes progressive = test::peerFile({.isProgressive = true}, source);
    // Restart markers count from 0xD0 to 0xD7 and begin again, so the first 0xD1 is the second
    // marker of the file and the first 0xD4 the fifth.
    const std::size_t second = placeOf(restarts, 0xD1);
    const std::size_t fifth = placeOf(restarts, 0xD4);
    struct Case {
        const char* name;
        Bytes file;
    };
    // Without its marker, one interval runs straight into the next. With whole intervals gone, the
    // decoder meets 0xD2 or 0xD4 where 0xD1 was due, and has to tell from the number how much is
    // missing.
    for (const Case& c : {
             Case{"the end", cut(plain, plain.size() - 2)},
             Case{"half", cut(plain, plain.size() / 2)},
             Case{"half, with restarts", cut(restarts, restarts.size() / 2)},
             Case{"half, progressive", cut(progressive, progressive.size() / 2)},
             Case{"a restart marker", cut(restarts, second, 2)},
             Case{"an interval", cut(restarts, second, placeOf(restarts, 0xD2) - second)},
             Case{"three intervals", cut(restarts, second, fifth - second)},
             Case{"part of an interval", cut(restarts, second + 20, 15)},
         }) {
        SCOPED_TRACE(c.name);
        const Decoded decoded = decoder.decode(c.file);
        ASSERT_GT(decoded.result, 0);
        // Even what is filled in for the lost parts must equal the peer's picture exactly.
        EXPECT_EQ(test::largestDifference(decoded.planes, test::peerPlanes(c.file)), 0);
    }
}

// What a plane becomes when it is stored in another size.
Plane resized(const Plane& from, int width, int height, double stepX, double stepY) {
    // Takes the sample at the truncated position, without any filtering: a step of 2 reads 0, 2, 4
    // and so on.
    Plane to(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            to.at(x, y) = from.at(static_cast<int>(x * stepX), static_cast<int>(y * stepY));
    return to;
}

TEST(JpegDecoder, ComponentsOfAnotherSizeAreResized) {
    struct Case {
        PeerFile kind;
        int format;
        int width, height;    // of the chroma planes
        double stepX, stepY;  // in the coded ones
    };
    // Both odd, so halving must round up to 73 x 46. The last chroma sample then comes from column
    // 72 * 2 = 144 and row 45 * 2 = 90, just inside the full plane.
    constexpr int kWidth = 145, kHeight = 91;
    Decoder decoder(kWidth, kHeight);
    const Planes source = test::makePicture(kWidth, kHeight);
    // The steps depend on how chroma was coded: 4:2:2 is already halved across and only skips
    // lines. In the last case the small addition keeps truncation from landing one too low, so
    // that x = 144 reads column 48.
    for (const Case& c : {
             Case{{.name = "4:4:4"}, JpegDecFormat::Yuv420, 73, 46, 2, 2},
             Case{{.name = "4:2:2", .horizontal = 2}, JpegDecFormat::Yuv420, 73, 46, 1, 2},
             Case{{.name = "4:4:0", .vertical = 2}, JpegDecFormat::Yuv420, 73, 46, 2, 1},
             Case{{.name = "4:2:0", .horizontal = 2, .vertical = 2}, JpegDecFormat::Yuv420, 73, 46, 1, 1},
             Case{{.name = "three to one", .horizontal = 3}, JpegDecFormat::Own, 145, 91, 1 / 3.0 + 1e-9, 1},
         }) {
        SCOPED_TRACE(c.kind.name);
        const Bytes file = test::peerFile(c.kind, source);
        const Decoded decoded = decoder.decode(file, c.format);
        ASSERT_GT(decoded.result, 0);
        Planes expected = test::peerPlanes(file);
        for (std::size_t i = 1; i < 3; ++i)
            expected[i] = resized(expected[i], c.width, c.height, c.stepX, c.stepY);
        EXPECT_EQ(test::largestDifference(decoded.planes, expected), 0);
    }
    // Grey asked for as 4:2:0 gets chroma planes of the neutral value 128.
    const Bytes grey = test::peerFile({.isGrey = true}, source);
    const Decoded decoded = decoder.decode(grey, JpegDecFormat::Yuv420);
    ASSERT_EQ(decoded.planes.size(), 3U);
    EXPECT_EQ(decoded.planes[0].samples, test::peerPlanes(grey)[0].samples);
    EXPECT_EQ(decoded.planes[2].samples, Bytes(73 * 46, 128));
}

TEST(JpegDecoder, RefusesWhatItCannotDecode) {
    const Planes source = test::makePicture(64, 48);
    const Bytes good = test::peerFile({}, source);
    // The offsets in the cases count from the 0xFF of these markers: the frame header, the first
    // Huffman tables and the scan header.
    const std::size_t frame = placeOf(good, 0xC0), tables = placeOf(good, 0xC4), scan = placeOf(good, 0xDA);
    struct Case {
        int code;
        const char* message;
        std::size_t at;
        std::uint8_t value;
    };
    // Opened for just the size of the picture, so that a single line more is already too much.
    Decoder decoder(64, 48);
    // Each case changes one byte. From the frame marker, byte 6 is the low byte of the height, 9
    // the number of components, 12 the first one's quantisation table and 14 the second one's
    // sampling. From the scan marker, byte 4 is the number of components, 5 and 7 are the first
    // two identifiers and 6 holds the first one's table numbers.
    for (const Case& c : {
             Case{-101, "No SOI start code", 1, 0},
             Case{-6, "SOF6: differential progressive, huffman", frame + 1, 0xC6},
             Case{-1, "Reserved for JPEG extensions", frame + 1, 0xC8},
             Case{-101, "picture size invalid (64x49)", frame + 6, 49},
             Case{-101, "picture size invalid (64x0)", frame + 6, 0},
             Case{-101, "components number invalid (5)", frame + 9, 5},
             Case{-101, "Unhandled pixel format 0x11131100", frame + 14, 0x13},
             Case{-101, "components Index invalid (4)", frame + 12, 4},
             Case{-101, "huffman table information error", tables + 4, 0x04},
             Case{-101, "only support two classes", tables + 4, 0x20},
             Case{-118, "index(9) out of components", scan + 5, 9},
             Case{-118, "index(1) out of components", scan + 7, 1},  // twice
             Case{-117, "ac/dc index out of range", scan + 6, 0x40},
             Case{-116, "invalid len", scan + 4, 2},
         }) {
        SCOPED_TRACE(c.message);
        Bytes file = good;
        file[c.at] = c.value;
        // The decoder reports its reasons on stdout. The capture has to be fetched before the next
        // one starts.
        testing::internal::CaptureStdout();
        const Decoded decoded = decoder.decode(file);
        EXPECT_NE(testing::internal::GetCapturedStdout().find(c.message), std::string::npos);
        EXPECT_EQ(decoded.result, c.code);
        EXPECT_EQ(decoded.picture.width, 0);
    }
    // The handle that refused all of the above must still decode the unspoilt file.
    EXPECT_GT(decoder.decode(good).result, 0);
    EXPECT_GT(decoder.decode(good, JpegDecFormat::Own, 7).result, 0) << "another way of decoding";

    const JpegDecOpenParams nothing{0, 48};
    EXPECT_EQ(QZJPEG_DEC_Open(&nothing), nullptr);
}

TEST(JpegDecoder, StaysInsideThePlanes) {
    // 17 lines of 32 bytes: one less is refused.
    const Bytes file = test::peerFile({.horizontal = 2, .vertical = 2}, test::makePicture(17, 17));
    const JpegDecOpenParams params{17, 17};
    JpegDecoder* const decoder = QZJPEG_DEC_Open(&params);
    // The luma plane is declared as 544 bytes and then as 543; the chroma planes stay at 16 * 9 =
    // 144.
    for (const auto& [size, isEnough] : {std::pair{32 * 17, true}, {32 * 17 - 1, false}}) {
        Bytes planes[3] = {Bytes(32 * 17 + 8, 1), Bytes(16 * 9 + 8, 1), Bytes(16 * 9 + 8, 1)};
        JpegDecPicture picture{};
        for (int i = 0; i < 3; ++i) {
            picture.planes[i] = planes[i].data();
            picture.planeSizes[i] = i ? 16 * 9 : size;
        }
        const JpegDecInput input{file.data(), static_cast<int>(file.size()), JpegDecFormat::Own, 0};
        const int result = QZJPEG_DEC_Decode(decoder, &input, &picture);
        EXPECT_EQ(result, isEnough ? static_cast<int>(file.size()) : -100);
        // The last 8 bytes of each buffer lie beyond the declared size and must keep their 1,
        // whether the decode succeeds or not.
        for (const Bytes& plane : planes) EXPECT_EQ(Bytes(plane.end() - 8, plane.end()), Bytes(8, 1));
    }
    QZJPEG_DEC_Close(decoder);
}

TEST(JpegDecoder, KnowsThePictureByItsMarks) {
    const Planes source = test::makePicture(64, 48);
    const Bytes file = test::peerFile({}, source);
    const std::size_t jfif = placeOf(file, 0xE0);
    // Puts a segment in front of the JFIF one and leaves the coded picture as it was, so a change
    // of type can only come from the segment.
    const auto with = [&](const Bytes& segment) {
        Bytes out = file;
        out.insert(out.begin() + static_cast<std::ptrdiff_t>(jfif), segment.begin(), segment.end());
        return out;
    };
    Decoder decoder;
    // The length of 11 counts its own two bytes and the nine letters. This comment turns the type
    // from Yuv444 + 1 into Yuv444.
    EXPECT_EQ(
        decoder.decode(with({0xFF, 0xFE, 0, 11, 'C', 'S', '=', 'I', 'T', 'U', '6', '0', '1'})).picture.type,
        JpegPictureType::Yuv444);
    // An Adobe segment whose last byte, the colour transform, is 0: the three components are R, G
    // and B as they stand.
    EXPECT_EQ(decoder.decode(with({0xFF, 0xEE, 0, 14, 'A', 'd', 'o', 'b', 'e', 0, 100, 0, 0, 0, 0, 0}))
                  .picture.type,
              JpegPictureType::PlanarRgb);
    // None of it stays for the next picture.
    EXPECT_EQ(decoder.decode(file).picture.type, JpegPictureType::Yuv444 + 1);
}

}  // namespace
}  // namespace codecs
