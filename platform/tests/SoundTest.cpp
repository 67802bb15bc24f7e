/*
 * Plays samples through openWaveOut and compares what was heard with what was written. The fixture
 * uses an environment variable to choose a virtual device that records into a WAV file; a typical
 * test writes its blocks, waits until position reaches their bytes, closes the device and reads
 * the file back. Positions count bytes since the opening or the last reset, without the silence in
 * between. The last test leaves devices out and drives HeardFrames with made-up times.
 */
#include "platform/sound.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "platform/heardframes.h"
#include "testkit/Testkit.h"

namespace {

using namespace std::chrono_literals;
using platform::openWaveOut;
using platform::WaveOut;
using Samples = std::vector<std::int16_t>;

// A virtual device whose sound can be looked at once it is closed.
class Sound : public testing::Test {
protected:
    Sound() { choose("virtual:" + (folder_ / "heard.wav").string()); }
    // Volume and environment belong to the whole process, so they are put back for the next test.
    ~Sound() override {
        unsetenv("VAULTINE_SOUND");
        platform::setSoundVolume(platform::kFullVolume);
    }

    static void choose(const std::string& device) { setenv("VAULTINE_SOUND", device.c_str(), 1); }

    // The samples follow a WAV header of 44 bytes, which the file must have at least, or the size
    // would wrap round.
    Samples heard(const char* name = "heard.wav") const {
        const auto file = testkit::readFile(folder_ / name);
        Samples samples((file.size() - 44) / 2);
        std::memcpy(samples.data(), file.data() + 44, samples.size() * 2);
        return samples;
    }

