/*
 * Feeds tones as 16-bit PCM to the AAC encoder and judges the ADTS stream that comes out, either
 * by cutting it into frames for FFmpeg to decode or by reading header bytes. An encoder must
 * accept a format in setConfig() before encode() takes samples, and the tests lean on that order
 * and on the result codes. As the coding is lossy, sound is judged by its error against the input.
 */
#include "codecs/audio/aac/AacEncoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "codecs/audio/tests/FFmpegAac.h"

namespace {

using codecs::AacEncoder;
using codecs::AudioCodecBuffer;
using Bytes = std::vector<std::uint8_t>;

constexpr int kLowComplexity = 1 << 4;

// 1 kHz on the left and 500 Hz on the right, as loud as a quarter.
Bytes tones(int rate, int channels, int count) {
    Bytes pcm(static_cast<std::size_t>(2 * channels * count));
    for (int i = 0; i < count * channels; ++i) {
        const double time = static_cast<double>(i / channels) / rate;
        const double value = 8192 * std::sin(2 * std::numbers::pi * (i % channels ? 500 : 1000) * time);
        Quzon::Infra::putLe(pcm.data() + 2 * i, static_cast<std::uint16_t>(std::lround(value)));
    }
    return pcm;
}

AudioCodecBuffer bufferOf(Bytes& pcm, int channels) {
    return {.data = pcm.data(), .length = static_cast<int>(pcm.size()), .bits = 16, .channels = channels};
}

// Splits at the 13-bit length in each ADTS header, which counts the header too: two bits of byte
// 3, byte 4, and three bits of byte 5. For 300 bytes these hold 0, 37 and 4, and 37 << 3 | 4 is
// 300.
std::vector<Bytes> cut(const Bytes& frames) {
    std::vector<Bytes> pieces;
    for (std::size_t at = 0; at < frames.size(); at += pieces.back().size()) {
        const std::size_t length = (frames.at(at + 3) & 3u) << 11 | frames[at + 4] << 3 | frames[at + 5] >> 5;
        pieces.emplace_back(&frames[at], &frames.at(at + length - 1) + 1);
    }
    return pieces;
}

TEST(AacEncoder, FFmpegHearsTheTonesAfterTheDelay) {
    for (const int rate : {8000, 48'000}) {
        for (const int channels : {1, 2}) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, " << channels << " channels");
            AacEncoder encoder;
            ASSERT_EQ(encoder.setConfig({rate, channels, 2 * rate * channels, kLowComplexity}), 0);
            Bytes pcm = tones(rate, channels, rate), frames;
            ASSERT_EQ(encoder.encode(bufferOf(pcm, channels), frames), 0);
            const std::vector<std::int16_t> heard = ffmpeg::decodeAac(cut(frames));
            // Only whole frames come out: at 8000 Hz 7 * 1024 = 7168 samples per channel, while
            // the last 832 stay behind.
            ASSERT_EQ(heard.size(), static_cast<std::size_t>(rate / 1024 * 1024 * channels));
            double error = 0, power = 0;
            for (std::size_t i = static_cast<std::size_t>(AacEncoder::kDelay * channels), from = 0;
                 i < heard.size(); ++i, from += 2) {
                const auto wanted = static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&pcm[from]));
                error += std::pow(heard[i] - wanted, 2);
                power += std::pow(wanted, 2);
            }
            // The error may have at most a hundredth of the signal's power, which is 20 dB below
            // it.
            EXPECT_LT(error, power / 100);
        }
    }
}

TEST(AacEncoder, SamplesWaitForAWholeFrame) {
    AacEncoder encoder;
    Bytes some = tones(8000, 1, 1000), rest = tones(8000, 1, 24), frames;
    EXPECT_EQ(encoder.encode(bufferOf(some, 1), frames), -8) << "without a format";
    ASSERT_EQ(encoder.setConfig({8000, 1, 16'000, 0}), 0);
    // The 1000 samples refused above are not kept, or these would fill a frame.
    EXPECT_EQ(encoder.encode(bufferOf(some, 1), frames), 0);
    EXPECT_TRUE(frames.empty());
    EXPECT_EQ(encoder.encode(bufferOf(rest, 1), frames), 0);
    ASSERT_EQ(cut(frames).size(), 1u);
    EXPECT_EQ(frames[1], 0xF1);
    // In bits 00 1011 00: profile 0, then rate index 11.
    EXPECT_EQ(frames[2], 0x2C) << "main profile, 8000 Hz";
}

TEST(AacEncoder, RefusesWhatItCannotEncode) {
    AacEncoder encoder;
    const std::pair<codecs::AacEncoderConfig, int> formats[] = {
        {{8000, 0, 16'000, 0}, -8},      {{8000, 7, 16'000, 0}, -8},      {{8001, 1, 16'000, 0}, -1},
        {{8000, 1, 16'000, 2 << 4}, -6}, {{8000, 1, 16'000, 4 << 4}, -6},
    };
    Bytes pcm = tones(8000, 2, 100), frames;
    for (const auto& [format, result] : formats) {
        EXPECT_EQ(encoder.setConfig(format), result);
        EXPECT_EQ(encoder.encode(bufferOf(pcm, 2), frames), -8);
    }
    for (int channels = 1; channels <= 6; ++channels)
        EXPECT_EQ(encoder.setConfig({48'000, channels, 64'000 * channels, 0}), 0) << channels;
    ASSERT_EQ(encoder.setConfig({8000, 2, 16'000, 0}), 0);
    AudioCodecBuffer in = bufferOf(pcm, 2);
    // A stereo pair takes 4 bytes, so 6 is no whole number of pairs.
    in.length = 6;
    EXPECT_EQ(encoder.encode(in, frames), -3);
    in.length = 0;
    EXPECT_EQ(encoder.encode(in, frames), -3);
    // The earlier faults stay in place, so the results also show the order of the checks: -7 goes
    // before -3, -8 before -7, and -2 before them all.
    in.bits = 8;
    EXPECT_EQ(encoder.encode(in, frames), -7);
    in.channels = 1;
    EXPECT_EQ(encoder.encode(in, frames), -8);
    in.data = nullptr;
    EXPECT_EQ(encoder.encode(in, frames), -2);
}

}  // namespace
