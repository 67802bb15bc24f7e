/*
 * Hands mountedDisks a written mount table and checks that the folders of sticks and disks come
 * back once each, unescaped and in the table's order, while system, loop and network mounts are
 * left out.
 */
#include "platform/mounts.h"

#include <gtest/gtest.h>

#include <string_view>

#include "testkit/Testkit.h"

namespace {

TEST(Mounts, AreSticksAndDisksOfTheUser) {
    constexpr std::string_view kTable =
        "/dev/sda2 / ext4 rw,relatime 0 0\n"
        "proc /proc proc rw 0 0\n"
        "/dev/sda1 /boot/efi vfat rw 0 0\n"
        "/dev/loop0 /snap/viewer/3 squashfs ro 0 0\n"
        "/dev/sdb1 /media/anna/CASE\\04017 vfat rw 0 0\n"
        "/dev/sdb1 /media/anna/CASE\\04017 vfat rw 0 0\n"
        "nas:/archive /mnt/archive nfs4 rw 0 0\n"
        "//nas/cases /media/cases cifs rw 0 0\n"
        "/dev/mapper/luks-1 /run/media/anna/Beweise\xC3\xA4 ext4 rw 0 0\n"
        "/dev/sdd1 /mnt fuseblk rw 0 0\n"
        "/dev/sde1 /mntal ext4 rw 0 0\n";
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "mounts",
                       {reinterpret_cast<const std::uint8_t*>(kTable.data()), kTable.size()});
    // The table writes a space as \040, so CASE\04017 becomes CASE 17. /mntal begins like /mnt but
    // isn't inside it.
    EXPECT_EQ(platform::mountedDisks((folder / "mounts").c_str()),
              (std::vector<std::string>{"/media/anna/CASE 17", "/run/media/anna/Beweise\xC3\xA4", "/mnt"}));
    EXPECT_TRUE(platform::mountedDisks((folder / "missing").c_str()).empty());
}

}  // namespace
