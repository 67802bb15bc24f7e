// SVAC and SVAC2 against the formats that they resemble, in clips with as many bits a picture.
#include <cstdint>
#include <string>
#include <vector>

#include "benchmarks/Bench.h"
#include "codecs/video/svac/SvacDecoder.h"
#include "codecs/video/svac/tests/TestStreams.h"
#include "codecs/video/svac2/Svac2Decoder.h"
#include "codecs/video/svac2/tests/StreamWriter.h"
#include "testkit/Testkit.h"

namespace {

using Packets = std::vector<std::vector<std::uint8_t>>;
constexpr int kPictures = 250;

// Decodes kPictures pictures with a new decoder and ends the program if too few come out, so that
// a decoder that gives up early cannot look fast.
template <typename Decoder>
void decode(const Packets& packets) {
    Decoder decoder;
    int pictures = 0;
    for (int i = 0; i < kPictures; ++i) {
        // The packets repeat from the start: with 25 of them, picture 27 uses packet 2.
        std::span<const std::uint8_t> rest = packets[static_cast<std::size_t>(i) % packets.size()];
        // A call may take only a part of the packet, so the rest is offered again.
        while (!rest.empty()) {
            const int taken = decoder.decode(rest, i);
            // Asked before taken is looked at, so a picture counts even if the call took no bytes.
            // Leaving the loop then keeps it from running forever on the same rest.
            if (decoder.takePicture()) ++pictures;
            if (taken <= 0) break;
            rest = rest.subspan(static_cast<std::size_t>(taken));
        }
    }
    if (pictures > kPictures - 10) return;  // some can be held back at the end
    std::fprintf(stderr, "%d pictures instead of %d\n", pictures, kPictures);
    std::exit(1);
}

// Processor time for a picture, on one thread.
template <typename Decoder>
void compare(const std::string& name, const Packets& packets, const std::string& peer,
             const std::string& encoder) {
    std::size_t bytes = 0;
    for (const auto& packet : packets) bytes += packet.size();
    // The mean size of a packet, rounded down; packets must not be empty. At 25 pictures a second,
    // 100,000 bytes ask the encoder for 100,000 * 8 * 25 = 20,000,000 bits a second.
    bytes /= packets.size();
    const testkit::TempFolder folder;
    const std::string clip = (folder / "peer.mkv").string();
    bench::run("ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25,noise=alls=4:allf=t -frames:v " +
               std::to_string(kPictures) + " -pix_fmt yuv420p " + encoder + " -b:v " +
               std::to_string(bytes * 8 * 25) + " " + clip);
    std::vector<double> ours, theirs;
    for (int round = 0; round < 5; ++round) {
        // Our decoder runs in this process, the peer as a child, so each is measured by the
        // counter that covers it.
        ours.push_back(bench::processorTime(RUSAGE_SELF, [&] { decode<Decoder>(packets); }));
        theirs.push_back(bench::processorTime(
            RUSAGE_CHILDREN, [&] { bench::run("ffmpeg -nostdin -threads 1 -i " + clip + " -f null -"); }));
    }
    const auto each = [](const std::vector<double>& seconds) {
        // From seconds for the whole clip to milliseconds for a picture: 2.5 s are 2,500 ms, over
        // 250 pictures 10 ms.
        return bench::median(seconds) * 1e3 / kPictures;
    };
    bench::report((name + " picture of 1080p, " + std::to_string(bytes / 1000) + " KB").c_str(), "ms",
                  each(ours), peer.c_str(), each(theirs));
}

}  // namespace

int main() {
    Packets svac, svac2;
    // At 16 pixels each, 120 columns and 68 rows make 1920 x 1088, the height rounded up to whole
    // blocks.
    const svactest::StreamFormat format{.columns = 120, .rows = 68, .seekable = true, .usual = true};
    // The loop keeps the temporary stream alive, as units is a member of it and not the result of
    // a further call.
    for (const auto& unit :
         svactest::randomStream(format, 1, {.pictures = 25, .between = 2, .key = 100}).units)
        svac.push_back(unit.bytes);
    svac2test::StreamWriter writer({.width = 1920, .height = 1080, .usual = true}, 1);
    // Only the first picture is written with true, so decode comes back to it every 25 pictures.
    for (int i = 0; i < 25; ++i) svac2.push_back(writer.write(i == 0, i));
    compare<codecs::SvacDecoder>("SVAC", svac, "H.264", "-c:v libx264 -preset veryfast -g 250");
    compare<codecs::Svac2Decoder>("SVAC2", svac2, "VP9",
                                  "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -row-mt 1 -g 250");
}
