/*
 * Drives the parser through its C functions with streams built in memory, and checks result codes,
 * frame numbers and payloads. The helper's frames repeat their number in each payload byte, so a
 * frame that comes out can be checked without the stream at hand. Tests hold a parser in a small
 * owner object, feed it, and drain it until a call returns something other than Ok. Handles come
 * from a limited supply that the whole process shares, so one that a test leaves open is missing
 * where they are counted.
 */
#include "streamparser/Src/ParserMethod/StreamParser.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/Testkit.h"

using Stream = std::vector<std::uint8_t>;
namespace Result = ParserResult;

namespace {

// Fills the payload with the low byte of the number: frame 300 carries bytes of 44, as 300 - 256 =
// 44.
Stream frame(std::uint32_t number, std::size_t payload = 100) {
    return QzavBuilder{.number = number, .payload = Stream(payload, static_cast<std::uint8_t>(number))}
        .bytes();
}
Stream frames(std::uint32_t count) {
    Stream all;
    for (std::uint32_t i = 1; i <= count; ++i) {
        const Stream one = frame(i);
        all.insert(all.end(), one.begin(), one.end());
    }
    return all;
}

// Owns one parser from creation to the end of the scope. A copy would destroy the same handle a
// second time, so pass it by reference.
struct StreamHandle {
    int handle = SP_CreateStreamParser(1 << 20);
    ~StreamHandle() { SP_Destroy(handle); }
    int input(const Stream& bytes) const {
        return SP_InputData(handle, bytes.data(), static_cast<int>(bytes.size()));
    }
    // The numbers of all frames that are ready, each checked against its payload.
    std::vector<int> numbers() const {
        // Draining takes the frames out of the parser, so a second call gives only what became
        // ready since.
        std::vector<int> list;
        SP_FRAME_INFO info;
        while (SP_GetOneFrame(handle, &info) == Result::Ok) {
            list.push_back(info.number);
            for (int i = 0; i < info.payloadLength; ++i) EXPECT_EQ(info.payload[i], info.number & 0xFF);
        }
        return list;
    }
};

}  // namespace

TEST(StreamParser, KnowsItsHandles) {
    const StreamHandle stream;
    ASSERT_GT(stream.handle, 0);
    const Stream data = frame(1);
    SP_FRAME_INFO info;
    unsigned type = 7;
    // Zero is what a failed creation returns, so it must be refused like any other wrong number.
    for (const int wrong : {0, -1, 4095, 4096, INT32_MIN}) {
        // The handle is looked at before the data: null and a length of 0 would otherwise give
        // BadArgument.
        EXPECT_EQ(SP_InputData(wrong, nullptr, 0), Result::NoHandle);
        EXPECT_EQ(SP_GetOneFrame(wrong, &info), Result::NoHandle);
        EXPECT_EQ(SP_GetStreamType(wrong, &type), Result::NoHandle);
        // The type is written even when the call fails. Only the first pass shows it, where 7
        // turns into 0.
        EXPECT_EQ(type, 0u);
        EXPECT_EQ(SP_Destroy(wrong), Result::NoHandle);
    }
    EXPECT_EQ(SP_GetOneFrame(stream.handle, &info), Result::Empty);
    EXPECT_EQ(SP_InputData(stream.handle, nullptr, 5), Result::BadArgument);
    EXPECT_EQ(SP_InputData(stream.handle, data.data(), 0), Result::BadArgument);
    // Here the order is the other way round: the null pointer is reported although the handle is
    // wrong, too.
    EXPECT_EQ(SP_GetStreamType(-1, nullptr), Result::BadArgument);
    EXPECT_EQ(SP_FlushBuffer(stream.handle), Result::Undetected);
    EXPECT_EQ(SP_SetParam(stream.handle, 4, data.data(), 3), Result::BadArgument);
    // The three bytes that parameter 4 refuses are accepted for 99, so a parameter nobody knows is
    // no error.
    EXPECT_EQ(SP_SetParam(stream.handle, 99, data.data(), 3), Result::Ok);
    EXPECT_EQ(SP_Destroy(stream.handle), Result::Ok);
    // The destructor destroys this handle once more after the test, which must be just as
    // harmless.
    EXPECT_EQ(SP_Destroy(stream.handle), Result::NoHandle);
}

