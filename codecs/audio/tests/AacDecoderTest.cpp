/*
 * Checks AacDecoder against FFmpeg and against itself. Streams come from FFmpeg's encoder or, for
 * what it doesn't write, are put together bit by bit with bytesOf and frameOf. The decode helpers
 * run them through a decoder and gather samples and results. Where two decoders are compared,
 * small differences are allowed; where the same sound is only wrapped or cut in another way, the
 * samples must be equal. The random generators have fixed seeds, so a failure comes back on the
 * next run.
 */
#include "codecs/audio/aac/AacDecoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <random>
#include <utility>

#include "codecs/audio/tests/FFmpegAac.h"

namespace {

using codecs::AacDecoder;
using codecs::AudioCodecBuffer;
using ffmpeg::AacStream;
using Bytes = std::vector<std::uint8_t>;
using Samples = std::vector<std::int16_t>;

constexpr int kRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000};
// Bytes of an ADTS header without a CRC. What follows them in a frame is the raw block, which
// several tests cut out and wrap anew.
constexpr std::size_t kHeader = 7;

Bytes joined(const std::vector<Bytes>& pieces) {
    Bytes all;
    for (const Bytes& piece : pieces) all.insert(all.end(), piece.begin(), piece.end());
    return all;
}

struct Decoded {
    Samples samples;
    int result = 0;  // of the last call
    int rate = 0;
    int channels = 0;
};
// The samples get a block of their own, so that the address sanitizer catches one too many.
Decoded decode(AacDecoder& decoder, const Bytes& bytes, std::size_t capacity = 0) {
    // In bytes. Single frames get 16,384 and longer input 262,144, unless a test asks for a
    // certain size to see what happens when the room runs out.
    if (capacity == 0) capacity = bytes.size() < 1000 ? 1 << 14 : 1 << 18;
    Bytes pcm(capacity);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(capacity)};
    Decoded decoded;
    decoded.result = decoder.decode(bytes.data(), static_cast<int>(bytes.size()), out);
    decoded.rate = out.sampleRate;
    decoded.channels = out.channels;
    // The length counts bytes, two for each sample, the low one first.
    for (int i = 0; i < out.length; i += 2)
        decoded.samples.push_back(
            static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(pcm.data() + i)));
    return decoded;
}
Decoded decode(const std::vector<Bytes>& pieces) {
    // One decoder takes all the pieces, so what it keeps from one call to the next is part of the
    // test.
    AacDecoder decoder;
    Decoded all;
    for (const Bytes& piece : pieces) {
        Decoded decoded = decode(decoder, piece);
        // The samples of earlier pieces go in front of the new ones; result, rate and channels are
        // those of the last piece.
        decoded.samples.insert(decoded.samples.begin(), all.samples.begin(), all.samples.end());
        all = std::move(decoded);
    }
    return all;
}

// A voice, chords and clicks, one after the other.
std::vector<float> clip(int rate, int channels, double seconds = 0.9) {
    std::mt19937 random(1);
    std::vector<float> samples;
    for (int i = 0; i < static_cast<int>(rate * seconds); ++i) {
        const double time = static_cast<double>(i) / rate;
        // Between -0.5 and 0.5, drawn once for both channels, while the tones differ between them
        // in part.
        const double hiss = static_cast<double>(random()) / std::mt19937::max() - 0.5;
        for (int channel = 0; channel < channels; ++channel) {
            const auto tone = [&](double hertz) { return std::sin(2 * std::numbers::pi * hertz * time); };
            double value;
            if (time < 0.3) {
                // The ninth power leaves narrow peaks of the sine and with them many overtones;
                // the slow tone of 7 Hz makes the loudness sway.
                value = std::pow(tone(130 + 5 * channel), 9) * (0.6 + 0.4 * tone(7)) + 0.3 * hiss;
            } else if (time < 0.6) {
                // The decay starts again every 0.15 s, so the chord is struck twice, at 0.3 and at
                // 0.45 s.
                const double decay = std::exp(-8 * std::fmod(time, 0.15));
                value = decay * (0.3 * tone(440) + 0.25 * tone(554 + 100 * channel) + 0.3 * tone(1318));
            } else {
                // Clicks of 9 samples in the first channel and 18 in the second. Their distance of
                // 1777 is no multiple of the 1024 samples of a frame, so they fall on different
                // places in the frames.
                value = 0.01 * hiss + (i % 1777 < 9 + 9 * channel ? 0.9 : 0);
            }
            samples.push_back(static_cast<float>(value));
        }
    }
    return samples;
}

