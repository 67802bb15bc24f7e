/*
 * Exercises one file class over real files and over a file system that is hooked in for a path.
 * The hooked one offers only length and positioned reads and writes, so the position that seek and
 * read share must be kept by the file class itself. The hook is an object whose lifetime decides
 * how long the path is diverted. A last test lists folders.
 */
#include "infra/Infra3/FileSystem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "testkit/Testkit.h"

using namespace Quzon::Infra;

namespace {

std::vector<std::uint8_t> bytes(std::string_view text) { return {text.begin(), text.end()}; }

std::string readSome(CLfsFile& file, std::size_t count) {
    std::string text(count, '\0');
    text.resize(file.read({reinterpret_cast<std::uint8_t*>(text.data()), count}));
    return text;
}

// A record on a disk: it can tell its length and read at a position, and nothing more.
class Records : public IFileSystem {
public:
    std::unique_ptr<IFile> open(const std::string&, int mode) override {
        if (mode != OpenMode::Read) return nullptr;
        return std::make_unique<Record>();
    }

private:
    class Record : public IFile {
        const std::string text_ = "a record on a disk";
        std::int64_t length() override { return static_cast<std::int64_t>(text_.size()); }
        std::size_t readAt(std::int64_t position, std::span<std::uint8_t> out) override {
            // std::string::copy throws when it begins behind the end. Clamped to 18, a read at 100
            // copies nothing and returns 0.
            const auto begin = std::min(static_cast<std::size_t>(position), text_.size());
            return text_.copy(reinterpret_cast<char*>(out.data()), out.size(), begin);
        }
        std::size_t writeAt(std::int64_t, std::span<const std::uint8_t>) override { return 0; }
    };
};

}  // namespace

TEST(LfsFile, OpensByMode) {
    const testkit::TempFolder folder;
    const std::string path = folder / "x";
    CLfsFile file;
    // The file doesn't exist yet: without Create nothing opens it, and 0 and 3 are refused even
    // with Create.
    for (const int mode : {0, 1, 2, 0 | OpenMode::Create, 3 | OpenMode::Create})
        EXPECT_FALSE(file.open(path, mode)) << mode;
    EXPECT_FALSE(file.open(folder.path(), OpenMode::Read));

    ASSERT_TRUE(file.open(path, OpenMode::Write | OpenMode::Create));
    EXPECT_EQ(file.write(bytes("0123456789")), 10u);
    EXPECT_EQ(readSome(file, 1), "");
    ASSERT_TRUE(file.open(path, OpenMode::ReadWrite));
    EXPECT_EQ(file.write(bytes("ab")), 2u);
    // Reading goes on where writing stopped: behind ab, at 2, eight bytes are left of the hundred
    // asked for.
    EXPECT_EQ(readSome(file, 100), "23456789");
    ASSERT_TRUE(file.open(path, OpenMode::Read));
    EXPECT_EQ(file.write(bytes("x")), 0u);
    EXPECT_EQ(readSome(file, 3), "ab2");
    // Create empties a file that is already there.
    ASSERT_TRUE(file.open(path, OpenMode::ReadWrite | OpenMode::Create));
    EXPECT_EQ(file.length(), 0);

    EXPECT_TRUE(file.close());
    EXPECT_FALSE(file.close());
    EXPECT_EQ(file.length(), 0);
    EXPECT_FALSE(file.seek(0, 0));
    EXPECT_EQ(readSome(file, 1), "");
}

TEST(LfsFile, AHookedFileSeeksLikeAnyOther) {
    Records records;
    const std::string path = "/mnt/PhysicalDrive0/part1/17.zav";
    const auto hook = hookFileSystem(path, records);
    CLfsFile file;
    EXPECT_FALSE(file.open(path, OpenMode::Write | OpenMode::Create));
    EXPECT_FALSE(file.open(path + "x", OpenMode::Read));
    ASSERT_TRUE(file.open(path, OpenMode::Read));
    EXPECT_EQ(file.length(), 18);

    EXPECT_TRUE(file.seek(-4, 2));
    EXPECT_EQ(readSome(file, 10), "disk");
    EXPECT_TRUE(file.seek(2, 0));
    // Counts from the position: 2 + 7 is 9, where "on" begins.
    EXPECT_TRUE(file.seek(7, 1));
    EXPECT_EQ(readSome(file, 2), "on");
    // The position is 11 now. One step before the start, a sum beyond 64 bits and an unknown
    // origin are refused, and each leaves it at 11.
    EXPECT_FALSE(file.seek(-12, 1));
    EXPECT_FALSE(file.seek(INT64_MAX, 1));
    EXPECT_FALSE(file.seek(0, 3));
    EXPECT_EQ(file.position(), 11);
    EXPECT_TRUE(file.seek(100, 0));
    EXPECT_EQ(readSome(file, 1), "");
}

TEST(LfsFile, APathStaysHookedUntilItsLastHookGoes) {
    Records records;
    auto first = hookFileSystem("record", records);
    auto second = hookFileSystem("record", records);
    CLfsFile file;
    first.reset();
    EXPECT_TRUE(file.open("record", OpenMode::Read));
    second.reset();
    EXPECT_EQ(file.length(), 18) << "an open file stays open";
    EXPECT_FALSE(file.open("record", OpenMode::Read));
}

TEST(Folder, TellsAMissingOneFromAnEmptyOne) {
    const testkit::TempFolder folder;
    // An empty folder gives a list without entries, a missing one gives no list.
    EXPECT_EQ(listFolder(folder.path())->size(), 0u);
    EXPECT_FALSE(listFolder(folder / "missing"));
}
