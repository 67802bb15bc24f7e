/*
 * Tests the decoder with a recorded voice, with reference sequences where they are to be had, and
 * with frames made by hand. A payload's length tells what is in it: 10 bytes for speech, 2 for the
 * description of a pause, none for a frame that is missing, and several frames may follow each
 * other. framesOf cuts a sequence file into payloads, decode makes a single call and checks its
 * result, and decodeAll sends a sequence through one decoder, as each frame builds on those before
 * it.
 */
#include "codecs/audio/g729/G729Decoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <future>
#include <random>
#include <string>
#include <vector>

#include "infra/Utils/Checksum.h"
#include "testkit/Testkit.h"

namespace {

using codecs::AudioCodecBuffer;
using codecs::G729Decoder;
using Bytes = std::vector<std::uint8_t>;

// 80 samples of 16 bits, which is 10 ms at 8000 Hz.
constexpr std::size_t kFrameBytes = 160;

// The frames of a test sequence, each behind its length.
std::vector<Bytes> framesOf(const Bytes& sequence) {
    std::vector<Bytes> frames;
    // A length of 0 is kept as an empty frame, since it takes up time too: 10 and ten bytes, 0,
    // then 2 and two bytes are three frames.
    for (std::size_t at = 0; at < sequence.size(); at += 1 + sequence[at])
        frames.emplace_back(&sequence[at + 1], &sequence[at + 1] + sequence[at]);
    return frames;
}

Bytes decode(G729Decoder& decoder, const Bytes& payload, int result = 0, std::size_t capacity = 8000) {
    Bytes pcm(capacity);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(capacity)};
    // An empty vector may have a null pointer, which is refused with -2. An empty payload has a
    // meaning, so it gets an address that is never null.
    const std::uint8_t none = 0;
    EXPECT_EQ(decoder.decode(payload.empty() ? &none : payload.data(), static_cast<int>(payload.size()), out),
              result);
    // Cut to the length after a failure as well, so a test can see what was decoded before it.
    pcm.resize(static_cast<std::size_t>(out.length));
    return pcm;
}

Bytes decodeAll(const std::vector<Bytes>& frames) {
    G729Decoder decoder;
    Bytes samples;
    for (const Bytes& frame : frames) {
        const Bytes more = decode(decoder, frame);
        samples.insert(samples.end(), more.begin(), more.end());
    }
    return samples;
}

double loudness(const Bytes& pcm) {
    double sum = 0;
    for (std::size_t i = 0; i < pcm.size(); i += 2)
        sum += std::pow(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&pcm[i])), 2);
    return std::sqrt(sum / static_cast<double>(pcm.size() / 2));
}

std::vector<Bytes> someSpeech() {
    std::vector<Bytes> frames;
    // The counter in the third and eighth byte keeps the frames from being all the same.
    for (std::uint8_t i = 0; i < 30; ++i)
        frames.push_back({0x5A, 0x11, i, 0x80, 0x4C, 0x31, 0x6D, i, 0x77, 0x52});
    return frames;
}

// Five seconds of a voice with pauses. The sum is that of the samples which this decoder gave when it agreed
// with all test sequences of the standard, which may not be copied.
TEST(G729, GivesTheSamplesOfTheStandardForAVoice) {
    const Bytes samples =
        decodeAll(framesOf(testkit::readFile(SOURCE_FOLDER "/codecs/audio/tests/g729/voice.frames")));
    EXPECT_EQ(samples.size(), 500 * kFrameBytes);
    EXPECT_EQ(Quzon::Infra::crc32(samples), 3837840281u);
}