TEST(StreamParser, HandsOutEveryFrameWhateverTheCallerDoes) {
    const Stream data = frames(40);
    std::vector<int> all(40);
    std::iota(all.begin(), all.end(), 1);
    // 40 frames of 132 bytes are 5280 bytes: pieces of 7 leave a last one of 2, pieces of 500 one
    // of 280.
    for (const std::size_t piece : {data.size(), std::size_t{1}, std::size_t{7}, std::size_t{500}}) {
        for (const bool drains : {true, false}) {
            const StreamHandle stream;
            std::vector<int> got;
            for (std::size_t at = 0; at < data.size(); at += piece) {
                const auto length = static_cast<int>(std::min(piece, data.size() - at));
                SP_InputData(stream.handle, &data[at], length);
                // Without draining, all 40 frames have to wait in the parser until the loop is
                // over.
                if (drains) std::ranges::copy(stream.numbers(), std::back_inserter(got));
            }
            SP_FlushBuffer(stream.handle);
            std::ranges::copy(stream.numbers(), std::back_inserter(got));
            EXPECT_EQ(got, all) << "pieces of " << piece << (drains ? "" : ", taken at the end");
        }
    }
}

// Also behind zeros that stand for what a disk couldn't give, however many there are.
TEST(StreamParser, FindsTheFormatBehindJunk) {
    for (const auto& [junk, pieces, told] : {std::tuple{'j', 10, 300u}, {'\0', 40, 301u}}) {
        const StreamHandle stream;
        unsigned type = 0;
        // Five megabytes a piece, so 50 MB of letters and 200 MB of zeros go in before the first
        // frame.
        const Stream piece(5 << 20, static_cast<std::uint8_t>(junk));
        for (int i = 0; i < pieces; ++i) ASSERT_EQ(stream.input(piece), Result::Undetected) << i;
        // An unknown format is no failure: the call returns Ok and the type stays 0.
        EXPECT_EQ(SP_GetStreamType(stream.handle, &type), Result::Ok);
        EXPECT_EQ(type, 0u);
        const Stream cut = frame(1);
        // The tail of a frame whose header is gone. It must neither come out as a frame nor spoil
        // the detection.
        stream.input({cut.begin() + 50, cut.end()});
        stream.input(frames(300));
        SP_FlushBuffer(stream.handle);
        EXPECT_EQ(stream.numbers().size(), told);  // zeros have a notice of their own
        SP_GetStreamType(stream.handle, &type);
        EXPECT_EQ(type, unsigned{StreamType::QZAV});
    }
}

