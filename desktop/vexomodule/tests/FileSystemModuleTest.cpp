/*
 * Exercises the way from a recorder disk to an exported file. Each test makes disk images or
 * source files, names the images to the program through an environment variable, and then lists,
 * exports, previews or erases. The fixture's Attach has to come before Search, whose records
 * pathOf turns into paths that exports accept. An export is started, awaited until ready, run by
 * DoDownload, awaited once more and stopped; one that fails before it is ready skips the middle
 * steps. Results are compared as bytes or as sums of decoded pictures.
 */
#include "desktop/vexomodule/FileSystemModule.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <set>
#include <sstream>
#include <thread>

#include "desktop/base/KWDateTime.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/vexomodule/tests/ExportListener.h"
#include "desktop/vexomodule/tests/RecordWithPositions.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "platform/event.h"
#include "qzfs/tests/TestDisk.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/vexo.h"
#include "testkit/HeadersOnce.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

// Recorder disks as the program gets them, made by the test itself.

namespace {

using namespace VEXO_MODULE;
using Quzon::QZFS::addRecord, Quzon::QZFS::Bytes, Quzon::QZFS::someBytes, Quzon::QZFS::TestDisk;
using testkit::readFile, testkit::writeFile;
namespace Qzav = Quzon::Qzav;
namespace fs = std::filesystem;

// The four names in the middle are mere fillers: the exports below work with them as they stand,
// so a record is found by its device, partition, size and first cluster.
std::string pathOf(const _FILE_INFO& record) {
    return std::string("/mnt/") + record.devicePath + '/' + record.partitionName +
           "/date/channel/time/type/" + std::to_string(record.kibibytes) + '/' +
           std::to_string(record.firstCluster) + ".zav";
}

void addOne(const TestDisk& disk, const Bytes& record) {
    const auto partition = disk.write();
    addRecord(*partition, {.start = 1000, .end = 2000}, record);
    // ASSERT leaves this function and not the test that called it.
    ASSERT_TRUE(partition->Close());
}

struct FileSystemModule : testing::Test {
    const std::shared_ptr<CPlayModule> module = CreatePlayModule();
    ExportListener listener;
    // Declared after the listener and so destroyed before it; a late callback still finds the
    // listener alive.
    const std::unique_ptr<CFileSystemModule> disks = module->CreateFileSystem(listener);
    const testkit::TempFolder folder;
    const std::string target = folder / "record.zav";

