/*
 * Builds whole streams for tests and the pictures to compare them with. `write` does the work for
 * both kinds of stream: it plans the order of the pictures, has one StreamWriter code them and
 * takes over its list of what should be shown. Sources for `streamOf` can come from `drawn`, which
 * runs ffmpeg, and `likeness` tells how close a decoded picture is to its source.
 */
#include "codecs/video/svac/tests/TestStreams.h"

#include <cmath>

#include "testkit/Testkit.h"

namespace svactest {
namespace {

TestStream write(const StreamFormat& format, unsigned seed, const Grouping& grouping,
                 std::span<const Picture> sources, std::span<const Picture> largerSources) {
    StreamWriter writer(format, seed);
    TestStream stream;
    const auto picture = [&](PictureKind kind, int number) {
        // Sources are indexed by display number, not by the order of writing.
        const Picture* source = sources.empty() ? nullptr : &sources[number];
        const Picture* larger = largerSources.empty() ? nullptr : &largerSources[number];
        stream.units.push_back({kind, number, writer.write(kind, number, source, larger)});
    };
    picture(PictureKind::i, 0);
    int previous = 0;
    // Counts the pictures that aren't B. Each is written before the B pictures that it closes off,
    // and the last group may be shorter: 12 pictures with 2 between come as 0, 3, 1, 2, 6, 4, 5,
    // 9, 7, 8, 11, 10. So no B picture is ever the last one shown.
    for (int others = 1; previous + 1 < grouping.pictures; ++others) {
        const int number = std::min(previous + grouping.between + 1, grouping.pictures - 1);
        picture(others % grouping.key == 0 ? PictureKind::i : PictureKind::p, number);
        for (int between = previous + 1; between < number; ++between) picture(PictureKind::b, between);
        previous = number;
    }
    stream.shown = writer.shown();
    return stream;
}

}  // namespace

std::vector<std::uint8_t> TestStream::bytes() const {
    std::vector<std::uint8_t> all;
    for (const AccessUnit& unit : units) all.insert(all.end(), unit.bytes.begin(), unit.bytes.end());
    return all;
}

TestStream randomStream(const StreamFormat& format, unsigned seed, const Grouping& grouping) {
    return write(format, seed, grouping, {}, {});
}

TestStream streamOf(std::span<const Picture> sources, const StreamFormat& format, const Grouping& grouping,
                    std::span<const Picture> largerSources) {
    return write(format, 1, grouping, sources, largerSources);
}

std::vector<Picture> drawn(const std::string& filter, const StreamFormat& format, int count, int layer) {
    const int width = 16 * format.columns << layer;
    const int height = 16 * format.rows << layer;
    // In the order of Chroma, whose value is the index.
    constexpr const char* names[] = {"gray", "yuv420p", "yuv422p"};
    const std::string samples =
        std::string(names[static_cast<int>(format.chroma)]) + (format.depth > 8 ? "10le" : "");
    const auto bytes =
        testkit::outputOf("ffmpeg -nostdin -v error -f lavfi -i " + filter +
                          "=size=" + std::to_string(width) + "x" + std::to_string(height) + " -frames:v " +
                          std::to_string(count) + " -pix_fmt " + samples + " -f rawvideo -");
    std::vector<Picture> pictures(count, Picture(width, height, format.chroma, format.depth));
    // Raw video has no headers or gaps, so one iterator runs through all pictures and planes. The
    // output has to hold every sample of `count` pictures. Deep samples take two bytes, the low
    // one first: 0x34, 0x02 is 564.
    auto at = bytes.begin();
    for (Picture& picture : pictures) {
        for (Plane& plane : picture.planes) {
            for (std::uint16_t& sample : plane.samples) {
                sample = *at++;
                if (format.depth > 8) sample |= *at++ << 8;
            }
        }
    }
    return pictures;
}

double likeness(const Picture& one, const Picture& other, int plane) {
    const auto& a = one.planes[plane].samples;
    const auto& b = other.planes[plane].samples;
    double sum = 0;
    for (std::size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    const double highest = one.highest();
    // Equal planes would divide by 0 and count as 100 dB instead. With a highest value of 255 and
    // each sample off by 1 it is 10 · log10(65025), about 48 dB.
    return sum == 0 ? 100 : 10 * std::log10(highest * highest * static_cast<double>(a.size()) / sum);
}

}  // namespace svactest
