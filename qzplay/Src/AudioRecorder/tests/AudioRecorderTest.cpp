/*
 * Runs the recorder against a virtual microphone that is fed from a WAV file made with ffmpeg. The
 * fixture's callback collects the blocks under a mutex and wakes waitFor, which joins them into
 * one run of bytes; the tests compare its beginning with the file's samples, or with the A-law
 * codes worked out from them. The recorder is one object for the whole process, so the fixture
 * stops it and puts its factor back after each test.
 */
#include "qzplay/Src/AudioRecorder/AudioRecorder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <string>
#include <vector>

#include "codecs/audio/G711.h"
#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using qzplay::CAudioRecorder;

// A microphone that says a file of half a second, and what comes of it.
class AudioRecorder : public ::testing::Test {
protected:
    AudioRecorder() { Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None); }
    // Stop comes first: the callback holds a pointer to this fixture and uses members that die
    // right after this body.
    ~AudioRecorder() override {
        recorder.Stop();
        recorder.SetAudioRecScaling(1);
        unsetenv("VAULTINE_MICROPHONE");
    }
    void speak(int bits) {
        const auto path = folder / "said.wav";
        testkit::makeWithFfmpeg(
            "-f lavfi -i sine=frequency=440:sample_rate=8000:duration=0.5 -bitexact -c:a " +
                std::string(bits == 8 ? "pcm_u8" : "pcm_s16le"),
            path);
        setenv("VAULTINE_MICROPHONE", ("virtual:" + path.string()).c_str(), 1);
        said = testkit::readFile(path);
        // Cuts the WAV header off: the samples begin behind the word "data" and the four bytes of
        // its length. Half a second at 8000 Hz leaves 8000 bytes at 16 bits and 4000 at 8 bits.
        said.erase(said.begin(), std::ranges::search(said, std::string_view("data")).end() + 4);
    }
    int start(int bits, int length, int mode) {
        return recorder.Start(
            [](const unsigned char* data, int length, std::intptr_t user) {
                auto& self = *reinterpret_cast<AudioRecorder*>(user);
                const std::lock_guard lock(self.mutex);
                self.blocks.emplace_back(data, data + length);
                self.changed.notify_all();
            },
            bits, 8000, length, mode, reinterpret_cast<std::intptr_t>(this));
    }
    Bytes waitFor(std::size_t bytes) {
        std::unique_lock lock(mutex);
        const auto count = [this] {
            std::size_t count = 0;
            for (const Bytes& block : blocks) count += block.size();
            return count;
        };
        // Counts from the last time blocks was cleared. The minute only bounds a failing run.
        EXPECT_TRUE(changed.wait_for(lock, std::chrono::minutes(1), [&] { return count() >= bytes; }));
        Bytes all;
        for (const Bytes& block : blocks) all.insert(all.end(), block.begin(), block.end());
        return all;
    }

    CAudioRecorder& recorder = CAudioRecorder::GetInstance();
    const testkit::TempFolder folder;
    Bytes said;
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Bytes> blocks;
};

}  // namespace

TEST_F(AudioRecorder, HandsOverBlocksOfTheLengthAskedFor) {
    speak(16);
    ASSERT_EQ(start(16, 1000, 0), 1);
    Bytes heard = waitFor(said.size());
    recorder.Stop();
    // Read without the mutex, which is fine once Stop has returned and joined the thread.
    EXPECT_TRUE(std::ranges::all_of(blocks, [](const Bytes& block) { return block.size() == 1000; }));
    // More than the file's bytes may have come by now; what follows them isn't compared.
    heard.resize(said.size());
    EXPECT_EQ(heard, said);
}

TEST_F(AudioRecorder, EncodesForADevice) {
    for (const int bits : {16, 8}) {
        SCOPED_TRACE(bits);
        blocks.clear();
        speak(bits);
        recorder.SetAudioRecScaling(0.5);
        ASSERT_EQ(start(bits, 320, CAudioRecorder::ALaw), 1);
        const Bytes stream = waitFor(8000);
        recorder.Stop();
        Quzon::StreamParser::CQZAVStream analyser;
        const auto frames = parseInPieces(analyser, stream, 0);
        ASSERT_GT(frames.size(), 3u);
        Bytes codes, wanted(2000);
        for (const SeenFrame& frame : frames) {
            EXPECT_EQ(frame.info.encodeType, AudioCodec::G711a);
            EXPECT_EQ(frame.info.sampleRate, 8000);
            codes.insert(codes.end(), frame.payload.begin(), frame.payload.end());
        }
        Bytes halved;
        // 4000 bytes are 2000 samples of 16 bits, one for each of the 2000 codes wanted.
        for (std::size_t i = 0; halved.size() < 4000; ++i) {
            // At 8 bits the halving comes before the widening, as in the recorder, and drops the
            // fraction there: 131 gives 3 / 2 = 1 and then 256, not 384.
            const int sample = bits == 8 ? (said[i] - 128) / 2 * 256
                                         : static_cast<std::int16_t>(said[2 * i] | said[2 * i + 1] << 8) / 2;
            halved.insert(halved.end(),
                          {static_cast<std::uint8_t>(sample), static_cast<std::uint8_t>(sample >> 8)});
        }
        int length = 0;
        codecs::encodeALaw(halved.data(), wanted.data(), 4000, &length);
        ASSERT_GE(codes.size(), wanted.size());
        codes.resize(wanted.size());
        EXPECT_EQ(codes, wanted);
    }
}

TEST_F(AudioRecorder, ASecondStartChangesNothing) {
    speak(16);
    ASSERT_EQ(start(16, 640, 0), 1);
    // Another format, length and mode, so that a recording taken over by this call would show in
    // the bytes below.
    EXPECT_EQ(start(8, 320, 1), 0);
    EXPECT_EQ(qzplay::CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_CAPTURE_START);
    Bytes heard = waitFor(said.size());
    heard.resize(said.size());
    EXPECT_EQ(heard, said);
    recorder.Stop();
    // The recorder is free again here, so the 0 comes from the device that can't be opened.
    setenv("VAULTINE_MICROPHONE", "virtual:/nowhere.wav", 1);
    EXPECT_EQ(start(16, 320, 0), 0);
}

TEST_F(AudioRecorder, StopsFromItsOwnCallback) {
    speak(16);
    // Static because a lambda passed as a plain function pointer can't capture, and because the
    // detached thread may still touch it after the wait has ended.
    static std::atomic<int> calls;
    calls = 0;
    ASSERT_EQ(recorder.Start(
                  [](const unsigned char*, int, std::intptr_t) {
                      CAudioRecorder::GetInstance().Stop();
                      ++calls;
                      calls.notify_all();
                  },
                  16, 8000, 320, 0, 0),
              1);
    // The count rises after Stop has returned inside the callback. The recorder has therefore let
    // go of its thread when the wait ends, and the next start finds it free.
    calls.wait(0);
    EXPECT_EQ(calls, 1);
    ASSERT_EQ(start(16, 320, 0), 1) << "at once";
    waitFor(320);
}