    // Several images are separated by colons. Their order gives the disks their numbers from 0 on,
    // which hold until InitDisk is called again.
    EXTERN_DISKS Attach(const std::string& images) {
        ::setenv("VAULTINE_DISKS", images.c_str(), 1);
        return disks->InitDisk();
    }
    std::vector<_FILE_INFO> Search(int disk) {
        std::vector<_FILE_INFO> records;
        EXPECT_TRUE(disks->FileListSearch(disk, &records));
        return records;
    }
    // A start and end of 0 mean the whole record. The listener keeps old results, so a test needs
    // a new index for each call. The export has to get as far as being ready, or the first wait
    // doesn't end; tests that expect an early failure start it themselves.
    int Export(int index, const std::string& source, std::uint32_t start = 0, std::uint32_t end = 0,
               const Bytes& refValue = {}, int format = EXPORT_ZAV) {
        EXPECT_EQ(disks->RecordDownloadStartEx(index, source, target, start, end, format, refValue, true), 1);
        listener.WaitUntilReady();
        EXPECT_EQ(disks->DoDownload(), 1);
        const int result = listener.WaitForResult(index);
        EXPECT_EQ(disks->RecordDownloadStop(), 1);
        return result;
    }
};

TEST_F(FileSystemModule, ListsEachDiskByItself) {
    const TestDisk empty, full;  // the last one can be written to
    {
        const auto partition = full.write();
        for (std::uint32_t i = 0; i < 10'001; ++i) {
            // 300 records share one start time, and the others run backwards from near the top of
            // 32 bits. Sorting must cope with both.
            const std::uint32_t start = i < 300 ? 5000 : 4'294'967'000 - i;  // many at once, others far ahead
            Quzon::QZFS::PartitionWriter::Record record(*partition, {.start = start, .end = start + 1});
            ASSERT_TRUE(record.Finish());
        }
        ASSERT_TRUE(partition->Close());
    }
    const EXTERN_DISKS found = Attach(empty.path() + ':' + full.path());
    ASSERT_EQ(found.disks.size(), 2u);
    EXPECT_EQ(found.disks[1].model, L"disk");
    EXPECT_EQ(found.disks[1].size, TestDisk::kSectors * 512);
    EXPECT_TRUE(found.disks[0].recordsKnown && found.disks[1].recordsKnown);
    EXPECT_TRUE(Search(0).empty());

    // The command line tool lists the same disk, so both have to name the same records in the same
    // order.
    const Bytes text =
        testkit::outputOf(testkit::quoted(QZFS_IMAGE) + " list " + testkit::quoted(full.path()));
    std::istringstream list(std::string(text.begin(), text.end()));
    std::string line;
    std::getline(list, line);  // the heading
    for (const _FILE_INFO& record : Search(1)) {
        ASSERT_TRUE(std::getline(list, line));
        // The tool writes partition and first cluster; the disk has its records in partition 0.
        ASSERT_EQ(line.substr(0, line.find('\t')), "0/" + std::to_string(record.firstCluster));
    }
    // The tool has no record more than the program has found.
    EXPECT_FALSE(std::getline(list, line));

    std::vector<_FILE_INFO> none;
    for (const int disk : {-1, 2}) EXPECT_FALSE(disks->FileListSearch(disk, &none));
    // Another look finds one disk less: those that are left keep their numbers until they are counted anew.
    ::setenv("VAULTINE_DISKS", full.path().c_str(), 1);
    // The empty disk was number 0 and is no longer there; the full one must not move up into its
    // place.
    EXPECT_FALSE(disks->FileListSearch(0, &none));
    EXPECT_EQ(Search(1).size(), 10'001u);
}

TEST_F(FileSystemModule, TellsWhatCannotBeRead) {
    const std::string missing = folder / "missing";
    const EXTERN_DISKS found = Attach(missing);
    // Looked up by name, because drives of the computer on which the test runs may stand in this
    // list too.
    const auto drive = std::ranges::find(found.unreadable, missing, &UNREADABLE_DRIVE::deviceName);
    ASSERT_NE(drive, found.unreadable.end());
    EXPECT_FALSE(drive->reason.empty());
}

TEST_F(FileSystemModule, TellsWhichRightIsMissing) {
    const TestDisk disk;
    addOne(disk, someBytes(1000, 1));
    const auto before = disk.contents();
    // Otherwise another user could not even reach the image, whatever its own rights are.
    fs::permissions(fs::path(disk.path()).parent_path(), fs::perms::all);
    // The administrator may do everything.
    const bool isRoot = ::geteuid() == 0;
    // File permissions don't hold for root, so the work is done under another effective user. The
    // real one stays root, which is what lets the second call switch back. Without root nothing
    // changes, and the permissions hold as they are.
    const auto asSomebody = [&](auto work) {
        EXPECT_EQ(isRoot ? ::seteuid(65534) : 0, 0);
        const auto result = work();
        EXPECT_EQ(isRoot ? ::seteuid(0) : 0, 0);
        return result;
    };
    // Readable but not writable: the disk is listed, and erasing it is refused before anything is
    // written.
    fs::permissions(disk.path(), fs::perms(0444));
    EXPECT_EQ(asSomebody([&] { return Attach(disk.path()); }).disks.size(), 1u);
    EXPECT_EQ(asSomebody([&] { return disks->FormatDisk(0); }), DISK_FORBIDDEN);
    EXPECT_TRUE(disk.contents() == before);

    fs::permissions(disk.path(), fs::perms::none);
    const EXTERN_DISKS none = asSomebody([&] { return Attach(disk.path()); });
    EXPECT_TRUE(none.disks.empty());
    const auto drive = std::ranges::find(none.unreadable, disk.path(), &UNREADABLE_DRIVE::deviceName);
    ASSERT_NE(drive, none.unreadable.end());
    // A missing right must not be mistaken for a disk that belongs to the PC.
    EXPECT_TRUE(drive->isForbidden && !drive->isOfPc);
}

TEST_F(FileSystemModule, TellsWhatOthersHaveDoneToADisk) {
    const TestDisk disk;
    addOne(disk, someBytes(1000, 1));
    // 1 MiB less at the end. The records are still listed, but the disk is reported as lacking its
    // end.
    fs::resize_file(disk.path(), TestDisk::kSectors * 512 - (1 << 20));  // as some docks show it
    const EXTERN_DISKS found = Attach(disk.path());
    ASSERT_EQ(found.disks.size(), 1u);
    EXPECT_TRUE(found.disks[0].recordsKnown && !found.disks[0].hasEnd);
    EXPECT_EQ(Search(0).size(), 1u);

    // A PC makes a partition over it.
    const TestDisk taken;
    addOne(taken, someBytes(1000, 1));
    // A master boot record made by hand. Its first entry begins at byte 446, and the two bytes at
    // 510 mark the sector as valid.
    Bytes sector(512);
    sector[450] = 7;
    // The second byte of a little-endian start sector: 8 x 256 = 2048.
    sector[455] = 8;  // from 2048 on
    sector[460] = 8;
    sector[510] = 0x55, sector[511] = 0xAA;
    // Opened for reading as well, because writing alone would empty the image first.
    std::fstream(taken.path(), std::ios::in | std::ios::out | std::ios::binary)
        .write(reinterpret_cast<const char*>(sector.data()), std::ssize(sector));
    const EXTERN_DISKS none = Attach(taken.path());
    EXPECT_TRUE(none.disks.empty());
    const auto drive = std::ranges::find(none.unreadable, taken.path(), &UNREADABLE_DRIVE::deviceName);
    ASSERT_NE(drive, none.unreadable.end());
    EXPECT_EQ(drive->reason, L"A recorder's disk on which a PC has made partitions");
}

TEST_F(FileSystemModule, ErasesOneDiskAndNoOther) {
    const TestDisk first, second;
    addOne(second, testkit::readFile(testkit::clip("plain.zav")));
    const auto before = first.contents(), other = second.contents();
    ASSERT_EQ(Attach(first.path() + ':' + second.path()).disks.size(), 2u);
    // 0 means that nothing was erased, 1 that the disk was.
    for (const int disk : {-1, 2}) EXPECT_EQ(disks->FormatDisk(disk), 0);

    // While a player has a record of this disk open, the disk must not be erased.
    const int port = VEXO_CreateFile(pathOf(Search(1).at(0)).c_str());
    ASSERT_NE(port, 0);
    EXPECT_EQ(VEXO_Play(port, 0), 1);
    EXPECT_EQ(disks->FormatDisk(1), 0);
    EXPECT_EQ(VEXO_DestroyFile(port), 1);
    EXPECT_TRUE(second.contents() == other);

    // Somebody else's look numbers the disks anew.
    ::setenv("VAULTINE_DISKS", second.path().c_str(), 1);
    // In the new object's count the second disk is number 0. This object keeps its own count, in
    // which 0 is the first disk, now gone, and 1 is still the second.
    EXPECT_EQ(module->CreateFileSystem(listener)->InitDisk().disks.size(), 1u);
    EXPECT_EQ(disks->FormatDisk(0), 0);
    EXPECT_TRUE(second.contents() == other);
    EXPECT_EQ(disks->FormatDisk(1), 1);
    EXPECT_TRUE(first.contents() == before);
    // An erased disk is no longer taken for a recorder's.
    EXPECT_TRUE(Attach(second.path()).disks.empty());
}

TEST_F(FileSystemModule, CopiesRecordsByteForByte) {
    const TestDisk disk;
    // An odd length, so the record ends inside a sector and a copy rounded to sectors would show.
    addOne(disk, someBytes(3'000'001, 1));
    ASSERT_EQ(Attach(disk.path()).disks.size(), 1u);
    const _FILE_INFO record = Search(0).at(0);
    EXPECT_EQ(Export(1, pathOf(record)), DOWNLOAD_DONE);
    // The command line tool reads the same cluster, so the two copies check each other.
    EXPECT_TRUE(readFile(target) ==
                testkit::outputOf(testkit::quoted(QZFS_IMAGE) + " cat " + testkit::quoted(disk.path()) +
                                  " 0/" + std::to_string(record.firstCluster)));
    EXPECT_EQ(disks->RecordDownloadStartEx(2, pathOf(record), target, 0, 0, 2, {}, false),
              0);  // no such format

    const auto reader = module->CreateFileReader();
    Bytes start(1000);
    ASSERT_EQ(reader->OpenEx(pathOf(record).c_str(), 1, nullptr), 1);
    EXPECT_EQ(reader->Read(start.data(), 1000), 1000);
    EXPECT_TRUE(start == someBytes(1000, 1));
}

TEST_F(FileSystemModule, EndsWhenTheDiskIsGone) {
    const TestDisk disk;
    addOne(disk, someBytes(3'000'001, 1));
    ASSERT_EQ(Attach(disk.path()).disks.size(), 1u);
    const std::string record = pathOf(Search(0).at(0));
    ASSERT_EQ(disks->RecordDownloadStartEx(1, record, target, 0, 0, 0, {}, false), 1);
    listener.WaitUntilReady();
    // Removing the file alone would not do: whoever has it open could read on. Cut to 0 bytes, it
    // has nothing left for them either.
    fs::resize_file(disk.path(), 0);
    fs::remove(disk.path());
    EXPECT_EQ(disks->DoDownload(), 1);
    EXPECT_EQ(listener.WaitForResult(1), DOWNLOAD_DISK_GONE);
    EXPECT_EQ(disks->RecordDownloadStop(), 1);
    // 0 asks for the whole record and 1 for a cut. Both have to fail at the start, so neither a
    // ready signal nor DoDownload is awaited.
    for (const std::uint32_t cut : {0, 1}) {
        EXPECT_EQ(
            disks->RecordDownloadStartEx(2 + static_cast<int>(cut), record, target, cut, cut, 0, {}, false),
            1);
        EXPECT_EQ(listener.WaitForResult(2 + static_cast<int>(cut)), DOWNLOAD_DISK_GONE);
        EXPECT_EQ(disks->RecordDownloadStop(), 1);
    }
    // A failed export leaves no unfinished file behind.
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

// One adapter for a pile of disks: the system calls each of them as it has called the one before.
TEST_F(FileSystemModule, NeverTakesOneDiskForAnother) {
    const Bytes red = readFile(testkit::clip("plain.zav")), green = readFile(testkit::clip("numbers.zav"));
    const TestDisk first;
    addOne(first, red);
    const TestDisk second;
    addOne(second, green);
    const std::string port = folder / "sdb", otherPort = folder / "sdc";
    // The image gets a name that stands for the place where a disk is plugged in, so that another
    // disk can take that place later.
    fs::rename(first.path(), port);
    ASSERT_EQ(Attach(port).disks.size(), 1u);
    const std::string record = pathOf(Search(0).at(0));
    EXPECT_EQ(Export(1, record), DOWNLOAD_DONE);
    EXPECT_TRUE(readFile(target) == red);
    fs::remove(target);

    fs::rename(port, folder / "pulled");
    // The same device path now leads to another disk, and an old path must not open what lies
    // there.
    fs::rename(second.path(), port);
    const auto readStart = [&] {  // all that erasing changes
        Bytes start(2 << 20);
        std::ifstream(port, std::ios::binary).read(reinterpret_cast<char*>(start.data()), std::ssize(start));
        return start;
    };
    const Bytes before = readStart();
    struct : IVexoModuleListener {
    } nobody;
    const auto player = module->CreatePlayer(nobody);
    // Opening already fails, and CheckRecord gives the reason.
    EXPECT_EQ(player->Open(record), 0);
    EXPECT_EQ(player->CheckRecord(), RECORD_GONE);
    // The start itself succeeds; that the disk is another one comes as the result.
    EXPECT_EQ(disks->RecordDownloadStartEx(2, record, target, 0, 0, EXPORT_ZAV, {}, false), 1);
    EXPECT_EQ(listener.WaitForResult(2), DOWNLOAD_DISK_GONE);
    EXPECT_EQ(disks->RecordDownloadStop(), 1);
    EXPECT_FALSE(fs::exists(target));
    std::vector<_FILE_INFO> none;
    EXPECT_FALSE(disks->FileListSearch(0, &none));
    // The number still belongs to the disk that was pulled, so the one in its place must not be
    // erased.
    EXPECT_EQ(disks->FormatDisk(0), 0);
    EXPECT_TRUE(readStart() == before);

    // The first one comes back elsewhere: whoever has its list finds it there.
    fs::rename(folder / "pulled", otherPort);
    ::setenv("VAULTINE_DISKS", (port + ':' + otherPort).c_str(), 1);
    std::vector<_FILE_INFO> records;
    // Number 0 still means the first disk. The search finds it under its new device name and
    // returns that.
    const auto found = disks->FileListSearch(0, &records);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->device, testkit::wide(fs::path(otherPort)));
    ASSERT_EQ(records.size(), 1u);
    // The path is built from the new list, as the old one names the place where the other disk is
    // now.
    EXPECT_EQ(Export(3, pathOf(records[0])), DOWNLOAD_DONE);
    EXPECT_TRUE(readFile(target) == red);
}

TEST_F(FileSystemModule, TellsThePositionsOfOneRecordAtATime) {
    struct Listener : IFileSystemModuleListener {
        void onGPSInfo(const VideoGPS& gps) override {
            const std::lock_guard lock(mutex);
            longitudes.push_back(gps.longitude);
            changed.notify_one();
        }
        std::vector<int> WaitFor(int longitude) {
            std::unique_lock lock(mutex);
            // Waits for a certain last value, so everything told before it is already in the list.
            changed.wait(lock, [&] { return !longitudes.empty() && longitudes.back() == longitude; });
            // Emptied, so the next wait sees what came after this one.
            return std::exchange(longitudes, {});
        }
        std::mutex mutex;
        std::condition_variable changed;
        std::vector<int> longitudes;
    };
    const TestDisk disk;
    // The disk's record has the values 0 to 2 and the file has 3 to 5, so each value tells which
    // of them it came from.
    addOne(disk, RecordWithPositions("plain.zav", {{0, 0}, {1, 1}, {2, 2}}));
    ASSERT_EQ(Attach(disk.path()).disks.size(), 1u);
    const std::string onDisk = pathOf(Search(0).at(0)), file = folder / "file.zav";
    writeFile(file, RecordWithPositions("plain.zav", {{3, 3}, {4, 4}, {5, 5}}));

    // Declared before the preview that calls it, and so destroyed after it.
    Listener heard;
    const auto preview = module->CreateFileSystem(heard);
    EXPECT_EQ(preview->StartPreview(folder / "missing.zav"), 0);
    // No preview is running, so there is nothing to stop.
    EXPECT_EQ(preview->SetTimeOver(), 0);
    EXPECT_EQ(preview->StartPreview(onDisk), 1);
    EXPECT_EQ(heard.WaitFor(2), (std::vector{0, 1, 2}));
    // Replaced at once by the next start. How many of its positions still come is a matter of
    // chance, so the test looks at their order alone.
    EXPECT_EQ(preview->StartPreview(onDisk), 1);
    EXPECT_EQ(preview->StartPreview(file), 1);
    const std::vector<int> both = heard.WaitFor(5);
    EXPECT_TRUE(std::ranges::is_sorted(both));  // nothing of the first came after it
    EXPECT_EQ(preview->SetTimeOver(), 1);
}

// ---- Cuts ----

// What a check finds out about the frames of a record.
std::set<WATERMARK_RESULT> ResultsOf(const Bytes& record) {
    struct Listener : IWatermarkCheckListener {
        void OnWatermarkCheckInfo(const std::uint8_t*, int, _QZTIME, int, WATERMARK_RESULT result) override {
            // A set: which results occur matters, not how often.
            results.insert(result);
        }
        std::set<WATERMARK_RESULT> results;
    } listener;
    const auto player = CreatePlayModule()->CreateSdkWrapper();
    player->SetWatermarkListener(&listener);
    // The stream's buffer is as large as the record, so one call can take all of it.
    EXPECT_TRUE(player->SetStreamOpenMode(1) && player->OpenStream(static_cast<int>(record.size())) &&
                player->Play() && player->EnableWaterMarkCallBackEx());
    EXPECT_EQ(player->InputData(record.data(), static_cast<int>(record.size())), 1);
    EXPECT_TRUE(player->EndStream() && testkit::waitFor([&] { return player->HasEnded(); }));
    // Closed before the results are read, while nothing can add to them any more.
    player->CloseStream();
    return listener.results;
}

// A record whose key frames, four of them, have these seconds; what follows each goes with it.
struct DatedRecord {
    Bytes bytes;
    // Where the key frames begin, and as a last entry where the record ends; four key frames make
    // five entries.
    std::vector<std::size_t> keys;

    // Each frame gets the second of the last key frame before it, or 0 if there was none. The
    // dates are written into bytes itself. A clip with more key frames than seconds throws at the
    // call of at.
    explicit DatedRecord(const std::vector<int>& seconds) : bytes(readFile(testkit::clip("plain.zav"))) {
        for (const auto frame : testkit::framesOf(bytes)) {
            if (frame[Qzav::At::Kind] == Qzav::Kind::Key)
                keys.push_back(static_cast<std::size_t>(frame.data() - bytes.data()));
            testkit::setDate(frame, {2024, 3, 15, 9, 0, keys.empty() ? 0 : seconds.at(keys.size() - 1), 0});
        }
        keys.push_back(bytes.size());
    }
    // From one key frame up to another, which is no longer included. Between(2, 4) gives the last
    // two groups.
    Bytes Between(int from, int to) const {
        const auto place = [this](int key) {
            return bytes.begin() + static_cast<std::ptrdiff_t>(keys[static_cast<std::size_t>(key)]);
        };
        return {place(from), place(to)};
    }
};

TEST_F(FileSystemModule, CutsBetweenKeyFrames) {
    struct Case {
        const char* name;
        std::vector<int> seconds;
        int start, end;
        int from, to;  // key frames; 0 and 0: nothing
    };
    const std::uint32_t zero = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 0}.ToTime();
    int index = 0;
    // Whole groups are cut, and the end second is included. With 10, 11, 10, 11 a cut of 11 runs
    // from the first 11 to behind the last one and takes the second 10 along, hence key frames 1
    // to 4. Where no group has a time in the range, as between 20 and 30 in the pause, nothing is
    // cut.
    for (const Case& c : {Case{"one second", {10, 11, 12, 13}, 11, 11, 1, 2},
                          Case{"to the end", {10, 11, 12, 13}, 12, 13, 2, 4},
                          Case{"more than the record", {10, 11, 12, 13}, 5, 50, 0, 4},
                          Case{"from inside a group", {10, 20, 30, 40}, 30, 39, 2, 3},
                          Case{"several key frames in a second", {10, 10, 11, 11}, 10, 10, 0, 2},
                          Case{"and in the last one", {10, 11, 11, 11}, 11, 11, 1, 4},
                          Case{"the clock was set back", {30, 31, 10, 11}, 15, 30, 0, 1},
                          Case{"seconds that come twice", {10, 11, 10, 11}, 11, 11, 1, 4},
                          Case{"only after the clock was set back", {30, 31, 10, 11}, 10, 10, 2, 3},
                          Case{"before the record", {10, 11, 12, 13}, 5, 9, 0, 0},
                          Case{"behind it", {10, 11, 12, 13}, 14, 20, 0, 0},
                          Case{"in a pause", {10, 11, 40, 41}, 20, 30, 0, 0}}) {
        SCOPED_TRACE(c.name);
        const DatedRecord record(c.seconds);
        const std::string source = folder / "source.zav";
        writeFile(source, record.bytes);
        const auto start = zero + static_cast<std::uint32_t>(c.start),
                   end = zero + static_cast<std::uint32_t>(c.end);
        ++index;
        if (c.to == 0) {
            // With nothing to copy the export does not get ready, so its result is awaited
            // directly.
            EXPECT_EQ(disks->RecordDownloadStartEx(index, source, target, start, end, 0, {}, false), 1);
            EXPECT_EQ(listener.WaitForResult(index), DOWNLOAD_SKIPPED);
            EXPECT_EQ(disks->RecordDownloadStop(), 1);
            EXPECT_FALSE(fs::exists(target));
            continue;
        }
        EXPECT_EQ(Export(index, source, start, end), DOWNLOAD_DONE);
        EXPECT_TRUE(readFile(target) == record.Between(c.from, c.to));
        // Removed, so that a later case that expects no file isn't misled by this one.
        fs::remove(target);
    }
}

TEST_F(FileSystemModule, CutsNothingOutOfSoundAlone) {
    const std::string source = folder / "source.zav";
    writeFile(source, testkit::soundOf(readFile(testkit::clip("plain.zav"))));
    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 1}.ToTime();
    for (const int format : {EXPORT_ZAV, EXPORT_AVI}) {
        // The format serves as the index too, which keeps the two exports apart in the listener.
        EXPECT_EQ(disks->RecordDownloadStartEx(format, source, target, start, start + 1, format, {}, false),
                  1);
        EXPECT_EQ(listener.WaitForResult(format), DOWNLOAD_ONLY_SOUND);
        EXPECT_EQ(disks->RecordDownloadStop(), 1);
    }
}

