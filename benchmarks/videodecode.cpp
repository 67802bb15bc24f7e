// Streams from the file to the last picture, against ffmpeg on as many threads.
#include <string>

#include "benchmarks/Bench.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

// What readClip has to be told about a file, as the format and the size are passed in by hand.
struct Clip {
    std::string path;
    int encodeType;
    int width, height;
};

void decode(const Clip& clip, int threads, int expected) {
    test::TestPool pool;
    // Holds on to the pool, which is declared first and therefore outlives it.
    CVideoDecode decoder(pool, nullptr);
    decoder.SetInt32(PropertyId::DecodeThreads, threads);
    VideoDecodeOutput picture;
    int pictures = 0;
    // The frames live until the loop ends, which matters because input only points to their
    // payload. Reading the file counts towards our time, just as it does for ffmpeg.
    for (const test::CodedFrame& frame :
         test::readClip(clip.path, clip.encodeType, clip.width, clip.height)) {
        VideoDecodeInput input;
        input.payload = frame.info.payload;
        input.payloadLength = frame.info.payloadLength;
        // Decode is called only when DecodeBegin returned 1. It may give no picture yet, as
        // pictures can come out later than their data; GetFrame collects those left at the end.
        if (decoder.DecodeBegin(frame.info, input) == 1)
            pictures += decoder.Decode(frame.info, input, picture) > 0;
    }
    while (decoder.GetFrame(picture) > 0) ++pictures;
    // The count has to be exact: 25 pictures a second for 20 seconds are 500.
    if (pictures == expected) return;
    std::fprintf(stderr, "%d pictures instead of %d\n", pictures, expected);
    std::exit(1);
}

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const Clip large{(folder / "1080p.h264").string(), VideoCodec::H264, 1920, 1080};
    const Clip small{(folder / "576i.m4v").string(), VideoCodec::MPEG4, 704, 576};
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=20 -pix_fmt yuv420p "
        "-c:v libx264 -preset veryfast -g 50 -b:v 6M " +
        large.path);
    // With up to two B pictures in a row, the order of decoding differs from that of showing, so
    // the decoder has to hold pictures back.
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=704x576:rate=25:duration=20,noise=alls=8:allf=t "
        "-c:v mpeg4 -bf 2 -g 50 -b:v 3M " +
        small.path);
    const auto compare = [](const std::string& name, const Clip& clip, int threads) {
        // Standing before -i, the number of threads applies to ffmpeg's decoder.
        const std::string peer = "ffmpeg -nostdin -threads " + std::to_string(threads) + " -i " + clip.path +
                                 " -benchmark -f null -";
        bench::compare((name + ", threads " + std::to_string(threads)).c_str(),
                       [&] { decode(clip, threads, 500); }, "ffmpeg", [&] { bench::run(peer); }, 5);
    };
    compare("decode 500 pictures of 1080p", large, 1);
    compare("decode 500 pictures of 1080p", large, 4);
    compare("decode 500 pictures of MPEG-4", small, 1);
}
