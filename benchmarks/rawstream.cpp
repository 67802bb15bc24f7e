// Cutting a bare H.264 or H.265 stream into described frames, against the parser of libavcodec.
extern "C" {
#include <libavcodec/avcodec.h>
}

#include <string>
#include <vector>

#include "benchmarks/Bench.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH265Stream.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

constexpr std::size_t kPiece = 1 << 20;
using Stream = std::vector<std::uint8_t>;

template <typename Take>
void inPieces(const Stream& stream, Take take) {
    // The last piece is shorter unless the length is a multiple of kPiece; an empty stream gives
    // no call at all.
    for (std::size_t at = 0; at < stream.size(); at += kPiece)
        take(stream.data() + at, std::min(kPiece, stream.size() - at));
}

// Counts a frame only if its width is known, the same test that theirs makes with parser->width.
// Without it the two counts could not be compared.
class Counter : public IFrameCallBack {
public:
    int OnFrame(SP_FRAME_INFO& frame) override { return frames += frame.width > 0; }
    int frames = 0;
};

template <typename Analyser>
int ours(const Stream& stream) {
    // One analyser and one input serve all pieces, because the border between two pieces can fall
    // in the middle of a frame.
    Analyser analyser;
    CLogicData input;
    Counter counter;
    inPieces(stream, [&](const std::uint8_t* data, std::size_t length) {
        input.InputData(data, length);
        analyser.ParseData(input, counter);
    });
    // The last frame has no successor that would show where it stops, so the end is announced
    // before the remainder is flushed.
    input.SetEnded(true);
    analyser.FlushRemainder(input, counter);
    return counter.frames;
}

int theirs(const Stream& stream, AVCodecID codec) {
    AVCodecParserContext* parser = av_parser_init(codec);
    // The context is never opened, since nothing is decoded; the parser just needs one to work
    // with.
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(codec));
    int frames = 0;
    const auto parse = [&](const std::uint8_t* data, int length) {
        std::uint8_t* out = nullptr;
        int size = 0;
        // Takes bytes up to the end of a frame at most and returns how many. size stays 0 until a
        // frame is complete, so one piece needs many calls.
        const int used =
            av_parser_parse2(parser, context, &out, &size, data, length, AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
        frames += size > 0 && parser->width > 0;
        return used;
    };
    inPieces(stream, [&](const std::uint8_t* data, std::size_t length) {
        for (auto left = static_cast<int>(length); left > 0;) {
            const int used = parse(data, left);
            data += used;
            left -= used;
        }
    });
    // No data means the end of the stream, which makes the parser give out the frame it still
    // holds.
    parse(nullptr, 0);
    av_parser_close(parser);
    avcodec_free_context(&context);
    return frames;
}

template <typename Analyser>
void compare(const char* clip, AVCodecID codec) {
    const Stream once = testkit::readFile(testkit::clip(clip));
    // Filled with whole copies of the clip until it has at least 268,435,456 bytes, so it never
    // ends inside a copy.
    Stream stream;
    while (stream.size() < 256 << 20) stream.insert(stream.end(), once.begin(), once.end());
    // Each round overwrites these, so the test below sees the last one. Times are worth comparing
    // only if both sides found the same frames.
    int our = 0, peer = 0;
    bench::compare(("cutting 256 MiB of " + std::string(clip)).c_str(), [&] { our = ours<Analyser>(stream); },
                   "libavcodec", [&] { peer = theirs(stream, codec); }, 5);
    if (our == peer) return;
    std::fprintf(stderr, "failed: %d frames, libavcodec finds %d\n", our, peer);
    std::exit(1);
}

}  // namespace

int main() {
    compare<CRawH264Stream>("plain.h264", AV_CODEC_ID_H264);
    compare<CRawH265Stream>("plain.h265", AV_CODEC_ID_HEVC);
}
