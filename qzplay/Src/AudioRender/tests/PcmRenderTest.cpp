/*
 * Runs CPcmRender against a fake device and checks how many bytes it writes, in what blocks and to
 * which device. The fake keeps its state in the global device, where tests set the position by
 * hand: what was written minus that position is the sound that waits. The fixture resets this
 * state before each test.
 */
#include "qzplay/Src/AudioRender/PcmRender.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

using namespace qzplay;
using platform::WaveFormat;
using platform::WaveOut;

// A device whose pace the test gives.
struct Device {
    std::vector<WaveFormat> opened;
    std::vector<std::size_t> blocks;  // their lengths, since it was opened
    std::int64_t position = 0;
    bool exists = true;
    WaveOut::Written answer = WaveOut::Written::Yes;

    std::int64_t written() const { return std::accumulate(blocks.begin(), blocks.end(), std::int64_t{0}); }
};
Device device;

class FakeWaveOut final : public WaveOut {
public:
    Written write(std::span<const std::uint8_t> block) override {
        // A refused block isn't counted, so written() tells just what the device took.
        if (device.answer == Written::Yes) device.blocks.push_back(block.size());
        return device.answer;
    }
    void reset() override {
        device.blocks.clear();
        device.position = 0;
    }
    void pause(bool) override {}
    std::int64_t position() const override { return device.position; }
};

std::unique_ptr<WaveOut> openFake(const WaveFormat& format) {
    if (!device.exists) return nullptr;
    device.opened.push_back(format);
    device.blocks.clear();
    device.position = 0;
    return std::make_unique<FakeWaveOut>();
}

class PcmRender : public testing::Test {
protected:
    PcmRender() { device = {}; }

    // Returns how many bytes the device got.
    int play(int length, int trim = 0, int speedUp = 0, WaveFormat format = {8000, 1, 16}) {
        AudioDecodeOutput piece;
        piece.pcm = samples_.data();
        piece.length = length;
        piece.sampleRate = format.rate;
        piece.channels = format.channels;
        piece.bits = format.bits;
        piece.trim = trim;
        piece.speedUp = speedUp;
        // The difference only holds while the same device stays open, since openFake empties the
        // list of blocks.
        const std::int64_t before = device.written();
        EXPECT_EQ(render_.Render(piece), 0);
        return static_cast<int>(device.written() - before);
    }

    // Longer than the longest piece played here, which has 500000 bytes.
    std::vector<std::uint8_t> samples_ = std::vector<std::uint8_t>(512 * 1024);
    CPcmRender render_{openFake};
};

TEST_F(PcmRender, CutsPiecesIntoBlocks) {
    play(2500);
    EXPECT_EQ(device.blocks, (std::vector<std::size_t>{1024, 1024, 452}));
    device.blocks.clear();
    play(2400, 0, 0, {8000, 3, 16});
    // Blocks end at whole frames: three channels make 6 bytes, and 170 frames are 1020.
    EXPECT_EQ(device.blocks, (std::vector<std::size_t>{1020, 1020, 360}));
}

// A quarter of a second that waits costs a piece 1 %.
TEST_F(PcmRender, ALateDeviceCatchesUp) {
    play(40'000 + 400);
    // Leaves 40000 bytes waiting. A quarter of a second is 4000 here, so a piece that may be
    // trimmed loses 10 %.
    device.position = 400;
    EXPECT_EQ(play(1600), 1600);
    device.position = 400 + 1600;
    constexpr int kFrame = 2;                     // where pieces join, one more or less
    EXPECT_NEAR(play(1600, 1), 1440, kFrame);     // ten quarters wait
    EXPECT_NEAR(play(1600, 1, 2), 1296, kFrame);  // and 90 % of that
    device.position = device.written() - 5000;
    // 5000 bytes hold one full quarter, so 1 % goes: 16 of 1600 bytes.
    EXPECT_EQ(play(1600, 1), 1584);
    EXPECT_EQ(play(16'000, 1), 16'000);  // a long piece is measured by its own length
    device.position = device.written();
    // Nothing waits now, so the shortening comes from speedUp alone: 1 % at 1 and 10 % at 2.
    EXPECT_NEAR(play(16'000, 0, 1), 15'840, kFrame);
    EXPECT_NEAR(play(16'000, 0, 2), 14'400, kFrame);
}

TEST_F(PcmRender, EightBitsKeepTheirLength) {
    const WaveFormat format{8000, 1, 8};
    play(40'000, 0, 0, format);
    // The same request would shorten 16-bit sound, with five seconds waiting.
    EXPECT_EQ(play(1600, 1, 2, format), 1600);
}

TEST_F(PcmRender, ANewFormatTakesANewDevice) {
    play(1600);
    play(1600);
    play(3200, 0, 0, {16'000, 1, 16});
    EXPECT_EQ(device.opened, (std::vector<WaveFormat>{{8000, 1, 16}, {16'000, 1, 16}}));
    // 3200 bytes at 32000 a second. What the first device got no longer counts.
    EXPECT_EQ(render_.GetBufferedTime(), 100);
}

TEST_F(PcmRender, TellsWhatWaits) {
    EXPECT_EQ(render_.GetBufferedTime(), 0);
    for (int i = 0; i < 5; ++i) play(500'000);  // more than 32 bits once it is multiplied
    device.position = 500'000;
    // 2000000 bytes wait, at 16000 a second.
    EXPECT_EQ(render_.GetBufferedTime(), 125'000);
    // With 0 the waiting sound stays; only 1 drops it.
    EXPECT_EQ(render_.Reset(0), 1);
    EXPECT_EQ(render_.GetBufferedTime(), 125'000);
    EXPECT_EQ(render_.Reset(1), 1);
    EXPECT_EQ(render_.GetBufferedTime(), 0);
}

TEST_F(PcmRender, MissingAndLostDevices) {
    AudioDecodeOutput piece;
    piece.pcm = samples_.data();
    piece.length = 1600;
    piece.sampleRate = 8000;
    piece.channels = 1;
    piece.bits = 16;
    device.exists = false;
    EXPECT_EQ(render_.Render(piece), -1);
    EXPECT_EQ(render_.GetRenderError(), 1);
    device.exists = true;
    // A failed opening isn't final: the next piece tries again and clears the error.
    EXPECT_EQ(render_.Render(piece), 0);
    EXPECT_EQ(render_.GetRenderError(), 0);

    device.answer = WaveOut::Written::Full;
    EXPECT_EQ(render_.Render(piece), 0);
    // Only the 1600 bytes of the earlier piece wait. The one that met a full device was dropped
    // without an error.
    EXPECT_EQ(render_.GetBufferedTime(), 100);
    device.answer = WaveOut::Written::Lost;
    EXPECT_EQ(render_.Render(piece), -1);
    device.answer = WaveOut::Written::Yes;
    EXPECT_EQ(render_.Render(piece), 0);
    // The failed attempt isn't recorded, so these are the first device and the one opened after
    // the loss.
    EXPECT_EQ(device.opened.size(), 2u);
}

}  // namespace
