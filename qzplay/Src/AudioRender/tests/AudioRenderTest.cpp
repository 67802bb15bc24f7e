/*
 * Checks what CAudioRender does to sound on its way to a channel: sides, loudness, silence,
 * enhancement and the limits of its arguments. All tests but the last use a fixture whose channels
 * are KeepingRender objects; what arrives there lands in the global lastPlayed, and played returns
 * it. The last test sends tones through the platform's sound devices into files and compares the
 * bytes.
 */
#include "qzplay/Src/AudioRender/AudioRender.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <thread>

#include "platform/sound.h"
#include "qzplay/Src/Common/LastError.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using namespace std::chrono_literals;
using Samples = std::vector<std::int16_t>;

// The piece only points to the samples, so they must outlive it. It describes 16-bit sound at 8000
// Hz, and its length counts bytes, two for each sample.
AudioDecodeOutput pieceOf(Samples& samples, int channels = 1, unsigned channelIndex = 0) {
    AudioDecodeOutput piece;
    piece.pcm = reinterpret_cast<std::uint8_t*>(samples.data());
    piece.capacity = piece.length = static_cast<int>(samples.size() * 2);
    piece.sampleRate = 8000;
    piece.bits = 16;
    piece.channels = channels;
    piece.channelIndex = static_cast<std::uint16_t>(channelIndex);
    return piece;
}

// Keeps the last piece that reached a channel.
Samples lastPlayed;
// All channels write to the same lastPlayed, so a test has to look at it before it plays the next
// piece.
class KeepingRender final : public IKWAudioRender {
public:
    int Render(const AudioDecodeOutput& piece) override {
        lastPlayed.resize(static_cast<std::size_t>(piece.length / 2));
        std::memcpy(lastPlayed.data(), piece.pcm, lastPlayed.size() * 2);
        return 0;
    }
    int ClearBuffer() override { return 1; }
    void Pause(bool) override {}
    int GetVolume() override { return 0; }
    int SetAudioVolume(int) override { return 1; }
    // Not 0, so that a test can tell a channel with a render from one that never got a piece.
    int GetBufferedTime() override { return 7; }
    int GetRenderError() override { return 0; }
};
std::unique_ptr<IKWAudioRender> keepPieces(int) { return std::make_unique<KeepingRender>(); }

class AudioRender : public testing::Test {
protected:
    AudioRender() { EXPECT_EQ(render_.Open(), 0); }

    // Takes a copy, so the caller's samples stay fit for comparison. lastPlayed is emptied first:
    // a piece that never arrives can't pass for the one before it.
    Samples played(Samples samples, int channels = 1, unsigned channelIndex = 0) {
        lastPlayed.clear();
        EXPECT_EQ(render_.Render(pieceOf(samples, channels, channelIndex)), 0);
        return lastPlayed;
    }

    CAudioRender render_{keepPieces};
};

TEST_F(AudioRender, SidesOfStereoSound) {
    struct Case {
        int left, right;
        Samples wanted;
    };
    // With one side off, the other is heard on both: without the left, 1, 2, 3, 4 becomes 2, 2, 4,
    // 4. With both off there is silence.
    for (const Case& c : {Case{1, 1, {1, 2, 3, 4}}, Case{0, 1, {2, 2, 4, 4}}, Case{1, 0, {1, 1, 3, 3}},
                          Case{0, 0, {0, 0, 0, 0}}}) {
        EXPECT_EQ(render_.EnableAudioChannel(0, c.left), 1);
        EXPECT_EQ(render_.EnableAudioChannel(1, c.right), 1);
        EXPECT_EQ(played({1, 2, 3, 4}, 2), c.wanted) << c.left << c.right;
        // Sound of one channel has no sides, so the switches leave it alone.
        EXPECT_EQ(played({1, 2, 3, 4}, 1), (Samples{1, 2, 3, 4}));
    }
    EXPECT_EQ(render_.EnableAudioChannel(2, 1), 0);
    // The loop ended with both sides off. Opening anew turns them on again.
    render_.Close();
    render_.Open();
    EXPECT_EQ(played({1, 2}, 2), (Samples{1, 2}));
}