TEST_F(FileSystemModule, MakesAviFiles) {
    const std::string source = testkit::clip("plain.zav");
    // Sums of the clip's bare video stream, with which the decoded AVI has to agree picture by
    // picture.
    const auto pictures = testkit::pictureSums(testkit::clip("plain.h264"));
    EXPECT_EQ(Export(1, source, 0, 0, {}, EXPORT_AVI), DOWNLOAD_DONE);
    EXPECT_EQ(testkit::pictureSums(target), pictures);

    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 1}.ToTime();
    // Seconds 1 and 2, both included: 2 x 25 pictures, from 25 to 74.
    EXPECT_EQ(Export(2, source, start, start + 1, {}, EXPORT_AVI), DOWNLOAD_DONE);
    EXPECT_EQ(testkit::pictureSums(target),
              std::vector(pictures.begin() + 25, pictures.begin() + 75));  // a key frame each second
}

// Nothing else tells the time line when that was recorded.
TEST_F(FileSystemModule, NamesAnAviAfterItsFirstPicture) {
    const std::string source = folder / "source.zav";
    writeFile(source, DatedRecord({10, 20, 30, 40}).bytes);
    const std::uint32_t zero = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 0}.ToTime();
    struct Case {
        const char* name;
        std::uint32_t start, end;  // 0 and 0: the whole record
        const char *asked, *written;
        bool replaces = false;
    };
    int index = 0;
    // A cut begins with a whole group, so one asked for from 25 on starts at 20, and its name says
    // so. Equal start and end, 30 and 30, become 30 to 31 in the name. For the whole record the
    // start is filled in from the first picture, while the unknown end stays zeros.
    for (const Case& c :
         {Case{"a cut", 25, 30, "Cut1_20240315090025_20240315090030.avi",
               "Cut1_20240315090020_20240315090030.avi"},
          Case{"in place of an older file", 25, 30, "Cut1_20240315090025_20240315090030.avi",
               "Cut1_20240315090020_20240315090030.avi", true},
          Case{"the same name", 20, 30, "Cut1_20240315090020_20240315090030.avi",
               "Cut1_20240315090020_20240315090030.avi", true},
          Case{"one second", 30, 30, "Cut1_20240315090030_20240315090030.avi",
               "Cut1_20240315090030_20240315090031.avi"},
          Case{"a record whose times nobody noted", 0, 0, "ExternDisk_ch1_00000000000000_00000000000000.avi",
               "ExternDisk_ch1_20240315090010_00000000000000.avi"}}) {
        SCOPED_TRACE(c.name);
        const std::string asked = folder / c.asked;
        if (c.replaces) writeFile(asked, Bytes{'o', 'l', 'd'});
        // Start and end have to stay 0 for the whole record, so no base is added then.
        const std::uint32_t base = c.start ? zero : 0;
        EXPECT_EQ(disks->RecordDownloadStartEx(++index, source, asked, base + c.start, base + c.end,
                                               EXPORT_AVI, {}, c.replaces),
                  1);
        listener.WaitUntilReady();
        EXPECT_EQ(disks->DoDownload(), 1);
        EXPECT_EQ(listener.WaitForResult(index), DOWNLOAD_DONE);
        EXPECT_EQ(disks->RecordDownloadStop(), 1);
        EXPECT_EQ(listener.Name(index), folder / c.written);
        // The older file has three bytes; anything larger shows that it was replaced.
        EXPECT_GT(fs::file_size(folder / c.written), 3u);
        fs::remove(folder / c.written);
        // Besides the source nothing is left, neither a file under the name asked for nor an
        // unfinished one.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
    }
}

