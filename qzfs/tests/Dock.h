#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "platform/drivelist.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/tests/TestDisk.h"

// For tests that exchange disks with one record each.
namespace Quzon::QZFS {

inline constexpr std::size_t kLength = 3'000'000;

// What stands on a disk with one record, which all such disks have at the same place.
inline std::map<std::uint64_t, Sector> makeDisk(std::uint32_t seed) {
    const TestDisk disk;
    addRecord(*disk.write(), {.start = 1000, .end = 2000}, someBytes(kLength, seed));
    return disk.contents();
}

// An image whose disk is exchanged without the system's noticing.
class Dock {
public:
    Dock() {
        CDiskWatch::SetExchangeTime(std::chrono::milliseconds(0));
        std::ofstream(path()).close();
    }
    ~Dock() {
        platform::driveList().setSources({{}, {}, {}});
        ide_init();
        CDiskWatch::SetExchangeTime(std::chrono::seconds(2));
    }
    std::string path() const { return folder_ / "disk"; }
    void Insert(const std::map<std::uint64_t, Sector>& disk) const {
        std::filesystem::resize_file(path(), 0);
        std::filesystem::resize_file(path(), TestDisk::kSectors * kSectorSize);
        const int file = ::open(path().c_str(), O_WRONLY);
        for (const auto& [at, sector] : disk)
            EXPECT_EQ(
                ::pwrite(file, sector.Bytes().data(), kSectorSize, static_cast<off_t>(at * kSectorSize)),
                static_cast<ssize_t>(kSectorSize));
        ::fsync(file);
        ::close(file);
    }
    Sector Read(std::uint64_t at) const {
        int error = 0;
        Sector sector;
        platform::Drive::open(path(), error)->read(at, sector.Bytes());
        return sector;
    }

private:
    testkit::TempFolder folder_;
};

inline std::vector<_FILE_INFO> search(const std::string& device) {
    platform::driveList().setSources({{device}, {}, {}});
    ide_init();
    return query();
}

// What the library gives of a record: nothing when there is none of that name.
inline Bytes readRecord(const _FILE_INFO& record) {
    RecordReader* reader = nullptr;
    Bytes bytes(kLength);
    std::uint32_t read = 0;
    if (QzfsOpenRecord(record, reader) == QzfsCode::Ok)
        QzfsReadRecord(reader, static_cast<std::uint32_t>(bytes.size()), bytes.data(), read);
    QzfsCloseRecord(reader);
    bytes.resize(read);
    return bytes;
}

}  // namespace Quzon::QZFS
