/*
 * Checks CKWFile and the folder functions on real files in a temporary folder: what they return
 * with nothing open, a file that crosses the 4 GiB mark, and which paths CreateMultiDirectory
 * takes. The steps of the first test build on the position that the ones before have left.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "qzplay/Src/KW_Platform/KWFile.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
namespace fs = std::filesystem;

constexpr unsigned int kRead = 0x80000000, kWrite = 0x40000000, kShareRead = 1, kCreateAlways = 2,
                       kOpenExisting = 3, kNormal = 0x80;

TEST(KWFile, GoesByTheNumbersOfItsCallers) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    CKWFile file;
    std::uint32_t high = 9, low = 9;
    EXPECT_EQ(file.IsInvalid(), 1);
    EXPECT_EQ(file.Close(), -1);
    EXPECT_EQ(file.GetFileLength(&high, &low), 0);
    EXPECT_EQ(file.KWCreateFile(path.c_str(), kRead, kShareRead, kOpenExisting, kNormal), 0);

    ASSERT_EQ(file.KWCreateFile(path.c_str(), kRead | kWrite, kShareRead, kCreateAlways, kNormal), 1);
    EXPECT_EQ(file.IsInvalid(), 0);
    // Sixteen bytes from here reach 2^32 + 11, so the length needs both of its halves.
    EXPECT_EQ(file.Seek((std::int64_t{1} << 32) - 5, 0), 1);
    EXPECT_EQ(file.Write("0123456789abcdef", 16), 16);
    // Ten bytes before the end is index 6 of the sixteen.
    EXPECT_EQ(file.Seek(10, 2), 1);
    char byte = 0;
    EXPECT_EQ(file.Read(&byte, 1), 1);
    EXPECT_EQ(byte, '6');

    EXPECT_EQ(file.GetFileLength(&high, &low), 1);
    EXPECT_EQ(high, 1u);
    EXPECT_EQ(low, 11u);
    EXPECT_EQ(file.Read(&byte, 1), 0);  // it stands at the end now
    EXPECT_EQ(file.Seek(-1, 0), 1);     // refused, and yet
    EXPECT_EQ(file.Close(), 1);
}

TEST(KWFile, MakesTheFoldersOfAFile) {
    const testkit::TempFolder folder;
    const std::string root = folder.path();
    EXPECT_EQ(CreateMultiDirectory((root + "/a/b\\c/file.txt").c_str()), 1);
    EXPECT_TRUE(fs::is_directory(root + "/a/b/c"));
    EXPECT_FALSE(fs::exists(root + "/a/b/c/file.txt"));
    EXPECT_EQ(KWAccess((root + "/a/").c_str(), 0), 1);

    // Null, empty, relative and with a drive letter: none of them begins with a '/'.
    for (const char* relative : {static_cast<const char*>(nullptr), "", "relative/folder/", "D:\\a\\b\\"}) {
        EXPECT_EQ(CreateMultiDirectory(relative), 0);
    }
    EXPECT_FALSE(fs::exists("relative"));
    EXPECT_EQ(CreateMultiDirectory("\\\\server\\share\\"), 1);
}

}  // namespace
