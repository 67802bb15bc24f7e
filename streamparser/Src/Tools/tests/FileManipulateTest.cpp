#include "streamparser/Src/Tools/FileManipulate.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "infra/Utils/ModuleLoader.h"
#include "streamparser/Src/Tools/EfsFile.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

std::vector<std::uint8_t> pattern() {
    std::vector<std::uint8_t> data(5000);
    std::iota(data.begin(), data.end(), std::uint8_t{3});
    return data;
}

void expectReadsAsOneFile(IFileManipulate& file, const std::vector<std::uint8_t>& data) {
    ASSERT_TRUE(file.IsOpen());
    std::vector<std::uint8_t> out(data.size() + 10);
    ASSERT_TRUE(file.Seek(10, 0));
    EXPECT_EQ(file.GetLength(), static_cast<std::int64_t>(data.size()));  // leaves the position alone
    EXPECT_EQ(file.Read(std::span(out).first(4)), 4);
    EXPECT_EQ(out[0], data[10]);
    ASSERT_TRUE(file.Seek(-4, 1));
    EXPECT_EQ(file.Read(out), static_cast<std::int64_t>(data.size() - 10));
    EXPECT_TRUE(std::equal(data.begin() + 10, data.end(), out.begin()));
    EXPECT_EQ(file.Read(out), 0);
    ASSERT_TRUE(file.Seek(-1, 2));
    EXPECT_EQ(file.Read(out), 1);
    EXPECT_EQ(out[0], data.back());
    EXPECT_FALSE(file.Seek(-1, 0));
    EXPECT_EQ(file.Read({}), 0);
}

}  // namespace

TEST(FileManipulate, WritesAndReadsLocalFiles) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    const auto data = pattern();
    EXPECT_FALSE(OpenFileManipulate(path, FileMode::ReadWrite)->IsOpen());
    EXPECT_EQ(OpenFileManipulate(path, FileMode::Write)->Write(data), 5000);
    const auto file = OpenFileManipulate(path, FileMode::Read);
    EXPECT_EQ(file->GetFileName(), path);
    expectReadsAsOneFile(*file, data);
    EXPECT_EQ(file->Write(data), 0);
    EXPECT_TRUE(file->Close());
    EXPECT_FALSE(file->Close());
    EXPECT_EQ(OpenFileManipulate(path, FileMode::ReadWriteNew)->GetLength(), 0);
}

TEST(FileManipulate, GivesAnObjectForWhatCannotBeOpened) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "file", pattern());
    const std::string path = folder / "file";
    for (const auto& [name, mode] : {std::pair<std::string, int>{folder / "missing", 0},
                                     {path, 5},
                                     {path, -1},
                                     {"", 0},
                                     {"EFS://u:p@here:7/x", 0},
                                     {"efs://u:p@here:7/x", 1},
                                     {"efs://here:7/x", 0}}) {
        SCOPED_TRACE(name);
        const auto file = OpenFileManipulate(name, mode);
        EXPECT_FALSE(file->IsOpen());
        EXPECT_EQ(file->GetLength(), 1);
        EXPECT_EQ(file->GetFileName(), "Null");
        std::uint8_t byte;
        EXPECT_EQ(file->Read({&byte, 1}), 0);
    }
}

TEST(FileManipulate, ReadsFromAStorageServer) {
    const testkit::TempFolder folder;
    const std::string path = folder / "file";
    testkit::writeFile(path, pattern());
    const std::string address = "efs://u:p:@w@here:7/" + path;
    const auto file = OpenFileManipulate(address, FileMode::Read);
    EXPECT_EQ(file->GetFileName(), address);
    expectReadsAsOneFile(*file, pattern());
    EXPECT_FALSE(OpenFileManipulate("efs://u:wrong@here:7/" + path, FileMode::Read)->IsOpen());
    EXPECT_FALSE(OpenFileManipulate(address + ".missing", FileMode::Read)->IsOpen());

    // Without the library beside it.
    qzplay::SetDllModuleHandle(reinterpret_cast<const void*>(&std::fopen));
    EXPECT_FALSE(OpenFileManipulate(address, FileMode::Read)->IsOpen());
    qzplay::SetDllModuleHandle(nullptr);
}

TEST(EfsAddress, SplitsOnlyWholeAddresses) {
    const auto address = SplitEfsAddress("efs://user:a:b@c@host.example:8080/folder/file.zav");
    ASSERT_TRUE(address);
    EXPECT_EQ(address->user, "user");
    EXPECT_EQ(address->password, "a:b@c");
    EXPECT_EQ(address->host, "host.example");
    EXPECT_EQ(address->port, 8080);
    EXPECT_EQ(address->path, "folder/file.zav");
    EXPECT_TRUE(SplitEfsAddress("efs://u:p@h:1/x"));
    for (const char* broken :
         {"", "efs://", "efs://u:p@h:1/", "efs://u:p@h:1", "efs://h:1/x", "efs://u@h:1/x", "efs://:p@h:1/x",
          "efs://u:@h:1/x", "efs://u:p@:1/x", "efs://u:p@h:/x", "efs://u:p@h/x", "http://u:p@h:1/x"})
        EXPECT_FALSE(SplitEfsAddress(broken)) << broken;
}
