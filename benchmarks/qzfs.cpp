// Recorder disks: a long record as a stream of bytes, and a list of half a million records.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "benchmarks/Bench.h"
#include "infra/Infra3/PrintLog.h"
#include "platform/drivelist.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/Qzfs.h"
#include "qzfs/RecordWriter.h"
#include "testkit/Testkit.h"

using namespace Quzon::QZFS;

namespace {

// Unlike an assert, this also evaluates and tests its condition in a release build. std::exit ends
// the process without running the destructors of local objects.
void require(bool isDone, const char* what) {
    if (isDone) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// An empty recorder disk, attached as the only one and open for writing.
std::unique_ptr<PartitionWriter> makeDisk(const std::string& path, std::uint64_t bytes) {
    // resize_file needs a file that exists. Growing it writes no data, so on most file systems a
    // disk of 32 GiB takes hardly any room.
    std::ofstream(path).close();
    std::filesystem::resize_file(path, bytes);
    platform::driveList().setSources({{path}, {}, {}});
    ide_init();
    const std::string name = platform::driveList().scan().at(0).name;
    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    // The order matters: formatting is tried only if adding the disk returned 0.
    require(
        manager.AddDisk(name) == 0 && manager.FormatDisk(name, DivideDisk(bytes / kSectorSize, {100})) == 0,
        "format");
    return PartitionWriter::Open(*manager.UsePartition(name + "-0").partition);
}

// At most room records. The vector is made that large first because QueryRecords fills memory
// given by the caller, then cut to what room holds after the call.
std::vector<_FILE_INFO> list(std::uint32_t room) {
    std::vector<_FILE_INFO> records(room);
    QueryRecords({.end = 0xFFFFFFFF}, room, records.data());
    records.resize(room);
    return records;
}

void readRecord(const _FILE_INFO& record) {
    // Static, so only the first round pays for allocating and clearing the 1 MiB.
    static std::vector<std::uint8_t> buffer(1 << 20);
    RecordReader* reader = nullptr;
    require(QzfsOpenRecord(record, reader) == 0, "open");
    std::uint32_t read = 0;
    std::uint64_t total = 0;
    // The loop ends at any result other than 0, be it the end or an error. The total tells them
    // apart: 1024 writes of 1 MiB make exactly 1 << 30 bytes.
    while (QzfsReadRecord(reader, static_cast<std::uint32_t>(buffer.size()), buffer.data(), read) == 0)
        total += read;
    QzfsCloseRecord(reader);
    require(total == 1 << 30, "read");
}

void dropFromMemory(const std::string& path) {
    const int file = open(path.c_str(), O_RDONLY);
    // Offset 0 with length 0 means the whole file.
    posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);
    close(file);
}

void benchReading(const std::string& path) {
    {
        const auto partition = makeDisk(path, 4ull << 30);
        PartitionWriter::Record record(*partition, {.end = 1});
        std::vector<std::uint8_t> data(1 << 20);
        for (int i = 0; i < 1024; ++i) {
            // Neighbouring pieces differ. The value wraps after 255: i = 254 fills with 255, i =
            // 255 with 0.
            std::ranges::fill(data, static_cast<std::uint8_t>(i + 1));
            require(record.Write(data), "write");
        }
        // The record is finished before its partition is closed, and both before the block ends
        // and destroys them in reverse order.
        require(record.Finish() && partition->Close(), "write");
    }
    ide_init();
    const _FILE_INFO record = list(1).at(0);
    const auto areas =
        CQZFSDeviceManager::Instance().UsePartition(record.partitionName).partition->GetAreas();
    // The same bytes that readRecord gets, read straight from the image. skip_bytes makes dd take
    // skip as a number of bytes; otherwise it would count blocks of 1 MiB.
    const std::string dd = "dd bs=1M iflag=skip_bytes count=1024 of=/dev/null if=" + path +
                           " skip=" + std::to_string(areas->SectorOf(record.firstCluster) * kSectorSize);
    bench::compare(
        "1 GB record, in memory", [&] { readRecord(record); }, "dd bs=1M", [&] { bench::run(dd); });
    bench::compare(
        "1 GB record, from the disk",
        [&] {
            dropFromMemory(path);
            readRecord(record);
        },
        "dd bs=1M",
        [&] {
            dropFromMemory(path);
            bench::run(dd);
        });
}

void benchListing(const std::string& path) {
    constexpr std::uint32_t kRecords = 500'000;
    {
        const auto partition = makeDisk(path, 32ull << 30);
        for (std::uint32_t i = 0; i < kRecords; ++i) {
            // 7919 shares no factor with 500,000, so every start is different and the starts come
            // out of order: i = 63 gives 498,897, i = 64 gives 6,816. The largest product,
            // 3,959,492,081, still fits into 32 bits.
            PartitionWriter::Record record(*partition, {.start = i * 7919 % kRecords, .end = kRecords});
            require(record.Finish(), "write");
        }
        require(partition->Close(), "write");
    }
    ide_init();
    std::vector<_FILE_INFO> unsorted = list(kRecords);
    require(unsorted.size() == kRecords, "list");
    // Ordered by place on the disk, so that the peer is not handed the order in which the listing
    // returned the records.
    std::ranges::sort(unsorted, {}, &_FILE_INFO::firstCluster);
    bench::compare(
        "listing 500,000 records", [] { list(kRecords); }, "std::sort",
        [&] {
            // Sorting works in place, so each round needs a fresh copy; copying counts towards the
            // peer's time.
            auto records = unsorted;
            std::ranges::sort(records, {}, &_FILE_INFO::startTime);
        });
}

}  // namespace

int main() {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    const testkit::TempFolder folder;
    benchReading(folder / "long");
    benchListing(folder / "many");
}
