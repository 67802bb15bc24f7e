#include "desktop/playmanager/DiskTasks.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/standin/StandInIndex.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/playmanager/PlayManager.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"

// Every request about disks gets its answer, whatever becomes of it.

namespace {

using namespace VEXO_MODULE;

// Writes answers in the order of their arrival, so one string comparison checks their number,
// their order and their values.
struct Page : ICommonPlayLogicRet {
    std::string told;

    // Add("disks", {2, 7}) gives "disks 2 7\n". With an empty list the line is the word alone, as
    // for "ready".
    void Add(const char* what, std::initializer_list<long long> values) {
        told += what;
        for (const long long value : values) told += ' ' + std::to_string(value);
        told += '\n';
    }
    void Task_GetExternDiskNum_Ret(EXTERN_DISKS disks, int target) override {
        Add("disks", {static_cast<int>(disks.disks.size()), target});
    }
    void Task_SearchDiskRecord_Ret(int result, std::vector<_FILE_INFO> videos,
                                   std::vector<_FILE_INFO> snapshots) override {
        // The records come before the result, so "searched" closes the lines of its search.
        for (const _FILE_INFO& record : videos) Add("video", {record.firstCluster});
        for (const _FILE_INFO& record : snapshots) Add("snapshot", {record.firstCluster});
        Add("searched", {result});
    }
    void Task_FormatDisk_Ret(int result) override { Add("formatted", {result}); }
    void Task_DownloadPercent_Ret(int index, int value) override { Add("export", {index, value}); }
    void Task_DownloadName_Ret(int index, std::wstring path) override {
        Add(("named " + KW_SOFT_BASE::ToUtf8(path)).c_str(), {index});
    }
    void Task_StopDownload_Ret(int result) override { Add("stopped", {result}); }
    void DownloadFile_RefDone_Ret() override { Add("ready", {}); }
};

// `tasks` refers to `module` and `answers`, so it is declared after them: members are made in this
// order and destroyed in the reverse one.
struct DiskTasks : testing::Test {
    CStandInLoops loops;
    CStandInPlayModule module;
    CPageAnswers answers;
    const std::shared_ptr<Page> page = std::make_shared<Page>();
    CDiskTasks tasks{module, answers};

    DiskTasks() { answers.Register(PAGE_MAIN, page); }
    std::string Told() {
        loops.Run(LumaplayBase::ML_MAIN);
        return std::exchange(page->told, "");
    }
};

// Of the types 4 to 9, the test wants 4, 6 and 9 told as videos and 5 as a snapshot; 7 and 8
// appear in neither list. The first cluster repeats the type, so the lines show which record went
// where. Disk 2 is one past the end of two disks: searching and formatting it are both answered
// with 0.
TEST_F(DiskTasks, PartVideosFromSnapshots) {
    module.disks.disks.resize(2);
    for (std::uint8_t type = 4; type < 10; ++type) {
        _FILE_INFO record{};
        record.type = type;
        record.firstCluster = type;
        module.records[1].push_back(record);
    }
    tasks.Task_GetExternDiskNum(PAGE_MAIN, 7);
    tasks.Task_SearchDiskRecord(PAGE_MAIN, 1);
    tasks.Task_SearchDiskRecord(PAGE_MAIN, 2);  // there is none
    tasks.Task_FormatDisk(PAGE_MAIN, 1);
    tasks.Task_FormatDisk(PAGE_MAIN, 2);
    EXPECT_EQ(Told(),
              "disks 2 7\nvideo 4\nvideo 6\nvideo 9\nsnapshot 5\nsearched 1\nsearched 0\nformatted "
              "1\nformatted 0\n");
}

// Stopping without an export is answered with 1, and Task_DoDownload without one tells nothing.
// While export 3 is under way, export 4 is turned down with -2 under its own index, and the stop
// that follows is answered as usual.
TEST_F(DiskTasks, TellHowAnExportGoes) {
    tasks.Task_StopDownload(PAGE_MAIN);
    tasks.Task_DoDownload(PAGE_MAIN);
    tasks.Task_DownloadRecord(PAGE_MAIN, L"/target/ä.zav", L"/source/ö.zav", 0, 0, 0, 3, false);
    CStandInFileSystem& disks = *module.fileSystems.at(0);
    EXPECT_EQ(disks.destination, "/target/ä.zav");
    EXPECT_EQ(disks.source, "/source/ö.zav");
    // From here the test plays the file system's part and reports progress through the listener
    // that it was given.
    disks.listener.FileRefDone();
    disks.listener.OnDownloadName(3, "/target/ä[1].zav");
    disks.listener.OnDownloadPercent(3, 101);
    tasks.Task_DownloadRecord(PAGE_MAIN, L"/target/b.zav", L"/source/b.zav", 0, 0, 0, 4, false);  // too early
    tasks.Task_StopDownload(PAGE_MAIN);
    EXPECT_EQ(Told(), "stopped 1\nready\nnamed /target/ä[1].zav 3\nexport 3 101\nexport 4 -2\nstopped 1\n");
}

// It can have 100 MB.
TEST_F(DiskTasks, GiveAnIndexToCutsAlone) {
    // Shows which exports are handed an index. With one stored for `record`, the whole record (0
    // to 0) goes without, the cut from 5 to 6 gets it, and a cut of another record gets none.
    const std::wstring record = L"/mnt/PhysicalDrive0/DiskTasksTest/1/2/3/4/512/7.zav";
    const std::vector<std::uint8_t> index = StandInIndex(1);
    SaveIndexFile(index.data(), index.size(), record);
    struct Case {
        std::wstring source;
        std::uint32_t start, end;
        bool hasIndex;
    };
    for (const Case& c :
         {Case{record, 0, 0, false}, Case{record, 5, 6, true}, Case{L"/other.zav", 5, 6, false}}) {
        tasks.Task_DownloadRecord(PAGE_MAIN, L"/target.zav", c.source, c.start, c.end, 0, 1, false);
        EXPECT_EQ(module.fileSystems.at(0)->refValue, c.hasIndex ? index : std::vector<std::uint8_t>());
        // Ends the export before the next round, which would otherwise be turned down as too
        // early.
        tasks.Task_StopDownload(PAGE_MAIN);
    }
    // With the file gone, the index expected below can't come from there.
    std::filesystem::remove(KW_SOFT_BASE::ToUtf8(BuildIndexFilePath(record)));

    // A disk from which an index with holes was read isn't read again, either.
    const auto players = std::make_shared<CPlayManager>(
        std::shared_ptr<VEXO_MODULE::CPlayModule>(std::shared_ptr<void>(), &module));
    const PlayHandle player = players->CreatePlayObject();
    players->Open(player, 0, KW_SOFT_BASE::ToUtf8(record));
    // This index belongs to the player that has `record` open. `tasks` isn't handed the manager
    // here, yet a cut of that record has to get an index and a cut of the other one none.
    module.players.at(0)->index = StandInIndex(2, 2);
    for (const std::wstring& source : {record, std::wstring(L"/other.zav")}) {
        tasks.Task_DownloadRecord(PAGE_MAIN, L"/target.zav", source, 5, 6, 0, 1, false);
        EXPECT_EQ(module.fileSystems.at(0)->refValue.empty(), source != record);
        tasks.Task_StopDownload(PAGE_MAIN);
    }
}

}  // namespace