TEST_F(AudioRender, ScalesAndCuts) {
    const Samples samples{20'000, -20'000, 101, -101};
    const auto scaled = [&](double factor) {
        // Makes the next piece a beginning, which has its level at once. Otherwise it would glide
        // there from the factor before, and these four samples would be too few.
        render_.ClearBuffer();
        EXPECT_EQ(render_.SetDouble(PropertyId::AudioScaling, factor), 1);
        return played(samples);
    };
    EXPECT_EQ(scaled(2.0), (Samples{32'767, -32'768, 202, -202}));
    // Half of 101 is 50.5, which is cut toward zero on both sides of it.
    EXPECT_EQ(scaled(0.5), (Samples{10'000, -10'000, 50, -50}));
    // So close to 1 the samples don't change, yet the getter below returns the factor exactly as
    // it was set.
    EXPECT_EQ(scaled(1.0000005), samples);
    double factor = 0;
    EXPECT_EQ(render_.GetDouble(PropertyId::AudioScaling, &factor), 1);
    EXPECT_EQ(factor, 1.0000005);
    EXPECT_EQ(render_.SetDouble(PropertyId::AudioScaling, NAN), 0);
    EXPECT_EQ(render_.SetDouble(PropertyId::RenderType, 1), 0);

    render_.ClearBuffer();
    render_.SetDouble(PropertyId::AudioScaling, 2);
    // The low byte comes first: 0x70 is 112 and 0x80 is -128. Doubled, they stop at 127 and -128,
    // which gives 0x807F.
    Samples bytes{static_cast<std::int16_t>(0x8070)};  // two samples, 112 and -128
    AudioDecodeOutput piece = pieceOf(bytes);
    piece.bits = 8;
    EXPECT_EQ(render_.Render(piece), 0);
    EXPECT_EQ(lastPlayed, Samples{static_cast<std::int16_t>(0x807F)});
}