// All at once: decoders share nothing.
TEST(G729, GivesTheSamplesOfTheStandardsTestSequences) {
    const auto folder = testkit::referenceSound("g729");
    if (!exists(folder)) GTEST_SKIP() << folder << " is missing";
    std::vector<std::pair<std::string, std::future<Bytes>>> sequences;
    for (const char* name : {"algthm", "fixed", "lsp", "noise1", "noise2", "noise3", "noise4", "noise5",
                             "parity", "pitch", "speech", "tame"}) {
        const auto frames = framesOf(testkit::readFile(folder / (std::string(name) + ".frames")));
        // decodeAll has its own decoder, and std::async copies the frames, so no thread touches
        // what another one uses.
        sequences.emplace_back(name, std::async(std::launch::async, decodeAll, frames));
    }
    for (auto& [name, samples] : sequences)
        EXPECT_TRUE(samples.get() == testkit::readFile(folder / (name + ".pcm"))) << name;
}

TEST(G729, TakesPayloadsOfSeveralFrames) {
    std::vector<Bytes> frames = someSpeech();
    // A frame of 2 bytes can only stand at the end: of these 302 bytes thirty tens are speech, and
    // what remains describes a pause.
    frames.push_back({0x31, 0x5E});
    Bytes payload;
    for (const Bytes& frame : frames) payload.insert(payload.end(), frame.begin(), frame.end());
    G729Decoder decoder;
    EXPECT_EQ(decode(decoder, payload), decodeAll(frames));

    // 25 bytes are two frames and 5 bytes that are none. The call reports -3, but the two frames
    // are in the buffer.
    EXPECT_EQ(decode(decoder, Bytes(25, 1), -3).size(), 2 * kFrameBytes) << "half a frame is no frame";
    // One byte is missing for the third frame. A full buffer is no error, so the result is 0 with
    // two frames.
    EXPECT_EQ(decode(decoder, Bytes(30, 1), 0, 2 * kFrameBytes + 159).size(), 2 * kFrameBytes);
}

TEST(G729, RefusesWhatIsNoFrame) {
    G729Decoder decoder;
    std::uint8_t bytes[10] = {};
    // 77 is a mark: a refused call must leave the length as it was.
    AudioCodecBuffer out{.data = bytes, .capacity = sizeof bytes, .length = 77};
    for (const int length : {-1, -10, 1, 3, 9}) EXPECT_EQ(decoder.decode(bytes, length, out), -3) << length;
    EXPECT_EQ(decoder.decode(nullptr, 10, out), -2);
    EXPECT_EQ(out.length, 77);
    out.data = nullptr;
    EXPECT_EQ(decoder.decode(bytes, 10, out), -2);
}

// Random frames with the longest lags; half of them have a wrong parity. The address sanitizer watches.
TEST(G729, RemembersEnoughForTheLongestLag) {
    std::mt19937 random(1);
    G729Decoder decoder;
    for (int i = 0; i < 300; ++i) {
        Bytes frame(10);
        for (std::uint8_t& byte : frame) byte = static_cast<std::uint8_t>(random());
        // The first lag's 8 bits are the low six of this byte and the top two of the next, the
        // second lag's 5 bits are the low ones of the seventh byte. All are set, and the parity
        // bit after the first lag stays random.
        frame[2] |= 0x3F;
        frame[3] |= 0xC0;
        frame[6] |= 0x1F;
        EXPECT_EQ(decode(decoder, frame).size(), kFrameBytes);
    }
}

// The frame that tells how loud the pause is can be lost. The spectrum is then not told either.
TEST(G729, APauseThatBeginsUnannouncedIsAsLoudAsTheLastFrame) {
    G729Decoder decoder;
    Bytes speech;
    // Overwritten each time, so only the last frame is left to be measured, as with the pause
    // below.
    for (const Bytes& frame : someSpeech()) speech = decode(decoder, frame);
    Bytes pause;
    for (int i = 0; i < 20; ++i) pause = decode(decoder, {});
    EXPECT_GT(loudness(speech), 100);
    // A logarithm within 2 means from a quarter to four times as loud. The check above sees to it
    // that the speech isn't so quiet that the ratio says nothing.
    EXPECT_NEAR(std::log2(loudness(pause) / loudness(speech)), 0, 2);
}

}  // namespace
