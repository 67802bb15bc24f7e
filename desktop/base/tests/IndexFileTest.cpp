/*
 * Checks the making of folder paths and the index files that are kept for records. An index is
 * saved under a name built from the record's path and is given back as long as the record is
 * unchanged. The long test is one sequence over a shared folder: later steps rely on the files and
 * on the contents of data that earlier ones left, so their order matters. It ends by removing the
 * folder.
 */
#include "desktop/base/IndexFile.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <ctime>
#include <filesystem>
#include <fstream>

#include "desktop/base/FolderPath.h"
#include "desktop/base/KWFile.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/standin/StandInIndex.h"
#include "testkit/FileSizeLimit.h"
#include "testkit/Testkit.h"

namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<std::uint8_t>;

TEST(FolderPath, FoldersAreMadeLevelByLevel) {
    const testkit::TempFolder folder;
    const std::wstring root = testkit::wide(folder.path()) + L"/";
    std::ofstream(folder / "file") << "x";
    EXPECT_EQ(MakePathDirectories(root + L"录像/a.b/c/"), 0);
    EXPECT_TRUE(fs::is_directory(folder / "录像/a.b/c"));
    EXPECT_EQ(MakePathDirectories(root + L"录像/a.b"), 0);
    // A plain file in the way is a failure, both as the last part and as a parent. Folders that
    // are already there are none.
    EXPECT_EQ(MakePathDirectories(root + L"file"), -1);
    EXPECT_EQ(MakePathDirectories(root + L"file/below"), -1);
    // Nobody can make folders in /proc, not even root.
    EXPECT_EQ(MakePathDirectories(L"/proc/below"), -1);
    EXPECT_EQ(MakePathDirectories(L"relative/missing"), -1);
    EXPECT_EQ(MakePathDirectories(L""), -1);
}

TEST(FolderPath, IsMadeAbsolute) {
    const std::wstring here = testkit::wide(fs::current_path()) + L"/";
    EXPECT_EQ(NormalizeFolderPath(L"/records"), L"/records/");
    // Repeated slashes become one, "." goes, and ".." takes "2024" with it. "x." is an ordinary
    // name and stays.
    EXPECT_EQ(NormalizeFolderPath(L"//records//./2024/../x./"), L"/records/x./");
    EXPECT_EQ(NormalizeFolderPath(L"录像"), here + L"录像/");
    EXPECT_EQ(NormalizeFolderPath(L""), here);
    EXPECT_EQ(NormalizeFolderPath(L"/"), L"/");
}

TEST(IndexFile, NamesStayApartHoweverLongTheyAre) {
    const std::wstring one(300, L'录');
    EXPECT_EQ(BuildIndexFilePath(L"/mnt/PhysicalDrive0/12.zav"),
              GetIndexFolder() + L"_mnt_PhysicalDrive0_12.zav.qzi");
    // The paths differ just at their end, so shortening a long name must not simply cut it off
    // there.
    EXPECT_NE(BuildIndexFilePath(L"/" + one + L"/a.zav"), BuildIndexFilePath(L"/" + one + L"/b.zav"));
    // The letter takes three bytes in UTF-8, so 300 of them make 900, while Linux file systems
    // commonly allow 255 bytes for a name.
    EXPECT_LT(fs::path(KW_SOFT_BASE::ToUtf8(BuildIndexFilePath(one))).filename().string().size(), 200u);
}

