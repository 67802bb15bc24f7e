// The functions for recorder disks, called through the shared library. The disk is made by the test itself.

#include <grp.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "qzfs/tests/TestDisk.h"
#include "qzplay/Src/FileSource/tests/RecordDisk.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

using Quzon::Infra::putLe;
using Quzon::QZFS::Bytes, Quzon::QZFS::someBytes, Quzon::QZFS::TestDisk;

// Makes small recorder disks as images, names them in VAULTINE_DISKS and checks what the library
// reports of their records, tables, events and condition. The library keeps the disks it found, so
// a test prepares its image first, then calls initDisk, and only then asks by disk number. Other
// tests cover drives that hold no recorder disk, formatting, and the making of reader objects.
constexpr std::uint8_t kReader[16] = VEXO_FILE_READER_ID;

// The variable must be set before the call, because VEXO_InitDisk finds the image through it. The
// result is the number of recorder disks found: 1 for a good image, 0 for files that are none.
int initDisk(const std::string& image) {
    ::setenv("VAULTINE_DISKS", image.c_str(), 1);
    return VEXO_InitDisk();
}

// The path by which the library opens it.
std::string firstRecord() {
    // pathOf takes the library's own type while the export fills VEXO_FILE_INFO, so the cast needs
    // both to have the same layout.
    _FILE_INFO record{};
    std::uint32_t count = 1;
    EXPECT_EQ(
        VEXO_QueryFileList(-1, 0, 0xFFFFFFFF, &count, reinterpret_cast<VEXO_FILE_INFO*>(&record), 0, 0, 0),
        0);
    return qzplay::pathOf(record);
}

void addArea(const TestDisk& disk, int partition, const std::string& name, const Bytes& data) {
    // A failed ASSERT leaves only this helper, not the test that called it.
    const auto writer = disk.write(partition);
    ASSERT_TRUE(writer->AddArea(name, data));
    ASSERT_TRUE(writer->Close());
}

}  // namespace

TEST(DiskExports, LetAProgramInCCopyARecord) {
    const Bytes record = testkit::readFile(testkit::clip("plain.zav"));
    const qzplay::RecordDisk disk(record);
    const testkit::TempFolder folder;
    const std::string target = folder / "copy.zav";
    ::setenv("VAULTINE_DISKS", disk.disk.path().c_str(), 1);
    // The program runs as a process of its own and inherits the variable set above. A status of 0
    // means that it ran and copied to the end.
    ASSERT_EQ(std::system((testkit::quoted(COPY_RECORD) + " " + testkit::quoted(target)).c_str()), 0);
    EXPECT_TRUE(testkit::readFile(target) == record);
}

TEST(DiskExports, ListRecordsByTime) {
    const TestDisk disk;
    const auto writer = disk.write();
    for (std::uint8_t i = 0; i < 5; ++i) {
        // The five records start at 1000, 1100 and so on to 1400, and each lasts 50.
        const std::uint32_t start = 1000 + 100u * i;
        addRecord(*writer, {.channel = i, .start = start, .end = start + 50}, someBytes(3000, i));
    }
    writer->Close();
    ASSERT_EQ(initDisk(disk.path()), 1);
    std::vector<VEXO_FILE_INFO> records(10);
    struct Case {
        const char* name;
        std::uint32_t start, end, room;
        int result;
        std::uint32_t found;
    };
    // The range from 1120 to 1300 cuts into the record at 1100 to 1150, holds the one at 1200 to
    // 1250 and ends where the next one starts; two must be found. Too little room is no error:
    // with room for 2 of 5 the result is still 0. Finding nothing, or having no room, gives 5.
    for (const Case& c : {Case{"all", 0, 0xFFFFFFFF, 10, 0, 5}, Case{"little room", 0, 0xFFFFFFFF, 2, 0, 2},
                          Case{"some", 1120, 1300, 10, 0, 2}, Case{"none", 5000, 6000, 10, 5, 0},
                          Case{"no room", 0, 0xFFFFFFFF, 0, 5, 0}}) {
        SCOPED_TRACE(c.name);
        // The count goes in as room and comes back as the number found, so it needs a new value
        // for each case.
        std::uint32_t count = c.room;
        EXPECT_EQ(VEXO_QueryFileList(-1, c.start, c.end, &count, records.data(), 0, 0, 0), c.result);
        EXPECT_EQ(count, c.found);
    }
    std::uint32_t count = 10;
    // Without an array the room of 10 must not be believed: the count comes back as 0. The call
    // below leaves out the count as well.
    EXPECT_EQ(VEXO_QueryFileList(-1, 0, 0xFFFFFFFF, &count, nullptr, 0, 0, 0), 5);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(VEXO_QueryFileList(-1, 0, 1, nullptr, nullptr, 0, 0, 0), 5);
}

