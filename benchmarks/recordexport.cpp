// A record of 1 GB from a recorder disk into a file, until it has reached its disk.

#include <filesystem>
#include <fstream>

#include "benchmarks/Bench.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/vexomodule/tests/ExportListener.h"
#include "testkit/Testkit.h"

using namespace VEXO_MODULE;

namespace {

void require(bool isDone, const char* what) {
    if (isDone) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

void makeDisk(const std::string& image, const std::string& record) {
    // The clip is appended whole until the file has at least 1 GiB, so the record ends up to one
    // clip beyond that.
    std::ofstream file(record, std::ios::binary);
    const std::vector<std::uint8_t> clip = testkit::readFile(testkit::clip("plain.zav"));
    while (file.tellp() < 1 << 30) file.write(reinterpret_cast<const char*>(clip.data()), std::ssize(clip));
    // Closed here and not by the destructor, as the tool below reads the file and needs the bytes
    // still in the buffer.
    file.close();
    const std::string tool = testkit::quoted(QZFS_IMAGE);
    bench::run(tool + " format " + testkit::quoted(image) + " --size 4G");
    bench::run(tool + " add " + testkit::quoted(image) + ' ' + testkit::quoted(record) +
               " --channel 1 --type 0 --start 2024-03-15T09:00:00 --end 2024-03-15T10:00:00");
}

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const std::string image = folder / "disk", original = folder / "record", copy = folder / "copy.zav";
    makeDisk(image, original);
    ::setenv("VAULTINE_DISKS", image.c_str(), 1);
    ExportListener listener;
    const auto disks = CreatePlayModule()->CreateFileSystem(listener);
    std::vector<_FILE_INFO> records;
    disks->InitDisk();
    // The disk holds the single record that makeDisk added; any other count means that the image
    // or the search is not as expected.
    require(disks->FileListSearch(0, &records) && records.size() == 1, "search");
    // Identifies the record by device, partition, size and first cluster; date, channel, time and
    // type stand there as plain words. With 1,048,600 KiB from cluster 7 the path would end in
    // /1048600/7.zav.
    const std::string source = std::string("/mnt/") + records[0].devicePath + '/' + records[0].partitionName +
                               "/date/channel/time/type/" + std::to_string(records[0].kibibytes) + '/' +
                               std::to_string(records[0].firstCluster) + ".zav";
    // conv=fsync makes dd wait until the data has reached the disk, as the export is meant to do,
    // so that neither side gains by leaving it in memory.
    const std::string dd =
        "dd bs=1M conv=fsync if=" + testkit::quoted(original) + " of=" + testkit::quoted(folder / "dd");
    // Grows with every round, so that WaitForResult asks for the result of this export and not of
    // an earlier one.
    int index = 0;
    bench::compare(
        "1 GB record into a file",
        [&] {
            // In the first round there is nothing to remove, which is no error. Later rounds pay
            // for the removal within their time, on both sides.
            std::filesystem::remove(copy);
            require(disks->RecordDownloadStartEx(++index, source, copy, 0, 0, 0, {}, true), "start");
            // The steps depend on each other: the export is started, reported ready, carried out,
            // and stopped only after its result has arrived.
            listener.WaitUntilReady();
            disks->DoDownload();
            require(listener.WaitForResult(index) == DOWNLOAD_DONE, "export");
            disks->RecordDownloadStop();
        },
        "dd bs=1M conv=fsync",
        [&] {
            std::filesystem::remove(folder / "dd");
            bench::run(dd);
        },
        5);
}