int largestDifference(const Samples& samples, const Samples& others) {
    // Two 16-bit samples differ by 65,535 at most, so 99,999 for unequal lengths fails any limit
    // set on the difference.
    int largest = samples.size() == others.size() ? 0 : 99'999;
    for (std::size_t i = 0; i < std::min(samples.size(), others.size()); ++i)
        largest = std::max(largest, std::abs(samples[i] - others[i]));
    return largest;
}

TEST(AacDecoder, AgreesWithFFmpegAtAllRates) {
    for (const int rate : kRates) {
        for (const int channels : {1, 2}) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, " << channels << " channels");
            const AacStream stream =
                ffmpeg::encodeAac(clip(rate, channels), rate, channels, 32'000 * channels);
            const Decoded got = decode(stream.frames);
            // Two decoders may round differently, hence the 2. A missing or additional frame still
            // fails, as the lengths would differ.
            EXPECT_LE(largestDifference(got.samples, ffmpeg::decodeAac(stream.frames)), 2);
            EXPECT_EQ(got.rate, rate);
            EXPECT_EQ(got.channels, channels);
        }
    }
}

// Each decoder makes up its own noise for such bands, so single samples can't be compared. What
// has to agree is the level, second by second and channel by channel.
TEST(AacDecoder, NoiseInPlaceOfBandsKeepsTheirLevel) {
    std::mt19937 random(2);
    // Three seconds of two channels at 44,100 Hz.
    std::vector<float> hiss(3 * 2 * 44'100);
    for (float& sample : hiss)
        sample = static_cast<float>(random()) / static_cast<float>(std::mt19937::max()) - 0.5f;
    const AacStream stream = ffmpeg::encodeAac(hiss, 44'100, 2, 96'000, true);
    const Samples got = decode(stream.frames).samples, peer = ffmpeg::decodeAac(stream.frames);
    EXPECT_GT(largestDifference(got, peer), 100);  // else there is no such noise
    const auto level = [](const Samples& samples, std::size_t second, std::size_t channel) {
        double sum = 0;
        for (std::size_t i = 0; i < 44'100; ++i)
            sum += std::pow(samples.at(2 * (second * 44'100 + i) + channel), 2);
        return 10 * std::log10(sum);
    };
    for (std::size_t second = 0; second < 3; ++second)
        for (std::size_t channel = 0; channel < 2; ++channel)
            EXPECT_NEAR(level(got, second, channel), level(peer, second, channel), 0.5);
}

// The frames decoded one by one set the measure. The same bytes cut at random, with and without
// garbage between the frames, must give the same samples.
TEST(AacDecoder, PiecesOfAnySizeAndGarbageChangeNothing) {
    const auto frames = ffmpeg::encodeAac(clip(16'000, 2), 16'000, 2, 48'000).frames;
    const Samples want = decode(frames).samples;
    std::mt19937 random(3);
    for (const bool hasGarbage : {false, true}) {
        Bytes stream;
        for (const Bytes& frame : frames) {
            // The limit is drawn anew for each byte, so a run has 39 bytes at most and tends to be
            // much shorter.
            for (std::size_t i = 0; hasGarbage && i < random() % 40; ++i)
                stream.push_back(static_cast<std::uint8_t>(random() % 3 ? random() : 0xFF));
            stream.insert(stream.end(), frame.begin(), frame.end());
        }
        // With 1 each piece is a single byte; with 100,000 the pieces are large and hold many
        // frames.
        for (const std::size_t most : {1u, 30u, 700u, 100'000u}) {
            SCOPED_TRACE(most);
            std::vector<Bytes> pieces;
            for (std::size_t at = 0; at < stream.size(); at += pieces.back().size())
                pieces.emplace_back(stream.begin() + static_cast<std::ptrdiff_t>(at),
                                    stream.begin() + static_cast<std::ptrdiff_t>(
                                                         std::min(at + 1 + random() % most, stream.size())));
            EXPECT_TRUE(decode(pieces).samples == want);
        }
    }
}

// One frame out of the blocks of several, with their positions and CRCs or without.
Bytes withBlocksOf(const std::vector<Bytes>& frames, bool hasCrc) {
    // No CRC is worked out: the test expects sound although these bytes don't fit the data.
    const Bytes crc(hasCrc ? 2 : 0, 0xFF);
    Bytes joint(frames[0].begin(), frames[0].begin() + kHeader);
    // For n blocks a header with CRC is followed by n - 1 positions and the CRC, two bytes each,
    // so n times two bytes. The positions are 0xFFFF as well and lead nowhere.
    for (std::size_t i = 0; i < frames.size(); ++i) joint.insert(joint.end(), crc.begin(), crc.end());
    for (const Bytes& frame : frames) {
        joint.insert(joint.end(), frame.begin() + kHeader, frame.end());
        // With several blocks each has a CRC of its own behind it; a single block has the one
        // behind the header and no other.
        if (frames.size() > 1) joint.insert(joint.end(), crc.begin(), crc.end());
    }
    // The lowest bit is 0 when there are CRCs.
    if (hasCrc) joint[1] &= 0xFE;
    // Comes after the last insertion, since the length covers the whole frame.
    ffmpeg::setAdtsLength(joint);
    // The low two bits hold the number of blocks less one, so 4 frames are the most that may be
    // passed in.
    joint[6] = static_cast<std::uint8_t>((joint[6] & 0xFC) | (frames.size() - 1));
    return joint;
}

TEST(AacDecoder, FramesWithSeveralBlocksAndCrcs) {
    const auto frames = ffmpeg::encodeAac(clip(8000, 1), 8000, 1, 16'000).frames;
    const Samples want = decode(frames).samples;
    for (const std::size_t blocks : {1u, 2u, 4u}) {
        for (const bool hasCrc : {false, true}) {
            SCOPED_TRACE(testing::Message() << blocks << " blocks, CRC: " << hasCrc);
            std::vector<Bytes> joint;
            // The last group is smaller when the number of frames can't be divided by that of the
            // blocks.
            for (std::size_t i = 0; i < frames.size(); i += blocks)
                joint.push_back(withBlocksOf(
                    {frames.begin() + static_cast<std::ptrdiff_t>(i),
                     frames.begin() + static_cast<std::ptrdiff_t>(std::min(i + blocks, frames.size()))},
                    hasCrc));
            EXPECT_TRUE(decode(joint).samples == want);
        }
    }
}

// The lowest bits of a value, written with the highest of them first; 32 at most.
struct Field {
    unsigned value;
    int bits;
};
// Packs the fields without gaps and fills the last byte with zeros: {5, 3} and {1, 2} are 101 and
// 01 and become 10101000, 0xA8.
Bytes bytesOf(const std::vector<Field>& fields) {
    Bytes bytes;
    int used = 0;
    for (const auto& [value, bits] : fields) {
        for (int i = bits; i-- > 0; ++used) {
            if (used % 8 == 0) bytes.push_back(0);
            bytes.back() |= static_cast<std::uint8_t>((value >> i & 1) << (7 - used % 8));
        }
    }
    return bytes;
}

// A mono frame of 48 kHz, out of the elements before its sound and the sound itself.
Bytes frameOf(std::vector<Field> before, const std::vector<Field>& sound) {
    before.insert(before.end(), sound.begin(), sound.end());
    // The element that ends a block.
    before.push_back({7, 3});
    // 0x4C holds the profile for low complexity and the index 3 for 48 kHz, 0x40 the single
    // channel. The length is still 0 and is set once the block is there.
    Bytes frame = {0xFF, 0xF1, 0x4C, 0x40, 0, 0x1F, 0xFC};
    const Bytes block = bytesOf(before);
    frame.insert(frame.end(), block.begin(), block.end());
    ffmpeg::setAdtsLength(frame);
    return frame;
}

// Ten bands of a long window without a sound but for the pulses: two at lines 3 and 10, one behind the bands.
std::vector<Field> pulses(const std::vector<Field>& prediction = {{0, 1}},
                          const std::vector<Field>& gainControl = {{0, 1}}) {
    // Element, its number, gain, shape of the window, and how many bands there are.
    std::vector<Field> fields = {{0, 3}, {0, 4}, {165, 8}, {0, 4}, {10, 6}};
    fields.insert(fields.end(), prediction.begin(), prediction.end());
    fields.insert(fields.end(), {{1, 4}, {10, 5}});  // a section with book 1
    fields.insert(fields.end(), 10, {0, 1});         // scales
    fields.insert(fields.end(), {{1, 1}, {2, 2}, {0, 6}, {3, 5}, {9, 4}, {7, 5}, {15, 4}, {31, 5}, {8, 4}});
    fields.push_back({0, 1});  // noise shaping
    fields.insert(fields.end(), gainControl.begin(), gainControl.end());
    fields.insert(fields.end(), 10, {0, 1});  // four lines each
    return fields;
}

// Encoders may give their channels any number.
std::vector<Field> numbered(unsigned number) {
    auto sound = pulses();
    // The second field of pulses, four bits wide, so the number must stay below 16. This breaks
    // when a field is put in front there.
    sound[1].value = number;
    return sound;
}

// What no encoder at hand writes.
TEST(AacDecoder, RareElements) {
    // Each case holds the same sound as this plain frame plus something to be read over. A decoder
    // that takes a wrong number of bits for it loses its place, and the samples differ. Frames
    // come in pairs because neighbours overlap.
    const Bytes plain = frameOf({}, pulses());
    const Samples want = decode({plain, plain}).samples;
    EXPECT_LE(largestDifference(want, ffmpeg::decodeAac({plain, plain})), 2);
    // Without this, silence everywhere would pass as agreement.
    EXPECT_GT(*std::ranges::max_element(want), 1000);

    // The fields up to {0, 4} in the second row take 42 bits; six zeros bring the comment of one
    // letter to a whole byte.
    const std::vector<Field> program = {{5, 3}, {0, 4}, {1, 2}, {3, 4}, {1, 4}, {0, 4}, {0, 4}, {0, 2},
                                        {0, 3}, {0, 4}, {0, 3}, {0, 1}, {0, 4}, {0, 6}, {1, 8}, {'a', 8}};
    // Lengths have to match their contents. The fill's count of 15 takes another 8 bits: 15 + 1 -
    // 1 are 15 bytes, the 120 ones behind it. The gain control has two changes of 4 + 5 bits,
    // hence 18.
    const std::pair<const char*, Bytes> cases[] = {
        {"aligned data", frameOf({{4, 3}, {0, 4}, {1, 1}, {3, 8}, {0xFFFFFF, 24}}, pulses())},
        {"program", frameOf(program, pulses())},
        {"fill", frameOf({{6, 3}, {15, 4}, {1, 8}, {~0u, 32}, {~0u, 32}, {~0u, 32}, {~0u, 24}}, pulses())},
        {"prediction", frameOf({}, pulses({{1, 1}, {1, 1}, {31, 5}, {0x3FF, 10}}))},
        {"another number", frameOf({}, numbered(3))},
        {"gain control", frameOf({}, pulses({{0, 1}}, {{1, 1}, {1, 2}, {2, 3}, {0x3FFFF, 18}}))},
    };
    for (const auto& [name, frame] : cases) {
        SCOPED_TRACE(name);
        EXPECT_TRUE(decode({frame, frame}).samples == want);
    }
}

// An ADIF stream has one header at its start and raw blocks behind it, so nothing tells the length
// of a block before it is decoded. The decoder has to cope with blocks that end in a later piece.
TEST(AacDecoder, AdifStreamInPieces) {
    const auto frames = ffmpeg::encodeAac(clip(48'000, 2), 48'000, 2, 96'000).frames;
    // The fields before the comment make 128 bits, so it begins on a whole byte. With its length
    // and three bytes the header has 20 bytes, which pieces of 5 cut into four.
    const Bytes header =
        bytesOf({{0x41444946, 32}, {0, 1}, {0, 2}, {0, 1}, {96'000, 23}, {0, 4}, {0, 20}, {0, 4},
                 {1, 2},           {3, 4}, {1, 4}, {0, 4}, {0, 4},       {0, 2}, {0, 3},  {0, 4},
                 {0, 3},           {1, 1}, {0, 4}, {0, 6}, {3, 8},       {0, 24}});
    Bytes stream = header;
    for (const Bytes& frame : frames) stream.insert(stream.end(), frame.begin() + kHeader, frame.end());
    for (const std::size_t size : {5u, 100u, 100'000u}) {
        SCOPED_TRACE(size);
        std::vector<Bytes> pieces;
        for (std::size_t at = 0; at < stream.size(); at += size)
            pieces.emplace_back(
                stream.begin() + static_cast<std::ptrdiff_t>(at),
                stream.begin() + static_cast<std::ptrdiff_t>(std::min(at + size, stream.size())));
        EXPECT_TRUE(decode(pieces).samples == decode(frames).samples);
    }
}

TEST(AacDecoder, TellsWhatBecameOfTheLastFrame) {
    const auto frames = ffmpeg::encodeAac(clip(8000, 1), 8000, 1, 16'000).frames;
    const Bytes& frame = frames[2];
    // A copy of the frame with one byte changed: the mask says which bits stay, the value is put
    // into the others.
    const auto with = [&](std::size_t at, int mask, int value) {
        Bytes changed = frame;
        changed[at] = static_cast<std::uint8_t>((changed[at] & mask) | value);
        return changed;
    };
    const Bytes header(frame.begin(), frame.begin() + kHeader);
    struct Case {
        const char* name;
        Bytes bytes;
        int result;
        std::size_t samples;
    };
    // The top two bits of byte 3 are the low ones of the channel count: 0x80 is two, 0xC0 three.
    // In byte 2 the top two bits are the profile and the next four the index of the rate.
    const Case cases[] = {
        {"a frame", frame, 0, 1024},
        {"behind zeros", joined({Bytes(100), frame}), 0, 1024},
        {"behind a header alone", joined({header, frame}), 0, 1024},
        {"too short for any frame", Bytes(8), 0, 0},
        {"no frame", Bytes(100), 6, 0},
        {"half a frame", {frame.begin(), frame.end() - 1}, 6, 0},
        {"two channels, of which one is there", with(3, 0x3F, 0x80), 0, 2048},
        {"three channels", with(3, 0x3F, 0xC0), 5, 0},
        {"no channels", with(3, 0x3F, 0), 6, 0},
        {"a rate that doesn't exist", with(2, 0xC3, 12 << 2), 6, 0},
        {"scalable sampling rate", with(2, 0x3F, 0x80), 6, 0},
        {"a coupling channel", frameOf({{2, 3}}, pulses()), 6, 0},
        {"channels of two numbers", frameOf(numbered(3), pulses()), 6, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        AacDecoder decoder;
        const Decoded got = decode(decoder, c.bytes);
        EXPECT_EQ(got.result, c.result);
        EXPECT_EQ(got.samples.size(), c.samples);
        // Whatever came before, the next whole frames are heard.
        EXPECT_GE(decode(decoder, joined({frame, frame, frame})).samples.size(), 3u * 1024);
    }

    AacDecoder decoder;
    AudioCodecBuffer none;
    EXPECT_EQ(decoder.decode(frame.data(), 1, none), 1);
    EXPECT_EQ(decode(decoder, {}).result, 1);
    // A mono frame takes 2048 bytes, so there is room for two and all but one byte of a third. The
    // third is left out whole and the result tells of it.
    const Decoded full = decode(decoder, joined({frame, frame, frame}), 2 * 2048 + 2047);
    EXPECT_EQ(full.result, 5);
    EXPECT_EQ(full.samples.size(), 2u * 1024);
    // Exactly one frame: the one that had no room isn't delivered later.
    EXPECT_EQ(decode(decoder, frame).samples.size(), 1024u);
}

// The sanitizers watch.
TEST(AacDecoder, DamagedFramesStayInTheirBuffers) {
    std::mt19937 random(4);
    for (const int rate : {44'100, 8000}) {
        auto frames = ffmpeg::encodeAac(clip(rate, 2), rate, 2, 64'000).frames;
        for (int round = 0; round < 20; ++round) {
            AacDecoder decoder;
            // A copy, so that each round damages whole frames and not those of the round before.
            for (Bytes frame : frames) {
                // Three bits flipped behind the header, which stays whole, so the damage gets as
                // far as the decoding of the block.
                for (int i = 0; i < 3; ++i)
                    frame[kHeader + random() % (frame.size() - kHeader)] ^=
                        static_cast<std::uint8_t>(1 << random() % 8);
                // Room for three stereo frames of 4096 bytes. The result isn't looked at, and the
                // decoder goes on to the next frame with whatever the damage left in its state.
                decode(decoder, frame, 3 * 4096);
            }
        }
    }
}

}  // namespace
