// 5,000 snapshots of 10 KB from a recorder disk into files.

#include <filesystem>
#include <string>
#include <vector>

#include "benchmarks/Bench.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/snapshots/SnapshotTasks.h"
#include "desktop/vexomodule/PlayModule.h"
#include "testkit/Testkit.h"

using namespace LumaplayBase;

namespace {

constexpr std::size_t kCount = 5000;

// Receives the answers of CSnapshotTasks: the list, which each download needs again, and the
// progress of the files.
struct Asker : ISnapshotTasksRet {
    std::shared_ptr<const SnapshotList> list;
    std::size_t saved = 0;

    void Task_ReadSnapshotList_Ret(std::shared_ptr<const SnapshotList> read) override { list = read; }
    void Task_DownloadScreenshotFiles_Ret(const SnapshotProgress& progress) override {
        // Progress may come in several parts, so the count is added to and never set here. A
        // picture without a file name does not count.
        for (const auto& picture : progress.pictures) saved += !picture.file.empty();
    }
};

void require(bool isDone, const char* what) {
    if (isDone) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const std::string enter = "cd " + testkit::quoted(folder.path()) + " && ";
    std::vector<std::uint8_t> picture(10 << 10, 7);
    // FF D8 is how a JPEG begins; the other 10,238 bytes are all 7.
    picture[0] = 0xFF, picture[1] = 0xD8;
    std::filesystem::create_directory(folder / "p");
    for (std::size_t i = 0; i < kCount; ++i)
        testkit::writeFile(folder / ("p/" + std::to_string(i)).c_str(), picture);
    bench::run(enter + testkit::quoted(QZFS_IMAGE) + " format disk --size 3G");
    bench::run(enter + testkit::quoted(QZFS_IMAGE) +
               " snapshots disk p/* --channel 1 --start 2024-03-15T09:00:00");
    ::setenv("VAULTINE_DISKS", (folder / "disk").c_str(), 1);

    // Declared before the module and the tasks, hence destroyed after them.
    CStandInLoops loops;
    VEXO_MODULE::IFileSystemModuleListener nobody;
    const auto module = VEXO_MODULE::CreatePlayModule();
    const auto disks = module->CreateFileSystem(nobody);
    const auto asker = std::make_shared<Asker>();
    const auto tasks = std::make_shared<CSnapshotTasks>(module, asker);
    const auto list = std::make_shared<SnapshotList>();
    disks->InitDisk();
    // The search fills in the containers, which Task_ReadSnapshotList then gets to find the
    // pictures inside; it cannot come second.
    require(disks->FileListSearch(0, &list->containers).has_value(), "search");
    tasks->Task_ReadSnapshotList(list, 0, {});
    // The answer reaches the asker through its callback, so its list is looked at only after the
    // loops have run.
    loops.RunAll();
    require(asker->list && asker->list->pictures.size() == kCount, "list");

    // Each time into a new folder.
    int saves = 0, copies = 0;
    bench::compare(
        "5,000 snapshots into files",
        [&] {
            // The number is increased first: saved1, saved2 and so on. create_directory would not
            // fail on an existing folder, but the files would then be overwritten instead of
            // created.
            const std::filesystem::path target = folder.path() / ("saved" + std::to_string(++saves));
            std::filesystem::create_directory(target);
            // Building the 5,000 names is part of the measured time. Each entry pairs the index of
            // a picture in the list with its target.
            std::vector<SnapshotFile> files;
            for (std::size_t i = 0; i < kCount; ++i)
                files.push_back({i, target / (std::to_string(i) + ".jpg")});
            // Without this, the second round would reach 10,000 and fail the test below.
            asker->saved = 0;
            tasks->Task_DownloadScreenshotFiles(asker->list, files, {});
            loops.RunAll();
            require(asker->saved == kCount, "copy");
        },
        "cp -r", [&] { bench::run(enter + "cp -r p copy" + std::to_string(++copies)); });
}
