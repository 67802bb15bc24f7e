// From opening a record of 2 GB on a recorder disk to its first picture, while its index is still being
// built, against ffprobe finding the first picture of the same video in a transport stream. Nothing is in
// memory.

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <semaphore>
#include <string>
#include <vector>

#include "benchmarks/Bench.h"
#include "infra/Infra3/PrintLog.h"
#include "platform/drivelist.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/Qzfs.h"
#include "qzfs/RecordWriter.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"

namespace {

namespace fs = std::filesystem;
using namespace Quzon::QZFS;

constexpr std::uint64_t kRecord = 2ull << 30;
constexpr std::uint64_t kDisk = 5ull << 30;

std::string quoted(const fs::path& path) { return "'" + path.string() + "'"; }

// POSIX_FADV_DONTNEED drops only pages that are already written back, so fsync has to come first.
// The length 0 means up to the end of the file.
void forget(const fs::path& path) {
    const int file = open(path.c_str(), O_RDONLY);
    fsync(file);
    posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);
    close(file);
}

// A disk with one record: the clip again and again.
std::string makeDisk(const fs::path& image, const fs::path& clip) {
    // Growing an empty file leaves a hole on the usual file systems, so the image of 5 GB takes up
    // little more than what is written to it.
    std::ofstream(image).close();
    fs::resize_file(image, kDisk);
    platform::driveList().setSources({{image.string()}, {}, {}});
    ide_init();
    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    manager.AddDisk("PhysicalDrive0");
    manager.FormatDisk("PhysicalDrive0", DivideDisk(kDisk / kSectorSize, {100}));
    const auto partition = PartitionWriter::Open(*manager.UsePartition("PhysicalDrive0-0").partition);
    PartitionWriter::Record record(*partition, {.end = 1});
    std::vector<char> bytes(fs::file_size(clip));
    std::ifstream(clip, std::ios::binary).read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // Only whole clips are written, so the record can exceed kRecord by less than one clip. With a
    // clip of 20 MB, 107 rounds give 2140 MB, still below 2147, and the 108th makes it 2160 MB.
    for (std::uint64_t written = 0; written < kRecord; written += bytes.size())
        record.Write({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
    if (!record.Finish() || !partition->Close()) std::exit(1);
    ide_init();
    // The size in the path is kRecord in KiB, 2097152, and not the number of bytes written. The
    // file name is the first cluster of the record.
    return "/mnt/PhysicalDrive0/PhysicalDrive0-0/d/c/t/ty/" + std::to_string(kRecord / 1024) + "/" +
           std::to_string(record.FirstCluster()) + ".zav";
}

// Takes the callbacks of a source that it owns and turns the first video frame into a signal. The
// other callbacks do nothing.
class Port : public qzplay::IKWDataCallback, public qzplay::IKWFileSourceListener {
public:
    // False when the index was there before the picture.
    bool showFirst(const std::string& path) {
        if (source_.SetSourcePath(path.c_str()) != 1 || source_.Open() != 1 || source_.Start() != 1)
            std::exit(1);
        // The semaphore keeps the signal, so it doesn't matter whether the frame comes before or
        // after the wait begins.
        first_.acquire();
        return !source_.IsIndexReady();
    }
    ~Port() override { source_.Close(); }

private:
    int DealFrame(int, FrameNode& node, int) override {
        // Only the first video frame may release: a binary semaphore holds at most 1, and
        // releasing it beyond that is undefined.
        if (node.frame.type == FrameType::Video && !shown_) {
            shown_ = true;
            first_.release();
        }
        return 0;
    }
    void OnRawData(const std::uint8_t*, int) override {}
    void OnFlush(int, FrameNode&, int) override {}
    void Reset() override {}
    void FlushDecoders() override {}
    void FlushFrame(int, int) override {}
    void OnIndexFinished(int) override {}
    void OnFileTime(std::uint32_t, std::uint32_t) override {}
    void OnFramePosition(const FrameNode&, bool) override {}
    void OnIndexProgress(float) override {}
    void OnPercent(int) override {}

    bool shown_ = false;
    std::binary_semaphore first_{0};
    // Declared last and so destroyed first, while the flag and the semaphore that its callbacks
    // use still exist.
    qzplay::CFileStreamSource source_{*this, *this};
};

}  // namespace

int main() {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    const fs::path folder = fs::temp_directory_path() / ("bench-filesource-" + std::to_string(::getpid()));
    fs::create_directories(folder);
    const fs::path clip = folder / "clip.h264", zav = folder / "clip.zav", ts = folder / "record.ts";
    const fs::path image = folder / "disk";
    bench::run(
        "ffmpeg -v error -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=20,noise=alls=12:allf=t "
        "-pix_fmt yuv420p -c:v libx264 -preset ultrafast -g 50 -b:v 8M " +
        quoted(clip));
    bench::run(quoted(MUXTOOL) + " " + quoted(clip) + " " + quoted(zav));
    const std::string record = makeDisk(image, zav);
    // ffmpeg plays the input once more than -stream_loop says. A clip of 20 MB gives 107, hence
    // 108 passes, which is as long as the record on the disk.
    const auto times = std::to_string(kRecord / fs::file_size(clip));
    bench::run("ffmpeg -v error -r 25 -stream_loop " + times + " -i " + quoted(clip) + " -c copy " +
               quoted(ts));

    bool isEarly = true;
    std::vector<double> ours, peer;
    for (int i = 0; i < 7; ++i) {
        forget(image);
        forget(ts);
        {
            // The scope ends the port before ffprobe gets its turn, and closing the source stays
            // outside the measured time.
            Port port;
            // showFirst() stands on the left of && so that it runs in each round. The other way
            // round, one late picture would leave the later rounds with nothing to measure.
            ours.push_back(bench::seconds([&] { isEarly = port.showFirst(record) && isEarly; }) * 1e3);
        }
        peer.push_back(
            bench::seconds([&] {
                bench::run(
                    "ffprobe -v error -select_streams v -show_entries frame=pts -read_intervals '%+#1' " +
                    quoted(ts));
            }) *
            1e3);
    }
    // The 200 ms are only part of the label. The exit code depends on whether the picture came
    // before the index in all rounds.
    bench::report("first picture of 2 GB, at most 200 ms", "ms", bench::median(ours), "ffprobe",
                  bench::median(peer));
    fs::remove_all(folder);
    if (!isEarly) std::puts("the index was ready before the picture");
    return isEarly ? 0 : 1;
}