TEST(DiskExports, ReadTheTablesOfARecorder) {
    const TestDisk disk({50, 50});
    const Bytes first = someBytes(VEXO_CHANNEL_INFO_LENGTH, 1),
                second = someBytes(VEXO_CHANNEL_INFO_LENGTH, 2);
    addArea(disk, 0, "chinfo", first);
    addArea(disk, 1, "chinfo", second);
    // Tags 0, 3 and one that lies beyond the area are in use.
    Bytes tags(8192 + 5 * 288);
    // The area starts with 8192 bytes of bits, one for each tag, lowest bit first; entries of 288
    // bytes follow. 0b1001 marks tags 0 and 3.
    tags[0] = 0b1001;
    // The highest bit of the last byte stands for tag 8191 * 8 + 7 = 65535, far behind the five
    // entries that are there. It must be left out, not read from beyond the area.
    tags[8191] = 0x80;
    tags[8192] = 'a';
    tags[8192 + 3 * 288] = 'b';
    // The text of a tag starts 32 bytes into its entry, behind the head.
    tags[8192 + 3 * 288 + 32] = 'c';
    addArea(disk, 1, "Tagex", tags);
    ASSERT_EQ(initDisk(disk.path()), 1);

    Bytes channels(2 * VEXO_CHANNEL_INFO_LENGTH);
    EXPECT_EQ(VEXO_QueryChannelInfo(0, channels.data()), 4096);
    // The areas of both partitions come back one behind the other, in the order of the partitions.
    EXPECT_TRUE(std::equal(first.begin(), first.end(), channels.begin()));
    EXPECT_TRUE(std::equal(second.begin(), second.end(), channels.begin() + VEXO_CHANNEL_INFO_LENGTH));
    EXPECT_EQ(VEXO_QueryChannelInfo(0, nullptr), 0);
    EXPECT_EQ(VEXO_QueryChannelInfo(7, channels.data()), 0);

    std::vector<VEXO_TAG_INFO> found(3);
    // Three bits are set, but only two have an entry. Used tags are packed together, so tag 3
    // lands in found[1].
    ASSERT_EQ(VEXO_QueryTagInfo(0, found.data(), 3), 2);
    EXPECT_EQ(found[0].head[0], 'a');
    EXPECT_EQ(found[1].head[0], 'b');
    EXPECT_EQ(found[1].text[0], 'c');
    // The room of 1 limits the result although two tags exist.
    EXPECT_EQ(VEXO_QueryTagInfo(0, found.data(), 1), 1);
}

