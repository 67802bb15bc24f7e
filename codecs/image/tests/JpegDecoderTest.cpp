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

struct Decoded {
    int result = 0;
    JpegDecPicture picture{};
    Planes planes;
};

class Decoder {
public:
    explicit Decoder(int width = 1024, int height = 1024) : width_((width + 15) / 16 * 16), height_(height) {
        const JpegDecOpenParams params{width, height};
        decoder_.reset(QZJPEG_DEC_Open(&params));
    }

    Decoded decode(const Bytes& file, int format = JpegDecFormat::Own, int idct = JpegIdct::Accurate) {
        Decoded out;
        // Exactly so much room as is promised to be enough.
        const auto room = static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_);
        for (std::size_t i = 0; i < 4; ++i) {
            memory_[i].assign(room, 7);
            out.picture.planes[i] = memory_[i].data();
            out.picture.planeSizes[i] = static_cast<int>(room);
        }
        const JpegDecInput input{file.data(), static_cast<int>(file.size()), format, idct};
        out.result = QZJPEG_DEC_Decode(decoder_.get(), &input, &out.picture);
        if (out.result < 0) return out;
        const int type = out.picture.type;
        const bool is420 = format == JpegDecFormat::Yuv420 || type < 2;
        const int count = type == JpegPictureType::Grey && !is420 ? 1 : 3;
        for (int i = 0; i < count; ++i) {
            const bool halfWidth = i && (is420 || type < 4);
            const bool halfHeight = i && (is420 || type == 7 || type == 8);
            Plane plane((out.picture.width + halfWidth) >> halfWidth,
                        (out.picture.height + halfHeight) >> halfHeight);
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

constexpr PeerFile kKinds[] = {
    {.name = "4:4:4"},
    {.name = "4:2:2", .horizontal = 2},
    {.name = "4:4:0", .vertical = 2},
    {.name = "4:2:0", .horizontal = 2, .vertical = 2},
    {.name = "restarts", .horizontal = 2, .vertical = 2, .restartInterval = 3},
    {.name = "grey", .isGrey = true},
    {.name = "grey, sampled", .horizontal = 2, .vertical = 2, .isGrey = true},
    {.name = "progressive", .horizontal = 2, .vertical = 2, .isProgressive = true},
    {.name = "arithmetic", .horizontal = 2, .vertical = 2, .isArithmetic = true},
    {.name = "arithmetic, progressive", .horizontal = 2, .isProgressive = true, .isArithmetic = true},
    {.name = "coarse", .horizontal = 2, .vertical = 2, .quality = 12},
    {.name = "fine", .horizontal = 2, .vertical = 2, .quality = 100},
};

TEST(JpegDecoder, PlanesAreThoseOfThePeer) {
    struct Way {
        int idct, peer, within;
    };
    constexpr Way kWays[] = {{JpegIdct::Accurate, 0, 0},
                             {JpegIdct::JPEG_IDCT_QZ_DEFAULT, 0, 2},
                             {JpegIdct::Fast, 1, 2},
                             {JpegIdct::Float, 2, 2}};
    Decoder decoder;  // one for all: nothing but tables may stay
    for (const auto& [width, height] : {std::pair{320, 240}, {641, 481}, {17, 17}, {1, 1}}) {
        const Planes source = test::makePicture(width, height);
        for (const PeerFile& kind : kKinds) {
            SCOPED_TRACE(kind.name + std::string(" ") + std::to_string(width));
            const Bytes file = test::peerFile(kind, source);
            for (const Way& way : kWays) {
                const Decoded decoded = decoder.decode(file, JpegDecFormat::Own, way.idct);
                ASSERT_EQ(decoded.result, static_cast<int>(file.size()));
                EXPECT_LE(test::largestDifference(decoded.planes, test::peerPlanes(file, way.peer)),
                          way.within)
                    << "way " << way.idct;
            }
        }
    }
}

}  // namespace
}  // namespace codecs
