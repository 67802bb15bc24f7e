/*
 * Sets up a disk image for the tests and gives short ways to fill it and read it back. A TestDisk
 * makes the file, shows it to the drive list as the one source, and has the device manager add and
 * format it; write, addRecord, query and readAll then work through that manager. The drive list
 * and the manager are shared by the whole process, so two TestDisks must not live at the same
 * time. The destructor empties the drive list again for the next test.
 */
#include "qzfs/tests/TestDisk.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "infra/Infra3/PrintLog.h"
#include "platform/drivelist.h"
#include "qzfs/DeviceManager.h"

namespace Quzon::QZFS {
namespace {

// The damage that tests make would fill their output.
[[maybe_unused]] const int quiet = (Infra::setLogLevel(Infra::LogLevel::None), 0);

}  // namespace

// The same seed gives the same bytes again. The 1 is added because minstd_rand turns a seed of 0
// into 1, which would make seeds 0 and 1 alike.
Bytes someBytes(std::size_t size, std::uint32_t seed) {
    std::minstd_rand random(seed + 1);
    Bytes bytes(size);
    for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random() >> 8);
    return bytes;
}

TestDisk::TestDisk(const std::vector<std::uint32_t>& percents) : path_(folder_ / "disk") {
    // resize_file needs a file that exists. It grows to 6 GiB, which takes hardly any room where
    // the file system keeps holes.
    std::ofstream(path_).close();
    std::filesystem::resize_file(path_, kSectors * kSectorSize);
    platform::driveList().setSources({{path_}, {}, {}});
    // The name is known only after a scan, and at(0) throws if the image wasn't found.
    name_ = platform::driveList().scan().at(0).name;
    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    EXPECT_EQ(manager.AddDisk(name_), 0);
    EXPECT_EQ(manager.FormatDisk(name_, DivideDisk(kSectors, percents)), 0);
    ide_init();
}

TestDisk::~TestDisk() {
    platform::driveList().setSources({{}, {}, {}});
    ide_init();
}

std::unique_ptr<PartitionWriter> TestDisk::write(int partition) const {
    const PartitionUse use = CQZFSDeviceManager::Instance().UsePartition(this->partition(partition));
    return use.partition ? PartitionWriter::Open(*use.partition) : nullptr;
}

// Looks only at the parts of the file that hold data, as reading 6 GiB of holes would be slow. The
// loop ends when lseek finds no more data and returns -1.
std::map<std::uint64_t, Sector> TestDisk::contents() const {
    std::map<std::uint64_t, Sector> found;
    const int file = open(path_.c_str(), O_RDONLY);
    Bytes buffer(1 << 20);
    off_t at = 0;
    while ((at = lseek(file, at, SEEK_DATA)) >= 0) {
        // Starts on a multiple of 4096, so that the buffer is cut at sector borders: 5000 becomes
        // 4096.
        at = at / 4096 * 4096;
        const ssize_t size = pread(file, buffer.data(), buffer.size(), at);
        if (size <= 0) break;
        for (ssize_t i = 0; i < size; i += kSectorSize) {
            Sector sector;
            std::copy_n(&buffer[static_cast<std::size_t>(i)], kSectorSize, sector.data());
            // A sector of zeros that was written looks the same as one that never was.
            if (sector != Sector{}) found[static_cast<std::uint64_t>(at + i) / kSectorSize] = sector;
        }
        at += size;
    }
    close(file);
    return found;
}

// A failure is reported but doesn't stop the test, so the cluster returned counts only when both
// steps worked.
std::uint32_t addRecord(PartitionWriter& partition, const PartitionWriter::About& about, const Bytes& data) {
    PartitionWriter::Record record(partition, about);
    EXPECT_TRUE(record.Write(data) && record.Finish());
    return record.FirstCluster();
}

std::vector<_FILE_INFO> query(const QueryCondition& condition, std::uint32_t room) {
    std::vector<_FILE_INFO> records(room);
    // room goes in as the space there is and is then taken as the number found.
    QueryRecords(condition, room, records.data());
    records.resize(room);
    return records;
}

Bytes readAll(RecordReader& reader) {
    Bytes bytes(reader.Length());
    std::size_t done = 0;
    // Starts over, so a reader that was already used gives the whole record too. A short read
    // gives fewer bytes than Length().
    reader.Seek(0);
    reader.Read(bytes, done);
    bytes.resize(done);
    return bytes;
}

Bytes readAll(const _FILE_INFO& record) {
    const auto reader = RecordReader::Open(CQZFSDeviceManager::Instance().UsePartition(record.partitionName),
                                           record.firstCluster);
    return reader ? readAll(*reader) : Bytes{};
}

}  // namespace Quzon::QZFS