// Many recorders write the headers of their pictures once. What lies behind them still plays alone, and its
// frames are those that were recorded.
TEST_F(FileSystemModule, CutsPlayWithoutTheRecord) {
    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 1}.ToTime();
    int index = 0;
    for (const auto& [clip, video] : {std::pair{"plain.zav", "plain.h264"}, {"h265.zav", "plain.h265"}}) {
        SCOPED_TRACE(clip);
        const Bytes record = testkit::withHeadersOnce(readFile(testkit::clip(clip)));
        const TestDisk disk;
        addOne(disk, record);
        ASSERT_EQ(Attach(disk.path()).disks.size(), 1u);
        const std::string source = pathOf(Search(0).at(0));
        const auto all = testkit::pictureSums(testkit::clip(video));
        const std::vector pictures(all.begin() + 25, all.begin() + 75);
        EXPECT_EQ(Export(++index, source, start, start + 1, {}, EXPORT_AVI), DOWNLOAD_DONE);
        EXPECT_EQ(testkit::pictureSums(target), pictures);

        EXPECT_EQ(Export(++index, source, start, start + 1), DOWNLOAD_DONE);
        const Bytes cut = readFile(target);
        // The cut begins with a frame that was added for the headers. Its length tells where the
        // recorded frames start, and these have to stand in the record unchanged and in one piece.
        const auto added = Quzon::Infra::getLe<std::uint32_t>(&cut[Qzav::At::TotalLength]);
        const Bytes recorded(cut.begin() + added, cut.end());
        EXPECT_FALSE(std::ranges::search(record, recorded).empty());
        EXPECT_EQ(ResultsOf(cut),
                  (std::set{WATERMARK_BESIDE, WATERMARK_SOUND}));  // what was added needs no value

        const std::string copy = folder / "copy.avi";
        const int port = 3;
        // Set from a callback while the test is waiting, hence atomic.
        std::atomic<bool> hasEnded = false;
        const auto onEnd = [](int, std::intptr_t user) {
            *reinterpret_cast<std::atomic<bool>*>(user) = true;
        };
        VEXO_SetFileEndCallBack(port, onEnd, reinterpret_cast<std::intptr_t>(&hasEnded));
        ASSERT_EQ(VEXO_OpenFile(port, target.c_str()), 1);
        // Begun before playing, so that the first pictures are converted too.
        EXPECT_EQ(VEXO_StartAVIConvert(port, copy.c_str(), nullptr, 0), 1);
        EXPECT_EQ(VEXO_Play(port, 0), 1);
        EXPECT_TRUE(testkit::waitFor([&] { return hasEnded.load(); }));
        // Ends the conversion, after which the copy can be read.
        EXPECT_EQ(VEXO_StopAVIConvert(port), 1);
        // Two seconds of 25 pictures; the added frame isn't counted as one.
        EXPECT_EQ(VEXO_GetFileTotalFrames(port), 50);
        VEXO_CloseFile(port);
        EXPECT_EQ(testkit::pictureSums(copy), pictures);
    }
}

