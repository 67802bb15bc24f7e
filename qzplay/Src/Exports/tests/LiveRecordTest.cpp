// Recordings of live streams, whatever play does meanwhile.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <span>
#include <string>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testkit::waitFor;

constexpr int kPrepared = -1;  // in place of a type: a recording that begins before its start

// Each test runs once per recording type: it pushes a clip into the stream on kPort and then reads
// the recording back through kReader.
class LiveRecord : public testing::TestWithParam<int> {
protected:
    static constexpr int kPort = 3, kReader = 4;

    // 100 pictures with sound, a key frame each second. They come as a camera sends them: frame by frame.
    static std::vector<Bytes> camera() {
        namespace Qzav = Quzon::Qzav;
        const Bytes all = testkit::readFile(testkit::clip("plain.zav"));
        std::vector<Bytes> frames;
        // Each frame tells its whole length, counted from its own start, so adding it leads to the
        // next one.
        for (std::size_t at = 0; at < all.size();) {
            const auto length = Quzon::Infra::getLe<std::uint32_t>(&all[at + Qzav::At::TotalLength]);
            frames.emplace_back(&all[at], &all[at] + length);
            at += length;
        }
        return frames;
    }
    static int push(const Bytes& frame) {
        return VEXO_InputData(kPort, frame.data(), static_cast<int>(frame.size()));
    }

    void SetUp() override {
        ::setenv("VAULTINE_SOUND", "virtual", 1);
        ASSERT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 0), 1);
    }
    void TearDown() override { VEXO_CloseStream(kPort); }

    // Gives 1 when recording has begun, for either kind. The prepared one takes two calls, and the
    // second isn't made if the first fails.
    int start() const {
        if (GetParam() != kPrepared) return VEXO_StartDataRecord(kPort, path_.c_str(), GetParam());
        return VEXO_SetupPrepareTime(kPort, 10, folder_.path().c_str()) &&
               VEXO_StartPrepareRecord(kPort, path_.c_str());
    }
    static int stop() {
        return GetParam() == kPrepared ? VEXO_StopPrepareRecord(kPort) : VEXO_StopDataRecord(kPort);
    }

    // The time stamps of its pictures.
    std::vector<int> recorded() const {
        // The recording of this type is found under a numbered name: live.zav becomes live_1.zav.
        const std::string path = GetParam() == VEXO_RECORD_FRAMES ? (folder_ / "live_1.zav").string() : path_;
        struct Heard {
            std::vector<int> stamps;
            // Polled while callbacks fill stamps, which has no guard of its own and is read after
            // the port is closed.
            std::atomic<bool> hasEnded = false;
        } heard;
        EXPECT_EQ(VEXO_OpenFile(kReader, path.c_str()), 1);
        VEXO_SetDemuxCallBack(
            kReader,
            [](int, const unsigned char*, int, VEXO_DEMUX_INFO* info, const VEXO_DEMUX_INFO_EX*,
               intptr_t user) {
                if (info->type == 1) reinterpret_cast<Heard*>(user)->stamps.push_back(info->timeStamp);
                info->drop = 1;
            },
            reinterpret_cast<intptr_t>(&heard));
        VEXO_SetFileEndCallBack(
            kReader, [](int, intptr_t user) { reinterpret_cast<Heard*>(user)->hasEnded = true; },
            reinterpret_cast<intptr_t>(&heard));
        EXPECT_EQ(VEXO_Play(kReader, 0), 1);
        EXPECT_TRUE(waitFor([&] { return heard.hasEnded.load(); }));
        // Before heard goes out of scope, as the callbacks hold its address.
        VEXO_CloseFile(kReader);
        return heard.stamps;
    }
    // A picture each 40 ms, 25 a second: from picture 75 on these are 3000, 3040 and so on to
    // 3960, 25 stamps.
    static std::vector<int> stampsFrom(int picture) {
        std::vector<int> stamps;
        for (; picture < 100; ++picture) stamps.push_back(picture * 40);
        return stamps;
    }

    // Declared before path_, which is built from it.
    testkit::TempFolder folder_;
    const std::string path_ = (folder_ / "live.zav").string();
};

TEST_P(LiveRecord, GoesOnThroughAPause) {
    ASSERT_EQ(start(), 1);
    ASSERT_EQ(VEXO_Play(kPort, static_cast<uintptr_t>(-1)), 1);
    ASSERT_EQ(VEXO_Pause(kPort, 1), 1);
    // Play stands still and takes nothing away, yet with a recording under way each push has to be
    // accepted.
    for (const Bytes& frame : camera()) ASSERT_EQ(push(frame), 1) << VEXO_GetLastErrorEx();
    EXPECT_EQ(stop(), 1) << VEXO_GetLastErrorEx();
    EXPECT_EQ(recorded(), stampsFrom(0));
}

TEST_P(LiveRecord, BeginsInAPause) {
    ASSERT_EQ(VEXO_Play(kPort, static_cast<uintptr_t>(-1)), 1);
    const auto frames = camera();
    const auto lost = frames.begin() + 130, begin = lost + 1;
    push(frames.front());
    // The port has taken the first frame before it is paused; what follows has to wait in the
    // buffer.
    ASSERT_TRUE(waitFor([&] { return VEXO_GetSourceBufferRemain(kPort) == 0; }));
    ASSERT_EQ(VEXO_Pause(kPort, 1), 1);
    // Nobody records yet: what is too much is refused.
    for (const Bytes& frame : std::span(frames.begin() + 1, lost)) push(frame);
    // Tried again until it is refused, which shows that the buffer is full when the recording
    // starts.
    ASSERT_TRUE(waitFor([&] { return push(*lost) == 0; }));
    ASSERT_EQ(start(), 1);
    for (const Bytes& frame : std::span(begin, frames.end())) ASSERT_EQ(push(frame), 1);
    EXPECT_EQ(stop(), 1) << VEXO_GetLastErrorEx();
    const auto stamps = recorded();
    // Key frames stand at 0, 25, 50 and 75. The recording has to hold everything from 75 on; what
    // it has of earlier pictures is left open, so the two are compared from the last stamp
    // backwards.
    const auto wanted = stampsFrom(75);
    ASSERT_GE(stamps.size(), wanted.size());
    EXPECT_TRUE(std::equal(wanted.rbegin(), wanted.rend(), stamps.rbegin()));
    // However early it begins, it has no gap and no picture twice.
    for (std::size_t i = 1; i < stamps.size(); ++i) EXPECT_EQ(stamps[i] - stamps[i - 1], 40);
}

INSTANTIATE_TEST_SUITE_P(Types, LiveRecord,
                         testing::Values(VEXO_RECORD_STREAM, VEXO_RECORD_FRAMES, VEXO_RECORD_ZAV,
                                         VEXO_RECORD_ZAV_MPEG4, kPrepared));

}  // namespace
