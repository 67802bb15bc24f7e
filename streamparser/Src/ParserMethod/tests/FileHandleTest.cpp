/*
 * Tests how a file handle indexes a record on a thread of its own and gives frames back by their
 * index. The records come from record(), which makes the payload depend on the frame number, so
 * that a frame read back can be checked against its index. The FileHandle helper writes such a
 * record to a temporary folder, passes itself to the parser as user pointer and keeps in atomics
 * what the callbacks say. A test starts the handle, lets frames arrive and takes the call without
 * a frame as the end; the statistics are read only after it.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/Testkit.h"

using Stream = std::vector<std::uint8_t>;
namespace Result = ParserResult;

namespace {

// Each payload repeats the low byte of its frame number, so frame 300 is filled with 300 - 256 =
// 44.
Stream record(std::uint32_t frames, std::size_t payload) {
    Stream all;
    for (std::uint32_t i = 0; i < frames; ++i) {
        const Stream one = QzavBuilder{.number = i,
                                       .extension = {0x81, 0, 2, 25},  // H.264
                                       .payload = Stream(payload, static_cast<std::uint8_t>(i))}
                               .bytes();
        all.insert(all.end(), one.begin(), one.end());
    }
    return all;
}

// A file handle with what its callbacks were told. `during` runs inside the frame callback.
struct FileHandle {
    explicit FileHandle(const Stream& bytes) {
        testkit::writeFile(folder / "record", bytes);
        handle = SP_CreateFileHandle(0, (folder / "record").c_str());
    }
    // Runs before any member goes, so the callbacks lose their handle while the object and the
    // folder still exist. Some tests have destroyed the handle by then, so the answer is ignored.
    ~FileHandle() { SP_Destroy(handle); }

    // The callbacks get this object's address, so it must stay where it is until they have ended.
    int start() { return SP_FileParser(handle, OnFrame, OnIndexed, this); }
    // Returns only after the call without a frame. A test that stops the handle early must not
    // wait here.
    void waitForEnd() const { ended.wait(false); }

    static int OnFrame(SP_FRAME_INFO* frame, const SP_INDEX_INFO* index, int percent, void* user) {
        FileHandle& self = *static_cast<FileHandle*>(user);
        if (frame) {
            EXPECT_EQ(frame->number, index->entry);
            EXPECT_LT(percent, 100);
            const int answer = self.during ? self.during(*index) : 0;
            ++self.indexed;  // the last touch: the test may end now
            return answer;
        }
        EXPECT_EQ(index, nullptr);
        EXPECT_EQ(percent, 100);
        self.ended = true;
        self.ended.notify_all();
        return 0;
    }
    // The tests read these two after `ended`, so they count on this call coming before the one
    // without a frame.
    static int OnIndexed(const SP_FILE_STATISTICS* statistics, void* user) {
        static_cast<FileHandle*>(user)->frames = statistics->frames;
        static_cast<FileHandle*>(user)->hasHoles = statistics->hasHoles;
        return 0;
    }

    testkit::TempFolder folder;
    int handle = 0;
    std::function<int(const SP_INDEX_INFO&)> during;
    std::atomic<int> indexed = 0;
    std::atomic<std::uint32_t> frames = 0;
    std::atomic<bool> hasHoles = false;
    std::atomic<bool> ended = false;
};

void expectFrame(int handle, int index) {
    SP_FRAME_INFO frame;
    ASSERT_EQ(SP_GetFrameByIndex(handle, index, &frame), Result::Ok) << index;
    EXPECT_EQ(frame.number, index);
    // The last byte shows that the payload is right up to its end: for index 1500 it is 1500 &
    // 0xFF = 220.
    EXPECT_EQ(frame.payload[frame.payloadLength - 1], index & 0xFF);
}

}  // namespace

TEST(FileHandle, ReadsFramesWhileTheIndexGrows) {
    FileHandle file(record(3000, 1000));
    ASSERT_GT(file.handle, 0);
    SP_FRAME_INFO frame;
    EXPECT_EQ(SP_GetFrameByIndex(file.handle, 0, &frame), Result::BadArgument);  // nothing indexes yet
    // Even from the callback, whose negative answer doesn't end the index.
    file.during = [&file](const SP_INDEX_INFO& index) {
        SP_FRAME_INFO earlier;
        // Half the entry is never ahead of the index. Entry 0 asks for itself, so a frame must be
        // readable as soon as its callback runs.
        EXPECT_EQ(SP_GetFrameByIndex(file.handle, static_cast<int>(index.entry / 2), &earlier), Result::Ok);
        return -1;
    };
    ASSERT_EQ(file.start(), Result::Ok);
    // One handle takes one start; the second is refused and must not disturb the first.
    EXPECT_EQ(file.start(), Result::ThreadFailed);
    // Reads race with the index on purpose. A count of 0 is skipped, as there is no frame yet;
    // otherwise count - 1 was announced already and must be readable.
    while (!file.ended)
        if (const int count = file.indexed) {
            const int result = SP_GetFrameByIndex(file.handle, count - 1, &frame);
            ASSERT_EQ(result, Result::Ok);
            ASSERT_EQ(frame.number, count - 1);
        }
    EXPECT_EQ(file.indexed, 3000);
    EXPECT_EQ(file.frames, 3000u);
    for (const int index : {2999, 0, 1500}) expectFrame(file.handle, index);
    // The indexes end at 2999. Once there is an index, one beyond it is out of range and no longer
    // a bad argument.
    EXPECT_EQ(SP_GetFrameByIndex(file.handle, 3000, &frame), Result::OutOfRange);
}

// Only who reads the whole record can tell.
TEST(FileHandle, KnowsHolesOfFramesThatItReadsBack) {
    Stream bytes = record(8, 3000);
    // The eight frames are equally long, so size / 8 * 5 is where frame 5 begins, and 1000 bytes
    // further is inside its payload of fives.
    const std::size_t hole = bytes.size() / 8 * 5 + 1000;
    std::fill_n(bytes.begin() + static_cast<std::ptrdiff_t>(hole), 600, std::uint8_t{0});
    FileHandle file(bytes);
    ASSERT_EQ(file.start(), Result::Ok);
    file.waitForEnd();
    // Frame 0 is left out: its own payload is 3000 zeros, which look just like a hole.
    for (int i = 1; i < 8; ++i) {
        SP_FRAME_INFO frame;
        ASSERT_EQ(SP_GetFrameByIndex(file.handle, i, &frame), Result::Ok) << i;
        EXPECT_EQ(frame.hasHole, i == 5) << i;
        EXPECT_EQ(frame.status, FrameStatus::Ok) << i;
    }
}

// Most of a record may be gone. What is left can be played, and checked for changes.
TEST(FileHandle, ReadsWhatIsBehindAnOverwrittenBeginning) {
    const Stream left = record(400, 10'000);
    std::mt19937 random(17);
    // The lost part is as long as what is left, or 18 MiB of zeros; -1 stands for random bytes.
    // All 400 frames must be found behind it, and none made up from the noise.
    for (const auto& [with, lost] :
         {std::pair{-1, left.size()}, {0, left.size()}, {0xFF, left.size()}, {0, std::size_t{18} << 20}}) {
        Stream bytes(lost);
        for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(with < 0 ? random() : with);
        bytes.insert(bytes.end(), left.begin(), left.end());
        FileHandle file(bytes);
        ASSERT_EQ(file.start(), Result::Ok) << with;
        file.waitForEnd();
        EXPECT_EQ(file.frames, 400u) << with;
        EXPECT_TRUE(file.hasHoles) << with;
    }
}

TEST(FileHandle, NoCallbackRunsOnceItIsStoppedOrDestroyed) {
    for (const auto end : {SP_StopFile, SP_Destroy}) {
        FileHandle file(record(5000, 100));
        ASSERT_EQ(file.start(), Result::Ok);
        while (file.indexed == 0) std::this_thread::yield();
        EXPECT_EQ(end(file.handle), Result::Ok);
        // Taken after the call has returned: a callback that still came would raise the count
        // during the sleep.
        const int indexed = file.indexed;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(file.indexed, indexed);
        // A stopped handle still exists but can't be started again, while a destroyed one is
        // unknown.
        EXPECT_EQ(SP_FileParser(file.handle, nullptr, nullptr, nullptr),
                  end == SP_StopFile ? Result::ThreadFailed : Result::NoHandle);
    }
}

TEST(FileHandle, CanBeDestroyedInItsOwnCallback) {
    FileHandle file(record(500, 100));
    file.during = [&file](const SP_INDEX_INFO&) {
        // This runs on the handle's own thread, which can't wait for its own end. The loop below
        // does that from outside, because the callbacks use an object on the test's stack.
        EXPECT_EQ(SP_Destroy(file.handle), Result::Ok);
        return 0;
    };
    ASSERT_EQ(file.start(), Result::Ok);
    while (file.indexed == 0) std::this_thread::yield();
    while (SP_Destroy(file.handle) == Result::Ok) std::this_thread::yield();  // until its thread has ended
    EXPECT_EQ(file.indexed, 1);
}

TEST(FileHandle, SaysWhatItCannotDo) {
    EXPECT_EQ(SP_CreateFileHandle(0, "/no/such/file"), 0);
    EXPECT_EQ(SP_CreateFileHandle(0, nullptr), 0);
    // Both files exist, so both get handles; that their format is unknown shows only at the start.
    FileHandle text(Stream(1000, 't')), empty({});
    EXPECT_EQ(text.start(), Result::NoFileAnalyser);
    EXPECT_EQ(empty.start(), Result::NoFileAnalyser);

    const int stream = SP_CreateStreamParser(0);
    const std::uint8_t key[16] = {};
    SP_FRAME_INFO frame;
    // The two kinds of handle don't mix: file functions refuse a stream parser's handle, and
    // SP_InputData refuses a file's.
    EXPECT_EQ(SP_FileParser(stream, nullptr, nullptr, nullptr), Result::NoHandle);
    EXPECT_EQ(SP_FileEncryptKey(stream, KeyType::Aes, key, 16), Result::NoHandle);
    EXPECT_EQ(SP_GetFrameByIndex(stream, 0, &frame), Result::NoHandle);
    EXPECT_EQ(SP_InputData(text.handle, key, 16), Result::NoHandle);
    EXPECT_EQ(SP_Destroy(stream), Result::Ok);
}

TEST(FileHandle, TakesKeysBeforeAndAfterTheStart) {
    FileHandle file(QzavBuilder{.number = 0, .extension = {0x89, 0, 0, 0}, .payload = Stream(32)}.bytes());
    const Stream key(16, 5);
    EXPECT_EQ(SP_FileEncryptKey(file.handle, KeyType::Aes, key.data(), 16), Result::Ok);
    // A refused key leaves the earlier one in place, as the frame is still decrypted below.
    EXPECT_EQ(SP_FileEncryptKey(file.handle, KeyType::Aes, key.data(), 0), Result::BadArgument);
    ASSERT_EQ(file.start(), Result::Ok);
    file.waitForEnd();
    SP_FRAME_INFO frame;
    EXPECT_EQ(SP_GetFrameByIndex(file.handle, 0, &frame), Result::Ok);
    EXPECT_TRUE(frame.encryption.decrypted);
    // Copied now, because the next read fills the same struct.
    const std::uint8_t first = frame.payload[0];
    const Stream other(16, 6);
    // A new key counts for later reads without a new index.
    EXPECT_EQ(SP_FileEncryptKey(file.handle, KeyType::Aes, other.data(), 16), Result::Ok);
    EXPECT_EQ(SP_GetFrameByIndex(file.handle, 0, &frame), Result::Ok);
    EXPECT_NE(frame.payload[0], first);
}

TEST(FileHandle, EightThreadsShareFiles) {
    testkit::TempFolder folder;
    const std::string path = (folder / "record").string();
    testkit::writeFile(path, record(300, 50));
    std::array<std::atomic<int>, 3> handles{};
    std::atomic<int> read = 0;
    const auto work = [&](unsigned seed) {
        std::minstd_rand random(seed);
        SP_FRAME_INFO frame;
        const std::uint8_t key[16] = {};
        for (int i = 0; i < 300; ++i) {
            // Eight threads share three places, so they keep meeting on the same handles.
            std::atomic<int>& place = handles[random() % handles.size()];
            switch (random() % 6) {
                case 0:
                    // The exchange hands each old handle to one thread only, which then destroys
                    // it.
                    if (const int old = place.exchange(SP_CreateFileHandle(0, path.c_str()))) SP_Destroy(old);
                    break;
                case 1:
                    // The place keeps its number, so other threads go on with a handle that is
                    // gone and must simply be refused.
                    if (random() % 8 == 0) SP_Destroy(place);
                    break;
                case 2:
                    SP_FileEncryptKey(place, KeyType::Aes, key, sizeof(key));
                    break;
                case 3:
                    SP_FileParser(
                        place, [](SP_FRAME_INFO*, const SP_INDEX_INFO*, int, void*) { return 0; }, nullptr,
                        nullptr);
                    break;
                default:
                    if (SP_GetFrameByIndex(place, static_cast<int>(random() % 300), &frame) == Result::Ok)
                        ++read;
            }
        }
    };
    {
        // The threads are joined at the end of this block, before the remaining handles are
        // destroyed.
        std::vector<std::jthread> threads;
        for (unsigned i = 1; i <= 8; ++i) threads.emplace_back(work, i);
    }
    for (const int handle : handles) SP_Destroy(handle);
    // Without one successful read the threads would have tested refusals only.
    EXPECT_GT(read, 0);
}
