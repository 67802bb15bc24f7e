#include "codecs/image/jpegenc/JpegEncoder.h"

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
namespace Csp = JpegColourSpace;

jpg_enc_param paramsFor(int colourSpace, const Planes& picture) {
    jpg_enc_param params;
    params.csp = colourSpace;
    params.maxwidth = static_cast<std::uint32_t>(picture[0].width);
    params.maxheight = static_cast<std::uint32_t>(picture[0].height);
    return params;
}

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
    Bytes file(static_cast<std::size_t>(picture.width * picture.height * 6 + 4096));
    const jpg_enc_stream stream{file.data(), static_cast<int>(file.size())};
    const int size = QZ_JPEGENC_Encode(encoder, &picture, &stream);
    QZ_JPEGENC_Close(encoder);
    EXPECT_GT(size, 0);
    file.resize(static_cast<std::size_t>(std::max(size, 0)));
    return file;
}

// The coded picture with the marker before it and the one behind it.
Bytes scanOf(const Bytes& file) {
    static constexpr std::uint8_t kScan[] = {0xFF, 0xDA};
    return {std::search(file.begin(), file.end(), std::begin(kScan), std::end(kScan)), file.end()};
}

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
            PeerFile peer{.horizontal = layout.divideX, .vertical = layout.divideY, .quality = quality};
            EXPECT_EQ(scanOf(encode(params, pictureOf(planes))),
                      scanOf(test::peerFileOfRawPlanes(peer, planes)));
            params.encode_type = JpegEncodeType::Arithmetic;
            peer.isArithmetic = true;
            EXPECT_EQ(scanOf(encode(params, pictureOf(planes))),
                      scanOf(test::peerFileOfRawPlanes(peer, planes)));
        }
    }
}

TEST(JpegEncoder, EveryModeAndSizeIsAsGoodAsThePeer) {
    struct Mode {
        int mode, peer;
        double within;  // dB
    };
    constexpr Mode kModes[] = {{0, 0, 0.1}, {1, 0, 0.001}, {2, 1, 0.5}, {3, 2, 0.5}};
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
                    EXPECT_GT(test::psnr(planes, ours), test::psnr(planes, theirs) - mode.within);
                }
            }
        }
    }
}

}  // namespace
}  // namespace codecs
