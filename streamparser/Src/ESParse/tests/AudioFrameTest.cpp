/*
 * Checks the helpers that measure, count, build and find audio frames. The AAC cases use a
 * recorded clip, the MPEG ones frames made here, in which just the four header bytes matter.
 * Expected values follow from sample rates and byte counts, and truncated or altered input must be
 * refused in a defined way.
 */
#include "streamparser/Src/ESParse/AudioFrame.h"

#include <gtest/gtest.h>

#include <vector>

#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using Data = std::vector<std::uint8_t>;

// MPEG-1 Layer II at 48,000 Hz and 192 kbit/s: 576 bytes and 24 ms a frame.
Data mpegFrames(int count) {
    Data data(static_cast<std::size_t>(576 * count));
    for (std::size_t at = 0; at < data.size(); at += 576) {
        const std::uint8_t header[] = {0xFF, 0xFD, 0xA4, 0x00};
        std::copy(std::begin(header), std::end(header), data.begin() + static_cast<std::ptrdiff_t>(at));
    }
    return data;
}

// The frame points into payload and doesn't own it, so payload must outlive the frame.
SP_FRAME_INFO sound(int encodeType, int sampleRate, const Data& payload) {
    SP_FRAME_INFO frame;
    frame.encodeType = encodeType;
    frame.sampleRate = sampleRate;
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    return frame;
}

}  // namespace

TEST(AudioFrame, TellsThePlayTimeOfAPayload) {
    const Data aac = testkit::readFile(testkit::clip("tone.aac"));
    struct Case {
        const char* name;
        int encodeType, sampleRate;
        Data payload;
        double ms;
    };
    // Three MPEG frames last 3 * 24 ms. A-law has one byte a sample, so 320 bytes at 8000 Hz last
    // 40 ms; PCM has two, so they last 20.
    for (const Case& c : {Case{"three MPEG frames", AudioCodec::MP2, 48000, mpegFrames(3), 72},
                          Case{"no sample rate", AudioCodec::MP2, 0, mpegFrames(3), 0},
                          Case{"A-law", AudioCodec::G711a, 8000, Data(320), 40},
                          Case{"PCM", AudioCodec::PCM16Other, 8000, Data(320), 20},
                          Case{"unknown", AudioCodec::G729, 8000, Data(320), 0}}) {
        SCOPED_TRACE(c.name);
        EXPECT_DOUBLE_EQ(AudioFrameDurationMs(sound(c.encodeType, c.sampleRate, c.payload)), c.ms);
    }
    // An AAC frame holds 1024 samples, 21.3 ms at 48,000 Hz, so the tolerance is a little over two
    // frames.
    EXPECT_NEAR(AudioFrameDurationMs(sound(AudioCodec::AAC, 48000, aac)), 4000, 50);
}

TEST(AudioFrame, CountsAdtsFramesThatFollowOneAnother) {
    const Data clip = testkit::readFile(testkit::clip("tone.aac"));
    const int all = CountAdtsFrames(clip);
    EXPECT_GT(all, 180);
    // Just the first header is changed, yet the count must be 0: frames behind a refused header
    // don't count.
    for (const std::uint8_t other : {0xF9, 0xF0}) {  // MPEG-2, with a checksum
        Data changed = clip;
        changed[1] = other;
        EXPECT_EQ(CountAdtsFrames(changed), 0);
    }
    // The comparison counts as 0 or 1: from 7 bytes on, the header is whole and its frame counts,
    // though the rest is cut off.
    for (std::size_t length = 0; length < 10; ++length)
        EXPECT_EQ(CountAdtsFrames(Data(clip.begin(), clip.begin() + static_cast<std::ptrdiff_t>(length))),
                  length >= 7);
}

TEST(AudioFrame, BuildsTheHeaderThatAnEncoderWrites) {
    const Data clip = testkit::readFile(testkit::clip("tone.aac"));
    SP_FRAME_INFO frame;
    ASSERT_EQ(ParseAdtsHeader(clip, frame), 0);
    EXPECT_EQ(frame.sampleRate, 48000);
    EXPECT_EQ(frame.channels, 1);
    // The length has 13 bits across three bytes and includes the header, which is therefore taken
    // off below.
    const std::size_t length = std::size_t{clip[3] & 3u} << 11 | std::size_t{clip[4]} << 3 | clip[5] >> 5;
    std::array<std::uint8_t, kAdtsHeaderSize> header;
    const Data config{0x11, 0x88};  // AAC LC, 48,000 Hz, one channel
    ASSERT_EQ(BuildAdtsHeader(config, length - kAdtsHeaderSize, header), 0);
    EXPECT_TRUE(std::equal(header.begin(), header.end(), clip.begin()));
    EXPECT_EQ(BuildAdtsHeader(Data{0x11}, 100, header), -1);
    // 8191 is the most that 13 bits hold.
    EXPECT_EQ(BuildAdtsHeader(config, 8192, header), -1);
}

TEST(AudioFrame, FindsMpegFrames) {
    Data data{0xFF, 0xE1, 0x00};  // no header: reserved values
    const Data frames = mpegFrames(2);
    data.insert(data.end(), frames.begin(), frames.end());
    MpegAudioInfo info;
    // The result is the offset behind the frame: 3 bytes passed over and 576 of the frame.
    EXPECT_EQ(ParseMpegAudioHeader(data, info), 3u + 576);
    EXPECT_EQ(info.frame.data(), data.data() + 3);
    EXPECT_EQ(info.sampleRate, 48000);
    EXPECT_EQ(info.bitRate, 192000);
    EXPECT_EQ(info.channels, 2);
    EXPECT_DOUBLE_EQ(info.durationMs, 24);
    // The header is there, but just 497 of the 576 bytes. All input then counts as used up, and
    // the error tells that no frame was found.
    const Bytes cut = Bytes(data).first(500);
    EXPECT_EQ(ParseMpegAudioHeader(cut, info), cut.size());
    EXPECT_EQ(info.error, -1);
}
