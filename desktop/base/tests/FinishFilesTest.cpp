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

// On all kinds of drives.
TEST(SaveSmallFile, TakesTheFirstFreeName) {
    const std::vector<std::uint8_t> old{1}, written{2, 2};
    struct Case {
        const char* name;
        std::function<void()> limit;
    };
    for (const Case& c : {
             Case{"a disk", [] {}},
             Case{"a stick: files have names from the beginning on",
                  [] { testkit::failCall(__NR_openat, EOPNOTSUPP, 2, O_TMPFILE & ~O_DIRECTORY); }},
             Case{"a drive where a file can't be given a name",
                  [] { testkit::failCall(__NR_linkat, EPERM); }},
         }) {
        SCOPED_TRACE(c.name);
        std::thread([&] {
            c.limit();
            const testkit::TempFolder folder;
            const std::filesystem::path path = folder / "door.jpg";
            for (const char* taken : {"door.jpg", "door[1].jpg"}) testkit::writeFile(folder / taken, old);
            EXPECT_EQ(SaveSmallFile(path, written), folder / "door[2].jpg");
            EXPECT_EQ(SaveSmallFile(path, written), folder / "door[3].jpg");
            EXPECT_EQ(testkit::readFile(path), old);
            EXPECT_EQ(testkit::readFile(folder / "door[3].jpg"), written);
            EXPECT_EQ(SaveSmallFile(folder / "missing/door.jpg", written), "");
            EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 4);
        }).join();
    }
}

}  // namespace