// A jump from one sample to the next clicks. What begins has its level at once.
TEST_F(AudioRender, LoudnessGlides) {
    const Samples loud(2000, 10'000);
    const auto largestStep = [](const Samples& heard) {
        int largest = 0;
        for (std::size_t i = 1; i < heard.size(); ++i)
            largest = std::max(largest, std::abs(heard[i] - heard[i - 1]));
        return largest;
    };
    render_.SetDouble(PropertyId::AudioScaling, 0.5);
    EXPECT_EQ(played(loud), Samples(2000, 5'000));
    // The first round rises from 0.5 to 2, the second falls to silence and the third rises from
    // there.
    for (const bool chosen : {true, false, true}) {
        render_.ChooseAudio(0, chosen);
        render_.SetDouble(PropertyId::AudioScaling, 2);
        const Samples heard = played(loud);
        EXPECT_NE(heard.front(), heard.back());
        EXPECT_EQ(heard.back(), chosen ? 20'000 : 0);
        // At CSoundLevel's pace of 100 a second, the level moves by 0.0125 a sample at 8000 Hz.
        // That is 125 for samples of 10000. From 0.5 to 2 it takes 120 samples, so a piece of 2000
        // reaches its level.
        EXPECT_LE(largestStep(heard), 130);
    }
}

TEST_F(AudioRender, AnUnchosenChannelPlaysSilence) {
    EXPECT_EQ(render_.ChooseAudio(3, 0), 1);
    EXPECT_EQ(played({1, 2, 3}, 1, 3), (Samples{0, 0, 0}));
    // The choice holds for channel 3 alone.
    EXPECT_EQ(played({1, 2, 3}, 1, 4), (Samples{1, 2, 3}));
    int chosen = -1;
    EXPECT_EQ(render_.GetAudioChooseState(3, &chosen), 1);
    EXPECT_EQ(chosen, 0);
}

TEST_F(AudioRender, ThereAreTenChannels) {
    Samples samples(10);
    // Channels count from 0, so 9 is the last one.
    EXPECT_EQ(render_.Render(pieceOf(samples, 1, 9)), 0);
    const AudioDecodeOutput eleventh = pieceOf(samples, 1, 10);
    int chosen = 0;
    EXPECT_EQ(render_.Render(eleventh), -1);
    EXPECT_EQ(render_.GetBufferedTime(eleventh), -1);
    EXPECT_EQ(render_.GetRenderError(eleventh), 0);
    EXPECT_EQ(render_.ChooseAudio(10, 1), 0);
    // As unsigned this is the largest number there is, and it must be refused like 10.
    EXPECT_EQ(render_.ChooseAudio(static_cast<unsigned>(-1), 1), 0);
    EXPECT_EQ(render_.GetAudioChooseState(10, &chosen), 0);
    EXPECT_EQ(render_.GetBufferedTime(pieceOf(samples, 1, 9)), 7);
    // Channel 8 got no piece, so nothing waits there. Channel 9 answers with the 7 of its
    // KeepingRender.
    EXPECT_EQ(render_.GetBufferedTime(pieceOf(samples, 1, 8)), 0);
}

TEST_F(AudioRender, ClosedItPlaysNothing) {
    render_.Close();
    Samples samples(10);
    EXPECT_EQ(render_.Render(pieceOf(samples)), -1);
    EXPECT_EQ(render_.GetBufferedTime(pieceOf(samples)), -1);
    EXPECT_EQ(render_.SetAudioVolume(1), -1);
    EXPECT_EQ(render_.GetAudioVolume(), 0);
    // A KeepingRender gives volume 0 as well, so the error code is what tells the refusal.
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 3);
}

// Each channel has an enhancer of its own: what one of them keeps back comes out there.
TEST_F(AudioRender, EnhancesEachChannelAlone) {
    EXPECT_EQ(render_.SetSEnhanceMode(5), 0);
    EXPECT_EQ(render_.SetSEnhanceMode(-2), 0);
    EXPECT_EQ(render_.SetSEnhanceMode(2), 1);
    const Samples loud(100, 9000), silent(100);
    std::size_t heard[3] = {};
    // Loud and silent pieces take turns. With an enhancer in common, the loud sound would leak
    // into the silent channel.
    for (int i = 0; i < 20; ++i) {
        heard[1] += played(loud, 1, 1).size();
        const Samples second = played(silent, 1, 2);
        EXPECT_EQ(second, Samples(second.size()));
        heard[2] += second.size();
    }
    // Only the sum is checked, as a single piece may come out longer or shorter: 20 pieces of 100
    // samples make 2000.
    EXPECT_EQ(heard[1], 2000u);
    EXPECT_EQ(heard[2], 2000u);
    EXPECT_EQ(played({1, 2, 3, 4}, 2, 1), (Samples{1, 2, 3, 4}));  // stereo stays as it is
    EXPECT_EQ(render_.SetSEnhanceMode(-1), 1);
    EXPECT_EQ(played({1, 2, 3}, 1, 1), (Samples{1, 2, 3}));
}

// Ten tones at once through real devices: each comes out as it went in, without a gap.
TEST(AudioRenderDevice, TenChannelsPlayAtOnce) {
    const testkit::TempFolder folder;
    // Has to be set before the first piece opens a device. Each device then writes what it plays
    // to a file.
    setenv("VAULTINE_SOUND", ("virtual:" + (folder / "heard.wav").string()).c_str(), 1);
    CAudioRender render;
    ASSERT_EQ(render.Open(), 0);
    render.Pause(true);  // a device that plays while its sound is still being given may run dry
    std::vector<Samples> tones;
    for (unsigned channel = 0; channel < MAX_AUDIO_RENDER; ++channel) {
        Samples tone(8000);
        // Each channel has a pitch of its own, from 100 to 1000 Hz, so that sound in the wrong
        // file would show.
        for (std::size_t i = 0; i < tone.size(); ++i)
            tone[i] = static_cast<std::int16_t>(10'000 * std::cos(2 * std::numbers::pi * 100 * (channel + 1) *
                                                                  static_cast<double>(i) / 8000));
        tones.push_back(tone);
        // 160 samples are 20 ms, so each tone goes out in 50 pieces.
        for (std::size_t at = 0; at < tone.size(); at += 160) {
            Samples piece(tone.begin() + static_cast<std::ptrdiff_t>(at),
                          tone.begin() + static_cast<std::ptrdiff_t>(at + 160));
            ASSERT_EQ(render.Render(pieceOf(piece, 1, channel)), 0);
        }
    }
    render.Pause(false);
    // One limit for all channels together: if a device stands still, the test goes on to the
    // comparison instead of waiting forever.
    const auto end = std::chrono::steady_clock::now() + 60s;
    // A piece without samples, which only names the channel that is asked.
    Samples none;
    for (unsigned channel = 0; channel < MAX_AUDIO_RENDER; ++channel)
        while (render.GetBufferedTime(pieceOf(none, 1, channel)) > 0 &&
               std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(5ms);
    std::this_thread::sleep_for(2ms);  // the last part of a millisecond
    render.Close();
    unsetenv("VAULTINE_SOUND");

    for (unsigned channel = 0; channel < MAX_AUDIO_RENDER; ++channel) {
        // The first device takes the name as given, the later ones add their number: channel 1
        // writes heard-2.wav.
        const std::string name = channel == 0 ? "heard.wav" : "heard-" + std::to_string(channel + 1) + ".wav";
        const auto file = testkit::readFile(folder / name.c_str());
        // 44 bytes of WAV header, then 8000 samples of two bytes.
        ASSERT_EQ(file.size(), 44u + 16'000u) << name;
        EXPECT_EQ(std::memcmp(file.data() + 44, tones[channel].data(), 16'000), 0) << name;
    }
}

}  // namespace
