#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <string>
#include <thread>

#include "qzplay/Src/KW_Platform/KWEvent.h"
#include "qzplay/Src/KW_Platform/KWFileMemory.h"
#include "qzplay/Src/KW_Platform/KWMutex.h"
#include "qzplay/Src/KW_Platform/KWSystem.h"
#include "qzplay/Src/KW_Platform/KWThread.h"

namespace {

using namespace qzplay;
namespace WaitResult = platform::WaitResult;

TEST(KWPlatform, ResultsOfObjectsThatWereNeverCreated) {
    CKWEvent event;
    EXPECT_EQ(event.Wait(0), -1);
    EXPECT_EQ(event.Set(), 0);
    EXPECT_EQ(event.Reset(), 0);
    EXPECT_EQ(event.Close(), 1);

    CKWThread thread;
    EXPECT_EQ(thread.Join(0), -1);
    EXPECT_EQ(thread.Terminate(0), 0);

    CKWFileMemory memory;
    EXPECT_EQ(memory.Map(0, 1), nullptr);
    memory.Unmap(nullptr);
    memory.Close();
}

TEST(KWPlatform, EventTakesItsStateBeforeItsKind) {
    CKWEvent event;
    EXPECT_EQ(event.KWCreateEvent(1, 0), 1);
    EXPECT_EQ(event.Wait(0), 0);
    EXPECT_EQ(event.Wait(0), 258);
    event.Close();
    EXPECT_EQ(event.KWCreateEvent(0, 1), 1);
    EXPECT_EQ(event.Wait(0), 258);
    EXPECT_EQ(event.Set(), 1);
    EXPECT_EQ(event.Wait(0), 0);
    EXPECT_EQ(event.Wait(0), 0);
}

TEST(KWPlatform, RegisteredThreadIsNotStartedTwice) {
    struct Run {
        CKWEvent finish;
        int count = 0;
    } run;
    run.finish.KWCreateEvent(0, 1);
    const CKWThread::Routine routine = [](void* argument) {
        auto& shared = *static_cast<Run*>(argument);
        shared.finish.Wait(platform::kForever);
        ++shared.count;
        return 0u;
    };

    CKWThread thread;
    unsigned int id = 0;
    EXPECT_EQ(thread.CreateThread(0, routine, &run, 0, &id), 1);
    EXPECT_NE(id, 0u);
    EXPECT_EQ(thread.CreateThread(0, routine, &run, 0, nullptr), 1);
    EXPECT_EQ(thread.Join(1), 258);
    run.finish.Set();
    EXPECT_EQ(thread.Join(platform::kForever), 0);
    EXPECT_EQ(run.count, 1);
    EXPECT_EQ(thread.Join(0), -1);

    EXPECT_EQ(thread.CreateThread(0, routine, &run, 0, nullptr), 1);
    EXPECT_EQ(thread.Join(platform::kForever), 0);
    EXPECT_EQ(run.count, 2);
}

TEST(KWPlatform, MutexIsRecursiveForItsThreadAlone) {
    CKWMutex mutex;
    const auto tryElsewhere = [&mutex] {
        int entered = 0;
        std::jthread([&] {
            entered = mutex.TryLock();
            if (entered) mutex.Unlock();
        }).join();
        return entered;
    };
    {
        const CKWAutoMutexLock lock(mutex);
        EXPECT_EQ(mutex.TryLock(), 1);
        mutex.Unlock();
        EXPECT_EQ(tryElsewhere(), 0);
    }
    EXPECT_EQ(tryElsewhere(), 1);
}

TEST(KWPlatform, CpuCountHasALimit) {
    EXPECT_EQ(KWGetCpuCount(1), 1);
    EXPECT_EQ(KWGetCpuCount(1 << 20), platform::processorCount());
}

TEST(KWPlatform, ModuleDirectoryFitsOrIsEmpty) {
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "";
    std::string buffer(folder.size() + 1, 'x');
    EXPECT_EQ(KWGetModuleDirectory(nullptr, buffer.data(), static_cast<int>(buffer.size())), 1);
    EXPECT_STREQ(buffer.c_str(), folder.c_str());
    EXPECT_EQ(KWGetModuleDirectory(nullptr, buffer.data(), static_cast<int>(folder.size())), 0);
    EXPECT_STREQ(buffer.c_str(), "");
}

TEST(KWPlatform, LocalFileTimeShowsTheLocalHour) {
    std::int64_t time = 0;
    KWGetLocalFileTime(&time);
    const std::time_t now = std::time(nullptr);
    const std::tm local = *std::localtime(&now);
    const std::int64_t minutes = time / 10'000'000 / 60 - std::int64_t{local.tm_hour} * 60 - local.tm_min;
    EXPECT_LE(std::min(minutes % 1440, 1440 - minutes % 1440),
              5);  // both clocks were read one after the other
}

TEST(KWPlatform, StrDupEndsWithAZero) {
    char* copy = KWStrDup("abcdef", 3);
    EXPECT_STREQ(copy, "abc");
    std::free(copy);
    EXPECT_EQ(KWStrDup("abc", 0), nullptr);
    EXPECT_EQ(KWStrDup(nullptr, 3), nullptr);
}

}  // namespace
