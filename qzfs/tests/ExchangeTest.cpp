/*
 * Puts one disk image after another at the same path and checks what earlier listings, indexes and
 * open readers still reach. In the swap tests search() lists a disk, the image changes, and the
 * old record or index is tried again. Old records read as empty while another disk is in, but a
 * changed superblock, or an unreadable sector beside a matching one, does not make it another
 * disk.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/loop.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <filesystem>

#include "qzfs/tests/Dock.h"

// Disks are pulled out and plugged in. What was listed of one never leads to another.

using namespace Quzon::QZFS;

namespace {

TEST(Exchange, NeverGivesOneDiskForTheOther) {
    const auto red = makeDisk(1), green = makeDisk(2);
    const Bytes ofRed = someBytes(kLength, 1), ofGreen = someBytes(kLength, 2);
    const Dock dock;
    dock.Insert(red);
    const auto listed = search(dock.path());
    ASSERT_EQ(listed.size(), 1u);
    EXPECT_EQ(readRecord(listed[0]), ofRed);
    // Two readers meet the swap in different states: playing has read 100,000 bytes by then,
    // saving nothing yet.
    RecordReader *playing = nullptr, *saving = nullptr;
    ASSERT_EQ(QzfsOpenRecord(listed[0], playing), QzfsCode::Ok);
    ASSERT_EQ(QzfsOpenRecord(listed[0], saving), QzfsCode::Ok);
    Bytes piece(100'000);
    std::uint32_t read = 0;
    EXPECT_EQ(QzfsReadRecord(playing, 100'000, piece.data(), read), QzfsCode::Ok);

    dock.Insert(green);
    EXPECT_TRUE(readRecord(listed[0]).empty());
    EXPECT_EQ(QzfsSeekRecord(playing, 2'000'000), QzfsCode::Ok);  // not what it has at hand
    EXPECT_EQ(QzfsReadRecord(playing, 100'000, piece.data(), read), QzfsCode::Failed);

    const auto now = search(dock.path());
    ASSERT_EQ(now.size(), 1u);
    EXPECT_EQ(readRecord(now[0]), ofGreen);
    EXPECT_TRUE(readRecord(listed[0]).empty());
    EXPECT_EQ(QzfsReadRecord(saving, 100'000, piece.data(), read), QzfsCode::Failed);
    EXPECT_FALSE(FindIndexOfDisk(listed[0].devicePath));

    // The first one comes back.
    dock.Insert(red);
    const auto again = search(dock.path());
    ASSERT_EQ(again.size(), 1u);
    EXPECT_EQ(readRecord(again[0]), ofRed);
    EXPECT_TRUE(readRecord(now[0]).empty());
    // Both of red's listings lead to index 0 now that red is in, and green's leads nowhere: the
    // answer follows the disk that is present.
    EXPECT_EQ(FindIndexOfDisk(listed[0].devicePath), 0);
    EXPECT_EQ(FindIndexOfDisk(again[0].devicePath), 0);
    EXPECT_FALSE(FindIndexOfDisk(now[0].devicePath));
    EXPECT_FALSE(FindIndexOfDisk("PhysicalDrive12345"));
    QzfsCloseRecord(playing);
    QzfsCloseRecord(saving);
}

TEST(Exchange, ErasesNoOtherDisk) {
    const auto red = makeDisk(1), green = makeDisk(2);
    const Dock dock;
    dock.Insert(red);
    ASSERT_EQ(search(dock.path()).size(), 1u);
    dock.Insert(green);
    // Index 0 was given out for red, so it is refused for green until a search has listed green;
    // after that the same call erases it.
    EXPECT_EQ(FormatDiskByIndex(0), EraseResult::Refused);
    EXPECT_EQ(dock.Read(0), green.at(0));
    const auto found = search(dock.path());
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(readRecord(found[0]), someBytes(kLength, 2));
    EXPECT_EQ(FormatDiskByIndex(0), EraseResult::Done);
    EXPECT_NE(dock.Read(0), green.at(0));
}

// Each has a device of its own, and the system may call the one as it has called the other.
TEST(Exchange, GivesNobodyTheNameOfADiskThatWent) {
    const testkit::TempFolder folder;
    const std::string device = folder / "sdb";
    std::vector<_FILE_INFO> gone;
    for (std::uint32_t seed = 0; seed < 3; ++seed) {
        const auto disk = makeDisk(seed);
        const Dock image;
        image.Insert(disk);
        // The rename replaces the file at device, so each round has the same path but another file
        // behind it. In the third round the records of seeds 0 and 1 must both read as empty.
        std::filesystem::rename(image.path(), device);
        const auto listed = search(device);
        ASSERT_EQ(listed.size(), 1u);
        EXPECT_EQ(readRecord(listed[0]), someBytes(kLength, seed));
        for (const _FILE_INFO& record : gone) EXPECT_TRUE(readRecord(record).empty());
        gone.push_back(listed[0]);
    }
}

TEST(Exchange, IsNoneWhenAnotherProgramAddsARecord) {
    auto disk = makeDisk(1);
    const Dock dock;
    dock.Insert(disk);
    const auto listed = search(dock.path());
    ASSERT_EQ(listed.size(), 1u);
    // Both superblock copies get the same change and are sealed after it, so the disk differs from
    // the listed one in these places only and must still count as the same.
    for (const std::uint64_t at : {superblock::kSector, superblock::kCopy}) {
        disk[at].set(superblock::kLastCluster, disk[at].get(superblock::kLastCluster) + 1);
        disk[at].Seal();
    }
    dock.Insert(disk);
    EXPECT_EQ(readRecord(listed[0]), someBytes(kLength, 1));
    EXPECT_EQ(search(dock.path()).at(0).devicePath, std::string(listed[0].devicePath));
}

TEST(Exchange, IsNoneWhenAFewSectorsCannotBeRead) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "disk", Bytes(10 * kSectorSize, 7));
    int error = 0;
    const auto drive = platform::Drive::open(folder / "disk", error);
    Sector same, other;
    std::ranges::fill(same.Bytes(), std::uint8_t{7});
    // The image has 10 sectors, so a read of sector 100 fails.
    constexpr std::uint64_t kUnreadable = 100;
    struct Case {
        const char* name;
        DiskMarks marks;
        bool isSame;
    };
    // A mark that can't be read is passed over if another can be: with marks at 100 and 5, sector
    // 5 decides. Having no marks passes, but having marks of which none can be read does not.
    for (const Case& c : {Case{"nothing known", {}, true}, Case{"all the same", {{0, same}, {5, same}}, true},
                          Case{"one can't be read", {{kUnreadable, same}, {5, same}}, true},
                          Case{"none can", {{kUnreadable, same}}, false},
                          Case{"another disk", {{kUnreadable, same}, {5, other}}, false}}) {
        SCOPED_TRACE(c.name);
        CDiskWatch watch;
        watch.SetMarks(c.marks);
        EXPECT_EQ(watch.IsSameDiskNow(*drive), c.isSame);
        EXPECT_EQ(watch.IsSameDisk(*drive), c.isSame);
    }
}

// The system keeps in memory what it has read of a device.
class LoopDevice {
public:
    explicit LoopDevice(const std::string& image) {
        const int control = ::open("/dev/loop-control", O_RDWR | O_CLOEXEC);
        const int number = control < 0 ? -1 : ::ioctl(control, LOOP_CTL_GET_FREE);
        if (control >= 0) ::close(control);
        if (number < 0) return;
        const std::string path = "/dev/loop" + std::to_string(number);
        const int file = ::open(image.c_str(), O_RDWR | O_CLOEXEC);
        device_ = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
        loop_config config{};
        config.fd = static_cast<std::uint32_t>(file);
        // With autoclear the kernel detaches the image at the last close, so device_ must stay
        // open as long as the path is in use.
        config.info.lo_flags = LO_FLAGS_AUTOCLEAR;
        if (device_ >= 0 && ::ioctl(device_, LOOP_CONFIGURE, &config) == 0) path_ = path;
        ::close(file);
    }
    ~LoopDevice() {
        if (device_ >= 0) ::close(device_);
    }
    const std::string& path() const { return path_; }  // empty where this user gets none

private:
    int device_ = -1;
    std::string path_;
};

TEST(Exchange, IsSeenOnTheDiskItself) {
    const auto red = makeDisk(1), green = makeDisk(2);
    const Dock dock;
    dock.Insert(red);
    // Declared after dock, so it is destroyed first and lets go of the image before dock goes.
    const LoopDevice device(dock.path());
    if (device.path().empty()) GTEST_SKIP() << "needs a loop device";
    const auto listed = search(device.path());
    ASSERT_EQ(listed.size(), 1u);
    EXPECT_EQ(readRecord(listed[0]), someBytes(kLength, 1));
    // The image changes beneath the loop device, whose cached sectors may still be red's; the
    // check has to get at the disk itself to notice.
    dock.Insert(green);
    EXPECT_TRUE(readRecord(listed[0]).empty());
    const auto now = search(device.path());
    ASSERT_EQ(now.size(), 1u);
    EXPECT_EQ(readRecord(now[0]), someBytes(kLength, 2));
}

}  // namespace
