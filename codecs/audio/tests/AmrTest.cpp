/*
 * Holds the AMR decoder to the exact samples of opencore-amrnb. Synthetic sound goes through the
 * peer's encoder, the frames may then be lost or damaged, and both decoders get the same frames in
 * the same order, since each carries state from one to the next. Further tests compare the decoder
 * with itself: on a file cut anywhere, and after a frame that sets it back. The helper decode()
 * checks the result code on each call, even where its samples are not used.
 */
#include <gtest/gtest.h>
#include <opencore-amrnb/interf_dec.h>
#include <opencore-amrnb/interf_enc.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "codecs/audio/amr/AmrDecoder.h"

// The peer's inner call, which no header of it declares: it takes a frame with a word for each bit.
extern "C" std::int16_t AMRDecode(void* decoder, int mode, std::uint8_t* words, std::int16_t* pcm, int form);

namespace {

using codecs::AmrDecoder;
using codecs::AudioCodecBuffer;
using Bytes = std::vector<std::uint8_t>;
using Samples = std::vector<std::int16_t>;

constexpr std::size_t kFrame = 160;
// Frame type 15 in bits 3 to 6 and the quality bit, 4, set. Nothing follows this byte.
constexpr std::uint8_t kNoData = 0x7C;

// Half of it like speech, half of it noise, in turns of two seconds.
Samples someSound(std::size_t frames) {
    Samples samples(frames * kFrame);
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 60);
    double phase = 0;
    double echo[3] = {};
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double time = static_cast<double>(i) / 8000;
        // Counts periods of the voice: its pitch swings between 80 and 160 Hz, and each time the
        // phase passes 1, one pulse starts the echo.
        phase += (120 + 40 * std::sin(3 * time)) / 8000;
        // Turns of 16'000 samples, and within the speech a gap of 0.1 s in each half second.
        const bool isSpeech = i / 16'000 % 2 == 0 && std::fmod(time, 0.5) < 0.4;
        double pulse = 0;
        if (phase >= 1) {
            phase -= 1;
            pulse = isSpeech ? 4000 : 0;
        }
        // A formant that wanders.
        echo[0] = pulse + 1.9 * std::cos(0.5 + 0.3 * std::sin(5 * time)) * echo[1] - 0.9 * echo[2];
        // The older value has to move first, or both places would hold the new one.
        echo[2] = echo[1];
        echo[1] = echo[0];
        samples[i] = static_cast<std::int16_t>(std::clamp(echo[0] + noise(random), -32'000., 32'000.));
    }
    return samples;
}

struct Free {
    void operator()(void* decoder) const { Decoder_Interface_exit(decoder); }
};
using Peer = std::unique_ptr<void, Free>;
Peer peer() { return Peer(Decoder_Interface_init()); }

// One frame of the peer's encoder after the other. Mode 8 stands for a new mode each time.
std::vector<Bytes> encode(const Samples& sound, int mode, bool withPauses) {
    std::vector<Bytes> frames;
    void* const encoder = Encoder_Interface_init(withPauses);
    std::mt19937 random(2);
    for (std::size_t at = 0; at < sound.size(); at += kFrame) {
        Samples piece(&sound[at], &sound[at] + kFrame);  // the encoder writes to it
        // Room for the largest frame, a header byte and 31 bytes for 244 bits; the encoder's
        // return value then cuts it to size.
        Bytes frame(32);
        const auto chosen = static_cast<Mode>(mode < 8 ? mode : static_cast<int>(random() % 8));
        frame.resize(static_cast<std::size_t>(
            Encoder_Interface_Encode(encoder, chosen, piece.data(), frame.data(), 0)));
        frames.push_back(frame);
    }
    Encoder_Interface_exit(encoder);
    return frames;
}

// Decodes into `capacity` bytes, by default enough for 50 frames of 320 bytes, and expects
// `result` as the code. On failure the samples are those that out.length still reports.
Samples decode(AmrDecoder& decoder, const Bytes& bytes, int result = 0,
               std::size_t capacity = 50 * 2 * kFrame) {
    Bytes pcm(capacity);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(capacity)};
    EXPECT_EQ(decoder.decode(bytes.data(), static_cast<int>(bytes.size()), out), result);
    Samples samples;
    for (int i = 0; i < out.length; i += 2)
        samples.push_back(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&pcm[i])));
    return samples;
}

