/*
 * Tests memory blocks, the processor count, the module's folder, the local time and string copies,
 * mostly at their limits, some against what the standard library or the system itself reports.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <string>

#include "platform/thread.h"
#include "qzplay/Src/KW_Platform/KWFileMemory.h"
#include "qzplay/Src/KW_Platform/KWSystem.h"

namespace {

using namespace qzplay;

TEST(KWPlatform, MemoryThatWasNeverCreated) {
    CKWFileMemory memory;
    EXPECT_EQ(memory.Map(0, 1), nullptr);
    memory.Unmap(nullptr);
    memory.Close();
}

TEST(KWPlatform, CpuCountHasALimit) {
    EXPECT_EQ(KWGetCpuCount(1), 1);
    EXPECT_EQ(KWGetCpuCount(1 << 20), platform::processorCount());
}

TEST(KWPlatform, ModuleDirectoryFitsOrIsEmpty) {
    // Appending an empty name gives the folder its closing '/'.
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "";
    // One byte more than the text is just enough, and the 'x' would show a missing zero at the
    // end.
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
    // Taking the time of day from the minutes leaves whole days, so the remainder is near 0, or
    // just below 1440 when the clocks differ the other way.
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
