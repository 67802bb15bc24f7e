// The decoder against streams whose writer shares nothing with it.

#include "codecs/video/svac2/Svac2Decoder.h"

#include <gtest/gtest.h>

#include <string>

#include "codecs/video/svac2/tests/StreamWriter.h"
#include "platform/tests/Processors.h"

namespace codecs {
namespace {

using svac2test::StreamFormat;
using Units = std::vector<std::vector<std::uint8_t>>;
using Frames = std::vector<std::shared_ptr<const svac2::Frame>>;
using Pictures = std::vector<std::shared_ptr<const svac2test::Picture>>;

// One entry of `units` is what one call of write() returned; `pictures` is in the order of coding,
// which is also the order in which the decoder gives them out.
struct Stream {
    Units units;
    Pictures pictures;
};

// Every `key`-th picture is a key picture: with 3, pictures 0 and 3 of the six. The same format
// and seed give the same stream again.
Stream randomStream(const StreamFormat& format, unsigned seed, int key = 3) {
    constexpr int kPictures = 6;
    svac2test::StreamWriter writer(format, seed);
    Stream stream;
    for (int i = 0; i < kPictures; ++i) stream.units.push_back(writer.write(i % key == 0, i));
    stream.pictures = writer.pictures();
    return stream;
}

// Compares sizes before samples, so that no sample is read outside the smaller plane. The
// decoder's planes give pointers to samples, the writer's give values.
bool equals(const svac2::Frame& frame, const svac2test::Picture& want) {
    for (int i = 0; i < 3; ++i) {
        const Plane& plane = frame.plane(i);
        const svac2test::Plane& samples = want.planes[static_cast<std::size_t>(i)];
        if (plane.width != samples.width || plane.height != samples.height) return false;
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x)
                if (*plane.at(x, y) != samples.at(x, y)) return false;
    }
    return true;
}

// A positive result is the number of bytes used, and the rest of the unit goes in again. A picture
// is taken after each call, even a failed one, before a result of zero or less gives up the rest
// of that unit. Decoding then goes on with the next unit, so damage in one doesn't end the whole
// run. Empty units are passed over.
Frames decode(Svac2Decoder& decoder, const Units& units) {
    Frames frames;
    for (std::size_t i = 0; i < units.size(); ++i) {
        std::span<const std::uint8_t> rest = units[i];
        while (!rest.empty()) {
            const int result = decoder.decode(rest, static_cast<std::int64_t>(i));
            if (auto frame = decoder.takePicture()) frames.push_back(std::move(frame));
            if (result <= 0) break;
            rest = rest.subspan(static_cast<std::size_t>(result));
        }
    }
    return frames;
}

void expectPictures(const Frames& frames, const Pictures& want) {
    // Has to be an ASSERT: it leaves the function before the loop could index frames that aren't
    // there.
    ASSERT_EQ(frames.size(), want.size());
    for (std::size_t i = 0; i < want.size(); ++i) {
        EXPECT_TRUE(frames[i]->isSound) << "picture " << i;
        EXPECT_TRUE(equals(*frames[i], *want[i])) << "picture " << i;
    }
}

TEST(Svac2Decoder, MakesThePicturesOfTheWriter) {
    const std::pair<const char*, StreamFormat> cases[] = {
        {"plain", {}},
        {"tiny", {.width = 8, .height = 8, .offsets = true, .loopFilter = true}},
        {"flat", {.width = 66, .height = 1, .references = 2, .offsets = true, .loopFilter = true}},
        {"narrow", {.width = 65, .height = 129, .references = 2, .offsets = true, .loopFilter = true}},
        {"narrow, the last LCU without chroma",
         {.width = 64, .height = 129, .references = 2, .offsets = true, .loopFilter = true}},
        {"the last LCUs without chroma",
         {.width = 130, .height = 65, .references = 2, .offsets = true, .loopFilter = true}},
        {"4:2:2", {.width = 66, .height = 50, .tallChroma = true, .offsets = true, .loopFilter = true}},
        {"large LCUs", {.width = 200, .height = 136, .largeUnits = true, .references = 3, .offsets = true}},
        {"tiles", {.width = 260, .height = 140, .offsets = true, .loopFilter = true, .tiles = true}},
        {"segments", {.width = 130, .height = 70, .references = 5, .segments = true}},
        {"other sizes", {.width = 130, .height = 70, .references = 4, .resized = true}},
        {"temporal layers", {.width = 66, .height = 50, .references = 2, .layers = true}},
    };
    for (const auto& [name, format] : cases)
        for (const unsigned seed : {1u, 2u, 3u}) {
            SCOPED_TRACE(name + std::string(", seed ") + std::to_string(seed));
            const Stream stream = randomStream(format, seed);
            // The same stream goes through a new decoder for each processor, with and without a
            // worker, and all of them have to match the one set of pictures that the writer worked
            // out.
            for (const bool hasWorker : {false, true})
                for (const platform::Processor processor : platform::test::processors()) {
                    Svac2Decoder decoder(nullptr, hasWorker, {}, processor);
                    expectPictures(decode(decoder, stream.units), stream.pictures);
                }
        }
}

// Keeps the headers before the first slice. A unit starts with the bytes 0, 0, 1, and bits 2 to 5
// of the next byte are its type: 4 gives type 1, where the cut comes before the three bytes.
// Without such a unit all is kept.
std::vector<std::uint8_t> withoutSlices(const std::vector<std::uint8_t>& unit) {
    for (std::size_t at = 0; at + 3 < unit.size(); ++at) {
        const int type = unit[at + 3] >> 2 & 15;
        if (unit[at] == 0 && unit[at + 1] == 0 && unit[at + 2] == 1 && (type == 1 || type == 2))
            return {unit.begin(), unit.begin() + static_cast<std::ptrdiff_t>(at)};
    }
    return unit;
}

// Only a header of the same tiles goes on with the picture before it.
TEST(Svac2Decoder, BeginsAnewWhereTilesChange) {
    const StreamFormat format{
        .width = 260, .height = 140, .deblocking = false, .offsets = true, .tiles = true};
    for (unsigned seed = 1; seed <= 5; ++seed) {
        svac2test::StreamWriter writer(format, seed);
        Units units{writer.write(true, 0)};
        // The copy shares the state after the key picture, so both go on from there with picture
        // 1. What the copy writes changes nothing in `writer`, whose own picture 1 follows.
        svac2test::StreamWriter other = writer;
        const svac2test::Picture grey(format.width, format.height, false);
        units.push_back(withoutSlices(other.write(false, 1, &grey)));  // draws other tiles
        units.push_back(writer.write(false, 1));
        SCOPED_TRACE("seed " + std::to_string(seed));
        Svac2Decoder decoder;
        // The headers without slices must add no picture: two are expected for three units.
        expectPictures(decode(decoder, units), writer.pictures());
    }
}

// Nothing ends the use of the pictures before them, so that they fill up the room for references.
TEST(Svac2Decoder, TakesAnyNumberOfIntraPictures) {
    for (const int key : {1, 3}) {
        svac2test::StreamWriter writer({.width = 66, .height = 50, .references = 2, .refreshes = false}, 1);
        Units units;
        // With 1 all thirty are key pictures; with 3 there are ten, and twenty others between
        // them.
        for (int i = 0; i < 30; ++i) units.push_back(writer.write(i % key == 0, i));
        Svac2Decoder decoder;
        expectPictures(decode(decoder, units), writer.pictures());
    }
}

// Else a few bytes could hold it for hours.
TEST(Svac2Decoder, RefusesTooManyAndTooLargePictures) {
    Units packet(1);
    for (const auto& unit : randomStream({.width = 66, .height = 50}, 1).units)
        for (int i = 0; i < 2; ++i) packet[0].insert(packet[0].end(), unit.begin(), unit.end());
    Svac2Decoder decoder;
    // Six pictures, each put in twice, make twelve in a single packet. The decoder gives out eight
    // of them and refuses the rest.
    EXPECT_EQ(decode(decoder, packet).size(), 8u);
    // One row less than the pictures have. The refusal must come before the decoder takes over the
    // sequence, which therefore stays unset.
    Svac2Decoder small(nullptr, false, {.width = 66, .height = 49});
    EXPECT_LT(small.decode(packet[0], 0), 0);
    EXPECT_FALSE(small.sequence());
}

TEST(Svac2Decoder, GoesOnAfterASeek) {
    const Stream stream = randomStream({.width = 66, .height = 50, .references = 3}, 4);
    Svac2Decoder decoder;
    decode(decoder, {stream.units.begin(), stream.units.begin() + 2});
    decoder.forget();
    // Units 0 and 3 are key pictures. Unit 4 comes from behind the second one, which this decoder
    // hasn't seen, and forget() dropped what units 0 and 1 left. Starting at unit 3 must then give
    // the last three pictures in full.
    EXPECT_LT(decoder.decode(stream.units[4], 0), 0);  // there is nothing to predict it from
    expectPictures(decode(decoder, {stream.units.begin() + 3, stream.units.end()}),
                   {stream.pictures.begin() + 3, stream.pictures.end()});
}

// Flips one bit in about half of the units and cuts about one in eight to a random shorter length,
// which may be zero. Units must not be empty on entry, as their size is a divisor; the flip comes
// before the cut for the same reason. Each caller passes fresh units.
void damage(Units& units, std::mt19937& random) {
    for (auto& unit : units) {
        if (random() % 2) unit[random() % unit.size()] ^= static_cast<std::uint8_t>(1 << random() % 8);
        if (random() % 8 == 0) unit.resize(random() % unit.size());
    }
}

TEST(Svac2Decoder, GetsOverDamageAtTheNextKeyFrame) {
    std::mt19937 random(1);
    for (const StreamFormat& format :
         {StreamFormat{.width = 66, .height = 50, .references = 3, .offsets = true, .loopFilter = true},
          StreamFormat{.width = 130, .height = 70, .tallChroma = true, .tiles = true, .segments = true}}) {
        const Stream stream = randomStream(format, 5);
        // One decoder lives through all twenty rounds, so that anything damage leaves behind could
        // show up later. Its output for damaged units isn't looked at; just the sound stream after
        // forget() has to come out right.
        Svac2Decoder decoder(nullptr, true);
        for (int round = 0; round < 20; ++round) {
            Units units = stream.units;
            damage(units, random);
            decode(decoder, units);
            decoder.forget();
            expectPictures(decode(decoder, stream.units), stream.pictures);
        }
    }
}

// Values that no sound stream has, too.
TEST(Svac2Decoder, MakesTheSameOfDamageOnEachProcessor) {
    std::mt19937 random(1);
    const StreamFormat format{
        .width = 130, .height = 70, .references = 2, .offsets = true, .loopFilter = true};
    for (unsigned seed = 1; seed <= 20; ++seed) {
        Units units = randomStream(format, seed).units;
        damage(units, random);
        // The writer can't tell what damaged units should give, so the processors are compared
        // with each other. Each entry strings together the samples of all frames, so that a frame
        // missing on one processor shows as well.
        std::vector<std::vector<std::uint8_t>> samples;
        for (const platform::Processor processor : platform::test::processors()) {
            Svac2Decoder decoder(nullptr, false, {}, processor);
            auto& all = samples.emplace_back();
            for (const auto& frame : decode(decoder, units))
                for (int i = 0; i < 3; ++i)
                    for (int y = 0; y < frame->plane(i).height; ++y)
                        all.insert(all.end(), frame->plane(i).at(0, y),
                                   frame->plane(i).at(frame->plane(i).width, y));
            // The first processor is compared with itself here and sets the measure for the
            // others.
            EXPECT_TRUE(all == samples[0]) << "seed " << seed;
        }
    }
}

}  // namespace
}  // namespace codecs