TEST(DiskExports, ReadTheEventsOfARecord) {
    struct Case {
        const char* name;
        const char* magic;
        std::uint32_t type, offset, length;
        std::size_t written;
    };
    // Only a record with the magic QZII and type 4 gives events. In the last case 100 + 0xFFFFFFF0
    // would wrap round to 84 in 32 bits and seem to fit, so it shows that the bounds are checked
    // without such a wrap.
    for (const Case& c : {Case{"events", "QZII", 4, 100, 50, 50}, Case{"no header", "QZAV", 4, 100, 50, 0},
                          Case{"an index alone", "QZII", 1, 100, 50, 0},
                          Case{"too many", "QZII", 4, 100, 600'000, VEXO_EVENT_RECORD_LENGTH},
                          Case{"more than the record holds", "QZII", 4, 100, 0xFFFFFFF0, 0}}) {
        SCOPED_TRACE(c.name);
        // All bytes are 7 but those of the header, which end before offset 100, so counting sevens
        // in the output tells how much was copied.
        Bytes record(700'000, 7);
        std::copy_n(c.magic, 4, record.begin());
        putLe(&record[24], c.type);
        putLe(&record[28], c.offset);
        putLe(&record[32], c.length);
        const qzplay::RecordDisk disk(record);
        ASSERT_EQ(initDisk(disk.disk.path()), 1);
        // One byte more than the most that may be written: if the copy went too far by one, the
        // count would be too high.
        Bytes events(VEXO_EVENT_RECORD_LENGTH + 1);
        // The result is 1 even when nothing is copied, so only the buffer shows the difference.
        EXPECT_EQ(VEXO_QueryEventRecord(firstRecord().c_str(), events.data()), 1);
        EXPECT_EQ(static_cast<std::size_t>(std::ranges::count(events, 7)), c.written);
    }
    EXPECT_EQ(VEXO_QueryEventRecord("/mnt/PhysicalDrive0/none", nullptr), 1);
}

TEST(DiskExports, TellHowMuchOfADiskIsListed) {
    using namespace Quzon::QZFS;
    struct Case {
        const char* name;
        std::vector<std::uint64_t> lost;  // sectors
        int records;
    };
    Sector block;
    {
        const TestDisk disk;
        // A first disk is made just to learn where the lists lie; those built in the loop the same
        // way have them at the same place.
        block = disk.contents().at(superblock::kSector);
    }
    const std::uint64_t lists = block.get(superblock::kAreaTable);
    // Each table has a second copy, and losing one of the two costs nothing. With both partition
    // tables gone some records are still listed, with both lists gone none, yet the drive counts
    // as a recorder disk in each case.
    for (const Case& c :
         {Case{"sound", {}, VEXO_RECORDS_ALL}, Case{"a PC has initialised it", {0}, VEXO_RECORDS_ALL},
          Case{"... and left the table's copy alone", {0, table::kSector}, VEXO_RECORDS_ALL},
          Case{"both tables are lost", {table::kSector, table::kCopy}, VEXO_RECORDS_SOME},
          Case{"lists of another make", {lists, lists + areas::kCopyDistance}, VEXO_RECORDS_NONE}}) {
        SCOPED_TRACE(c.name);
        const TestDisk disk;
        int error = 0;
        const auto drive = platform::Drive::open(disk.path(), error);
        // The sectors are wiped before initDisk, so that the library meets the damage when it
        // first reads the disk.
        for (const std::uint64_t sector : c.lost) EXPECT_TRUE(drive->clear(sector, 1));
        ASSERT_EQ(initDisk(disk.path()), 1);
        VEXO_DISK_INFO info;
        ASSERT_EQ(VEXO_GetDiskInfo(0, &info), 1);
        EXPECT_EQ(info.device, disk.path());
        EXPECT_STREQ(info.model, "disk");
        EXPECT_EQ(VEXO_FindDisk(info.devicePath), 0);
        EXPECT_EQ(info.size, static_cast<std::int64_t>(TestDisk::kSectors * kSectorSize));
        EXPECT_EQ(info.records, c.records);
        EXPECT_EQ(VEXO_GetDiskInfo(1, &info), 0);
        EXPECT_EQ(VEXO_GetDiskInfo(-1, &info), 0);
        EXPECT_EQ(VEXO_GetDiskInfo(0, nullptr), 0);
        // A name without its number matches no disk, not the first one.
        EXPECT_EQ(VEXO_FindDisk("PhysicalDrive"), -1);
        EXPECT_EQ(VEXO_FindDisk(nullptr), -1);
    }
}

TEST(DiskExports, TellWhyADriveIsNoRecorderDisk) {
    namespace fs = std::filesystem;
    const testkit::TempFolder folder;
    const std::string locked = folder / "locked", film = folder / "12:30.mp4", missing = folder / "missing";
    testkit::writeFile(film, Bytes(4096));
    testkit::writeFile(locked, Bytes(4096));
    // Only the group may read. An owner who isn't root is refused too, even as a member of that
    // group, because the system looks at the owner's rights first.
    fs::permissions(locked, fs::perms::group_read);
    // The other user that root turns into must be able to enter the folder, or the files in it
    // would fail for the wrong reason.
    fs::permissions(folder.path(), fs::perms::all);
    // The administrator may read everything: the test does it as somebody who isn't in the file's group.
    const bool isRoot = ::geteuid() == 0;
    const gid_t readers = isRoot ? 65534 : ::getegid();
    // A user id of -1 leaves the owner as it is and changes only the group.
    ASSERT_EQ(::chown(locked.c_str(), static_cast<uid_t>(-1), readers), 0);
    // Only the effective user changes, so root can return to its rights after the call.
    ASSERT_EQ(isRoot ? ::seteuid(65534) : 0, 0);
    // Colons separate the drives in the list, so the one in the film's name is written with a
    // backslash before it.
    const int disks = initDisk(locked + ":" + missing + ":" + folder.path().string() + ":" +
                               (folder / "12\\:30.mp4").string());
    ASSERT_EQ(isRoot ? ::seteuid(0) : 0, 0);
    EXPECT_EQ(disks, 0);

    struct Case {
        std::string device;
        int error;
        std::string group;
    };
    // The computer's own drives are among these.
    std::vector<VEXO_DRIVE_INFO> drives(32);
    const int count = VEXO_QueryOtherDrives(drives.data(), 32);
    // The locked file names the group that could read it; for the others the group stays empty. An
    // error of 0 means that the film could be read but is no recorder disk.
    for (const Case& c : {Case{locked, EACCES, ::getgrgid(readers)->gr_name}, Case{missing, ENOENT, ""},
                          Case{folder.path(), ENOTBLK, ""}, Case{film, 0, ""}}) {
        SCOPED_TRACE(c.device);
        const auto drive = std::ranges::find(drives, c.device, &VEXO_DRIVE_INFO::device);
        ASSERT_NE(drive, drives.end());
        EXPECT_EQ(drive->model, fs::path(c.device).filename());
        EXPECT_EQ(drive->error, c.error);
        EXPECT_EQ(drive->group, c.group);
        EXPECT_EQ(drive->named, 1);
    }
    // Without an array the call only counts, whatever room is claimed.
    EXPECT_EQ(VEXO_QueryOtherDrives(nullptr, 7), count);
}

TEST(DiskExports, CleanADiskOnlyWhenConfirmed) {
    const TestDisk disk;
    ASSERT_EQ(initDisk(disk.path()), 1);
    // Only exactly 1 confirms; other values that count as true in C, such as 2 and -1, must be
    // refused.
    for (const int confirm : {0, 2, -1}) EXPECT_EQ(VEXO_FormatDisk(0, confirm), 0);
    EXPECT_EQ(VEXO_FormatDisk(9, 1), 0);
    // The variable still names the image, so finding it again proves that the refused calls left
    // it whole. After the confirmed one it is no longer found.
    ASSERT_EQ(VEXO_InitDisk(), 1);
    EXPECT_EQ(VEXO_FormatDisk(0, 1), 1);
    EXPECT_EQ(VEXO_InitDisk(), 0);
}

TEST(DiskExports, MakeOnlyWhatIsKnown) {
    std::uint8_t id[16];
    std::copy_n(kReader, 16, id);
    void* object = nullptr;
    ASSERT_EQ(VEXO_CreateInstance(id, &object), 1);
    auto* reader = static_cast<qzplay::IFileImpl*>(object);
    // A reader that has nothing open answers 0 to both calls.
    EXPECT_EQ(reader->Open("/mnt/PhysicalDrive0/x", 1), 0);
    EXPECT_EQ(reader->Read(id, 1), 0);
    VEXO_Release(object);
    VEXO_Release(nullptr);
    // One changed bit makes the id unknown. The pointer then must keep its old value, which is why
    // it starts as something other than null.
    id[15] ^= 1;
    void* unchanged = &id;
    EXPECT_EQ(VEXO_CreateInstance(id, &unchanged), 0);
    EXPECT_EQ(unchanged, &id);
    // The call reports success but leaves the numbers alone: 3 + 4 is still 7.
    std::uint32_t total = 3, free = 4;
    EXPECT_EQ(VEXO_GetDriveSpaceInfo(&total, &free), 1);
    EXPECT_EQ(total + free, 7u);
}
