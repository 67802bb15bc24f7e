/*
 * Drives a SpeechEnhancer with made-up mono 16-bit sound and checks what comes out. The samples
 * live in vectors, and the buffers handed to process are views on them. One test compares the
 * loudness of noise and of a voice-like burst before and after, one feeds less than a block at a
 * time, and one checks the error codes. A format has to be set before process takes any sound, so
 * the tests call setFormat first, except where they expect the refusal.
 */
#include "codecs/audio/SpeechEnhancer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

namespace {

using codecs::AudioCodecBuffer;
using codecs::SpeechEnhancer;

// The buffer borrows the memory of the vector, which must outlive it and keep its size. Length and
// capacity are both the byte count: 1000 samples give 2000.
AudioCodecBuffer sound(std::vector<std::int16_t>& samples, int rate) {
    const int bytes = static_cast<int>(samples.size() * 2);
    return {reinterpret_cast<std::uint8_t*>(samples.data()), bytes, bytes, rate, 16, 1};
}

// Root mean square over [from, to). The range must not be empty, or this divides by zero.
double loudness(const std::vector<std::int16_t>& samples, std::size_t from, std::size_t to) {
    double sum = 0;
    for (std::size_t i = from; i < to; ++i) sum += std::pow(samples[i], 2);
    return std::sqrt(sum / static_cast<double>(to - from));
}

// Two seconds of noise, then a voice-like burst in it: the noise goes, the burst stays.
TEST(SpeechEnhancer, TakesNoiseAndLeavesSpeech) {
    for (const int rate : {8000, 16000, 32000, 48000}) {
        for (const int level : {0, 3, 4}) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, level " << level);
            const auto second = static_cast<std::size_t>(rate);
            std::vector<std::int16_t> in(3 * second);
            std::mt19937 random(1);
            std::normal_distribution<double> noise(0, 300);
            for (std::size_t i = 0; i < in.size(); ++i) {
                double value = noise(random);
                const double t = static_cast<double>(i) / rate;
                // The harmonics lie at 180, 360, 540 and 900 Hz, below half of the lowest rate,
                // and their sum stays within 12000, which leaves room for the noise in 16 bits.
                if (t > 2.5)
                    for (const int harmonic : {1, 2, 3, 5})
                        value += 3000 * std::sin(2 * std::numbers::pi * 180 * harmonic * t);
                in[i] = static_cast<std::int16_t>(value);
            }
            SpeechEnhancer enhancer;
            ASSERT_EQ(enhancer.setFormat(rate, level), 0);
            std::vector<std::int16_t> out(in.size());
            const AudioCodecBuffer from = sound(in, rate);
            AudioCodecBuffer to = sound(out, rate);
            ASSERT_EQ(enhancer.process(from, to), 0);
            // Three seconds are whole blocks, so nothing is held back: at 16000 Hz, 48000 samples
            // are 300 blocks of 160.
            ASSERT_EQ(to.length, from.length);
            // Compares second 1 to 2, pure noise; what happens in the first second does not count.
            const double left = loudness(out, second, 2 * second) / loudness(in, second, 2 * second);
            EXPECT_LT(left, level == 0 ? 0.7 : 0.4);
            // Starts at 2.6 s, a tenth of a second after the burst sets in: sample 20800 at 8000
            // Hz.
            const std::size_t burst = second * 26 / 10;
            EXPECT_GT(loudness(out, burst, in.size()) / loudness(in, burst, in.size()), 0.7);
        }
    }
}

TEST(SpeechEnhancer, GivesWholeBlocksAndKeepsTheRest) {
    SpeechEnhancer enhancer;
    ASSERT_EQ(enhancer.setFormat(16000, 1), 0);
    std::vector<std::int16_t> in(100), more(60), out(1000);
    AudioCodecBuffer to = sound(out, 16000);
    EXPECT_EQ(enhancer.process(sound(in, 16000), to), 0);
    EXPECT_EQ(to.length, 0);
    EXPECT_EQ(enhancer.process(sound(more, 16000), to), 0);
    // 100 samples kept from the first call and 60 new ones make one block of 160, thus 320 bytes.
    EXPECT_EQ(to.length, 320);
}

TEST(SpeechEnhancer, SaysWhatItDoesNotTake) {
    SpeechEnhancer enhancer;
    std::vector<std::int16_t> in(100), out(1000);
    const AudioCodecBuffer good = sound(in, 8000);
    AudioCodecBuffer to = sound(out, 8000);
    EXPECT_EQ(enhancer.process(good, to), -8);
    EXPECT_EQ(enhancer.setFormat(11025, 0), -7);
    EXPECT_EQ(enhancer.setFormat(8000, 5), -9);
    // Without a format even the good buffer got -8, so one must be set before single faults are
    // tried.
    ASSERT_EQ(enhancer.setFormat(8000, 0), 0);
    // Spoils one field in a copy of the good buffer, so that the code returned can come from that
    // field alone.
    const auto with = [&](auto change) {
        AudioCodecBuffer changed = good;
        change(changed);
        return enhancer.process(changed, to);
    };
    EXPECT_EQ(with([](auto& in) { in.channels = 2; }), -5);
    EXPECT_EQ(with([](auto& in) { in.length = 0; }), -4);
    EXPECT_EQ(with([](auto& in) { in.bits = 8; }), -6);
    EXPECT_EQ(with([](auto& in) { in.sampleRate = 16000; }), -7);
    EXPECT_EQ(with([](auto& in) { in.data = nullptr; }), -3);
}

}  // namespace