    const testkit::TempFolder folder_;
};

// Counts up and begins again after 5000 samples, which keeps the values in 16 bits. From 1 there
// is no 0 among them, so silence can be told from sound.
Samples ramp(std::size_t count, int from = 1) {
    Samples samples(count);
    for (std::size_t i = 0; i < count; ++i)
        samples[i] = static_cast<std::int16_t>(from + static_cast<int>(i % 5000));
    return samples;
}

// Returns the number of bytes. They begin to play when all are there: on a busy machine a block might come
// too late, and silence would be heard before it.
std::int64_t write(WaveOut& out, const Samples& samples, std::size_t blockBytes = WaveOut::kBlockBytes) {
    std::span data(reinterpret_cast<const std::uint8_t*>(samples.data()), samples.size() * 2);
    const auto all = static_cast<std::int64_t>(data.size());
    out.pause(true);
    while (!data.empty()) {
        const std::size_t length = std::min(blockBytes, data.size());
        EXPECT_EQ(out.write(data.first(length)), WaveOut::Written::Yes);
        data = data.subspan(length);
    }
    out.pause(false);
    return all;
}

// Gives up after a minute rather than hang. The position must stop exactly at the end, so played
// silence may not be counted.
void waitFor(const WaveOut& out, std::int64_t position) {
    const auto end = std::chrono::steady_clock::now() + 60s;
    while (out.position() < position && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(2ms);
    EXPECT_EQ(out.position(), position);
}

TEST_F(Sound, BlocksPlayAsOneAtTheRightPace) {
    // 4800 samples in two channels are 2400 frames, 300 ms at 8000 a second. Blocks of 500 bytes
    // make 20, the last with 100, and no seam may be heard.
    const Samples samples = ramp(4800);
    auto out = openWaveOut({8000, 2, 16});
    ASSERT_TRUE(out);
    const auto start = std::chrono::steady_clock::now();
    const auto all = write(*out, samples, 500);
    waitFor(*out, all);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms);
    out.reset();
    EXPECT_EQ(heard(), samples);
}

TEST_F(Sound, EightBitsAreSigned) {
    auto out = openWaveOut({8000, 1, 8});
    ASSERT_TRUE(out);
    const std::uint8_t data[] = {0x00, 0x7F, 0x80, 0xFF};
    EXPECT_EQ(out->write(data), WaveOut::Written::Yes);
    waitFor(*out, 4);
    out.reset();
    // Each byte becomes the upper half of a sample: 0xFF is -1 and is heard as -0x100.
    EXPECT_EQ(heard(), (Samples{0, 0x7F00, -0x8000, -0x100}));
}

TEST_F(Sound, MissingSoundIsHeardAsSilence) {
    auto out = openWaveOut({8000, 1, 16});
    ASSERT_TRUE(out);
    waitFor(*out, write(*out, ramp(400)));
    std::this_thread::sleep_for(50ms);
    // The second write goes on from 800 bytes, the 400 samples of the first; the silence between
    // them isn't in the position.
    waitFor(*out, 800 + write(*out, ramp(400)));
    out.reset();
    const Samples all = heard();
    ASSERT_GE(all.size(), 800u + 400u);
    const Samples gap(all.begin() + 400, all.end() - 400);
    EXPECT_EQ(gap, Samples(gap.size()));
    EXPECT_EQ(Samples(all.end() - 400, all.end()), ramp(400));
}

TEST_F(Sound, ResetDropsWhatIsQueued) {
    auto out = openWaveOut({8000, 1, 16});
    ASSERT_TRUE(out);
    write(*out, ramp(40'000));
    while (out->position() == 0) std::this_thread::sleep_for(1ms);
    out->reset();
    EXPECT_EQ(out->position(), 0);
    // Values from 20'000 on can't be mistaken for the dropped ramp, which ends at 5000.
    const Samples after = ramp(800, 20'000);
    waitFor(*out, write(*out, after));
    out.reset();
    const Samples all = heard();
    EXPECT_GT(all.size(), 800u);
    EXPECT_EQ(all.front(), 1);
    EXPECT_EQ(Samples(all.end() - 800, all.end()), after);
}

TEST_F(Sound, PauseLosesNothing) {
    const Samples samples = ramp(16'000);  // long enough to be held in time
    auto out = openWaveOut({8000, 1, 16});
    ASSERT_TRUE(out);
    const auto all = write(*out, samples);
    while (out->position() < 400) std::this_thread::sleep_for(1ms);
    out->pause(true);
    std::this_thread::sleep_for(30ms);  // heard as silence
    const auto held = out->position();
    EXPECT_LT(held, all);
    out->pause(false);
    waitFor(*out, all);
    out.reset();
    Samples heardNow = heard();
    // Takes out the silence of the pause; the ramp itself has no 0.
    std::erase(heardNow, 0);
    EXPECT_EQ(heardNow, samples);
}

TEST_F(Sound, AFullQueueRefuses) {
    const auto out = openWaveOut({1000, 1, 8});  // a block lasts a second
    ASSERT_TRUE(out);
    out->pause(true);
    const std::vector<std::uint8_t> block(WaveOut::kBlockBytes);
    for (int i = 0; i < WaveOut::kBlocks; ++i) ASSERT_EQ(out->write(block), WaveOut::Written::Yes);
    EXPECT_EQ(out->write(block), WaveOut::Written::Full);
    // Emptying the queue makes room though nothing has lifted the pause.
    out->reset();
    EXPECT_EQ(out->write(block), WaveOut::Written::Yes);
}

TEST_F(Sound, VolumeChangesWithoutAJump) {
    auto out = openWaveOut({8000, 1, 16});
    ASSERT_TRUE(out);
    platform::setSoundVolume(platform::kFullVolume / 4);
    waitFor(*out, write(*out, Samples(1000, 20'000)));
    out.reset();
    const Samples all = heard();
    ASSERT_EQ(all.size(), 1000u);
    EXPECT_GT(all.front(), 19'000);
    // From 20'000 to a quarter, 5000, in steps of 300 at most takes 50 samples or more.
    for (std::size_t i = 1; i < all.size(); ++i) ASSERT_LE(std::abs(all[i] - all[i - 1]), 300);
    EXPECT_NEAR(all.back(), 5000, 2);
}

TEST_F(Sound, SeveralDevicesPlayAtOnce) {
    std::vector<std::unique_ptr<WaveOut>> outs;
    for (int i = 0; i < 3; ++i) {
        outs.push_back(openWaveOut({8000, 1, 16}));
        ASSERT_TRUE(outs.back());
        write(*outs.back(), ramp(800, 100 * i));
    }
    for (const auto& out : outs) waitFor(*out, 1600);
    outs.clear();
    // Devices open at the same time get files of their own, numbered in the order of opening from
    // the second on.
    EXPECT_EQ(heard(), ramp(800, 0));
    EXPECT_EQ(heard("heard-2.wav"), ramp(800, 100));
    EXPECT_EQ(heard("heard-3.wav"), ramp(800, 200));
}

TEST_F(Sound, AlsaDevicesPlay) {
    choose("null");  // one that every installation has: it is always ready
    const auto out = openWaveOut({44100, 2, 16});
    ASSERT_TRUE(out);
    waitFor(*out, write(*out, ramp(100'000)));
    out->reset();
    EXPECT_EQ(out->position(), 0);
    waitFor(*out, write(*out, ramp(1000)));
}

// A card that takes its time is there at first.
bool isRefused(const platform::WaveFormat& format) {
    const auto out = openWaveOut(format);
    const std::vector<std::uint8_t> block(16);
    const auto end = std::chrono::steady_clock::now() + 60s;
    while (out && std::chrono::steady_clock::now() < end) {
        // A device that can't be reached may be opened and turn out Lost only at a later write, so
        // it is tried until then. Full is no answer yet.
        if (out->write(block) == WaveOut::Written::Lost) return true;
        std::this_thread::sleep_for(1ms);
    }
    return !out;
}

TEST_F(Sound, NoDevice) {
    for (const platform::WaveFormat& format :
         {platform::WaveFormat{}, {8000, 0, 16}, {8000, 9, 16}, {8000, 1, 4}, {8000, 1, 24}, {-1, 1, 16}})
        EXPECT_FALSE(openWaveOut(format)) << format.rate << ' ' << format.channels << ' ' << format.bits;
    for (const char* device : {"hw:77", "no such device", "virtual:/no/such/folder/heard.wav"}) {
        choose(device);
        EXPECT_TRUE(isRefused({8000, 1, 16})) << device;
    }
}

// What passes while the card stands still isn't heard, and nobody waits for it.
TEST(HeardFrames, TimeGoesOnWhereTheCardStandsStill) {
    constexpr std::int64_t kMs = 1'000;
    // Times are in microseconds, and the card is waited for 500 ms.
    platform::HeardFrames heard(1000, 500 * kMs);  // a frame a millisecond
    heard.Write(10'000, 0);
    EXPECT_EQ(heard.At(400 * kMs), 0) << "it may still begin";
    heard.Start(100, 400 * kMs);
    EXPECT_EQ(heard.At(450 * kMs), 50);
    heard.Tell(60, 160, 450 * kMs);
    EXPECT_EQ(heard.At(1000 * kMs), 160) << "no more than the card has";
    EXPECT_FALSE(heard.StandsStill(1000 * kMs));
    // From 60 at 450 ms the count reaches the card's 160 at 550 ms, waits 500 ms until 1050 ms and
    // then goes on alone: 500 more by 1550 ms.
    EXPECT_EQ(heard.At(1550 * kMs), 660);
    EXPECT_TRUE(heard.StandsStill(1550 * kMs));
    EXPECT_EQ(heard.At(1650 * kMs), 760);

    heard.Reset(1700 * kMs);
    heard.Write(1000, 1700 * kMs);
    EXPECT_EQ(heard.At(1800 * kMs), 100) << "after a jump nobody waits again";
    heard.Hold(true, 1800 * kMs);
    EXPECT_EQ(heard.At(1900 * kMs), 100);
    heard.Hold(false, 1900 * kMs);
    EXPECT_EQ(heard.At(2000 * kMs), 200);

    heard.EndStanding(2000 * kMs);
    EXPECT_EQ(heard.At(2100 * kMs), 200);
    heard.Start(300, 2100 * kMs);
    EXPECT_EQ(heard.At(2300 * kMs), 300);
    // 300 was reached at 2200 ms, so 400 now means a wait of 100 ms.
    EXPECT_EQ(heard.At(2400 * kMs), 400) << "who stumbles again isn't waited for as long";
}

}  // namespace
