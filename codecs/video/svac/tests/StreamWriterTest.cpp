/*
 * Checks that pictures written from a source still resemble it, across entropy coding modes,
 * chroma formats, depths, fields, regions and layers. Each case draws its sources, writes them as
 * a stream and compares the writer's own pictures with them plane by plane; no decoder takes part.
 */
#include <gtest/gtest.h>

#include "codecs/video/svac/tests/TestStreams.h"

namespace svactest {
namespace {

// The writer works out its pictures from what it writes. When they look like the source, prediction,
// transforms and filters fit together.
TEST(SvacStreamWriter, FollowsItsSource) {
    struct Case {
        const char* name;
        const char* filter;
        StreamFormat format;
    };
    const Case cases[] = {
        {"plain", "testsrc2", {}},
        {"codes of whole bits", "mandelbrot", {.arithmetic = false}},
        {"4:2:2, 10 bits", "testsrc2", {.chroma = Chroma::full, .depth = 10, .quantiser = 35}},
        {"without colour, fields", "mandelbrot", {.chroma = Chroma::none, .fields = true}},
        {"regions, two layers", "testsrc2", {.columns = 3, .rows = 2, .regions = true, .larger = true}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        constexpr int count = 5;
        const auto sources = drawn(c.filter, c.format, count);
        const auto larger = c.format.larger ? drawn(c.filter, c.format, count, 1) : std::vector<Picture>();
        const TestStream stream = streamOf(sources, c.format, {.pictures = count}, larger);
        // Five pictures a layer make 10 with two layers. A mismatch ends the test before pictures
        // are matched to sources by number.
        ASSERT_EQ(stream.shown.size(), sources.size() + larger.size());
        // One counter for each layer: its pictures must come as 0, 1, 2 and so on, however the
        // layers interleave.
        std::array<int, 2> next{};
        for (const Shown& shown : stream.shown) {
            EXPECT_EQ(shown.number, next[shown.layer]++);
            const Picture& source = (shown.layer == 0 ? sources : larger)[shown.number];
            // Without colour the last two planes are empty, so only the first is compared.
            for (int plane = 0; plane < (c.format.chroma == Chroma::none ? 1 : 3); ++plane) {
                EXPECT_GT(likeness(shown.picture, source, plane), 40 /* dB */) << "picture " << shown.number;
            }
        }
    }
}

}  // namespace
}  // namespace svactest
