/*
 * Decodes recorded streams and measures how far the sound is from recorded reference samples, as a
 * ratio in decibels rather than bit by bit. The first result then becomes the yardstick for two
 * more runs that must equal it exactly: one with the stream cut into small pieces, one with the
 * bytes of each pair swapped and the format saying so. The last test goes through configurations
 * and inputs that are refused, and a buffer too small for all frames.
 */
#include "codecs/audio/g7221/G7221Decoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <string>
#include <vector>

#include "testkit/Testkit.h"

namespace {

using codecs::AudioCodecBuffer;
using codecs::G7221Decoder;
using Bytes = std::vector<std::uint8_t>;

// In pieces, as payloads come.
Bytes decode(const G7221Decoder::Config& config, const Bytes& stream, std::size_t piece) {
    // New for each call, so that runs which are compared begin in the same state.
    G7221Decoder decoder;
    EXPECT_EQ(decoder.configure(config), 0);
    // The whole stream may come as one piece, and then all its samples have to fit in this buffer
    // at once.
    Bytes samples, pcm(1 << 20);
    for (std::size_t at = 0; at < stream.size(); at += piece) {
        AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
        const int count = static_cast<int>(std::min(piece, stream.size() - at));
        EXPECT_EQ(decoder.decode(&stream[at], count, out), 0);
        samples.insert(samples.end(), pcm.begin(), pcm.begin() + out.length);
    }
    return samples;
}

// Signal to noise ratio: 50 dB means that the error has a 100000th of the signal's energy. Equal
// streams divide by zero and give infinity, which passes; two silent ones give NaN, which fails
// the comparison. Ours must be at least as long as the wanted one, so the caller asserts the sizes
// first.
double decibels(const Bytes& ours, const Bytes& wanted) {
    double signal = 0, error = 0;
    for (std::size_t i = 0; i + 1 < wanted.size(); i += 2) {
        const auto sample = [i](const Bytes& pcm) {
            return static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&pcm[i]));
        };
        signal += std::pow(sample(wanted), 2);
        error += std::pow(sample(wanted) - sample(ours), 2);
    }
    return 10 * std::log10(signal / error);
}

}  // namespace

// Their beginnings stand beside this test; the whole streams are read where they are to be had.
TEST(G7221, SoundsAsTheStandardsOwnProgram) {
    struct Case {
        const char* name;
        const char* samples;
        G7221Decoder::Config config;
        double closeness;
    };
    const std::filesystem::path excerpts = SOURCE_FOLDER "/codecs/audio/tests/g7221";
    for (const auto& folder : {excerpts, testkit::referenceSound("g7221")}) {
        // Only the reference folder may be missing. The excerpts are never skipped.
        if (folder != excerpts && !exists(folder)) continue;
        for (const Case& c : {Case{"7khz-16k.frames", "7khz-16k.pcm", {16000, 7000, 0}, 50},
                              Case{"7khz-24k.frames", "7khz-24k.pcm", {24000, 7000, 0}, 50},
                              Case{"7khz-32k.frames", "7khz-32k.pcm", {32000, 7000, 0}, 50},
                              Case{"7khz-32k-lost.g192", "7khz-32k-lost.pcm", {32000, 7000, 1}, 50},
                              Case{"14khz-24k.frames", "14khz-24k.pcm", {24000, 14000, 0}, 35},
                              Case{"14khz-32k.frames", "14khz-32k.pcm", {32000, 14000, 0}, 35},
                              Case{"14khz-48k.frames", "14khz-48k.pcm", {48000, 14000, 0}, 35}}) {
            SCOPED_TRACE(folder / c.name);
            Bytes stream = testkit::readFile(folder / c.name);
            const Bytes wanted = testkit::readFile(folder / c.samples);
            const Bytes ours = decode(c.config, stream, stream.size());
            ASSERT_EQ(ours.size(), wanted.size());
            EXPECT_GE(decibels(ours, wanted), c.closeness);
            // Frames last 20 ms, so the shortest here, at 16000 bit/s, has 40 bytes and no piece
            // of 38 can hold one. The decoder has to keep the beginning until the rest comes.
            EXPECT_EQ(decode(c.config, stream, 38), ours) << "payloads that hold no whole frame";
            // Changes the stream in place, so this must come after the runs that need the original
            // order. It also needs an even length, as stream[i + 1] is touched.
            for (std::size_t i = 0; i < stream.size(); i += 2) std::swap(stream[i], stream[i + 1]);
            G7221Decoder::Config swapped = c.config;
            // Tells the decoder that the two bytes of each 16 bit word are exchanged. The lower
            // bits keep the kind of stream.
            swapped.format |= 0x10;
            EXPECT_EQ(decode(swapped, stream, stream.size()), ours);
        }
    }
}

TEST(G7221, SaysWhatItCannotDecode) {
    struct Case {
        G7221Decoder::Config config;
        int result;
    };
    G7221Decoder decoder;
    const Bytes input(80);
    Bytes pcm(1000);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
    // The two rates answered with -4 do exist, but with the other bandwidth. After a refused
    // configuration the decoder still can't decode, which the -2 shows.
    for (const Case& c : {Case{{48000, 7000, 0}, -4}, Case{{16000, 14000, 0}, -4}, Case{{32000, 8000, 0}, -5},
                          Case{{32000, 7000, 2}, -3}, Case{{32000, 7000, 0x20}, -8}}) {
        EXPECT_EQ(decoder.configure(c.config), c.result);
        EXPECT_EQ(decoder.decode(input.data(), 80, out), -2);
    }
    ASSERT_EQ(decoder.configure({32000, 7000, 0}), 0);
    EXPECT_EQ(decoder.decode(nullptr, 80, out), -2);
    EXPECT_EQ(decoder.decode(input.data(), 0, out), -7);
    // At 32000 bit/s a frame of 20 ms is 80 bytes, so these are three. Each gives 320 samples or
    // 640 bytes, and a second would need 1280 of the 1000 there are.
    const Bytes frames(240);
    EXPECT_EQ(decoder.decode(frames.data(), 240, out), 0);
    EXPECT_EQ(out.length, 640) << "only one frame fits";
}
