#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "desktop/base/KWFile.h"
#include "testkit/Testkit.h"

namespace {

using KW_SOFT_BASE::CKWFile;
namespace fs = std::filesystem;

constexpr unsigned int kReadWrite = 0xC0000000, kCreateAlways = 2, kOpenExisting = 3;

TEST(KWFile, GoesByTheNumbersOfItsCallers) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    CKWFile file;
    std::uint32_t high = 9, low = 9;
    EXPECT_TRUE(file.IsInvalid());
    EXPECT_EQ(file.GetSize(&high, &low), 0);
    EXPECT_EQ(file.Seek(0, 0), 0);
    EXPECT_EQ(file.KWCreateFile(path.c_str(), kReadWrite, 0, kOpenExisting, 0), 0);

    ASSERT_EQ(file.KWCreateFile(path.c_str(), kReadWrite, 0, kCreateAlways, 0), 1);
    fs::resize_file(path, 0xFFFFFFFF);  // sparse
    EXPECT_EQ(file.GetSize(&high, &low), 1);
    EXPECT_EQ(high, 0u);
    EXPECT_EQ(low, 0xFFFFFFFFu);

    EXPECT_EQ(file.Seek(0, 2), 1);
    EXPECT_EQ(file.Write("0123456789abcdef", 16), 16u);
    EXPECT_EQ(file.GetSize(&high, &low), 1);
    EXPECT_EQ(high, 1u);
    EXPECT_EQ(low, 15u);
    EXPECT_EQ(file.Seek(10, 2), 1);
    char byte = 0;
    EXPECT_EQ(file.Read(&byte, 1), 1u);
    EXPECT_EQ(byte, '6');
    EXPECT_EQ(file.Seek(-1, 0), 0);

    EXPECT_EQ(file.Close(), 1);
    EXPECT_EQ(file.Close(), 1);
    EXPECT_TRUE(file.IsInvalid());
    EXPECT_EQ(CKWFile::DeleteFile(path.c_str()), 1);
    EXPECT_EQ(CKWFile::DeleteFile(path.c_str()), 0);
    EXPECT_EQ(CKWFile::DeleteFile(folder.path().c_str()), 0);
}

TEST(KWFile, FreeSpaceStaysWhenNobodyKnowsIt) {
    const testkit::TempFolder folder;
    std::uint64_t bytes = 7;
    EXPECT_EQ(CKWFile::GetDiskFreeSpace((folder / "missing").c_str(), &bytes), 0);
    EXPECT_EQ(bytes, 7u);
    EXPECT_EQ(CKWFile::GetDiskFreeSpace(folder.path().c_str(), &bytes), 1);
    EXPECT_NE(bytes, 7u);
}

TEST(KWFile, RemovesAFolderButNothingElse) {
    const testkit::TempFolder folder;
    const fs::path keep = folder / "keep", index = folder / "index";
    fs::create_directory(keep);
    std::ofstream(keep / "record") << "x";

    // Longer than what a path once had room for.
    fs::path deep = index;
    for (int i = 0; i < 5; ++i) deep /= std::string(100, 'd');
    fs::create_directories(deep);
    std::ofstream(deep / "file") << "x";
    std::ofstream(index / "file") << "x";
    fs::create_directory_symlink(keep, index / "link");
    fs::create_symlink(keep / "record", deep / "link");
    fs::create_symlink(keep / "missing", deep / "broken");
    fs::create_directory_symlink(index, folder / "way");

    EXPECT_EQ(CKWFile::RemoveDirectoryTree((folder / "way/").c_str()), 0);
    EXPECT_TRUE(fs::exists(deep / "file"));
    EXPECT_EQ(CKWFile::RemoveDirectoryTree((index / "").c_str()), 1);
    EXPECT_FALSE(fs::exists(index));
    EXPECT_TRUE(fs::exists(keep / "record"));

    EXPECT_EQ(CKWFile::RemoveDirectoryTree(index.c_str()), 0);
    EXPECT_EQ(CKWFile::RemoveDirectoryTree((keep / "record").c_str()), 0);
    EXPECT_EQ(CKWFile::RemoveDirectoryTree(""), 0);
    EXPECT_TRUE(fs::exists(keep / "record"));
}

}  // namespace
