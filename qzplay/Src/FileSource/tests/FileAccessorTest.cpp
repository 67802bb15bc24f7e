#include "qzplay/Src/FileSource/FileAccessor.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <string>

#include "infra/Infra3/FileSystem.h"
#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ModuleLoader.h"
#include "qzplay/Src/FileSource/FileQZ.h"
#include "qzplay/Src/FileSource/tests/RecordDisk.h"
#include "testkit/Testkit.h"

using namespace qzplay;

namespace {

const std::string kText = "0123456789";

std::string read(CFileAccessor& file, int length) {
    std::string text(static_cast<std::size_t>(length), '?');
    text.resize(static_cast<std::size_t>(file.Read(text.data(), length)));
    return text;
}

}  // namespace

TEST(FileAccessor, TellsByThePathWhatAFileLiesOn) {
    for (const auto& [path, kind] : {std::pair<const char*, int>{"/home/x.zav", FileKind::Local},
                                     {"/mnt/usb/x.zav", FileKind::Local},
                                     {"/mntPhysicalDrive0/x", FileKind::Local},
                                     {"/mnt/PhysicalDrive0/p/d/c/t/ty/1/2.zav", FileKind::DiskRecord},
                                     {"efs://u:p@h:1/x", FileKind::Storage},
                                     {"/mnt/PhysicalDrive0/efs://u:p@h:1/x", FileKind::Storage}})
        EXPECT_EQ(FileKindOf(path), kind) << path;
}

TEST(FileAccessor, ReadsLocalFiles) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    std::ofstream(path) << kText;
    CFileAccessor file;
    VEXO_FileStat stat{};
    EXPECT_EQ(file.Open(nullptr, 1), 0);
    EXPECT_EQ(file.GetStat(&stat), 0);
    EXPECT_EQ(file.Open((folder / "missing").c_str(), 1), 0);
    EXPECT_EQ(file.Open(path.c_str(), 1), 0);  // the other one wasn't closed
    file.Close();
    EXPECT_EQ(file.Open(path.c_str(), 3), 0);
    file.Close();
    ASSERT_NE(file.Open(path.c_str(), 1), 0);
    ASSERT_EQ(file.GetStat(&stat), 1);
    EXPECT_EQ(stat.size, 10);
    EXPECT_GT(stat.modified, 1'000'000'000);
    EXPECT_EQ(read(file, 4), "0123");
    file.Seek(2, 1);
    EXPECT_EQ(read(file, 2), "67");
    file.Seek(3, 2);
    EXPECT_EQ(read(file, 10), "789");
    EXPECT_EQ(read(file, 10), "");
}

TEST(FileAccessor, ReadsFromAStorageServerAndTellsNoPassword) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    std::ofstream(path) << kText;
    SetModuleInstance(reinterpret_cast<const void*>(&kText));
    testing::internal::CaptureStdout();
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Debug);
    CFileAccessor file;
    EXPECT_EQ(file.Open(("efs://u:p:@w@here:7/" + path).c_str(), 1), 1);
    VEXO_FileStat stat{};
    EXPECT_EQ(file.GetStat(&stat), 1);
    EXPECT_EQ(stat.size, 10);
    EXPECT_EQ(read(file, 4), "0123");
    EXPECT_NE(file.Seek(3, 2), 0);
    EXPECT_EQ(read(file, 10), "789");
    EXPECT_EQ(read(file, 10), "");  // and comes back
    file.Close();
    for (const char* address : {"efs://u:wrong@here:7/x", "efs://u:p:@w@here:7/missing", "efs://here:7/x",
                                "efs://u:p:@w@here/x", "efs://u:p:@w@here:7/", "x efs://u:p:@w@here:7/x"}) {
        EXPECT_EQ(file.Open(address, 1), 0) << address;
        file.Close();
    }
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    const std::string log = testing::internal::GetCapturedStdout();
    EXPECT_NE(log.find("EFS initfile success"), std::string::npos);
    EXPECT_NE(log.find("Parse url fail"), std::string::npos);
    EXPECT_EQ(log.find("p:@w"), std::string::npos);
    EXPECT_EQ(log.find("wrong"), std::string::npos);
}

TEST(FileAccessor, ReadsRecordsOnDisks) {
    const std::vector<std::uint8_t> record = Quzon::QZFS::someBytes(3000, 1);
    const RecordDisk disk(record);
    CFileQZ file;
    VEXO_FileStat stat{};
    std::vector<std::uint8_t> bytes(4000);
    ASSERT_EQ(file.OpenEx(disk.path.c_str(), 1, nullptr), 1);
    ASSERT_EQ(file.GetStat(&stat), 1);
    EXPECT_EQ(stat.size, 3000);
    EXPECT_EQ(file.Seek(0, 1), 0);
    EXPECT_EQ(file.Seek(0, 2), 0);
    EXPECT_EQ(file.Seek(-1, 0), 0);
    EXPECT_EQ(file.Read(bytes.data(), 4000), 3000);
    EXPECT_TRUE(std::equal(record.begin(), record.end(), bytes.begin()));
    EXPECT_EQ(file.Seek(2999, 0), 1);
    EXPECT_EQ(file.Read(bytes.data(), 4000), 1);
    EXPECT_EQ(file.Read(bytes.data(), 4000), 0);

    // Everybody else opens the path as long as somebody has the record open.
    Quzon::Infra::CLfsFile other;
    { EXPECT_EQ(CFileQZ().OpenEx(disk.path.c_str(), 1, nullptr), 1); }
    ASSERT_TRUE(other.open(disk.path, Quzon::Infra::OpenMode::Read));
    EXPECT_EQ(other.length(), 3000);
    EXPECT_TRUE(other.seek(-1, 2));
    EXPECT_EQ(other.read(bytes), 1u);
    EXPECT_EQ(file.Close(), 1);
    EXPECT_FALSE(Quzon::Infra::CLfsFile().open(disk.path, Quzon::Infra::OpenMode::Read));

    // With another mode only the way is opened.
    EXPECT_EQ(file.OpenEx(disk.path.c_str(), 2, nullptr), 1);
    EXPECT_EQ(file.Read(bytes.data(), 1), 0);
    EXPECT_EQ(file.OpenEx("/mnt/PhysicalDrive0/PhysicalDrive0-0/d/c/t/ty/3/99999.zav", 1, nullptr), 0);
    EXPECT_EQ(file.OpenEx(nullptr, 1, nullptr), 0);
}

TEST(FileAccessor, SplitsThePathOfARecord) {
    struct Case {
        const char* path;
        std::string device, partition;
        std::uint32_t kibibytes, number;
    };
    for (const Case& c :
         {Case{"/mnt/ide0/part1/2024-03-15/001/t/video/2048/17.zav", "ide0", "part1", 2048, 17},
          Case{"/mnt/ide0/part1", "ide0", "part1", 0, 0}, Case{"/mnt/ide0//d/c/t/ty/x/17", "ide0", "", 0, 17},
          Case{"/mnt/0123456789012345678901234567890123456789/p/d/c/t/ty/99999999999/1.x",
               "0123456789012345678901234567890", "p", 0, 1}}) {
        _FILE_INFO record{};
        EXPECT_TRUE(SplitRecordPath(c.path, record));
        EXPECT_EQ(record.devicePath, c.device);
        EXPECT_EQ(record.partitionName, c.partition);
        EXPECT_EQ(record.kibibytes, c.kibibytes);
        EXPECT_EQ(record.firstCluster, c.number);
    }
    _FILE_INFO record{};
    EXPECT_FALSE(SplitRecordPath(nullptr, record));
}
