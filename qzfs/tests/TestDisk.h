#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "qzfs/Qzfs.h"
#include "qzfs/RecordReader.h"
#include "qzfs/RecordWriter.h"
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
    std::unique_ptr<PartitionWriter> write(int partition = 0) const;
    // Everything that isn't zero, by sector.
    std::map<std::uint64_t, Sector> contents() const;

private:
    testkit::TempFolder folder_;
    const std::string path_;
};

std::uint32_t addRecord(PartitionWriter& partition, const PartitionWriter::About& about, const Bytes& data);
std::vector<_FILE_INFO> query(const QueryCondition& condition = {.end = 0xFFFFFFFF},
                              std::uint32_t room = 100000);
Bytes readAll(RecordReader& reader);
Bytes readAll(const _FILE_INFO& record);

// A disk in memory whose sectors can be spoilt. Handles that are opened again share them.
class MemoryDisk final : public IFileOperator {
public:
    struct State {
        std::map<std::uint64_t, Sector> sectors;  // all others are zero
        std::uint64_t size = 0;
        std::set<std::uint64_t> unreadable;
        int failures = 0;  // reads that met one of these
        int writes = 0;
        bool isProtected = false;
    };
    explicit MemoryDisk(std::shared_ptr<State> state) : state_(std::move(state)) {}

private:
    bool DoOpen(const std::string&) override { return true; }
    std::unique_ptr<IFileOperator> DoReopen() const override { return std::make_unique<MemoryDisk>(state_); }
    void DoClose() override {}
    std::uint64_t DoSize() const override { return state_->size; }
    std::size_t DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) override;
    std::size_t DoWrite(std::uint64_t first, Data data) override;
    bool DoClear(std::uint64_t, std::uint64_t) override { return false; }
    bool DoSync() override { return true; }

    const std::shared_ptr<State> state_;
};

}  // namespace Quzon::QZFS
