/*
 * Checks the file class and the folder search, which keep to the habits of Windows on a Linux file
 * system. Callers pass Windows numbers for opening and seeking, get 1 or 0 for success, and read
 * sizes as two halves of 32 bits. The folder search is given a pattern and then steps through the
 * entries, whose properties are read from the search object itself. Each test works in a temporary
 * folder of its own.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <string>

#include "desktop/base/KWFile.h"
#include "desktop/base/KWFileFind.h"
#include "testkit/Testkit.h"

namespace {

using namespace KW_SOFT_BASE;
namespace fs = std::filesystem;

// The values of GENERIC_READ with GENERIC_WRITE, CREATE_ALWAYS and OPEN_EXISTING in the Windows
// API.
constexpr unsigned int kReadWrite = 0xC0000000, kCreateAlways = 2, kOpenExisting = 3;

TEST(KWFile, GoesByTheNumbersOfItsCallers) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    CKWFile file;
    std::uint32_t high = 9, low = 9;
    // Before a file is open, asking for the size and seeking fail with 0.
    EXPECT_TRUE(file.IsInvalid());
    EXPECT_EQ(file.GetSize(&high, &low), 0);
    EXPECT_EQ(file.Seek(0, 0), 0);
    EXPECT_EQ(file.KWCreateFile(path.c_str(), kReadWrite, 0, kOpenExisting, 0), 0);

    ASSERT_EQ(file.KWCreateFile(path.c_str(), kReadWrite, 0, kCreateAlways, 0), 1);
    // The largest size that fits into the low half alone.
    fs::resize_file(path, 0xFFFFFFFF);  // sparse
    EXPECT_EQ(file.GetSize(&high, &low), 1);
    EXPECT_EQ(high, 0u);
    EXPECT_EQ(low, 0xFFFFFFFFu);

    EXPECT_EQ(file.Seek(0, 2), 1);
    // Sixteen more bytes carry into the high half: 0xFFFFFFFF + 16 = 0x10000000F, so high is 1 and
    // low is 15.
    EXPECT_EQ(file.Write("0123456789abcdef", 16), 16u);
    EXPECT_EQ(file.GetSize(&high, &low), 1);
    EXPECT_EQ(high, 1u);
    EXPECT_EQ(low, 15u);
    // From the end the distance counts backwards: ten bytes before the end of the sixteen written
    // is the one at index 6.
    EXPECT_EQ(file.Seek(10, 2), 1);
    char byte = 0;
    EXPECT_EQ(file.Read(&byte, 1), 1u);
    EXPECT_EQ(byte, '6');
    EXPECT_EQ(file.Seek(-1, 0), 0);

    EXPECT_EQ(file.Close(), 1);
    // Closing a closed file counts as success.
    EXPECT_EQ(file.Close(), 1);
    EXPECT_TRUE(file.IsInvalid());
    EXPECT_EQ(CKWFile::DeleteFile(path.c_str()), 1);
    EXPECT_EQ(CKWFile::DeleteFile(path.c_str()), 0);
    // A folder isn't deleted as a file.
    EXPECT_EQ(CKWFile::DeleteFile(folder.path().c_str()), 0);
}

TEST(KWFile, FreeSpaceStaysWhenNobodyKnowsIt) {
    const testkit::TempFolder folder;
    // 7 is a mark: a failed call must leave the caller's value alone.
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
    // Five names of 100 letters make a path of more than 500, well over the 260 of Windows.
    for (int i = 0; i < 5; ++i) deep /= std::string(100, 'd');
    fs::create_directories(deep);
    std::ofstream(deep / "file") << "x";
    std::ofstream(index / "file") << "x";
    // Links lead out of the tree to a folder, to a file and to nothing. Removing the tree has to
    // take the links and leave what they point to.
    fs::create_directory_symlink(keep, index / "link");
    fs::create_symlink(keep / "record", deep / "link");
    fs::create_symlink(keep / "missing", deep / "broken");
    fs::create_directory_symlink(index, folder / "way");

    // With a slash at its end the system would follow the link. A path that is itself a link is
    // refused, and the folder behind it stays whole.
    EXPECT_EQ(CKWFile::RemoveDirectoryTree((folder / "way/").c_str()), 0);
    EXPECT_TRUE(fs::exists(deep / "file"));
    // Appending an empty part adds a slash to the path; for a real folder that does no harm.
    EXPECT_EQ(CKWFile::RemoveDirectoryTree((index / "").c_str()), 1);
    EXPECT_FALSE(fs::exists(index));
    EXPECT_TRUE(fs::exists(keep / "record"));

    EXPECT_EQ(CKWFile::RemoveDirectoryTree(index.c_str()), 0);
    EXPECT_EQ(CKWFile::RemoveDirectoryTree((keep / "record").c_str()), 0);
    EXPECT_EQ(CKWFile::RemoveDirectoryTree(""), 0);
    EXPECT_TRUE(fs::exists(keep / "record"));
}

TEST(KWFileFind, ListsAFolderByName) {
    const testkit::TempFolder folder;
    fs::create_directory(folder / "sub.folder");
    std::ofstream(folder / "录像.zav") << "12345";
    // The last two endings are 16 and 15 characters long, counting the dot. The longer one is
    // reported as no extension, though the title is still cut at the dot.
    for (const char* name : {"a.b.zav", "plain", ".hidden", "x.extension-of-16", "y.extension-of15"})
        std::ofstream(folder / name) << "";
    fs::create_symlink("nowhere", folder / "broken");

    struct Case {
        const wchar_t *name, *title, *extension;
        std::uint64_t length;
        unsigned int attributes;
    };
    const std::wstring root = testkit::wide(folder.path());
    CKWFileFind find;
    // As on Windows, "*.*" also finds names without a dot, such as "plain".
    int found = find.FindFile((root + L"/*.*").c_str());
    // Entries come sorted by name, with the two dot folders first. Names are split at the last
    // dot, so ".." has the title "." and the extension ".". A link that leads nowhere is listed as
    // a system file of length 0.
    for (const Case& c : {Case{L".", L"", L".", 0, FileAttribute::Hidden | FileAttribute::Folder},
                          {L"..", L".", L".", 0, FileAttribute::Hidden | FileAttribute::Folder},
                          {L".hidden", L"", L".hidden", 0, FileAttribute::Hidden},
                          {L"a.b.zav", L"a.b", L".zav", 0, 0},
                          {L"broken", L"broken", L"", 0, FileAttribute::System},
                          {L"plain", L"plain", L"", 0, 0},
                          {L"sub.folder", L"sub", L".folder", 0, FileAttribute::Folder},
                          {L"x.extension-of-16", L"x", L"", 0, 0},
                          {L"y.extension-of15", L"y", L".extension-of15", 0, 0},
                          {L"录像.zav", L"录像", L".zav", 5, 0}}) {
        ASSERT_EQ(found, 1);
        EXPECT_STREQ(find.GetFileName(), c.name);
        EXPECT_EQ(find.GetFilePath(), root + L"/" + c.name);
        EXPECT_STREQ(find.GetFileTitle(), c.title);
        EXPECT_STREQ(find.GetFileExt(), c.extension);
        // Among the names here that begin with a dot, ".hidden" is the one that isn't a dot
        // folder.
        EXPECT_EQ(find.IsDots(), c.name[0] == L'.' && c.name[1] != L'h');
        for (const unsigned int mask : {FileAttribute::Hidden, FileAttribute::System, FileAttribute::Folder})
            EXPECT_EQ(find.MatchesMask(mask), (c.attributes & mask) != 0) << mask;
        EXPECT_EQ(find.GetLength(), c.length);
        found = find.FindNextFile();
    }
    EXPECT_EQ(found, 0);
}

TEST(KWFileFind, PatternsThatFindNothing) {
    const testkit::TempFolder folder;
    const std::wstring root = testkit::wide(folder.path());
    std::ofstream(folder / "a.zav") << "";
    CKWFileFind find;
    // A backslash parts folder and pattern just as a slash does.
    EXPECT_EQ(find.FindFile((root + L"\\*.zav").c_str()), 1);
    EXPECT_STREQ(find.GetFileName(), L"a.zav");
    EXPECT_EQ(find.FindFile((root + L"/*.avi").c_str()), 0);
    // No match and a missing folder leave the same error code.
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(find.FindFile((root + L"/missing/*.*").c_str()), 0);
    EXPECT_EQ(errno, ENOENT);
    // The stars would match "a.zav", so it is the length of 260 characters that makes this fail.
    EXPECT_EQ(find.FindFile((root + std::wstring(260 - root.size(), L'*')).c_str()), 0);
    EXPECT_EQ(find.FindFile(L""), 0);
    // After a search that failed there is no entry: going on gives 0, and the path is null.
    EXPECT_EQ(find.FindNextFile(), 0);
    EXPECT_EQ(find.GetFilePath(), nullptr);
}

}  // namespace
