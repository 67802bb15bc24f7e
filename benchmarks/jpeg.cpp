// 1080p pictures on one thread: MJPEG video against libavcodec, snapshots against libjpeg.
#include <algorithm>
#include <iterator>
#include <string>

#include "benchmarks/Bench.h"
#include "codecs/image/jpegdec/JpegDecoder.h"
#include "codecs/image/jpegenc/JpegEncoder.h"
#include "codecs/image/tests/JpegPeer.h"
#include "testkit/Testkit.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

using Bytes = std::vector<std::uint8_t>;
constexpr int kWidth = 1920, kHeight = 1080;

void stop(const char* what) {
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// Each with the bytes behind it that libavcodec wants.
std::vector<Bytes> makeVideo(const std::string& options) {
    const testkit::TempFolder folder;
    const std::string path = (folder / "clip.mjpeg").string();
    bench::run("ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=3 " + options +
               " -c:v mjpeg " + path);
    const Bytes all = testkit::readFile(path);
    // A JPEG starts with FF D8, and the next marker adds another FF. In compressed data an FF is
    // followed by 00 or a restart marker, so the three bytes don't turn up there.
    static constexpr std::uint8_t kStart[] = {0xFF, 0xD8, 0xFF};
    std::vector<Bytes> frames;
    for (auto at = all.begin(); at != all.end();) {
        // Starts 2 bytes on, so that the picture at hand isn't found again. For the last one the
        // search returns the end, which closes the loop.
        const auto next = std::search(at + 2, all.end(), std::begin(kStart), std::end(kStart));
        // Copies one picture and lengthens it with zeros. The stored size thus includes the
        // padding, and both decoders below have to subtract it.
        frames.emplace_back(at, next).resize(static_cast<std::size_t>(next - at) +
                                             AV_INPUT_BUFFER_PADDING_SIZE);
        at = next;
    }
    return frames;
}

void compareDecoders(const char* name, const std::vector<Bytes>& frames) {
    const codecs::JpegDecOpenParams size{kWidth, kHeight};
    codecs::JpegDecoder* const decoder = codecs::QZJPEG_DEC_Open(&size);
    Bytes planes[3];
    // Each plane gets room for 1920 * 1080 = 2,073,600 bytes, so chroma fits at any subsampling.
    for (Bytes& plane : planes) plane.resize(static_cast<std::size_t>(kWidth) * kHeight);
    const auto ours = [&] {
        for (const Bytes& frame : frames) {
            codecs::JpegDecPicture picture{};
            for (int i = 0; i < 3; ++i) {
                picture.planes[i] = planes[i].data();
                picture.planeSizes[i] = kWidth * kHeight;
            }
            const codecs::JpegDecInput input{frame.data(),
                                             static_cast<int>(frame.size()) - AV_INPUT_BUFFER_PADDING_SIZE,
                                             codecs::JpegDecFormat::Yuv420, 0};
            if (codecs::QZJPEG_DEC_Decode(decoder, &input, &picture) < 0) stop(name);
        }
    };

    // Context, packet and picture are made once and reused, as our decoder is, so opening them
    // isn't timed.
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    AVCodecContext* context = avcodec_alloc_context3(codec);
    context->thread_count = 1;
    AVPacket* packet = av_packet_alloc();
    AVFrame* picture = av_frame_alloc();
    if (avcodec_open2(context, codec, nullptr) < 0) stop("libavcodec");
    const auto peer = [&] {
        for (const Bytes& frame : frames) {
            // The packet borrows the frame's bytes. The cast is there because the field isn't
            // const.
            packet->data = const_cast<std::uint8_t*>(frame.data());
            packet->size = static_cast<int>(frame.size()) - AV_INPUT_BUFFER_PADDING_SIZE;
            // Expects one picture straight after each packet. Frame threads would hold the first
            // ones back and return EAGAIN, which counts as a failure here, so the single thread
            // matters for more than fairness.
            if (avcodec_send_packet(context, packet) < 0 || avcodec_receive_frame(context, picture) < 0)
                stop("libavcodec");
        }
    };
    bench::compare(name, ours, "libavcodec", peer);
    av_frame_free(&picture);
    av_packet_free(&packet);
    avcodec_free_context(&context);
    codecs::QZJPEG_DEC_Close(decoder);
}

void compareEncoders() {
    const codecs::test::Planes planes = codecs::test::makePicture(kWidth, kHeight, 3, 2, 2);
    codecs::jpg_enc_param params;
    params.maxwidth = kWidth;
    params.maxheight = kHeight;
    codecs::JpegEncoder* encoder = nullptr;
    if (codecs::QZ_JPEGENC_Open(&encoder, &params) < 0) stop("open");
    // The members go by position: strides of 1920, 960 and 960 with none for a fourth plane, then
    // the size, then the planes. The samples stay in the vector above, which must outlive the
    // picture.
    const codecs::jpg_enc_picture picture{kWidth,
                                          kWidth / 2,
                                          kWidth / 2,
                                          0,
                                          kWidth,
                                          kHeight,
                                          planes[0].samples.data(),
                                          planes[1].samples.data(),
                                          planes[2].samples.data(),
                                          nullptr};
    // 1920 * 1080 * 2 = 4,147,200 bytes, more than the 3,110,400 of the raw 4:2:0 picture. Each
    // round writes over the same buffer.
    Bytes file(static_cast<std::size_t>(kWidth) * kHeight * 2);
    const codecs::jpg_enc_stream stream{file.data(), static_cast<int>(file.size())};
    // A single picture is a short measurement, so 15 rounds steady the median instead of the
    // default 7.
    bench::compare(
        "a snapshot of 1080p",
        [&] {
            if (codecs::QZ_JPEGENC_Encode(encoder, &picture, &stream) < 0) stop("encode");
        },
        "libjpeg",
        [&] { codecs::test::peerFileOfRawPlanes({.horizontal = 2, .vertical = 2, .quality = 90}, planes); },
        15);
    codecs::QZ_JPEGENC_Close(encoder);
}

}  // namespace

int main() {
    // Three seconds at 25 pictures a second make the 75. Noise and a low -q:v leave much
    // compressed data for each picture; the coarse clip below has far less, so the rest of the
    // decoding weighs more there.
    compareDecoders("75 pictures of 1080p MJPEG, fine",
                    makeVideo("-vf noise=alls=8:allf=t -pix_fmt yuvj420p -q:v 3"));
    compareDecoders("75 pictures of 1080p MJPEG, coarse",
                    makeVideo("-pix_fmt yuvj420p -q:v 10 -huffman default"));
    compareDecoders("75 pictures of 1080p MJPEG, 4:2:2", makeVideo("-pix_fmt yuvj422p -q:v 4"));
    compareEncoders();
}
