/*
 * Plays two seconds of a 220 Hz tone with a weaker 880 Hz one through CPcmTempo, piece by piece,
 * and measures what comes out: its length must follow the tempo while the waves per second stay
 * the same, with no jump between neighbouring samples and no shift between channels.
 */
#include "qzplay/Src/AudioRender/PcmTempo.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

using qzplay::CPcmTempo;
using Samples = std::vector<std::int16_t>;

constexpr int kRate = 16'000;

double phaseOf(double frequency, std::size_t at) {
    return 2 * std::numbers::pi * frequency * static_cast<double>(at) / kRate;
}

// Two seconds of two tones, in pieces of that many frames.
Samples play(double tempo, std::size_t piece, std::size_t channels) {
    CPcmTempo player;
    player.SetFormat(kRate, static_cast<int>(channels));
    Samples result;
    // A last piece that isn't full is left out: 31 pieces of 1024 make 31,744 of the 32,000
    // frames.
    for (std::size_t at = 0; at + piece <= 2 * kRate; at += piece) {
        Samples in;
        for (std::size_t i = at; i < at + piece; ++i) {
            const double sample = 8'000 * std::sin(phaseOf(220, i)) + 2'000 * std::sin(phaseOf(880, i));
            for (std::size_t channel = 0; channel < channels; ++channel)
                in.push_back(static_cast<std::int16_t>(channel == 0 ? sample : -sample));
        }
        const auto out =
            player.Play({reinterpret_cast<const std::uint8_t*>(in.data()), in.size() * 2}, tempo);
        const auto* const first = reinterpret_cast<const std::int16_t*>(out.data());
        result.insert(result.end(), first, first + out.size() / 2);
    }
    return result;
}

TEST(PcmTempo, ChangesTheTimeAndNotThePitch) {
    for (const double tempo : {0.8, 1.0, 1.05, 1.2, 1.5}) {
        for (const std::size_t piece : {160, 320, 1024, 16'000}) {
            SCOPED_TRACE(std::to_string(tempo) + ", pieces of " + std::to_string(piece));
            const Samples sound = play(tempo, piece, 1);
            const auto heard = static_cast<double>(sound.size());
            EXPECT_NEAR(heard, 2 * kRate / tempo, kRate / 20);
            int waves = 0, steepest = 0;
            for (std::size_t i = 1; i < sound.size(); ++i) {
                // Counts a wave where the sum rises through zero. The 880 Hz part never outweighs
                // the other, so it adds no crossings.
                waves += sound[i - 1] < 0 && sound[i] >= 0;
                steepest = std::max(steepest, std::abs(sound[i] - sound[i - 1]));
            }
            // At 1.5 about 21,333 samples are heard, 293 waves; had the pitch risen with the tempo
            // there would be 440.
            EXPECT_NEAR(waves, 220 * heard / kRate, 0.02 * waves);
            EXPECT_LT(steepest, 1'800) << "it clicks";  // 1,370 in the tones themselves
        }
    }
}

TEST(PcmTempo, ChannelsStayTogether) {
    const Samples sound = play(1.5, 320, 2);
    ASSERT_GT(sound.size(), 2u * kRate);
    // The channels went in as opposites, so a shift of one frame between them would show here.
    for (std::size_t i = 0; i < sound.size(); i += 2) ASSERT_NEAR(sound[i], -sound[i + 1], 1) << i;
}

}  // namespace
