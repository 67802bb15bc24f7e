// The record browser: from a search's answer to the first page.

#include <cstring>
#include <random>

#include "benchmarks/Bench.h"
#include "desktop/records/DiskRecordList.h"
#include "desktop/records/RecordFilter.h"
#include "infra/Records/DiskRecord.h"
#include "infra/Utils/PackedTime.h"

namespace {

constexpr std::size_t kRecords = 100'000;
constexpr std::size_t kPage = 32;

// Sixteen cameras that begin a new record together every ten minutes.
std::vector<_FILE_INFO> search() {
    constexpr int kChannels = 16;
    std::vector<_FILE_INFO> records(kRecords);
    const std::int64_t first = Quzon::Infra::toSeconds({2024, 1, 1, 0, 0, 0, 0});
    for (std::size_t i = 0; i < kRecords; ++i) {
        // The division comes first and drops the remainder, so 16 neighbours share a start. Record
        // 37 has 37 / 16 = 2, begins 1,200 seconds after the first and belongs to channel 5.
        const std::int64_t start = first + static_cast<std::int64_t>(i) / kChannels * 600;
        records[i].channel = static_cast<int>(i) % kChannels;
        // Dereferenced without a test, because all times lie within 44 days of the first: 6,250
        // starts at 600 seconds each.
        records[i].startTime = Quzon::Infra::packTime(*Quzon::Infra::toTime(start));
        records[i].endTime = Quzon::Infra::packTime(*Quzon::Infra::toTime(start + 600));
        records[i].kibibytes = 150'000;
        records[i].firstCluster = static_cast<std::uint32_t>(i);
        std::strcpy(records[i].devicePath, "PhysicalDrive0");
        // One device with two partitions, each holding half of the records.
        std::strcpy(records[i].partitionName, i < kRecords / 2 ? "PhysicalDrive0-0" : "PhysicalDrive0-1");
    }
    return records;
}

// Needs at least kPage records, since rows are taken by index without a test.
void firstPage(const std::vector<_FILE_INFO>& records) {
    CDiskRecordList list;
    list.SetDiskRecords(records);
    const std::vector<RecordRow> rows = list.BuildRows();
    // A copy of all rows, whose cost belongs to the time measured.
    const std::vector<RecordRow> unfiltered = rows;
    const FilterChoices choices = GetFilterChoices(unfiltered);
    // Adds up something from every result, and the test at the end uses it, so the compiler cannot
    // drop the work as unused.
    std::size_t text = choices.channels.size();
    for (std::size_t i = 0; i < kPage; ++i) text += rows[i].GetPath().size();
    if (text == 0) std::abort();
}

void compare(const char* name, const std::vector<_FILE_INFO>& records) {
    std::vector<double> ours, peer;
    for (int i = 0; i < 9; ++i) {
        ours.push_back(bench::seconds([&] { firstPage(records); }) * 1e3);
        // Copied outside the measured part, because the peer sorts in place and needs the original
        // order in each round. Our side only reads the records.
        std::vector<_FILE_INFO> sorted = records;
        peer.push_back(bench::seconds([&] { std::ranges::stable_sort(sorted, {}, &_FILE_INFO::startTime); }) *
                       1e3);
    }
    bench::report(name, "ms", bench::median(ours), "std::stable_sort", bench::median(peer));
}

}  // namespace

int main() {
    ::setenv("QT_LOGGING_RULES", "*.info=false", 1);
    std::vector<_FILE_INFO> records = search();
    compare("100,000 records to the first page", records);
    // The fixed seed gives the same disorder in every run with the same standard library, so
    // results stay comparable.
    std::ranges::shuffle(records, std::mt19937(1));
    compare("the same out of order", records);
}
