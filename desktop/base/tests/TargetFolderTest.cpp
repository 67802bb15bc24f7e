/*
 * Checks that TryTargetFolder makes a missing folder, finds out by a probe file whether it can be
 * written, and leaves nothing behind. Files already there must survive.
 */
#include "desktop/base/TargetFolder.h"

#include <gtest/gtest.h>

#include <ctime>
#include <filesystem>

#include "testkit/Testkit.h"

namespace {

TEST(TargetFolder, IsMadeAndLeftAsItWas) {
    const testkit::TempFolder folder;
    const auto target = folder / "a/b";
    EXPECT_TRUE(TryTargetFolder(testkit::wide(target) + L"/").isWritable);
    EXPECT_TRUE(std::filesystem::is_empty(target));

    // Files of the names that it would take first.
    constexpr int kFiles = 100;
    // Probe names come from the clock, so names for 100 seconds from now on are taken, which
    // leaves room for a slow run.
    const std::time_t now = std::time(nullptr);
    const auto name = [&](int i) { return target / (std::to_string(now + i) + ".txt"); };
    for (int i = 0; i < kFiles; ++i) testkit::writeFile(name(i), {{7}});
    const TargetFolder found = TryTargetFolder(testkit::wide(target));
    EXPECT_TRUE(found.isWritable);
    EXPECT_FALSE(found.keepsProbe);
    EXPECT_GT(found.freeBytes, 0u);
    // A size of 1 shows that no file was overwritten, and the unchanged count that the probe is
    // gone.
    for (int i = 0; i < kFiles; ++i) EXPECT_EQ(std::filesystem::file_size(name(i)), 1u);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(target), {}), kFiles);

    EXPECT_FALSE(TryTargetFolder(testkit::wide(name(0))).isWritable);
    EXPECT_FALSE(TryTargetFolder(L"relative").isWritable);
}

}  // namespace