// As the peer's inner call takes it: how it was received, the bits in the codec's order, and the mode.
std::vector<std::int16_t> inWords(const codecs::amr::Frame& frame) {
    static constexpr std::uint8_t kPauseBits[] = {3, 8, 9, 9, 6};
    static constexpr std::int16_t kReceived[] = {0, 3, 4, 5, 6, 7};
    std::vector<std::int16_t> words{kReceived[static_cast<int>(frame.received)]};
    const auto sizes = frame.isPause() ? std::span<const std::uint8_t>(kPauseBits) : fieldBits(frame.mode);
    // Highest bit first: a field of 3 bits with the value 5 becomes the words 1, 0, 1.
    for (std::size_t i = 0; i < sizes.size(); ++i)
        for (int bit = sizes[i] - 1; bit >= 0; --bit)
            words.push_back(static_cast<std::int16_t>(frame.fields[i] >> bit & 1));
    // One word for the reception and 244 for the bits, as many as the largest mode has. Shorter
    // frames are filled up with 0, so that the mode stands at the same place for each.
    words.resize(245);
    words.push_back(static_cast<std::int16_t>(frame.mode));
    return words;
}

enum Trouble { kNone, kLostFrames, kDamagedFrames };

// Takes the frames by value, because it spoils them on the way.
void compareWithPeer(std::vector<Bytes> frames, Trouble trouble) {
    std::mt19937 random(3);
    const Peer other = peer();
    AmrDecoder decoder;
    auto lastMode = codecs::amr::Mode::k475;
    for (std::size_t at = 0; at < frames.size(); ++at) {
        Bytes& frame = frames[at];
        Samples wanted(kFrame);
        if (trouble == kDamagedFrames) {
            // Clears the quality bit and leaves the type and the bits alone, so the frame still
            // arrives but counts as damaged. A frame without data has no bits to damage.
            if (random() % 5 == 0 && frame[0] != kNoData) frame[0] &= 0xFB;
            // unpack() also takes the mode of the frame before, so that has to be handed on from
            // round to round.
            const codecs::amr::Frame fields = codecs::amr::unpack(frame[0], frame.data() + 1, lastMode);
            lastMode = fields.mode;
            auto words = inWords(fields);
            AMRDecode(other.get(), words.back(), reinterpret_cast<std::uint8_t*>(words.data()), wanted.data(),
                      0);
        } else {
            // The first frame is kept. After that about one in eight is lost, and from 321 on all
            // of them, so that with 400 frames the last 79 are one long gap.
            const bool isLost = trouble == kLostFrames && at > 0 && (random() % 8 == 0 || at > 320);
            if (isLost) frame = {kNoData};
            Decoder_Interface_Decode(other.get(), frame.data(), wanted.data(), 0);
        }
        // Stops at the first difference, since the states have parted there and later frames would
        // tell nothing new.
        ASSERT_EQ(decode(decoder, frame), wanted) << "frame " << at;
    }
}

TEST(Amr, GivesThePeersSamplesWhateverHappens) {
    // 400 frames of 20 ms are 8 s, so speech and noise each get two turns.
    const Samples sound = someSound(400);
    for (int mode = 0; mode <= 8; ++mode) {
        for (const bool withPauses : {false, true}) {
            const auto frames = encode(sound, mode, withPauses);
            for (const Trouble trouble : {kNone, kLostFrames, kDamagedFrames}) {
                SCOPED_TRACE(testing::Message()
                             << "mode " << mode << ", pauses " << withPauses << ", trouble " << trouble);
                compareWithPeer(frames, trouble);
            }
        }
    }
}

