/*
 * Runs the image codecs through open, process and close, and checks the results against source
 * pictures, against ffmpeg and against expected log text. The tests share one pattern: paramsFor
 * builds settings that a codec accepts, a test changes what it is about, openCodec wraps the
 * handle so that it gets closed, and process moves data between a streamdata and a rawdata. The
 * caller owns both buffers; stream.size goes in as room or input length, and stream.result comes
 * out. Reconfiguring and probing are reached through findCodec instead. The tests of stills need
 * an ffmpeg that can be run by name.
 */
#include "codecs/image/ImageCodec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <utility>

#include "codecs/image/CodecDescriptor.h"
#include "codecs/image/JpegPlugins.h"
#include "codecs/image/tests/JpegPeer.h"
#include "testkit/Testkit.h"

namespace codecs {
namespace {

using Bytes = std::vector<std::uint8_t>;
namespace Type = ImageCodecType;

struct Close {
    void operator()(ichandle* handle) const { kiv_imagecodec_close(handle); }
};
using Handle = std::unique_ptr<ichandle, Close>;

// PNG and TIFF encoders get a mode here because they need one to open. The refusal test relies on
// that: it switches the type to PNG after this call, so the mode is still the default and is
// refused.
openparams paramsFor(int type, int width, int height) {
    openparams params;
    params.ic_type = type;
    params.width = width;
    params.height = height;
    params.qmode = 1;
    params.quality = 90;
    if (type == Type::PngEncoder) params.encmode = ImageEncodeMode::Png;
    if (type == Type::TiffEncoder) params.encmode = ImageEncodeMode::TiffPlain;
    return params;
}

// EXPECT rather than ASSERT, since ASSERT can only be used in functions that return void. After a
// failure the test therefore goes on with whatever handle open left.
Handle openCodec(const openparams& params) {
    ichandle* handle = nullptr;
    EXPECT_EQ(kiv_imagecodec_open(&params, &handle), 0);
    return Handle(handle);
}

TEST(ImageCodec, RefusesWhatItCannotOpen) {
    struct Case {
        const char* message;
        void (*spoil)(openparams& params);
    };
    // Static, so that the lambdas can take its address without a capture; with a capture they
    // would not convert to the plain function pointer in Case.
    static int something = 0;
    for (const Case& c : {
             Case{"logparams error!", [](openparams& p) { p.loglevel = 4; }},
             Case{"logparams error!", [](openparams& p) { p.logtype = 2; }},
             Case{"ic_type error!", [](openparams& p) { p.ic_type = 0x2002; }},
             Case{"JPEGENC jpegoparams", [](openparams& p) { p.encmode = 8; }},
             Case{"JPEGENC jpegoparams", [](openparams& p) { p.jpegoparams = 1; }},
             Case{"JPEGDEC jpegoparams", [](openparams& p) { p.ic_type = Type::JpegDecoder, p.dctmode = 4; }},
             Case{"PNG encmode", [](openparams& p) { p.ic_type = Type::PngEncoder; }},
             Case{"don't support potherinfoin!", [](openparams& p) { p.potherinfoin = &something; }},
             Case{"IC_FW_Open error!", [](openparams& p) { p.ic_type = Type::NppJpegEncoder; }},
             Case{"handle open error!", [](openparams& p) { p.qmode = 0; }},  // needs another dctmode
         }) {
        openparams params = paramsFor(Type::JpegEncoder, 64, 64);
        // Set before spoil, so that the case about logtype can overwrite it. The other cases need
        // it for their message to reach stderr, where it is captured.
        params.logtype = 1;
        c.spoil(params);
        // A pointer that is not null to begin with, so that the last check proves that a failed
        // open clears it. The test does not dereference it.
        auto* handle = reinterpret_cast<ichandle*>(&something);
        testing::internal::CaptureStderr();
        EXPECT_EQ(kiv_imagecodec_open(&params, &handle), ImageCodecError::Argument);
        EXPECT_NE(testing::internal::GetCapturedStderr().find(c.message), std::string::npos) << c.message;
        EXPECT_EQ(handle, nullptr);
    }
    EXPECT_EQ(kiv_imagecodec_close(nullptr), 0);
}

TEST(ImageCodec, LogLevelTwoHidesErrors) {
    // Levels 0 and 1 let the error through, 2 and 3 hide it; the call itself has to fail alike at
    // all four.
    for (const auto& [level, isWritten] : {std::pair{0, true}, {1, true}, {2, false}, {3, false}}) {
        openparams params = paramsFor(Type::JpegEncoder, 640, 480);
        params.logtype = 1;
        params.loglevel = level;
        const Handle handle = openCodec(params);
        std::uint8_t byte = 0;
        streamdata stream{&byte, 1};
        rawdata picture;
        picture.planes[0] = &byte;
        // One less than the width of 640, which is the reason for the refusal. The single byte
        // behind the plane and the stream is enough as long as the check comes before any sample
        // is read.
        picture.strides[0] = 639;
        picture.widths[0] = 640;
        picture.heights[0] = 480;
        picture.bits[0] = 8;
        testing::internal::CaptureStderr();
        EXPECT_EQ(kiv_imagecodec_process(handle.get(), &stream, &picture), ImageCodecError::Argument);
        const std::string log = testing::internal::GetCapturedStderr();
        // Asks for the prefix at the very start of the log. With nothing written find returns
        // npos, which is not 0, so the same comparison serves both outcomes.
        EXPECT_EQ(log.find("[kiv_icodec_framework] [error]: kiv_imagecodec_process, ") == 0, isWritten)
            << log;
    }
}

TEST(ImageCodec, JpegGoesBothWays) {
    // Larger than what the encoder was opened for.
    const test::Planes source = test::makePicture(641, 481, 3, 2, 2);
    // The width of 320 is less than the 641 of the picture, while the height of 500 is more than
    // its 481, so the encoder has to go by the picture and not by what it was opened with.
    const Handle encoder = openCodec(paramsFor(Type::JpegEncoder, 320, 500));
    rawdata picture;
    for (std::size_t i = 0; i < 3; ++i) {
        // The planes of rawdata are not const because decoders write to them; an encoder just
        // reads, so the cast takes nothing from the source.
        picture.planes[i] = const_cast<std::uint8_t*>(source[i].samples.data());
        picture.strides[i] = static_cast<std::uint32_t>(source[i].width);
    }
    // The size of plane 0 is all that is given. The chroma planes come to 321 x 241, both halves
    // rounded up, which is checked on the decoded side below.
    picture.widths[0] = 641;
    picture.heights[0] = 481;
    picture.bits[0] = 8;
    Bytes file(1 << 20);
    streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
    ASSERT_EQ(kiv_imagecodec_process(encoder.get(), &stream, &picture), 0);
    ASSERT_GT(stream.result, 0U);

    // Another quality for the next picture; what is refused changes nothing.
    const std::uint32_t fine = stream.result;
    const auto reconfigure = findCodec(Type::JpegEncoder)->reconfigure;
    openparams params = paramsFor(Type::JpegEncoder, 641, 481);
    params.quality = 20;
    ASSERT_EQ(reconfigure(*encoder, params), 0);
    // With the dctmode left as it is, qmode 0 is refused, as in the test of open. The encode that
    // follows must still succeed and use quality 20, which the drop to less than half the size
    // shows.
    params.qmode = 0;
    EXPECT_LT(reconfigure(*encoder, params), 0);
    ASSERT_EQ(kiv_imagecodec_process(encoder.get(), &stream, &picture), 0);
    EXPECT_LT(stream.result, fine / 2);

    // 656 is 641 rounded up to a multiple of 16, and it is also the luma stride that the probe
    // reports at the end.
    const Handle decoder = openCodec(paramsFor(Type::JpegDecoder, 656, 481));
    Bytes planes[3];
    rawdata decoded;
    for (std::size_t i = 0; i < 3; ++i) {
        // Room for a full luma plane in all three, which is more than the chroma planes of 4:2:0
        // need.
        planes[i].resize(656 * 481);
        decoded.planes[i] = planes[i].data();
    }
    // From here on size means the length of the file and no longer the room in the buffer.
    stream.size = stream.result;
    ASSERT_EQ(kiv_imagecodec_process(decoder.get(), &stream, &decoded), 0);
    EXPECT_EQ(stream.result, stream.size);
    EXPECT_EQ(decoded.pixelFormat, PixelFormat::Yuv420Full);
    EXPECT_EQ(decoded.widths[1], 321U);
    EXPECT_EQ(decoded.heights[2], 241U);
    test::Planes back;
    for (std::size_t i = 0; i < 3; ++i) {
        // The decoded rows lie a stride apart, so they are moved together row by row into planes
        // shaped like the source before the two are compared.
        test::Plane plane(static_cast<int>(decoded.widths[i]), static_cast<int>(decoded.heights[i]));
        for (int y = 0; y < plane.height; ++y)
            std::copy_n(decoded.planes[i] + static_cast<std::size_t>(y) * decoded.strides[i], plane.width,
                        &plane.at(0, y));
        back.push_back(std::move(plane));
    }
    // The file decoded here is the second one, at quality 20, so the bound leaves room for coarse
    // quantisation while a shifted or swapped plane should still fall below it.
    EXPECT_GT(test::psnr(source, back), 28);

    // Starts empty, so the sizes found in it can only come from the probe and not from the
    // decoding before.
    rawdata probed;
    EXPECT_GT(findCodec(Type::JpegDecoder)->probe(*decoder, stream, probed), 0);
    EXPECT_EQ(probed.widths[1], 321U);
    EXPECT_EQ(probed.strides[0], 656U);
}

// A picture of packed pixels, given and taken by ffmpeg as raw video.
struct StillKind {
    const char* name;  // of the file
    // In the tests that read files, encoder holds the type of a decoder and encmode is 0 and goes
    // unused.
    int encoder, encmode;
    int pixelFormat;
    const char* ffmpegFormat;
};

// Odd on purpose of the formats: a row of 61 pixels at 3 bytes is 183 bytes, which a BMP file has
// to pad to 184, so a mix-up of row length and stride shows in the pixels.
constexpr int kWidth = 61, kHeight = 43;

// The fixed seed gives the same noise in each run. Noise has no repeated rows or channels, so a
// flipped picture or swapped colours cannot pass for the right one.
Bytes randomPixels(std::size_t size) {
    std::mt19937 random(3);
    Bytes pixels(size);
    for (std::uint8_t& value : pixels) value = static_cast<std::uint8_t>(random());
    return pixels;
}

TEST(ImageCodec, StillsAreReadByFfmpeg) {
    const testkit::TempFolder folder;
    for (const StillKind& kind : {
             StillKind{"a.bmp", Type::BmpEncoder, 0, PixelFormat::Bgr24, "bgr24"},
             StillKind{"b.bmp", Type::BmpEncoder, 0, PixelFormat::Rgb24, "rgb24"},
             StillKind{"a.png", Type::PngEncoder, ImageEncodeMode::Png, PixelFormat::Rgb24, "rgb24"},
             StillKind{"b.png", Type::PngEncoder, ImageEncodeMode::Png, PixelFormat::Bgr24, "bgr24"},
             StillKind{"c.png", Type::PngEncoder, ImageEncodeMode::Png, PixelFormat::Grey, "gray"},
             StillKind{"a.tif", Type::TiffEncoder, ImageEncodeMode::TiffPlain, PixelFormat::Rgb24, "rgb24"},
             StillKind{"b.tif", Type::TiffEncoder, ImageEncodeMode::TiffLzw, PixelFormat::Bgr24, "bgr24"},
             StillKind{"c.tif", Type::TiffEncoder, ImageEncodeMode::TiffDeflate, PixelFormat::Rgb24, "rgb24"},
         }) {
        SCOPED_TRACE(kind.name);
        const std::uint32_t stride = kWidth * pixelSize(kind.pixelFormat);
        Bytes pixels = randomPixels(stride * kHeight);
        openparams params = paramsFor(kind.encoder, kWidth, kHeight);
        // Replaces the mode from paramsFor, so that the TIFF cases also run with LZW and Deflate.
        params.encmode = kind.encmode;
        const Handle handle = openCodec(params);
        rawdata picture;
        picture.planes[0] = pixels.data();
        picture.strides[0] = stride;
        picture.widths[0] = kWidth;
        picture.heights[0] = kHeight;
        picture.pixelFormat = kind.pixelFormat;
        picture.bits[0] = 8;
        // Noise does not shrink, and LZW may even make it longer, hence twice the pixels plus
        // something for headers.
        Bytes file(pixels.size() * 2 + 1000);
        streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
        ASSERT_EQ(kiv_imagecodec_process(handle.get(), &stream, &picture), 0);
        testkit::writeFile(folder / kind.name, std::span(file).first(stream.result));
        // ffmpeg is asked for the same pixel format that went in, and these formats lose nothing,
        // so the bytes must match exactly.
        EXPECT_EQ(testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(folder / kind.name) +
                                    " -f rawvideo -pix_fmt " + kind.ffmpegFormat + " -"),
                  pixels);
        // The file is on disk already, so it does not matter what this second run leaves in the
        // buffer. The exact size worked above; one byte less has to give an error and not a
        // shortened file.
        stream.size = stream.result - 1;
        EXPECT_LT(kiv_imagecodec_process(handle.get(), &stream, &picture), 0) << "one byte too little room";
    }
}

TEST(ImageCodec, StillsOfFfmpegAreRead) {
    const testkit::TempFolder folder;
    for (const StillKind& kind : {
             StillKind{"a.bmp", Type::BmpDecoder, 0, PixelFormat::Bgr24, "bgr24"},
             StillKind{"b.bmp", Type::BmpDecoder, 0, PixelFormat::Bgra32, "bgra"},
             StillKind{"a.png", Type::PngDecoder, 0, PixelFormat::Rgb24, "rgb24"},
             StillKind{"b.png", Type::PngDecoder, 0, PixelFormat::Rgba32, "rgba"},
             StillKind{"c.png", Type::PngDecoder, 0, PixelFormat::Grey, "gray"},
             StillKind{"a.tif", Type::TiffDecoder, 0, PixelFormat::Rgb24, "rgb24"},
             StillKind{"b.tif", Type::TiffDecoder, 0, PixelFormat::Rgba32, "rgba"},
         }) {
        SCOPED_TRACE(kind.name);
        const std::size_t stride = std::size_t{kWidth} * pixelSize(kind.pixelFormat);
        const Bytes pixels = randomPixels(stride * kHeight);
        testkit::writeFile(folder / "raw", pixels);
        // The size is spelled out here and has to change together with kWidth and kHeight. The
        // ending of the output name makes ffmpeg choose the file format.
        testkit::outputOf("ffmpeg -nostdin -v error -y -f rawvideo -s 61x43 -pix_fmt " +
                          std::string(kind.ffmpegFormat) + " -i " + testkit::quoted(folder / "raw") + " " +
                          testkit::quoted(folder / kind.name));
        Bytes file = testkit::readFile(folder / kind.name);

        // Exactly as large as the tight pixels, so the decoder has to write rows without padding.
        // Format and stride are not given to it but read back from picture afterwards.
        Bytes read(pixels.size());
        rawdata picture;
        picture.planes[0] = read.data();
        streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
        const Handle handle = openCodec(paramsFor(kind.encoder, kWidth, kHeight));
        ASSERT_EQ(kiv_imagecodec_process(handle.get(), &stream, &picture), 0);
        EXPECT_EQ(picture.pixelFormat, kind.pixelFormat);
        EXPECT_EQ(picture.strides[0], stride);
        EXPECT_EQ(read, pixels);

        // One row less than the file has: the size given at opening is a limit that the decoder
        // must enforce, since the caller's buffer is made by it.
        const Handle tooSmall = openCodec(paramsFor(kind.encoder, kWidth, kHeight - 1));
        EXPECT_LT(kiv_imagecodec_process(tooSmall.get(), &stream, &picture), 0);
    }
}

TEST(ImageCodec, SixteenBitsLookLikeEight) {
    const testkit::TempFolder folder;
    for (const StillKind& kind : {
             StillKind{"a.png", Type::PngDecoder, 0, PixelFormat::Rgb24, "rgb48"},
             StillKind{"b.png", Type::PngDecoder, 0, PixelFormat::Rgba32, "rgba64"},
             StillKind{"a.tif", Type::TiffDecoder, 0, PixelFormat::Rgb24, "rgb48"},
             StillKind{"b.tif", Type::TiffDecoder, 0, PixelFormat::Rgba32, "rgba64"},
         }) {
        SCOPED_TRACE(kind.name);
        const Bytes pixels = randomPixels(std::size_t{kWidth} * kHeight * pixelSize(kind.pixelFormat));
        Bytes twice;
        // Doubling a byte makes a 16-bit sample with equal halves: 0x12 becomes 0x1212, which is
        // 0x12 times 257. Taking the upper byte and scaling by 255/65535 both give 0x12 back, and
        // the byte order in the file makes no difference.
        for (const std::uint8_t value : pixels) twice.insert(twice.end(), 2, value);
        testkit::writeFile(folder / "raw", twice);
        const std::string format = std::string(" -pix_fmt ") + kind.ffmpegFormat;
        testkit::outputOf("ffmpeg -nostdin -v error -y -f rawvideo -s 61x43" + format + "le -i " +
                          testkit::quoted(folder / "raw") + " " + testkit::quoted(folder / kind.name));
        Bytes file = testkit::readFile(folder / kind.name), read(pixels.size());
        rawdata picture;
        picture.planes[0] = read.data();
        streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
        const Handle handle = openCodec(paramsFor(kind.encoder, kWidth, kHeight));
        ASSERT_EQ(kiv_imagecodec_process(handle.get(), &stream, &picture), 0);
        EXPECT_EQ(picture.pixelFormat, kind.pixelFormat);
        EXPECT_EQ(read, pixels);
    }
}

TEST(ImageCodec, TiffsComeUpright) {
    // Two columns and three rows, so that a swap of width and height shows in the shape as well as
    // in the letters.
    constexpr int kColumns = 2, kRows = 3;
    Bytes pixels;
    for (const char grey : {'a', 'b', 'c', 'd', 'e', 'f'})
        pixels.insert(pixels.end(), 3, static_cast<std::uint8_t>(grey));
    rawdata source;
    source.planes[0] = pixels.data();
    source.strides[0] = 3 * kColumns;
    source.widths[0] = kColumns;
    source.heights[0] = kRows;
    source.pixelFormat = PixelFormat::Rgb24;
    source.bits[0] = 8;
    Bytes file(1000);
    streamdata stream{file.data(), static_cast<std::uint32_t>(file.size())};
    const Handle encoder = openCodec(paramsFor(Type::TiffEncoder, kColumns, kRows));
    ASSERT_EQ(kiv_imagecodec_process(encoder.get(), &stream, &source), 0);
    stream.size = stream.result;
    // The start of the TIFF orientation entry in little-endian order: tag 0x0112, type 3 for a
    // 16-bit number, count 1. Its value follows directly, so the byte after the match is the low
    // byte of the orientation and can be changed in place.
    constexpr std::uint8_t kTag[] = {0x12, 1, 3, 0, 1, 0, 0, 0};
    const auto tag = std::search(file.begin(), file.end(), std::begin(kTag), std::end(kTag));
    // ASSERT, because the loop writes through tag and must not run if the entry was not found.
    ASSERT_NE(tag, file.end());

    // The rows of the picture, by where the first row and column of the file belong.
    const char* const kPictures[] = {"ab cd ef", "ba dc fe", "fe dc ba", "ef cd ab",
                                     "ace bdf",  "eca fdb",  "fdb eca",  "bdf ace"};
    for (std::uint8_t orientation = 1; orientation <= 8; ++orientation) {
        tag[sizeof kTag] = orientation;
        Bytes read(pixels.size());
        rawdata picture;
        picture.planes[0] = read.data();
        // Orientations 5 to 8 turn the picture to three columns and two rows, so a limit of 3 x 3
        // fits both shapes.
        const Handle decoder = openCodec(paramsFor(Type::TiffDecoder, kRows, kRows));
        ASSERT_EQ(kiv_imagecodec_process(decoder.get(), &stream, &picture), 0);
        std::string rows;
        // Goes by the size and stride that the decoder reports. With orientation 6 the first file
        // row, "ab", becomes the right column from top to bottom, which reads as "eca fdb". One
        // channel per pixel is enough, as all three hold the same letter.
        for (std::uint32_t y = 0; y < picture.heights[0]; ++y) {
            if (y > 0) rows += ' ';
            for (std::uint32_t x = 0; x < picture.widths[0]; ++x)
                rows += static_cast<char>(read[y * picture.strides[0] + 3 * x]);
        }
        EXPECT_EQ(rows, kPictures[orientation - 1]);
    }
}

TEST(ImageCodec, PixelFormatsOfTheJpegEncoder) {
    // Not a colour space, so the check for 10 shows that the call has written its result. 10 is
    // JpegColourSpace::ComponentsToo, three full-size components; four-byte pixels have no
    // counterpart and are refused.
    int colourSpace = -1;
    EXPECT_EQ(IC_FW_pixformat_jpegenccsp_map(PixelFormat::Rgb24, colourSpace), 0);
    EXPECT_EQ(colourSpace, 10);
    EXPECT_EQ(IC_FW_pixformat_jpegenccsp_map(PixelFormat::Rgba32, colourSpace), ImageCodecError::Argument);
}

}  // namespace
}  // namespace codecs