// The last pictures of a group can stand behind the next key frame, which they need.
TEST_F(FileSystemModule, CutsHaveTheLastPicturesOfOpenGroups) {
    const std::string source = testkit::clip("opengroups4.zav");
    const auto all = testkit::pictureSums(testkit::clip("opengroups.h264"));
    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 0}.ToTime();
    EXPECT_EQ(Export(1, source, start, start + 4, {}, EXPORT_AVI), DOWNLOAD_DONE);
    const auto cut = testkit::pictureSums(target);
    // Seconds 0 to 4 have 5 x 25 pictures. The one more is the next key frame, without which the
    // last of them could not be decoded.
    EXPECT_EQ(cut, std::vector(all.begin(), all.begin() + 5 * 25 + 1));
}

// Their recorder told the headers of its pictures in a part that was overwritten since.
TEST_F(FileSystemModule, TellsWhatNobodyCanDecode) {
    const DatedRecord whole({10, 11, 12, 13});
    const Bytes once = testkit::withHeadersOnce(whole.bytes);
    const std::string source = folder / "source.zav";
    auto second = once.begin();
    // Steps before it looks, so the key frame at the start is passed over and the second one is
    // found. The record needs a second one, or this runs past its end.
    do second += Quzon::Infra::getLe<std::uint32_t>(&second[Qzav::At::TotalLength]);
    while (second[Qzav::At::Kind] != Qzav::Kind::Key);
    writeFile(source, Bytes(second, once.end()));
    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 12}.ToTime();
    int index = 0;
    for (const int format : {EXPORT_ZAV, EXPORT_AVI}) {
        // The pictures can't be decoded without the headers, yet the export runs to its end and
        // reports a result instead of failing.
        EXPECT_EQ(Export(++index, source, 0, 0, {}, format), DOWNLOAD_INCOMPLETE);
        EXPECT_EQ(Export(++index, source, start, start + 1, {}, format), DOWNLOAD_INCOMPLETE);
    }
}

