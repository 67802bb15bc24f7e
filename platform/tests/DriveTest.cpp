/*
 * Checks raw disk access, the numbering of drives and the reading of partition tables on files in
 * temporary folders, so no real disk is needed. Disk images are built in memory, saved and then
 * opened as drives. The drive list is pointed at a made-up tree of block devices like the one
 * Linux keeps in /sys/block, and what it finds is put into one line of text to compare. Order
 * counts within a test: later scans rest on the numbers that earlier ones gave out, and later
 * images on bytes already written.
 */
#include "platform/drive.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "platform/drivelist.h"
#include "testkit/Testkit.h"

namespace fs = std::filesystem;
using platform::Drive;
using Bytes = std::vector<std::uint8_t>;

namespace {

void writeText(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

// Cuts the 13 letters of "PhysicalDrive" off the name: PhysicalDrive2 with the device /dev/sda
// becomes "2=sda ".
std::string numbers(const std::vector<platform::DriveEntry>& drives) {
    std::string text;
    for (const auto& drive : drives)
        text += drive.name.substr(13) + "=" + fs::path(drive.device).filename().string() + " ";
    return text;
}

// Lowest byte first, as both kinds of tables keep their numbers: 0xAA55 in 2 bytes becomes 55 AA.
// The disk must be large enough already.
void put(Bytes& disk, std::size_t at, std::uint64_t value, int bytes) {
    for (int i = 0; i < bytes; ++i)
        disk[at + static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(value >> 8 * i);
}

// An MBR entry of that type in the table at that sector.
void putMbr(Bytes& disk, std::size_t sector, std::size_t index, int type, std::uint64_t start,
            std::uint64_t size) {
    // The table starts at byte 446 of its sector, with 16 bytes for an entry: entry 1 in sector
    // 100 lies at 51200 + 446 + 16 = 51662.
    const std::size_t at = sector * 512 + 446 + 16 * index;
    put(disk, at + 4, static_cast<std::uint64_t>(type), 1);
    put(disk, at + 8, start, 4);
    put(disk, at + 12, size, 4);
    put(disk, sector * 512 + 510, 0xAA55, 2);
}

// Writes just the fields these tests need; the checksums stay zero. Entries 0 and 2 are used, with
// 50 sectors each from 100 and from 200.
void putGpt(Bytes& disk, std::size_t header, std::uint64_t table) {
    std::copy_n("EFI PART", 8, disk.begin() + static_cast<std::ptrdiff_t>(header * 512));
    put(disk, header * 512 + 72, table, 8);
    put(disk, header * 512 + 80, 128, 4);
    put(disk, header * 512 + 84, 128, 4);
    for (const std::uint64_t i : {0, 1, 2}) {
        if (i == 1) continue;  // unused
        // A type of zeros marks an unused entry, so one other byte makes this one count.
        put(disk, table * 512 + i * 128, 7, 1);
        put(disk, table * 512 + i * 128 + 32, 100 + 50 * i, 8);
        // The last sector belongs to the partition: 100 to 149 are 50 sectors.
        put(disk, table * 512 + i * 128 + 40, 149 + 50 * i, 8);
    }
}

// Gives "start+sectors " for each partition, in units of 512 bytes whatever sectorSize is. The
// image must open, as the drive is used without a look at the error.
std::string partitions(const fs::path& image, std::size_t sectorSize = Drive::kSectorSize) {
    int error = 0;
    std::string text;
    for (const auto& part : readPcPartitions(*Drive::open(image, error), sectorSize))
        text += std::to_string(part.start) + "+" + std::to_string(part.sectors) + " ";
    return text;
}

}  // namespace

TEST(Drive, MovesWholeSectorsUpToTheEnd) {
    const testkit::TempFolder folder;
    // The 100 bytes behind the tenth sector belong to none and must come out unchanged.
    testkit::writeFile(folder / "disk", Bytes(10 * 512 + 100, 7));
    int error = 0;
    const auto drive = Drive::open(folder / "disk", error);
    ASSERT_TRUE(drive);
    EXPECT_EQ(drive->sectors(), 10u);
    Bytes buffer(4 * 512);
    // Four sectors are asked for, but only 8 and 9 are there.
    EXPECT_EQ(drive->read(8, buffer), 2u);
    EXPECT_EQ(drive->read(10, buffer), 0u);
    EXPECT_EQ(drive->write(9, buffer), 1u);
    EXPECT_TRUE(drive->clear(1, 2));
    // Sector 10 doesn't exist, so the whole request fails, and sector 9 is expected as it was
    // written above.
    EXPECT_FALSE(drive->clear(9, 2));
    EXPECT_TRUE(drive->sync());
    Bytes want(10 * 512 + 100, 7);
    std::fill_n(want.begin() + 512, 1024, 0);
    std::copy_n(buffer.begin(), 512, want.begin() + 9 * 512);
    EXPECT_EQ(testkit::readFile(folder / "disk"), want);
}

TEST(Drive, TellsWhyItCannotBeOpened) {
    const testkit::TempFolder folder;
    int error = 0;
    EXPECT_FALSE(Drive::open(folder / "none", error));
    EXPECT_EQ(error, ENOENT);
    EXPECT_FALSE(Drive::open(folder.path(), error));
    // A folder exists, so the answer is not ENOENT but that it is no block device.
    EXPECT_EQ(error, ENOTBLK);
}

// Paths and lists of records go by them: a disk must not be taken for the one before.
TEST(DriveList, GivesEachDriveANumberOfItsOwn) {
    const testkit::TempFolder folder;
    const fs::path blocks = folder / "block";
    // Type 0 is a disk and 5 a CD-ROM drive, in the numbers of SCSI. The blanks behind the model
    // must not show in the result.
    const auto attach = [&](const std::string& name, const std::string& type) {
        writeText(blocks / name / "device" / "type", type + "\n");
        writeText(blocks / name / "device" / "model", "Model of " + name + "   \n");
        writeText(blocks / name / "size", "1000\n");
    };
    for (const char* name : {"sdaa", "sdb", "sda"}) attach(name, "0");
    attach("sr0", "5");
    fs::create_directories(blocks / "loop0");
    testkit::writeFile(folder / "image", Bytes(512));

    platform::DriveList list;
    const std::string image = folder / "image";
    // The second path leads to the same file as the first and gets no number. A named file that is
    // missing still takes one. Of the disks found, shorter names come first, so sdaa follows sdb;
    // sr0 and loop0 are left out.
    list.setSources({{image, folder / "." / "image", folder / "missing"}, blocks, "/dev"});
    const auto first = list.scan();
    EXPECT_EQ(numbers(first), "0=image 1=missing 2=sda 3=sdb 4=sdaa ");
    EXPECT_EQ(first[0].model, "image");
    EXPECT_EQ(first[2].model, "Model of sda");

    fs::remove_all(blocks / "sda");
    // Number 2 stays unused once its disk is gone: when sda comes back, it counts as another disk
    // and gets 5.
    EXPECT_EQ(numbers(list.scan()), "0=image 1=missing 3=sdb 4=sdaa ");
    attach("sda", "0");
    EXPECT_EQ(numbers(list.scan()), "0=image 1=missing 3=sdb 4=sdaa 5=sda ");
    attach("sdc", "0");
    writeText(blocks / "sdb" / "size", "2000\n");  // another disk behind the same name
    // The new size alone makes sdb lose 3 and get 6.
    EXPECT_EQ(numbers(list.scan()), "0=image 1=missing 4=sdaa 5=sda 6=sdb 7=sdc ");
    EXPECT_EQ(list.find("PhysicalDrive4")->device, "/dev/sdaa");
    EXPECT_FALSE(list.find("PhysicalDrive3"));
    // The disk stays but moves on to the next number never used, and its old name leads nowhere
    // from then on.
    EXPECT_EQ(list.renumber("PhysicalDrive5")->name, "PhysicalDrive8");
    EXPECT_FALSE(list.renumber("PhysicalDrive5"));
    EXPECT_EQ(numbers(list.scan()), "0=image 1=missing 4=sdaa 6=sdb 7=sdc 8=sda ");

    // Fifty rounds make only 20 names, sddx to sdwx, since i % 20 starts over. With the six drives
    // from before that is 26.
    for (int i = 0; i < 50; ++i) attach("sd" + std::string(1, static_cast<char>('d' + i % 20)) + "x", "0");
    EXPECT_EQ(list.scan().size(), 26u);
    for (int i = 0; i < 20; ++i) attach("sd" + std::string(1, static_cast<char>('d' + i)) + "y", "0");
    EXPECT_EQ(list.scan().size(), platform::DriveList::kMostDrives);
}

TEST(DriveList, TakesADiskWithSeveralNamesForOne) {
    const testkit::TempFolder folder;
    const fs::path blocks = folder / "block", devices = folder / "dev";
    for (const char* name : {"sda", "sdb"}) {
        writeText(blocks / name / "device" / "type", "0\n");
        writeText(devices / name, "");
    }
    fs::create_directories(devices / "disk" / "by-id");
    const fs::path link = devices / "disk" / "by-id" / "ata-MODEL_SERIAL";
    fs::create_symlink("../../sdb", link);
    platform::DriveList list;
    // Named directly or through the link, sdb must come first under its own name and not turn up
    // again from the block folder. One list serves both rounds, and its numbers must not move on.
    for (const std::string& name : {std::string(devices / "sdb"), link.string()}) {
        list.setSources({{name}, blocks, devices});
        const auto drives = list.scan();
        EXPECT_EQ(numbers(drives), "0=sdb 1=sda ") << name;
        EXPECT_TRUE(drives[0].isNamed && !drives[1].isNamed);
    }
}

TEST(DriveList, TellsWhatAPcHasOnADiskWithoutReadingIt) {
    using platform::DriveUse;
    const testkit::TempFolder folder;
    const fs::path blocks = folder / "block", mounts = folder / "mounts";
    struct Case {
        const char* name;
        std::vector<const char*> sizes;  // of partitions, in sectors
        const char* holder;              // below the disk's folder
        const char* mounted;
        DriveUse use;
    };
    // Own goes to a disk that this machine uses itself, through a mount or a holder, and outweighs
    // Partitions. A lone partition of 32768 sectors, 16 MiB, doesn't count. The first two cases
    // mount something else: another disk, and a second partition that sdb doesn't have.
    for (const Case& c : {Case{"nothing", {}, nullptr, "/dev/sda", DriveUse::None},
                          Case{"what Windows reserves", {"32768"}, nullptr, "/dev/sdb2", DriveUse::None},
                          Case{"partitions", {"32768", "8000000"}, nullptr, "", DriveUse::Partitions},
                          Case{"a mounted one", {"32768", "8000000"}, nullptr, "/dev/sdb1", DriveUse::Own},
                          Case{"mounted as a whole", {}, nullptr, "/dev/sdb", DriveUse::Own},
                          Case{"a volume", {}, "holders/md0", "", DriveUse::Own},
                          Case{"an encrypted partition", {"9"}, "sdb1/holders/dm-0", "", DriveUse::Own}}) {
        SCOPED_TRACE(c.name);
        fs::remove_all(blocks);
        writeText(blocks / "sdb" / "device" / "type", "0\n");
        writeText(blocks / "sdb" / "size", "9000000\n");
        int number = 0;
        for (const char* size : c.sizes) {
            const fs::path part = blocks / "sdb" / ("sdb" + std::to_string(++number));
            writeText(part / "partition", std::to_string(number) + "\n");
            writeText(part / "size", std::string(size) + "\n");
        }
        if (c.holder) fs::create_directories(blocks / "sdb" / c.holder);
        // As in /proc/mounts, the device comes first; with an empty name the line starts with a
        // blank.
        writeText(mounts, std::string(c.mounted) + " /somewhere ext4 rw 0 0\n");
        platform::DriveList list;
        list.setSources({{}, blocks, "/dev", mounts});
        const auto drives = list.scan();
        ASSERT_EQ(drives.size(), 1u);
        EXPECT_EQ(drives[0].use, c.use);
        EXPECT_FALSE(drives[0].isSmall);
    }
    // Goes on with the disk that the last case left behind. A size of 0 makes it small but keeps
    // it in the list, while the hidden flag takes it out.
    writeText(blocks / "sdb" / "size", "0\n");
    platform::DriveList list;
    list.setSources({{}, blocks, "/dev", mounts});
    EXPECT_TRUE(list.scan().at(0).isSmall);
    writeText(blocks / "sdb" / "hidden", "1\n");
    EXPECT_TRUE(list.scan().empty());
}

TEST(PcPartitions, ReadsBothKindsOfTables) {
    const testkit::TempFolder folder;
    const auto save = [&](const Bytes& disk) {
        testkit::writeFile(folder / "disk", disk);
        return partitions(folder / "disk");
    };
    Bytes disk(400 * 512);
    EXPECT_EQ(save(disk), "");

    putMbr(disk, 0, 0, 7, 10, 40);
    putMbr(disk, 0, 1, 7, 390, 40);  // beyond the end
    putMbr(disk, 0, 2, 0x0F, 100, 200);
    // A partition counts from its own table, 100 + 2 = 102, but a link to the next table from the
    // start of the extended partition, 100 + 50 = 150. The link in 150 leads to 150 again, so the
    // reader must notice where it has been.
    putMbr(disk, 100, 0, 7, 2, 30);
    putMbr(disk, 100, 1, 5, 50, 50);
    putMbr(disk, 150, 0, 7, 2, 20);
    putMbr(disk, 150, 1, 5, 50, 50);  // itself: a circle
    EXPECT_EQ(save(disk), "10+40 102+30 152+20 ");

    Bytes gpt(400 * 512);
    // The type 0xEE only announces a GPT and must not be listed itself. Sector 1 is still empty,
    // so the header has to be found in the last sector, 399.
    putMbr(gpt, 0, 0, 0xEE, 1, 399);
    putGpt(gpt, 399, 360);
    EXPECT_EQ(save(gpt), "100+50 200+50 ") << "from the copy at the end";
    putGpt(gpt, 1, 2);
    EXPECT_EQ(save(gpt), "100+50 200+50 ");
    // Spoils the first header only. This position times 512 doesn't fit in 64 bits, so it has to
    // be checked before use.
    put(gpt, 512 + 72, ~0ull, 8);
    EXPECT_EQ(save(gpt), "100+50 200+50 ") << "table out of reach";
}

TEST(PcPartitions, CountInTheSectorsOfTheirDisk) {
    const testkit::TempFolder folder;
    const auto save = [&](const Bytes& disk) { testkit::writeFile(folder / "disk", disk); };
    // As written in sectors of 512 bytes, and moved to where they stand in those of 4096.
    constexpr std::size_t kSectors = 260;
    // Puts each 512 bytes at the start of a sector of 4096: sector 100 moves from byte 51200 to
    // 409600. The numbers inside stay, as they count the disk's own sectors.
    const auto enlarge = [](const Bytes& small) {
        Bytes large(8 * small.size());
        for (std::size_t at = 0; at < small.size(); at += 512) std::copy_n(&small[at], 512, &large[8 * at]);
        return large;
    };
    Bytes mbr(kSectors * 512);
    putMbr(mbr, 0, 0, 7, 10, 40);
    putMbr(mbr, 0, 1, 0x0F, 100, 100);
    putMbr(mbr, 100, 0, 7, 2, 30);
    save(enlarge(mbr));
    // Eight times what is written: 10+40 becomes 80+320, and 102 becomes 816.
    EXPECT_EQ(partitions(folder / "disk", 4096), "80+320 816+240 ");

    for (const std::size_t header : {std::size_t{1}, kSectors - 1}) {
        Bytes gpt(8 * kSectors * 512);
        putMbr(gpt, 0, 0, 0xEE, 1, kSectors - 1);
        putGpt(gpt, 8 * header, 8 * 6);
        // putGpt counts in 512 bytes and has written 48 here; on this disk the table is in sector
        // 6.
        put(gpt, 8 * header * 512 + 72, 6, 8);
        save(gpt);
        // In sectors of 512 there is no header in sector 1, nor in the last, 2079, as the copy
        // stands in 2072.
        EXPECT_EQ(partitions(folder / "disk"), "") << header;
        EXPECT_EQ(partitions(folder / "disk", 4096), "800+400 1600+400 ") << header;
    }
}
