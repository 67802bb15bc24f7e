#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "qzfs/Qzfs.h"
#include "qzfs/RecordReader.h"
#include "qzfs/RecordWriter.h"
#include "qzfs/tests/MemoryDisk.h"
#include "testkit/Testkit.h"

namespace Quzon::QZFS {

using Bytes = std::vector<std::uint8_t>;

// Bytes that tell where they come from, so that a wrong cluster shows.
Bytes someBytes(std::size_t size, std::uint32_t seed);

// An image of a recorder disk, attached as the only one there is.
class TestDisk {
public:
    static constexpr std::uint64_t kSectors = (6ull << 30) / kSectorSize;

    explicit TestDisk(const std::vector<std::uint32_t>& percents = {100});
    ~TestDisk();

    const std::string& path() const { return path_; }
    // "PhysicalDrive" and the number that it has got.
    const std::string& name() const { return name_; }
    std::string partition(int number) const { return name_ + '-' + std::to_string(number); }
    std::unique_ptr<PartitionWriter> write(int partition = 0) const;
    // Everything that isn't zero, by sector.
    std::map<std::uint64_t, Sector> contents() const;

private:
    testkit::TempFolder folder_;
    const std::string path_;
    std::string name_;
};

std::uint32_t addRecord(PartitionWriter& partition, const PartitionWriter::About& about, const Bytes& data);
std::vector<_FILE_INFO> query(const QueryCondition& condition = {.end = 0xFFFFFFFF},
                              std::uint32_t room = 100000);
Bytes readAll(RecordReader& reader);
Bytes readAll(const _FILE_INFO& record);

}  // namespace Quzon::QZFS
