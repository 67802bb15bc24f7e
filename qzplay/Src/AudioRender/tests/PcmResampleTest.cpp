/*
 * Feeds made-up tones and silence to CPcmResample and checks how many samples come back, how near
 * they lie to the ideal curve, and that neither cuts, changes of rate nor a second channel disturb
 * them. The format is set first; each later call carries on the same sound, so tests that join
 * pieces keep one object for all of them.
 */
#include "qzplay/Src/AudioRender/PcmResample.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

using qzplay::CPcmResample;
using Samples = std::vector<std::int16_t>;

Samples resample(CPcmResample& resampler, const Samples& in, int targetRate) {
    const auto out =
        resampler.Resample({reinterpret_cast<const std::uint8_t*>(in.data()), in.size() * 2}, targetRate);
    const auto* const first = reinterpret_cast<const std::int16_t*>(out.data());
    return {first, first + out.size() / 2};
}

Samples tone(double frequency, int rate, std::size_t count) {
    Samples samples(count);
    for (std::size_t i = 0; i < count; ++i)
        samples[i] = static_cast<std::int16_t>(
            10'000 * std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i) / rate));
    return samples;
}

TEST(PcmResample, KeepsToTheRatio) {
    CPcmResample resampler;
    resampler.SetFormat(8000, 1);
    for (int run = 0; run < 3; ++run) {
        // 7920 is 99 hundredths of 8000, so 100 samples in make 99 out. The first 99 give all of
        // those and the hundredth none, which leaves the next run the same place to start from.
        EXPECT_EQ(resample(resampler, Samples(99), 7920).size(), 99u);
        EXPECT_EQ(resample(resampler, Samples(1), 7920).size(), 0u);
    }
    CPcmResample faster;
    faster.SetFormat(96'000, 1);
    EXPECT_EQ(resample(faster, Samples(96'000), 192'000).size(), 192'000u);
}

TEST(PcmResample, FollowsTheCurve) {
    for (const int target : {4000, 7200, 7920, 11'025, 48'000}) {
        SCOPED_TRACE(target);
        CPcmResample resampler;
        resampler.SetFormat(8000, 1);
        const Samples out = resample(resampler, tone(200, 8000, 8000), target);
        ASSERT_NEAR(static_cast<double>(out.size()), target, 1);
        // The first results still lean on what lay before the tone. At 48,000, 20 of them span
        // little more than three samples of the input.
        for (std::size_t i = 20; i < out.size(); ++i) {
            // One sample late: the curve needs the next one.
            const double time = static_cast<double>(i) / target - 1.0 / 8000;
            ASSERT_NEAR(out[i], 10'000 * std::sin(2 * std::numbers::pi * 200 * time), 30) << i;
        }
    }
}

TEST(PcmResample, PiecesJoin) {
    const Samples in = tone(300, 8000, 8000);
    CPcmResample whole, pieces;
    whole.SetFormat(8000, 1);
    pieces.SetFormat(8000, 1);
    Samples joined;
    // Lengths run 1, 4, 13, 40, 121, 364, 91 and on, at most 501. `at` must grow by the old length
    // before the next is worked out.
    for (std::size_t at = 0, length = 1; at < in.size(); at += length, length = length * 3 % 501 + 1) {
        const Samples piece(in.begin() + static_cast<std::ptrdiff_t>(at),
                            in.begin() + static_cast<std::ptrdiff_t>(std::min(at + length, in.size())));
        const Samples out = resample(pieces, piece, 7200);
        joined.insert(joined.end(), out.begin(), out.end());
    }
    EXPECT_EQ(joined, resample(whole, in, 7200));
}

// A piece that is shortened stands between others that are not.
TEST(PcmResample, ChangesOfLengthDoNotClick) {
    CPcmResample resampler;
    resampler.SetFormat(8000, 1);
    const Samples in = tone(300, 8000, 8000);
    Samples out;
    for (std::ptrdiff_t at = 0; at < 8000; at += 160) {
        const Samples piece(in.begin() + at, in.begin() + at + 160);
        // Pieces last 20 ms. The second of each three goes from 160 samples to 152, which lifts
        // 300 Hz to about 316.
        const Samples part = resample(resampler, piece, at / 160 % 3 == 1 ? 7600 : 8000);
        out.insert(out.end(), part.begin(), part.end());
    }
    // In a pure tone each sample follows from the two before it. Shortened, it is higher by a few hertz; a
    // single sample left out would count 2000 and more.
    const double follow = 2 * std::cos(2 * std::numbers::pi * 300 / 8000);
    // The higher pitch alone leaves up to about 60: the factor is 1.9447 at 8000 and 1.9388 at
    // 7600, and the tone reaches 10,000.
    for (std::size_t i = 2; i < out.size(); ++i)
        ASSERT_NEAR(out[i] - follow * out[i - 1] + out[i - 2], 0, 200) << i;
}

TEST(PcmResample, ChannelsStayApart) {
    const Samples left = tone(300, 8000, 800), right = tone(110, 8000, 800);
    Samples both;
    for (std::size_t i = 0; i < left.size(); ++i) both.insert(both.end(), {left[i], right[i]});
    CPcmResample one, two, stereo;
    one.SetFormat(8000, 1);
    two.SetFormat(8000, 1);
    stereo.SetFormat(8000, 2);
    const Samples wantedLeft = resample(one, left, 7200), wantedRight = resample(two, right, 7200);
    const Samples got = resample(stereo, both, 7200);
    // Two samples a frame, left first; each channel must equal exactly what a resampler of its own
    // makes of it.
    ASSERT_EQ(got.size(), 2 * wantedLeft.size());
    for (std::size_t i = 0; i < wantedLeft.size(); ++i) {
        ASSERT_EQ(got[2 * i], wantedLeft[i]);
        ASSERT_EQ(got[2 * i + 1], wantedRight[i]);
    }
}

}  // namespace