// What no encoder would send reaches every entry of the tables. Some of it is so loud that decoders differ.
TEST(Amr, AgreesWithThePeerOnRandomFrames) {
    std::mt19937 random(4);
    for (int type = 0; type <= 8; ++type) {
        constexpr int kRounds = 1000;
        int different = 0;
        for (int round = 0; round < kRounds; ++round) {
            Bytes frame(32);
            for (auto& byte : frame) byte = static_cast<std::uint8_t>(random());
            // Sets the quality bit, as in 0x3C for type 7. Type 8 is the description of a pause.
            frame[0] = static_cast<std::uint8_t>(type << 3 | 4);
            frame.resize(1 + static_cast<std::size_t>(codecs::amr::bytesBehind(frame[0])));
            Samples wanted(kFrame);
            // Both decoders are new in each round, so a difference in one frame cannot spread to
            // the next.
            Decoder_Interface_Decode(peer().get(), frame.data(), wanted.data(), 0);
            AmrDecoder decoder;
            different += decode(decoder, frame) != wanted;
        }
        const bool isLoud = type == 5 || type == 7 || type == 8;
        // At most 10 of 1000 frames may differ for the loud types, none for the others.
        EXPECT_LE(different, isLoud ? kRounds / 100 : 0) << "type " << type;
    }
}

TEST(Amr, TakesAnyCutOfAFile) {
    Bytes file;
    for (const Bytes& frame : encode(someSound(200), 8, true))
        file.insert(file.end(), frame.begin(), frame.end());
    AmrDecoder whole;
    const Samples wanted = decode(whole, file, 0, 200 * 2 * kFrame);
    EXPECT_EQ(wanted.size(), 200 * kFrame);

    const Bytes begin = {'#', '!', 'A', 'M', 'R', '\n'};
    for (const bool hasBegin : {false, true}) {
        if (hasBegin) file.insert(file.begin(), begin.begin(), begin.end());
        std::mt19937 random(5);
        AmrDecoder decoder;
        Samples samples;
        for (std::size_t at = 0; at < file.size();) {
            const std::size_t end = std::min(at + 1 + random() % 50, file.size());
            const Bytes piece(file.begin() + static_cast<std::ptrdiff_t>(at),
                              file.begin() + static_cast<std::ptrdiff_t>(end));
            // Until six bytes have come, as many as the file's begin has, the result is -5, with
            // or without that begin. The bytes must not be lost: the samples of all calls together
            // have to match the whole file.
            const Samples more = decode(decoder, piece, end < begin.size() ? -5 : 0);
            samples.insert(samples.end(), more.begin(), more.end());
            at = end;
        }
        EXPECT_EQ(samples, wanted);
    }
}

// Encoders make this frame of 160 samples of 8, which nobody says by chance.
TEST(Amr, AFrameThatSetsBackDoes) {
    for (int mode = 0; mode < 8; ++mode) {
        SCOPED_TRACE(mode);
        const Samples eights(kFrame, 8);
        const Bytes home = encode(eights, mode, false)[0];
        AmrDecoder decoder;
        // The first home frame sets the decoder back, and only the second is sure to give the
        // eights, whatever was decoded before.
        decode(decoder, home);
        EXPECT_EQ(decode(decoder, home), eights);

        const auto frames = encode(someSound(20), mode, false);
        AmrDecoder fresh;
        for (const Bytes& frame : frames) {
            // After the reset the used decoder must match a new one sample for sample, so nothing
            // of the old state may remain.
            const Samples wanted = decode(fresh, frame);
            EXPECT_EQ(decode(decoder, frame), wanted);
        }
        decode(decoder, home);
        EXPECT_EQ(decode(decoder, home), eights);
    }
}

TEST(Amr, SaysWhatItCannotDecodeAndStopsWhenFull) {
    AmrDecoder decoder;
    std::uint8_t bytes[6] = {kNoData, kNoData, kNoData, kNoData, kNoData, kNoData};
    AudioCodecBuffer out{.data = bytes, .capacity = sizeof bytes};
    EXPECT_EQ(decoder.decode(nullptr, 5, out), -1);
    EXPECT_EQ(decoder.decode(bytes, 0, out), -4);
    // Three frames need 960 bytes, so with 959 only two come out, and the result is still 0.
    EXPECT_EQ(decode(decoder, Bytes(bytes, bytes + 6), 0, 3 * 320 - 1).size(), 2 * kFrame);
    EXPECT_EQ(decode(decoder, {kNoData}).size(), kFrame) << "what did not fit is dropped";
}

}  // namespace
