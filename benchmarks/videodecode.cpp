// A 1080p H.264 stream from the file to the last picture, against ffmpeg on as many threads.
#include <string>

#include "benchmarks/Bench.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

void decode(const std::string& path, int threads, int expected) {
    test::TestPool pool;
    CVideoDecode decoder(pool, nullptr);
    decoder.SetInt32(PropertyId::DecodeThreads, threads);
    VideoDecodeOutput picture;
    int pictures = 0;
    for (const test::CodedFrame& frame : test::readClip(path, VideoCodec::H264, 1920, 1080)) {
        VideoDecodeInput input;
        input.payload = frame.info.payload;
        input.payloadLength = frame.info.payloadLength;
        if (decoder.DecodeBegin(frame.info, input) == 1)
            pictures += decoder.Decode(frame.info, input, picture) > 0;
    }
    while (decoder.GetFrame(picture) > 0) ++pictures;
    if (pictures == expected) return;
    std::fprintf(stderr, "%d pictures instead of %d\n", pictures, expected);
    std::exit(1);
}

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const std::string path = (folder / "1080p.h264").string();
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=20 -pix_fmt yuv420p -c:v "
        "libx264 "
        "-preset veryfast -g 50 -b:v 6M " +
        path);
    for (const int threads : {1, 4}) {
        const std::string name = "decode 500 pictures of 1080p, threads " + std::to_string(threads);
        const std::string peer =
            "ffmpeg -nostdin -threads " + std::to_string(threads) + " -i " + path + " -benchmark -f null -";
        bench::compare(
            name.c_str(), [&] { decode(path, threads, 500); }, "ffmpeg", [&] { bench::run(peer); }, 5);
    }
}
