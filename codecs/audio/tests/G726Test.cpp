/*
 * Compares the decoder with spandsp's, sample by sample, for code words of 2 to 5 bits in both bit
 * orders. Made-up speech goes through spandsp's encoder, random bytes are put behind it, and both
 * decoders get the result: spandsp in one call, ours in uneven pieces. The samples depend on all
 * the codes before them, so one bit lost between two pieces would show from there on. The other
 * tests count code words, compare packings and try what is refused.
 */
#include "codecs/audio/G726.h"

#include <gtest/gtest.h>
#include <spandsp.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

namespace {

using codecs::AudioCodecBuffer;
using codecs::G726Decoder;

struct Free {
    void operator()(g726_state_t* state) const { g726_free(state); }
};
// Each call makes a new state, so the encoder and the decoder begin alike and share nothing. The
// bit rate is the code's bits times 8000 samples: 16000 for 2 bits, 40000 for 5. Packing 0 takes
// codes from the high end of a byte, 1 from the low end.
std::unique_ptr<g726_state_t, Free> peer(int codeBits, int packing) {
    return std::unique_ptr<g726_state_t, Free>(g726_init(nullptr, codeBits * 8000, G726_ENCODING_LINEAR,
                                                         packing ? G726_PACKING_RIGHT : G726_PACKING_LEFT));
}

// Speech-like: two gliding tones, pauses and noise.
std::vector<std::int16_t> speech() {
    std::vector<std::int16_t> samples(24'000);
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 200);
    double phase = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        // The phase is summed up, so the tone glides without jumps. Steps of 0.02 to 0.18 are
        // about 25 to 229 Hz at 8000 samples a second.
        phase += 0.1 + 0.08 * std::sin(static_cast<double>(i) / 900);
        // Blocks of 3000 samples, and of every three the last has noise alone: samples 6000 to
        // 8999 are the first pause.
        const double loud = i / 3000 % 3 == 2 ? 0 : 9000;
        // The tones reach 18000 at most, and noise with a deviation of 200 leaves that far from
        // the limit of the cast.
        samples[i] =
            static_cast<std::int16_t>(loud * (std::sin(phase) + std::sin(2.7 * phase)) + noise(random));
    }
    return samples;
}

// In pieces of odd lengths, so that code words straddle them.
std::vector<std::int16_t> decode(G726Decoder& decoder, const std::vector<std::uint8_t>& bytes) {
    std::vector<std::int16_t> samples;
    // A byte holds up to four codes, of 2 bits, and each becomes 2 bytes of PCM. The longest piece
    // is 101 bytes.
    std::array<std::uint8_t, 8 * 101> pcm{};
    for (std::size_t at = 0; at < bytes.size();) {
        // The lengths run 1, 2, 4, 8, 16, 32, 64, 27 and so on, up to 101.
        const std::size_t piece = std::min<std::size_t>(1 + at % 101, bytes.size() - at);
        AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
        EXPECT_EQ(decoder.decode(bytes.data() + at, static_cast<int>(piece), out), 0);
        for (int i = 0; i < out.length; i += 2)
            samples.push_back(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(pcm.data() + i)));
        at += piece;
    }
    return samples;
}

TEST(G726, AgreesWithSpandspAtAllRatesAndBothBitOrders) {
    const auto spoken = speech();
    for (int codeBits = 2; codeBits <= 5; ++codeBits) {
        for (const int packing : {0, 1}) {
            SCOPED_TRACE(testing::Message() << codeBits << " bits, order " << packing);
            // A code has at most 5 bits, so a byte for each sample is more than enough. The
            // encoder's answer then cuts it to what was written.
            std::vector<std::uint8_t> bytes(spoken.size());
            bytes.resize(
                static_cast<std::size_t>(g726_encode(peer(codeBits, packing).get(), bytes.data(),
                                                     spoken.data(), static_cast<int>(spoken.size()))));
            // And what no encoder would send.
            std::mt19937 random(static_cast<unsigned>(codeBits));
            for (int i = 0; i < 20'000; ++i) bytes.push_back(static_cast<std::uint8_t>(random()));

            std::vector<std::int16_t> wanted(bytes.size() * 4 + 4);
            wanted.resize(static_cast<std::size_t>(g726_decode(
                peer(codeBits, packing).get(), wanted.data(), bytes.data(), static_cast<int>(bytes.size()))));
            G726Decoder decoder;
            ASSERT_EQ(decoder.setFormat(codeBits, packing), 0);
            const auto got = decode(decoder, bytes);
            ASSERT_EQ(got.size(), wanted.size());
            for (std::size_t i = 0; i < got.size(); ++i) {
                // Overdriven samples wrap around there; here they stay at the limit.
                const bool atLimit = i >= spoken.size() && (got[i] == 32767 || got[i] == -32768);
                // One code makes one sample, so those before spoken.size() come from the encoder
                // and have no excuse. After a sample at the limit the next ones must agree again,
                // so clipping may not leak into the decoder's state.
                ASSERT_TRUE(atLimit || got[i] == wanted[i]) << "sample " << i;
            }
        }
    }
}

TEST(G726, CutsCodeWordsInBothOrders) {
    const auto samples = [](int codeBits, int packing, std::vector<std::uint8_t> bytes) {
        G726Decoder decoder;
        EXPECT_EQ(decoder.setFormat(codeBits, packing), 0);
        return decode(decoder, bytes);
    };
    // Both are the codes 1, 2, 3, 4: read from the high half of each byte first, or from the low
    // half.
    EXPECT_EQ(samples(4, 0, {0x12, 0x34}), samples(4, 1, {0x21, 0x43}));
    EXPECT_EQ(samples(3, 0, {0x12, 0x34, 0x56}).size(), 8u);
    // A byte has one code of 5 bits and 3 bits left over, two bytes have three and 1 bit. What is
    // left over makes no sample.
    EXPECT_EQ(samples(5, 0, {0x12}).size(), 1u);
    EXPECT_EQ(samples(5, 0, {0x12, 0x34}).size(), 3u);

    // The high half of the packing matters to 5 bits alone.
    const std::vector<std::uint8_t> long5(400, 0x5A);
    EXPECT_NE(samples(5, 0x10, long5), samples(5, 0, long5));
    EXPECT_EQ(samples(4, 0x10, long5), samples(4, 0, long5));
}

TEST(G726, RefusesWhatMakesNoSenseAndStopsWhenFull) {
    std::uint8_t bytes[4] = {1, 2, 3, 4};
    std::uint8_t pcm[16];
    AudioCodecBuffer out{.data = pcm, .capacity = 10};
    G726Decoder decoder;
    // Without a format there is no decoding.
    EXPECT_EQ(decoder.decode(bytes, 4, out), -2);
    EXPECT_EQ(decoder.setFormat(6, 0), -10);
    EXPECT_EQ(decoder.setFormat(1, 0), -10);
    // The two halves of the packing are judged apart: a 2 is refused in the lower as in the upper
    // one.
    EXPECT_EQ(decoder.setFormat(4, 0x02), -11);
    EXPECT_EQ(decoder.setFormat(4, 0x21), -11);
    EXPECT_EQ(decoder.setFormat(4, 0), 0);
    EXPECT_EQ(decoder.decode(nullptr, 4, out), -2);
    EXPECT_EQ(decoder.decode(bytes, 0, out), -3);
    // Four bytes are eight codes or 16 bytes of PCM. Five samples would fit in 10 bytes, but
    // decoding ends after four, with no input byte half used.
    EXPECT_EQ(decoder.decode(bytes, 4, out), 0);
    EXPECT_EQ(out.length, 8);
}

}  // namespace
