/*
 * Runs the file functions against real files, folders and pipes in temporary folders and pins down
 * what callers may rely on: what each way of opening does to a file, how far positions reach, and
 * which errno value is left after a failure. Two helpers write and read small texts through the
 * same File class that is under test, so their own checks fail too when the basics break. The
 * lookup of settings in INI files is tested here as well.
 */
#include "platform/file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <filesystem>
#include <string>

#include "platform/ini.h"
#include "testkit/Testkit.h"

namespace {

using platform::Access;
using platform::Disposition;
using platform::File;
using platform::From;

// Gives at most the first 1000 bytes. If the file doesn't open, the check fails but the test goes
// on.
std::string readAll(const std::string& path) {
    File file;
    std::string text(1000, '\0');
    EXPECT_TRUE(file.open(path, Access::read, Disposition::openExisting));
    text.resize(file.read(text.data(), text.size()));
    EXPECT_EQ(file.error(), 0);
    return text;
}

// Replaces what was there. A failed ASSERT leaves only this function; the calling test goes on.
void writeText(const std::string& path, const std::string& text) {
    File file;
    ASSERT_TRUE(file.open(path, Access::write, Disposition::createAlways));
    ASSERT_EQ(file.write(text.data(), text.size()), text.size());
}

TEST(File, DispositionDecidesWhatBecomesOfAFile) {
    const testkit::TempFolder folder;
    struct Case {
        Disposition disposition;
        bool opensNew;
        const char* leavesOld;  // null: refused
    };
    // The columns tell whether a missing file gets made and what is left of one that held "old". 9
    // is no known disposition and must be refused without touching the file.
    for (const Case& c :
         {Case{Disposition::createNew, true, nullptr}, Case{Disposition::createAlways, true, ""},
          Case{Disposition::openExisting, false, "old"}, Case{Disposition::openAlways, true, "old"},
          Case{Disposition::truncateExisting, false, ""}, Case{Disposition{9}, false, nullptr}}) {
        SCOPED_TRACE(static_cast<int>(c.disposition));
        const std::string path = folder / "file";
        // The round before left a file here, and the first half needs it missing.
        std::filesystem::remove(path);
        EXPECT_EQ(File().open(path, Access::readWrite, c.disposition), c.opensNew);
        EXPECT_EQ(std::filesystem::exists(path), c.opensNew);

        writeText(path, "old");
        EXPECT_EQ(File().open(path, Access::readWrite, c.disposition), c.leavesOld != nullptr);
        EXPECT_EQ(readAll(path), c.leavesOld ? c.leavesOld : "old");
    }
}

// Opening one end of a pipe can wait until somebody opens the other, which would hang the caller.
// All three kinds of access are refused instead.
TEST(File, DoesntWaitForTheOtherEndOfAPipe) {
    const testkit::TempFolder folder;
    const std::string path = folder / "pipe";
    ASSERT_EQ(::mkfifo(path.c_str(), 0600), 0);
    for (const Access access : {Access::read, Access::write, Access::readWrite})
        EXPECT_FALSE(File().open(path, access, Disposition::openExisting));
}

TEST(File, MovesInSixtyFourBits) {
    const testkit::TempFolder folder;
    // Beyond 2^32 = 4294967296, so a position cut to 32 bits would show. Where the file system
    // can, the gap before the text takes no room.
    constexpr std::int64_t far = 5'000'000'000;
    File file;
    ASSERT_TRUE(file.open(folder / "sparse", Access::readWrite, Disposition::createNew));
    ASSERT_TRUE(file.seek(far));
    ASSERT_EQ(file.write("0123456789", 10), 10u);
    EXPECT_EQ(file.size(), far + 10);

    std::string text(4, ' ');
    // The end is at far + 10, so 4 back from it is far + 6.
    ASSERT_TRUE(file.seek(4, From::end));  // counts back
    EXPECT_EQ(file.position(), far + 6);
    EXPECT_EQ(file.read(text.data(), 4), 4u);
    EXPECT_EQ(text, "6789");
    // The last read ended at far + 10; 7 back is far + 3, where "3456" starts, and reading that
    // ends at far + 7.
    ASSERT_TRUE(file.seek(-7, From::current));
    EXPECT_EQ(file.read(text.data(), 4), 4u);
    EXPECT_EQ(text, "3456");

    // The first two lead to one byte before the start: -1, and far + 10 - (far + 11). The other
    // two don't fit in 64 bits: INT64_MIN can't be negated, nor INT64_MAX added to far + 7. A
    // refused move must leave the position alone.
    for (const auto& [distance, from] : {std::pair{std::int64_t{-1}, From::begin},
                                         {far + 11, From::end},
                                         {INT64_MIN, From::end},
                                         {INT64_MAX, From::current}}) {
        EXPECT_FALSE(file.seek(distance, from)) << distance;
        EXPECT_EQ(file.position(), far + 7);
    }
}

TEST(File, TellsTroubleFromTheEnd) {
    const testkit::TempFolder folder;
    writeText(folder / "file", "abc");
    File file;
    char buffer[8];
    ASSERT_TRUE(file.open(folder / "file", Access::read, Disposition::openExisting));
    EXPECT_EQ(file.read(buffer, 8), 3u);
    // Zero bytes can mean the end or trouble; only error() tells them apart.
    EXPECT_EQ(file.read(buffer, 8), 0u);
    EXPECT_EQ(file.error(), 0);
    EXPECT_EQ(file.write("x", 1), 0u);
    EXPECT_EQ(file.error(), EBADF);

    // What can't be opened leaves the open file alone.
    EXPECT_FALSE(file.open(folder.path(), Access::read, Disposition::openExisting));
    EXPECT_EQ(file.error(), EISDIR);
    EXPECT_FALSE(file.open(folder / "missing", Access::read, Disposition::openExisting));
    EXPECT_EQ(file.error(), ENOENT);
    // This is still the file opened before the two failures, and its byte 1 is 'b'.
    EXPECT_TRUE(file.seek(1));
    EXPECT_EQ(file.read(buffer, 1), 1u);
    EXPECT_EQ(buffer[0], 'b');

    EXPECT_TRUE(file.close());
    // Nothing is open any more, so closing again fails, and reading sets an error where the end of
    // a file would not.
    EXPECT_FALSE(file.close());
    EXPECT_EQ(file.read(buffer, 1), 0u);
    EXPECT_EQ(file.error(), EBADF);
}

TEST(File, StatusOfFilesAndFolders) {
    const testkit::TempFolder folder;
    writeText(folder / "file", "abc");
    platform::FileStatus status;
    ASSERT_TRUE(platform::readStatus(folder / "file", status));
    EXPECT_EQ(status.size, 3);
    EXPECT_FALSE(status.isFolder);
    // Seconds since 1970, like std::time, with ten minutes of leeway for the clock of the file
    // system.
    for (const auto time : {status.modified, status.accessed, status.created}) {
        EXPECT_NEAR(static_cast<double>(time), static_cast<double>(std::time(nullptr)), 600);
    }
    ASSERT_TRUE(platform::createFolder(folder / "sub"));
    // A folder that is there already counts as a failure.
    EXPECT_FALSE(platform::createFolder(folder / "sub"));
    ASSERT_TRUE(platform::readStatus(folder / "sub", status));
    EXPECT_TRUE(status.isFolder);
    EXPECT_FALSE(platform::readStatus(folder / "missing", status));
    EXPECT_FALSE(platform::isAccessible(folder / "missing", 0));
}

TEST(Ini, FindsTheKeyOfItsSection) {
    const testkit::TempFolder folder;
    const std::string longText(100, 'x');
    // A byte order mark stands before the first section, blanks within the brackets of another,
    // comments look like keys, one key comes twice, and the last line has no end.
    writeText(folder / "a.ini",
              "\xEF\xBB\xBF[Other]\r\nloglevel=1\r\n; loglevel=2\r\n[ DEBUG ]\r\nempty=\r\n ;loglevel=3\r\n"
              "LogLevel = 6 \r\nloglevel=7\r\nquoted=\" a=b \"\r\nlong=" +
                  longText + "\r\n[last]\r\nkey=no line end");
    struct Case {
        const char *section, *key;
        std::string value;
    };
    // Sections and keys match in either case, and the first of two equal keys wins: 6, not 7.
    // Quotes go but the blanks within them stay, and so does an = in the value. Values are cut
    // after 63 characters. What is missing gives the same empty text as a key without a value.
    for (const Case& c : {Case{"DEBUG", "loglevel", "6"}, Case{"other", "LOGLEVEL", "1"},
                          Case{"DEBUG", "quoted", " a=b "}, Case{"DEBUG", "empty", ""},
                          Case{"DEBUG", "long", longText.substr(0, 63)}, Case{"last", "key", "no line end"},
                          Case{"DEBUG", "missing", ""}, Case{"missing", "loglevel", ""}}) {
        EXPECT_EQ(platform::iniText(folder / "a.ini", c.section, c.key), c.value)
            << c.section << " " << c.key;
    }
    EXPECT_EQ(platform::iniText(folder / "missing.ini", "DEBUG", "loglevel"), "");
}

TEST(File, WritesIntoWhatIsNoFile) {
    const testkit::TempFolder folder;
    const std::string pipe = folder / "pipe", text = "text";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_FALSE(platform::writeInto(pipe, text.data(), text.size())) << "nobody reads";
    // Without O_NONBLOCK this would wait for a writer that never comes. The reader must stay open
    // until the text is read, or the pipe loses it.
    const int reader = ::open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
    EXPECT_TRUE(platform::writeInto(pipe, text.data(), text.size()));
    std::string read(text.size(), ' ');
    EXPECT_EQ(::read(reader, read.data(), read.size()), static_cast<ssize_t>(text.size()));
    EXPECT_EQ(read, text);
    ::close(reader);
    EXPECT_TRUE(platform::writeInto("/dev/null", text.data(), text.size()));
    testkit::writeFile(folder / "file", {});
    // An ordinary file is refused, unlike the pipe and the device.
    EXPECT_FALSE(platform::writeInto(folder / "file", text.data(), text.size()));
}

}  // namespace
