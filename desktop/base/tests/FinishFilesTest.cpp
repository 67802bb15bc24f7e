/*
 * Checks which names a batch of small files gets and that a name is told just for files that are
 * really stored. The helper adds the files, finishes the batch and returns the names in the order
 * of adding, with an empty one for a failure. Other kinds of drives are imitated by making single
 * system calls fail. Every case runs in a thread of its own, joined before the next, so that calls
 * made to fail for one case don't carry over.
 */
#include "desktop/base/FinishFiles.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <cerrno>
#include <filesystem>
#include <functional>
#include <iterator>
#include <thread>
#include <vector>

#include "testkit/FailCall.h"
#include "testkit/Testkit.h"

namespace {

std::vector<std::string> save(const std::vector<std::filesystem::path>& paths,
                              const std::vector<std::uint8_t>& bytes) {
    CSmallFiles files;
    for (const auto& path : paths) files.Add(path, bytes);
    std::vector<std::string> names;
    for (const CSmallFiles::Saved& saved : files.Finish()) {
        // A file has either a name or an error, so an empty name is enough for the tests to see a
        // failure.
        EXPECT_EQ(saved.path.empty(), saved.error != 0);
        names.push_back(saved.path);
    }
    return names;
}

// On all kinds of drives.
TEST(SmallFiles, TakeTheFirstFreeNames) {
    const std::vector<std::uint8_t> old{1}, written{2, 2};
    struct Case {
        const char* name;
        std::function<void()> limit;
    };
    // O_TMPFILE contains the bit of O_DIRECTORY. Without it the mask, held against the flags in
    // argument 2 of openat, hits opening a file without a name and spares opening a folder.
    for (const Case& c : {
             Case{"a disk", [] {}},
             Case{"a stick: files have names from the beginning on",
                  [] { testkit::failCall(__NR_openat, EOPNOTSUPP, 2, O_TMPFILE & ~O_DIRECTORY); }},
             Case{"a drive where a file can't be given a name",
                  [] { testkit::failCall(__NR_linkat, EPERM); }},
             Case{"a drive that can't be synced as a whole", [] { testkit::failCall(__NR_syncfs, EIO); }},
         }) {
        SCOPED_TRACE(c.name);
        std::thread([&] {
            c.limit();
            const testkit::TempFolder folder;
            const std::filesystem::path path = folder / "door.jpg";
            for (const char* taken : {"door.jpg", "door[1].jpg"}) testkit::writeFile(folder / taken, old);
            // Two names are taken, so the first file gets [2] and the third, with the same path,
            // gets [3]. The missing folder in between fails alone and doesn't end the batch.
            EXPECT_EQ(save({path, folder / "missing/door.jpg", path}, written),
                      (std::vector<std::string>{folder / "door[2].jpg", "", folder / "door[3].jpg"}));
            EXPECT_EQ(testkit::readFile(path), old);
            EXPECT_EQ(testkit::readFile(folder / "door[3].jpg"), written);
            // Two old files and two new ones: nothing temporary is left.
            EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 4);
        }).join();
    }
}

// What the disk loses isn't there, and older files stay.
TEST(SmallFiles, AreToldOnlyWhenTheyHaveReachedTheDisk) {
    for (const bool isStick : {false, true}) {
        SCOPED_TRACE(isStick);
        std::thread([=] {
            const testkit::TempFolder folder;
            const std::filesystem::path path = folder / "door.jpg";
            testkit::writeFile(path, std::vector<std::uint8_t>{1});
            if (isStick) testkit::failCall(__NR_openat, EOPNOTSUPP, 2, O_TMPFILE & ~O_DIRECTORY);
            // With both calls failing there is no way left to know that the data is stored, so
            // both names must stay empty. On the stick the files already had names and have to be
            // removed again.
            for (const std::uint32_t call : {__NR_syncfs, __NR_fsync}) testkit::failCall(call, EIO);
            EXPECT_EQ(save({path, path}, {2, 2}), (std::vector<std::string>{"", ""}));
            EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
        }).join();
    }
}

}  // namespace
