/*
 * Drives UnfinishedFile through real files in a temporary folder and checks what the folder holds
 * afterwards. The first tests let several writers compete for one name by finish, finishAs,
 * discard and takeBack. Others make a system call fail through testkit::failCall, in a thread
 * started for that, and look at which error is reported. The exit test forks a process that ends
 * while its threads still create files, and the parent then inspects the folder.
 */
#include "platform/unfinishedfile.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <thread>

#include "testkit/FailCall.h"
#include "testkit/Testkit.h"

namespace {

using platform::UnfinishedFile;

TEST(UnfinishedFile, TakesItsNameWhenItIsComplete) {
    const testkit::TempFolder folder;
    const std::vector<std::uint8_t> old{1}, first{2, 2}, second{3, 3, 3};
    testkit::writeFile(folder / "file", old);
    testkit::writeFile(folder / "file.part", old);  // somebody else's
    {
        UnfinishedFile one, other, discarded;
        // All three want the same name, and file.part is taken, so they grow as file.part2,
        // file.part3 and file.part4.
        for (UnfinishedFile* each : {&one, &other, &discarded}) ASSERT_TRUE(each->create(folder / "file"));
        one.content().write(first.data(), first.size());
        other.content().write(second.data(), second.size());
        EXPECT_EQ(testkit::readFile(folder / "file"), old);
        EXPECT_TRUE(one.finish(UnfinishedFile::Wait::no));
        EXPECT_EQ(testkit::readFile(folder / "file"), first);
        EXPECT_TRUE(other.finish(UnfinishedFile::Wait::forDisk));
        discarded.discard();
        // A discarded file was complete enough to close, but it has no place left to be renamed
        // from.
        EXPECT_FALSE(discarded.finish(UnfinishedFile::Wait::no));
        other.discard();  // too late
    }
    EXPECT_EQ(testkit::readFile(folder / "file"), second);
    EXPECT_EQ(testkit::readFile(folder / "file.part"), old);
    // Only the finished file and the foreign file.part are left: two names were moved away by
    // renaming, the third was removed.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

TEST(UnfinishedFile, TakesNoNameThatSomebodyHas) {
    const std::vector<std::uint8_t> old{1}, written{2, 2};
    const auto finish = [&] {
        const testkit::TempFolder folder;
        testkit::writeFile(folder / "file", old);
        UnfinishedFile file, further;
        ASSERT_TRUE(file.create(folder / "file") && further.create(folder / "file"));
        file.content().write(written.data(), written.size());
        // The refusal leaves the content where it grew, so the same object can try further names
        // below.
        EXPECT_FALSE(file.finishAs(folder / "file", UnfinishedFile::Wait::forDisk));
        EXPECT_EQ(file.error(), EEXIST);
        EXPECT_EQ(testkit::readFile(folder / "file"), old);
        EXPECT_TRUE(file.finishAs(folder / "other", UnfinishedFile::Wait::forDisk));
        // This moves the file on from "other" to "last", which frees "other" for the second
        // writer.
        EXPECT_TRUE(file.finishAs(folder / "last", UnfinishedFile::Wait::forDisk));
        file.discard();  // too late
        EXPECT_EQ(testkit::readFile(folder / "last"), written);

        EXPECT_TRUE(further.finishAs(folder / "other", UnfinishedFile::Wait::no));
        // Unlike discard, this removes a finished file too, so that just "file" and "last" remain.
        further.takeBack();
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
    };
    finish();
    std::thread([&] {
        // Counted from 0, the flags are argument 4 of renameat2.
        constexpr int kFlags = 4;
        testkit::failCall(__NR_renameat2, EINVAL, kFlags, ~0u);  // as some network drives do
        finish();
    }).join();
}

// Whoever is told that a name is taken tries the next one.
TEST(UnfinishedFile, TellsAFailingDiskFromATakenName) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "file", std::vector<std::uint8_t>{1});
    UnfinishedFile file;
    ASSERT_TRUE(file.create(folder / "file"));
    EXPECT_FALSE(file.finishAs(folder / "file", UnfinishedFile::Wait::forDisk));
    std::thread([&] {
        testkit::failCall(__NR_fsync, EIO);
        // A leftover errno that must not be mistaken for the reason of the failure below.
        errno = EEXIST;
        // The call before has already synced and closed the content, so what fails here is the
        // syncing of the folder, after the renaming.
        EXPECT_FALSE(file.finishAs(folder / "other", UnfinishedFile::Wait::forDisk));
        EXPECT_EQ(file.error(), EIO);
    }).join();
}

// The system tells it once.
TEST(UnfinishedFile, StaysBrokenWhenSomethingWasLost) {
    const testkit::TempFolder folder;
    UnfinishedFile file;
    ASSERT_TRUE(file.create(folder / "file"));
    std::thread([&] {
        testkit::failCall(__NR_fsync, EIO);
        EXPECT_FALSE(file.complete(UnfinishedFile::Wait::forDisk));
    }).join();
    // Here fsync would work again, yet the loss remembered by the first complete still decides.
    EXPECT_FALSE(file.finish(UnfinishedFile::Wait::forDisk));
    EXPECT_EQ(file.error(), EIO);
    EXPECT_FALSE(std::filesystem::exists(folder / "file"));
}

// By whatever way, and while others still write.
TEST(UnfinishedFile, LeavesNothingWhenTheProgramEnds) {
    GTEST_FLAG_SET(death_test_style, "fast");  // begun anew, each process would have a folder of its own
    const testkit::TempFolder folder;
    const auto end = [&](void (*leave)()) {
        UnfinishedFile finished;
        finished.create(folder / "finished");
        finished.finish(UnfinishedFile::Wait::no);
        for (int i = 0; i < 4; ++i) {
            std::thread([&] {
                // These loops have no end, so the threads are detached and the process ends in the
                // midst of their work.
                for (;;) {
                    UnfinishedFile file;
                    file.create(folder / "file");
                    file.content().write("1", 1);
                }
            }).detach();
        }
        // Neither way of leaving unwinds this stack, so no destructor removes this file:
        // discardAll has to.
        UnfinishedFile growing;
        growing.create(folder / "growing");
        leave();
    };
    // std::exit runs the handler that the first create registered. std::_Exit runs none, so there
    // discardAll is called by hand.
    for (void (*leave)() : {+[] { std::exit(0); },
                            +[] {
                                UnfinishedFile::discardAll();
                                std::_Exit(0);
                            }}) {
        EXPECT_EXIT(end(leave), testing::ExitedWithCode(0), "");
        // True only if the finished file survived the exit; with it gone, nothing else may be
        // left.
        EXPECT_TRUE(std::filesystem::remove(folder / "finished"));
        EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    }
}

TEST(UnfinishedFile, SaysWhyItCantBe) {
    const testkit::TempFolder folder;
    UnfinishedFile file, blocked;
    EXPECT_FALSE(file.create(folder / "missing/file"));
    EXPECT_EQ(file.error(), ENOENT);
    // A file can't be renamed onto a folder, so the content is completed and only the last step
    // fails.
    std::filesystem::create_directories(folder / "folder/full");
    ASSERT_TRUE(blocked.create(folder / "folder"));
    EXPECT_FALSE(blocked.finish(UnfinishedFile::Wait::no));
    EXPECT_EQ(blocked.error(), EISDIR);
}

}  // namespace
