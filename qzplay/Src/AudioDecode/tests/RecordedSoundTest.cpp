// Records with sound alone, played through the exported functions.

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "qzplay/Src/AudioDecode/AudioDecode.h"
#include "qzplay/include/vexo.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

struct Codec {
    const char* name;
    int type;
    int sampleRate;
    std::uint8_t first;  // byte of each frame; the rest is noise
    std::size_t size;
};

// The seed is the same in each call, so record and decodeAlone work on identical payloads. The
// first byte is put in last, over the noise.
std::vector<Bytes> framesOf(const Codec& codec) {
    std::vector<Bytes> frames(30, Bytes(codec.size));
    std::mt19937 random(1);
    for (Bytes& frame : frames) {
        for (std::uint8_t& byte : frame) byte = static_cast<std::uint8_t>(random());
        frame[0] = codec.first;
    }
    return frames;
}

// Muxes the frames into a file held in memory: the callback appends each piece of output to it.
// The header has to come before the frames and the tailer after them, and the bytes are complete
// only then.
Bytes record(const Codec& codec) {
    Bytes file;
    SGCallbacks callbacks;
    callbacks.user = &file;
    // It captures nothing and reaches the file through the user pointer, as a plain function
    // would.
    callbacks.output = [](SGOutputInfo* output, void* user) {
        auto& bytes = *static_cast<Bytes*>(user);
        bytes.insert(bytes.end(), output->data, output->data + output->length);
    };
    const SGHandle muxer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    SG_CreateHeader(muxer, nullptr);
    std::uint32_t time = 0;
    for (const Bytes& payload : framesOf(codec)) {
        SGFrameInfo frame;
        frame.type = FrameType::Audio;
        frame.encodeType = codec.type;
        frame.payload = payload.data();
        frame.payloadLength = static_cast<int>(payload.size());
        frame.sampleRate = codec.sampleRate;
        frame.channels = 1;
        // The clock moves on before it is used: the 30 frames are stamped 20, 40 and so on to 600.
        frame.timeStamp = time += 20;
        EXPECT_EQ(SG_InputFrame(muxer, &frame), SGResult::Ok);
    }
    SG_CreateTailer(muxer);
    SG_DestroyHandle(muxer);
    return file;
}

// Gives the expected sound: the same payloads, without container or player. The samples are copied
// after each frame because the next Decode writes over them.
Bytes decodeAlone(const Codec& codec) {
    qzplay::CAudioDecode decode;
    Bytes samples;
    for (const Bytes& payload : framesOf(codec)) {
        SP_FRAME_INFO frame;
        frame.type = FrameType::Audio;
        frame.encodeType = codec.type;
        frame.payload = payload.data();
        frame.payloadLength = static_cast<int>(payload.size());
        frame.sampleRate = codec.sampleRate;
        qzplay::AudioDecodeOutput out;
        EXPECT_EQ(decode.Decode(frame, out), 0);
        samples.insert(samples.end(), out.pcm, out.pcm + out.length);
    }
    return samples;
}

TEST(RecordedSound, IsHeardAsItsCodecDecodesIt) {
    using namespace std::chrono_literals;
    ::setenv("VAULTINE_SOUND", "virtual", 1);
    const testkit::TempFolder folder;
    for (const Codec& codec :
         {Codec{"AMR", AudioCodec::AMR, 8000, 0x3C, 32}, Codec{"G.729", AudioCodec::G729, 8000, 0, 10},
          Codec{"G.723.1", AudioCodec::G723_1, 8000, 0, 24},
          Codec{"G.722.1", AudioCodec::G722_1, 16000, 0, 80}}) {
        SCOPED_TRACE(codec.name);
        testkit::writeFile(folder / "sound.zav", record(codec));
        const Bytes wanted = decodeAlone(codec);
        // Filled by the callback while this thread looks at its size, hence the mutex.
        struct Heard {
            std::mutex mutex;
            Bytes samples;
        } heard;
        const auto hear = [](int, const unsigned char* pcm, int size, int, int, intptr_t user) {
            auto& [mutex, samples] = *reinterpret_cast<Heard*>(user);
            const std::lock_guard lock(mutex);
            samples.insert(samples.end(), pcm, pcm + size);
        };
        ASSERT_EQ(VEXO_OpenFile(1, (folder / "sound.zav").c_str()), 1);
        // Set before playing starts, so that the first samples aren't missed.
        VEXO_SetAudioCallBack(1, hear, reinterpret_cast<intptr_t>(&heard));
        ASSERT_EQ(VEXO_PlaySound(1), 1);
        ASSERT_EQ(VEXO_Play(1, static_cast<uintptr_t>(-1)), 1);
        // Waits at most 6000 times 10 ms, a minute, and goes on as soon as enough has been heard.
        // Samples beyond the wanted ones would still fail the comparison.
        for (int i = 0; i < 6000; ++i) {
            std::this_thread::sleep_for(10ms);
            const std::lock_guard lock(heard.mutex);
            if (heard.samples.size() >= wanted.size()) break;
        }
        // Closed before the comparison, which reads the samples without the lock, and before heard
        // goes out of scope.
        EXPECT_EQ(VEXO_CloseFile(1), 1);
        // Compared by hand so that a failure prints two sizes and not thousands of bytes.
        EXPECT_TRUE(heard.samples == wanted) << heard.samples.size() << " bytes of " << wanted.size();
    }
}

}  // namespace