// One test for all that touches the folder: it lies beside the program, and tests run side by side.
TEST(IndexFile, LastsAsLongAsItsRecordStaysTheSame) {
    const testkit::TempFolder folder;
    const std::wstring record = testkit::wide(folder / "12.zav");
    const fs::path index = KW_SOFT_BASE::ToUtf8(BuildIndexFilePath(record));
    const Bytes saved = StandInIndex(3), newer = StandInIndex(4);
    Bytes data;

    SaveIndexFile(saved.data(), saved.size(), record);
    EXPECT_FALSE(fs::exists(index)) << "of a record that isn't there";
    std::ofstream(folder / "12.zav") << "record";
    // Saving has to make the folder anew.
    fs::remove_all(KW_SOFT_BASE::ToUtf8(GetIndexFolder()));
    SaveIndexFile(saved.data(), saved.size(), record);
    EXPECT_TRUE(LoadIndexFile(record));
    ASSERT_TRUE(LoadIndexFile(record, &data));
    EXPECT_EQ(data, saved);
    // A header of 24 bytes stands before the data.
    EXPECT_EQ(fs::file_size(index), 24 + saved.size());

    // The record has grown, so its index no longer fits it.
    std::ofstream(folder / "12.zav", std::ios::app) << "more";
    EXPECT_FALSE(LoadIndexFile(record));
    fs::resize_file(index, 0);  // as a crash may leave it
    EXPECT_FALSE(LoadIndexFile(record));
    SaveIndexFile(newer.data(), newer.size(), record);
    ASSERT_TRUE(LoadIndexFile(record, &data));
    EXPECT_EQ(data, newer);
    const std::wstring foreign = KW_SOFT_BASE::FromUtf8(folder / "\xC3\xC5.zav");  // no UTF-8
    std::ofstream(KW_SOFT_BASE::ToUtf8(foreign)) << "record";
    SaveIndexFile(saved.data(), saved.size(), foreign);
    EXPECT_TRUE(LoadIndexFile(foreign));
    // From here to the failed write, every save must be refused or fail without touching the index
    // of newer, which is loaded again afterwards.
    SaveIndexFile(nullptr, 3, record);
    SaveIndexFile(saved.data(), 0, record);
    for (const std::uint8_t state : {0, 2}) {
        const Bytes partial = StandInIndex(5, state);
        SaveIndexFile(partial.data(), partial.size(), record);
    }
    std::uint64_t free = 0;
    ASSERT_TRUE(KW_SOFT_BASE::CKWFile::GetDiskFreeSpace(index.parent_path().c_str(), &free));
    // The buffer is far smaller than the size given, so the size has to be refused before any of
    // the data is read.
    SaveIndexFile(saved.data(), free / 5, record);  // nobody reads so far
    {
        const testkit::FileSizeLimit limit(50);
        SaveIndexFile(saved.data(), saved.size(), record);
    }
    ASSERT_TRUE(LoadIndexFile(record, &data));
    EXPECT_EQ(data, newer);
    // One index for the record and one for the foreign name.
    EXPECT_EQ(std::distance(fs::directory_iterator(index.parent_path()), fs::directory_iterator()), 2)
        << "no half one";
    {
        std::fstream file(index, std::ios::in | std::ios::out | std::ios::binary);
        // This changes byte 8 of the data, behind the header. The header still fits the record, so
        // loading must look into the data as well.
        file.seekp(24 + 8).put(2);  // as programs kept it before
    }
    EXPECT_FALSE(LoadIndexFile(record, &data));
    SaveIndexFile(newer.data(), newer.size(), record);

    // The index of a record on a physical drive is kept although no such file exists, unlike the
    // missing record at the start.
    const std::wstring onDisk = L"/mnt/PhysicalDrive0/part/1/2/3/4/512/7.zav";  // never looked for
    SaveIndexFile(saved.data(), saved.size(), onDisk);
    ASSERT_TRUE(LoadIndexFile(onDisk, &data));
    EXPECT_EQ(data, saved);
    RemoveDiskIndexFiles();
    EXPECT_FALSE(LoadIndexFile(onDisk)) << "another disk may be there";
    EXPECT_TRUE(LoadIndexFile(record));
    SaveIndexFile(saved.data(), saved.size(), onDisk);
    {
        std::fstream file(KW_SOFT_BASE::ToUtf8(BuildIndexFilePath(onDisk)),
                          std::ios::in | std::ios::out | std::ios::binary);
        // Clears eight bytes inside the header and leaves the data alone; that is enough for a
        // disk's index to be refused.
        file.seekp(8).write("\0\0\0\0\0\0\0\0", 8);
    }
    EXPECT_FALSE(LoadIndexFile(onDisk)) << "another program's: it may have had another disk there";
    SaveIndexFile(saved.data(), saved.size(), onDisk);

    const auto readDaysAgo = [&](int days) {
        // The first time is that of the last access; the second, when the file was changed, is
        // left as it is. Age therefore counts from the last reading: six days are kept, eight are
        // not.
        const timespec times[] = {{std::time(nullptr) - days * 86'400, 0}, {0, UTIME_OMIT}};
        ASSERT_EQ(::utimensat(AT_FDCWD, index.c_str(), times, 0), 0);
    };
    readDaysAgo(6);
    PurgeOldIndexFiles();
    EXPECT_TRUE(fs::exists(index));
    readDaysAgo(8);
    PurgeOldIndexFiles();
    EXPECT_FALSE(fs::exists(index));
    // Saved moments ago, so the purge leaves it.
    EXPECT_TRUE(LoadIndexFile(onDisk));
    fs::remove_all(KW_SOFT_BASE::ToUtf8(GetIndexFolder()));
}

}  // namespace