// Where a new record was begun, the headers stand in the one before it.
TEST_F(FileSystemModule, RecordsPlayWithoutTheOneBefore) {
    const Bytes record = testkit::withHeadersOnce(readFile(testkit::clip("plain.zav")));
    auto second = record.begin();  // key frame
    do second += Quzon::Infra::getLe<std::uint32_t>(&second[Qzav::At::TotalLength]);
    while (second[Qzav::At::Kind] != Qzav::Kind::Key);
    const TestDisk disk;
    const auto partition = disk.write();
    // The first record gets the first group with the headers, the second one the other three
    // groups without them.
    addRecord(*partition, {.start = 1000, .end = 2000}, Bytes(record.begin(), second));
    addRecord(*partition, {.start = 2000, .end = 3000}, Bytes(second, record.end()));
    ASSERT_TRUE(partition->Close());
    ASSERT_EQ(Attach(disk.path()).disks.size(), 1u);
    // The second record in the list, which is the one that starts later.
    const std::string source = pathOf(Search(0).at(1));
    const auto all = testkit::pictureSums(testkit::clip("plain.h264"));

    EXPECT_EQ(Export(1, source, 0, 0, {}, EXPORT_AVI), DOWNLOAD_DONE);
    EXPECT_EQ(testkit::pictureSums(target), std::vector(all.begin() + 25, all.end()));
    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 2}.ToTime();
    // Its second 2 holds pictures 50 to 74 of the clip, although it is the middle group of this
    // record.
    EXPECT_EQ(Export(2, source, start, start, {}, EXPORT_AVI), DOWNLOAD_DONE);
    EXPECT_EQ(testkit::pictureSums(target), std::vector(all.begin() + 50, all.begin() + 75));

    EXPECT_EQ(Export(3, source), DOWNLOAD_DONE);
    const Bytes copy = readFile(target);
    EXPECT_EQ(ResultsOf(copy), (std::set{WATERMARK_BESIDE, WATERMARK_SOUND}));
    // What was added stands in front; behind it the record follows byte for byte.
    EXPECT_TRUE(std::ranges::equal(std::span(copy).last(static_cast<std::size_t>(record.end() - second)),
                                   Bytes(second, record.end())));
}