TEST(StreamParser, RefusesInputThatNobodyTakes) {
    const StreamHandle stream;
    // Each frame has 8 MB of payload, so the limit must show before 20 of them, or 160 MB, are
    // waiting.
    const Stream large = frame(1, 8 << 20);
    int fed = 0;
    while (stream.input(large) == Result::Ok) ASSERT_LT(++fed, 20);
    EXPECT_EQ(stream.input(large), Result::BufferFull);
    // Input that was refused leaves nothing behind: exactly the accepted frames come out, and
    // draining them makes room again.
    EXPECT_EQ(stream.numbers().size(), static_cast<std::size_t>(fed));
    EXPECT_EQ(stream.input(large), Result::Ok);

    // Empty frames take room, too: that of their records.
    const StreamHandle idle;
    Stream small;
    // At about 32 bytes each, 10,000 empty frames are some 320 KB. Even 19 rounds stay below one
    // large frame from above, so counting stream bytes alone would not stop this loop.
    for (int i = 0; i < 10'000; ++i) std::ranges::copy(frame(1, 0), std::back_inserter(small));
    for (fed = 0; idle.input(small) == Result::Ok;) ASSERT_LT(++fed, 20);
}

TEST(StreamParser, ClearsAndGoesOn) {
    const StreamHandle stream;
    const Stream data = frames(3);
    stream.input({data.begin(), data.end() - 10});
    const std::uint8_t* rest = nullptr;
    int length = 0;
    EXPECT_EQ(SP_GetRemainData(stream.handle, &rest, &length), Result::Ok);
    // A frame is 132 bytes, 100 of them payload. Two are complete, and the third lacks its last
    // 10: 132 - 10 = 122.
    EXPECT_EQ(length, 122);
    EXPECT_EQ(SP_ClearBuffer(stream.handle), Result::Ok);
    // Clearing drops the two finished frames as well as the unfinished third.
    EXPECT_TRUE(stream.numbers().empty());
    stream.input(frame(9));  // no gap is reported: the stream was left
    EXPECT_EQ(stream.numbers(), std::vector{9});
}

TEST(StreamParser, KeepsKeysForTheDataToCome) {
    const StreamHandle stream;
    const Stream key(16, 3);
    {
        // This copy is gone before any data arrives, so the parser has to keep the key's bytes,
        // not the pointer.
        const Stream gone = key;
        EXPECT_EQ(SP_StreamEncryptKey(stream.handle, KeyType::Aes, gone.data(), 16), Result::Ok);
    }
    EXPECT_EQ(SP_StreamEncryptKey(stream.handle, 2, key.data(), 16), Result::BadArgument);
    EXPECT_EQ(SP_StreamEncryptKey(stream.handle, KeyType::Aes, nullptr, 16), Result::BadArgument);
    EXPECT_EQ(SP_StreamEncryptKey(stream.handle, KeyType::Caller, key.data(), 16), Result::BadArgument);
    // The three refused calls came after the good one, so this also shows that they leave the
    // stored key alone. The payload is two AES blocks of 16 bytes.
    stream.input(QzavBuilder{.extension = {0x89, 0, 0, 0}, .payload = Stream(32)}.bytes());
    SP_FRAME_INFO info;
    EXPECT_EQ(SP_GetOneFrame(stream.handle, &info), Result::Ok);
    EXPECT_TRUE(info.encryption.decrypted);
}

TEST(StreamParser, HasFourThousandAndNinetyFiveHandles) {
    // Creation returns 0 when no handle is left, which ends the loop. The count holds only if no
    // other test still has one open.
    std::vector<int> handles;
    while (const int handle = SP_CreateStreamParser(0)) handles.push_back(handle);
    EXPECT_EQ(handles.size(), 4095u);
    for (const int handle : handles) EXPECT_EQ(SP_Destroy(handle), Result::Ok);
}

// Threads create, feed, read and destroy the same few handles; each call must either work or say that the
// handle is gone.
TEST(StreamParser, EightThreadsShareHandles) {
    const Stream data = frames(20);
    // Zero means an empty place. Threads use it like any handle and just get an error.
    std::array<std::atomic<int>, 4> handles{};
    std::atomic<int> taken = 0;
    const auto work = [&](unsigned seed) {
        // A seed of its own gives each thread a repeatable sequence of steps, though not a
        // repeatable interleaving.
        std::minstd_rand random(seed);
        SP_FRAME_INFO info;
        const std::uint8_t* rest = nullptr;
        for (int i = 0; i < 2000; ++i) {
            std::atomic<int>& place = handles[random() % handles.size()];
            // Read once, so that one step works on one number. Another thread may destroy it at
            // any moment after this.
            const int handle = place;
            switch (random() % 8) {
                case 0:
                    // The exchange gives the old handle to one thread alone, so two that replace
                    // it at once don't both destroy it.
                    if (const int old = place.exchange(SP_CreateStreamParser(0))) SP_Destroy(old);
                    break;
                case 1:
                    // The number stays in its place, so other threads go on calling with a handle
                    // that is gone.
                    if (random() % 4 == 0) SP_Destroy(handle);
                    break;
                case 2:
                    SP_ClearBuffer(handle);
                    break;
                case 3: {
                    int length = 0;
                    // The pointer is not followed, because another thread may clear or destroy the
                    // parser right after the call.
                    SP_GetRemainData(handle, &rest, &length);
                    SP_FlushBuffer(handle);
                    break;
                }
                case 4:
                case 5:
                    while (SP_GetOneFrame(handle, &info) == Result::Ok) ++taken;
                    break;
                default: {
                    // Starts anywhere, mostly inside a frame. The offset is below the size, so the
                    // length is at least 1.
                    const std::size_t at = random() % data.size();
                    SP_InputData(handle, &data[at], static_cast<int>(data.size() - at));
                }
            }
        }
    };
    {
        // The threads are joined where this scope ends. Only then may the remaining handles be
        // destroyed below.
        std::vector<std::jthread> threads;
        for (unsigned i = 1; i <= 8; ++i) threads.emplace_back(work, i);
    }
    for (const int handle : handles) SP_Destroy(handle);
    EXPECT_GT(taken, 0);
}

// A program may end while ports play: their threads go on to the very end.
TEST(StreamParser, WorksUntilTheProcessHasEnded) {
    const Stream data = frames(20);
    const auto end = [&data] {
        // Static, because the detached threads still count while the process is ending. It counts
        // rounds of feeding and draining, not frames.
        static std::atomic<int> taken = 0;
        for (int i = 0; i < 4; ++i)
            std::thread([&data] {
                const StreamHandle stream;
                for (;; ++taken) {
                    stream.input(data);
                    stream.numbers();
                }
            }).detach();
        while (taken < 10) std::this_thread::yield();
        testkit::endProcess();
    };
    // The statement runs in a child process, so its endless threads and their handles don't reach
    // the other tests.
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}