// A stop leaves threads behind that still read, and the program may end at once.
TEST_F(FileSystemModule, LetsTheProgramEndAtEveryMoment) {
    const std::string source = testkit::clip("plain.zav");
    const auto exportAndEnd = [&] {
        for (int i = 0; i < 20; ++i) {
            // The four combinations of two start times and both formats take turns. The end is as
            // late as can be, so each is a cut and has to be searched for first.
            disks->RecordDownloadStartEx(i, source, target, 1 + static_cast<std::uint32_t>(i) % 2, UINT32_MAX,
                                         i / 2 % 2, {}, false);
            // The pause grows with each round from 0 to 380 yields, so the stop meets the export
            // at different stages. The ready signal is left out on purpose.
            for (int pause = 0; pause < 20 * i; ++pause) std::this_thread::yield();
            disks->DoDownload();
            disks->RecordDownloadStop();
        }
        testkit::endProcess();
    };
    // Runs in a process of its own, which has to end with 0; a crash of a thread left behind would
    // give another status.
    EXPECT_EXIT(exportAndEnd(), testing::ExitedWithCode(0), "");
}

// Nobody needs the key of a record to take a part of it along.
TEST_F(FileSystemModule, CutsEncryptedRecordsWithAndWithoutTheirIndex) {
    const Bytes bytes = readFile(testkit::clip("encrypted.zav"));
    const TestDisk disk;
    addOne(disk, bytes);
    ASSERT_EQ(Attach(disk.path()).disks.size(), 1u);
    const std::string source = pathOf(Search(0).at(0));

    platform::Event indexed;
    const int port = 3;
    const auto onIndexed = [](int, int, std::intptr_t user) {
        reinterpret_cast<platform::Event*>(user)->set();
    };
    VEXO_SetFileRefCallBackEx(port, onIndexed, reinterpret_cast<std::intptr_t>(&indexed));
    ASSERT_EQ(VEXO_OpenFile(port, source.c_str()), 1);
    // The index is there only after the callback; asking for it earlier would be too soon.
    indexed.wait();
    int size = 0;
    // Called without a buffer it gives the size, and the second call fills the buffer.
    EXPECT_EQ(VEXO_GetRefValue(port, nullptr, &size), 1);
    Bytes index(static_cast<std::size_t>(size));
    EXPECT_EQ(VEXO_GetRefValue(port, index.data(), &size), 1);
    VEXO_CloseFile(port);

    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 1}.ToTime();
    EXPECT_EQ(Export(1, source, start, start + 1), DOWNLOAD_DONE);
    const Bytes cut = readFile(target);
    // An unbroken piece of the record, still encrypted and with nothing added.
    EXPECT_FALSE(std::ranges::search(bytes, cut).empty());
    // Two of the clip's four seconds are about half of its bytes.
    EXPECT_NEAR(static_cast<double>(cut.size()), static_cast<double>(bytes.size()) / 2, 20'000);
    EXPECT_EQ(Export(2, source, start, start + 1, index), DOWNLOAD_DONE);
    // With the index the place is found in another way, but the cut has to be the same.
    EXPECT_TRUE(readFile(target) == cut);
}

}  // namespace
