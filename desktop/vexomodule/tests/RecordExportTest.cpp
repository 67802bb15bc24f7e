/*
 * Checks what an export writes, tells its listener and leaves in the folder while the disk under
 * it answers, fails, vanishes or halts at a chosen call. Disk hands out a Reader that copies from
 * a byte vector up to the next bad sector, and both pass through Answer, whose count lets a test
 * stop the export at an exact step. The fixture joins such a disk to a temporary folder and a
 * listener: Start begins an export, Write lets it put the file down, and the listener collects
 * progress and result under the order's index. The export works in a thread of its own, so tests
 * set up the plain fields of the disk before Start.
 */
#include "desktop/vexomodule/RecordExport.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <set>
#include <thread>
#include <tuple>

#include "desktop/vexomodule/tests/ExportListener.h"
#include "infra/Utils/ByteReader.h"
#include "platform/event.h"
#include "qzplay/include/FileReader.h"
#include "testkit/FailCall.h"
#include "testkit/FileSizeLimit.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

// Exports from a disk in memory, which fails and hangs as the test wants.

namespace {

using namespace VEXO_MODULE;
using testkit::readFile, testkit::writeFile;
namespace fs = std::filesystem;
using Bytes = std::vector<std::uint8_t>;

constexpr std::int64_t kSector = 512;
// Ends inside a sector on purpose: 2539 * 512 = 1,299,968, so the last sector, number 2539, has
// only 155 bytes.
constexpr std::size_t kSize = 1'300'123;

// Bytes that are never 0, as the lowest bit is set in each, so a zero in an exported file can only
// stand for a sector that couldn't be read. The term i * 31 / 512 moves the pattern on by 31 a
// sector: sector 0 begins with 1 and sector 1 with 33, so neighbours that were swapped or written
// twice would show.
Bytes someRecord() {
    Bytes record(kSize);
    for (std::size_t i = 0; i < record.size(); ++i)
        record[i] = static_cast<std::uint8_t>(i * 31 / 512 + i + 1) | 1;
    return record;
}

// Stands in for the recorder's disk. It has a single record, whatever path is asked for. Only the
// atomic fields may change while an export runs; the others are read by its thread without a lock.
struct Disk : IRecordAccess {
    Bytes record = someRecord();
    // Numbers of 512-byte sectors, counted from the start of the record. Numbers beyond its end do
    // no harm: they are never reached.
    std::set<std::int64_t> badSectors;
    std::atomic<int> failed = 0;  // reads that began there
    std::atomic<bool> isGone = false;
    std::optional<RecordPiece> cut;
    Bytes leadIn;  // of whole records
    // What GetStat reports and Read takes for the end. It is kept apart from the record's length
    // so that a test can claim terabytes. A claim beyond the record suits only exports that end
    // before they read that far, since nothing else bounds the copy.
    std::int64_t size = kSize;

    // The read with this number, from 0, waits until the disk is let go.
    std::atomic<int> reads = 0, hangsAt = -1;
    // Both stay set until they are reset, so a test that halts the disk a second time has to reset
    // them first.
    platform::Event hangs{platform::Event::Reset::manual}, goesOn{platform::Event::Reset::manual};

    // Counts a call and halts the one whose number is hangsAt. With hangsAt = 1 the opening (0)
    // passes and the reading of the header (1) waits. The count starts from 0, so -1 halts
    // nothing. FindLeadIn and IsDiskGone don't come here and so don't shift the numbers.
    void Answer() {
        if (reads++ != hangsAt) return;
        hangs.set();
        goesOn.wait();
    }
    std::shared_ptr<qzplay::IFileImpl> CreateReader(const std::string& path) override;
    bool IsDiskGone(const std::string&) override { return isGone; }
    std::optional<RecordPiece> FindCut(const ExportOrder&, const std::stop_token&) override {
        Answer();
        return cut;
    }
    void FindLeadIn(const std::string&, const std::stop_token&, RecordPiece& piece) override {
        piece.leadIn = leadIn;
    }
};

// Keeps a reference to the disk and a position of its own, so the disk must outlive it, while
// several readers don't disturb each other.
struct Reader : qzplay::IFileImpl {
    explicit Reader(Disk& from) : disk(from) {}
    int Open(const char*, int) override {
        disk.Answer();
        // Looked at after Answer, so a disk that vanishes while the opening hangs makes it fail.
        return !disk.isGone;
    }
    int Close() override { return 1; }
    int GetStat(VEXO_FileStat* stat) override {
        *stat = {0, 0, disk.size};
        return 1;
    }
    // Gives what lies before the next bad sector and 0 from inside one, as at the end of the
    // record. With sector 105 bad, 5000 bytes asked for at 51,200 give 53,760 - 51,200 = 2560, and
    // the next read gives 0.
    int Read(void* buffer, int length) override {
        disk.Answer();
        if (disk.isGone) return 0;
        // The first bad sector at or behind the position. If the position is inside it, its
        // beginning isn't ahead any more, and the clamp below makes the count 0.
        const auto bad = disk.badSectors.lower_bound(position / kSector);
        const std::int64_t end =
            bad == disk.badSectors.end() ? disk.size : std::min(*bad * kSector, disk.size);
        const std::int64_t count = std::clamp<std::int64_t>(end - position, 0, length);
        // Adds 1 only for a bad place: nothing read at the end of the record is no failure.
        disk.failed += count == 0 && position < disk.size;
        std::memcpy(buffer, disk.record.data() + position, static_cast<std::size_t>(count));
        position += count;
        return static_cast<int>(count);
    }
    int Write(const void*, int) override { return 0; }
    // Takes the offset from the beginning, whatever the second argument says, and doesn't check
    // it: Read gives 0 for a position behind the end.
    int Seek(std::int64_t offset, int) override {
        position = offset;
        return 1;
    }

    Disk& disk;
    std::int64_t position = 0;
};

// Defined down here because it needs the whole of Reader.
std::shared_ptr<qzplay::IFileImpl> Disk::CreateReader(const std::string&) {
    return std::make_shared<Reader>(*this);
}

// A path whose last folder is the record's size in KiB, rounded up, as the recorder's list has it.
// For kSize that is 1270, since 1269 * 1024 = 1,299,456 is too little.
std::string pathOf(int kibibytes) {
    return "/mnt/PhysicalDrive0/PhysicalDrive0-0/date/channel/time/type/" + std::to_string(kibibytes) +
           "/1.zav";
}

// Each test gets a new one, with an empty folder and a sound disk. The order of the members
// matters: target is made from folder, and folder goes last, after the listener and the disk.
struct RecordExport : testing::Test {
    const testkit::TempFolder folder;
    const std::string target = folder / "record.zav";
    const std::shared_ptr<Disk> disk = std::make_shared<Disk>();
    ExportListener listener;

    // Fills in only what the order leaves empty. The result still arrives if the caller drops the
    // returned pointer, because the export's thread holds a share of its own.
    std::shared_ptr<CRecordExport> Start(ExportOrder order) {
        if (order.source.empty()) order.source = pathOf(1);
        if (order.destination.empty()) order.destination = target;
        auto started = std::make_shared<CRecordExport>(std::move(order), disk, listener);
        EXPECT_TRUE(started->Start());
        return started;
    }
    // Lets it write as soon as it is ready.
    int Export(ExportOrder order) {
        // Taken before the order is moved from.
        const int index = order.index;
        const auto started = Start(std::move(order));
        listener.WaitUntilReady();
        started->Write();
        // Has to come before Stop, as a stopped export tells nothing more.
        const int result = listener.WaitForResult(index);
        started->Stop();
        return result;
    }
    // Also shows that no temporary or half-written file was left beside the target.
    bool IsFolderEmpty() const { return fs::is_empty(folder.path()); }
    // Keeps the record and its reported size in step. Bad sectors stay as they are, so tests that
    // go on to another record clear them.
    void Put(const Bytes& record) {
        disk->record = record;
        disk->size = static_cast<std::int64_t>(record.size());
    }
};

// Bad sectors become zeros and everything else keeps its offset, so the file is as long as the
// record. Even a single readable sector, number 63 in one case, makes a file; only a record
// without one leaves none.
TEST_F(RecordExport, GivesAllThatTheDiskCan) {
    // The sector with the last 155 bytes, since the division rounds down.
    constexpr std::int64_t kLast = kSize / kSector;
    struct Case {
        const char* name;
        std::vector<std::pair<std::int64_t, std::int64_t>> bad;  // first and last sectors
        int kibibytes;
        int result;
    };
    int index = 0;
    for (const Case& c :
         {Case{"sound", {}, 1270, DOWNLOAD_DONE},
          Case{"one sector", {{1000, 1000}}, 1270, DOWNLOAD_INCOMPLETE},
          Case{"here and there", {{0, 0}, {7, 8}, {100, 106}, {1000, 2400}}, 0, DOWNLOAD_INCOMPLETE},
          Case{"the end", {{kLast - 2, kLast}}, 0, DOWNLOAD_INCOMPLETE},
          Case{"all but one sector", {{0, 62}, {64, kLast}}, 0, DOWNLOAD_INCOMPLETE},
          Case{"shorter than the list says", {}, 1271, DOWNLOAD_INCOMPLETE},
          Case{"everything", {{0, kLast}}, 0, DOWNLOAD_UNREADABLE}}) {
        SCOPED_TRACE(c.name);
        // For the case that is shorter than listed this stays the plain record: 1271 KiB promise
        // more than 1,300,480 bytes and there are 1,300,123, which makes it incomplete but isn't
        // filled up.
        Bytes expected = disk->record;
        disk->badSectors.clear();
        for (const auto& [first, last] : c.bad) {
            for (std::int64_t sector = first; sector <= last; ++sector) {
                disk->badSectors.insert(sector);
                const auto at = expected.begin() + sector * kSector;
                // Stops at the end of the record, where the last sector has less than 512 bytes.
                std::fill(at, std::min(at + kSector, expected.end()), std::uint8_t{0});
            }
        }
        EXPECT_EQ(Export({.index = ++index, .source = pathOf(c.kibibytes)}), c.result);
        // Relies on the order of the results: those from DOWNLOAD_DONE upwards leave a file, those
        // below don't.
        EXPECT_EQ(fs::exists(target), c.result >= DOWNLOAD_DONE);
        if (fs::exists(target)) {
            EXPECT_TRUE(readFile(target) == expected);
        }
        // Does nothing if there is no file. One that stayed would make the next case take another
        // name.
        fs::remove(target);
        EXPECT_TRUE(IsFolderEmpty());

        std::vector<int> values = listener.Values(index);
        EXPECT_EQ(values.front(), 0);
        EXPECT_EQ(values.back(), c.result);
        // The result isn't progress and would spoil the comparison below.
        values.pop_back();
        // Looks for a value that isn't greater than the one before it. Progress of 0, 40, 40 would
        // be found, so each value told must be a new one.
        EXPECT_TRUE(std::ranges::adjacent_find(values, std::greater_equal()) == values.end());
    }
}

// What lies ahead of the frames is left out of the file, and a lead-in is put before what was cut.
// The later orders show when an unreadable place outside the cut makes it incomplete.
TEST_F(RecordExport, BeginsWithTheFrames) {
    constexpr std::int32_t kFrames = 5000;
    std::memcpy(disk->record.data(), "QZII", 4);
    // The header now says that the frames begin at byte 5000, so the first 5000 bytes aren't
    // exported.
    Quzon::Infra::putLe(&disk->record[4], std::uint32_t{kFrames});
    EXPECT_EQ(Export({.index = 1}), DOWNLOAD_DONE);
    EXPECT_TRUE(readFile(target) == Bytes(disk->record.begin() + kFrames, disk->record.end()));

    disk->cut = RecordPiece{7000, 1'000'001};  // counts from the beginning all the same
    EXPECT_EQ(Export({.index = 2, .start = 1, .end = 2, .mayReplace = true}), DOWNLOAD_DONE);
    const Bytes part(disk->record.begin() + 7000, disk->record.begin() + 1'000'001);
    EXPECT_TRUE(readFile(target) == part);

    Bytes whole = {1, 2, 3};
    disk->cut->leadIn = whole;
    // The lead-in comes first, then the 993,001 bytes of the cut.
    whole.insert(whole.end(), part.begin(), part.end());
    EXPECT_EQ(Export({.index = 3, .start = 1, .end = 2, .mayReplace = true}), DOWNLOAD_DONE);
    EXPECT_TRUE(readFile(target) == whole);
    disk->cut->hasLeadIn = false;
    EXPECT_EQ(Export({.index = 4, .start = 1, .end = 2}), DOWNLOAD_INCOMPLETE);

    // A cut that begins with the record lacks what can't be read before its first key frame.
    disk->cut->hasLeadIn = true;
    // Bytes 5632 to 6143, between the first frame at 5000 and the cut at 7000. They matter only if
    // the cut is marked as the beginning of the record.
    disk->badSectors = {11};
    EXPECT_EQ(Export({.index = 6, .start = 1, .end = 2}), DOWNLOAD_DONE);
    disk->cut->isBeginning = true;
    EXPECT_EQ(Export({.index = 7, .start = 1, .end = 2}), DOWNLOAD_INCOMPLETE);
    disk->badSectors.clear();
    EXPECT_EQ(Export({.index = 8, .start = 1, .end = 2}), DOWNLOAD_DONE);
    // Each failed read can cost a dying disk seconds, and one tells enough.
    for (int sector = 11; sector < 1500; ++sector) disk->badSectors.insert(sector);
    // The cut itself, from 768,000 on, can be read; what lies between the frames' beginning and it
    // is bad from sector 11 onwards.
    disk->cut->begin = 1500 * kSector;
    // The exports before this one have counted too.
    disk->failed = 0;
    EXPECT_EQ(Export({.index = 9, .start = 1, .end = 2}), DOWNLOAD_INCOMPLETE);
    EXPECT_EQ(disk->failed, 1);
    disk->badSectors.clear();

    // This lead-in comes from FindLeadIn, for an order without start and end. The cut that is
    // still set on the disk plays no part then.
    disk->leadIn = whole = {4, 5};
    whole.insert(whole.end(), disk->record.begin() + kFrames, disk->record.end());
    EXPECT_EQ(Export({.index = 5, .mayReplace = true}), DOWNLOAD_DONE);
    EXPECT_TRUE(readFile(target) == whole);
}

// Each cause has its own result, whether it shows before the export is ready, when it begins to
// write or before a byte is copied.
TEST_F(RecordExport, TellsWhyItCannotBeDone) {
    const auto lost = Start({.index = 1});
    listener.WaitUntilReady();
    // Set once the export is ready, so that the loss is met only after Write has been accepted.
    disk->isGone = true;
    EXPECT_TRUE(lost->Write());
    EXPECT_EQ(listener.WaitForResult(1), DOWNLOAD_DISK_GONE);
    Start({.index = 2});
    EXPECT_EQ(listener.WaitForResult(2), DOWNLOAD_DISK_GONE);
    disk->isGone = false;
    Start({.index = 3, .start = 1, .end = 2});  // nothing was recorded in between
    EXPECT_EQ(listener.WaitForResult(3), DOWNLOAD_SKIPPED);
    // Taken after the third result, when no export is reading any more.
    const int reads = disk->reads;
    disk->size = std::int64_t{1} << 43;  // more than there is room for, which shows at once
    EXPECT_EQ(Export({.index = 4}), DOWNLOAD_NO_ROOM);
    // Two calls and no third: the lack of room is found before the copying begins.
    EXPECT_EQ(disk->reads, reads + 2);  // opened, header read
    EXPECT_TRUE(IsFolderEmpty());

    std::thread([&] {
        constexpr std::uint32_t kGibibyte = 1 << 30;
        testkit::failCall(SYS_lseek, EINVAL, 1, kGibibyte);
        // 5,368,709,120 bytes, more than the 4 GiB less one byte that a file on FAT32 can have.
        // The failing lseek must lead to DOWNLOAD_TOO_LARGE and not to DOWNLOAD_NO_ROOM.
        disk->size = std::int64_t{5} * kGibibyte;
        int index = 4;
        for (const EXPORT_FORMAT format : {EXPORT_ZAV, EXPORT_AVI})
            EXPECT_EQ(Export({.index = ++index, .format = format}), DOWNLOAD_TOO_LARGE) << "onto FAT32";
    }).join();
    EXPECT_TRUE(IsFolderEmpty());
}

// An export without pictures counts as skipped only if the place in question could be read. Sector
// 150 lies in the pause, which covers sectors 100 to 199, and leaves it open whether there was
// something; sector 300 doesn't. Without a search of the index, a bad sector anywhere in the
// record leaves it open.
TEST_F(RecordExport, TellsWhetherThereWasNothingOrItCannotBeRead) {
    constexpr std::int64_t kBegin = 100 * kSector, kEnd = 200 * kSector;
    struct Case {
        const char* name;
        std::optional<RecordPiece> cut;  // none: it can't be searched
        std::int64_t bad, size;
        int result;
    };
    const RecordPiece pause{.begin = kBegin, .end = kEnd, .hasPictures = false};
    int index = 0;
    for (const Case& c :
         {Case{"a pause", pause, 300, kSize, DOWNLOAD_SKIPPED},
          {"a bad place", pause, 150, kSize, DOWNLOAD_UNREADABLE},
          {"pictures in it", RecordPiece{kBegin, kBegin + kSector}, 100, kSize, DOWNLOAD_UNREADABLE},
          {"no index", {}, 5000, kSize, DOWNLOAD_SKIPPED},
          {"no index of a bad record", {}, 150, kSize, DOWNLOAD_UNREADABLE},
          {"no bytes", pause, 5000, 0, DOWNLOAD_SKIPPED}}) {
        SCOPED_TRACE(c.name);
        disk->cut = c.cut;
        disk->badSectors = {c.bad};
        disk->size = c.size;
        // Listed with 0 KiB, so that even the record of 0 bytes isn't shorter than promised. Such
        // an export may end before it is ready to write, so the loop below offers Write until it
        // is taken or something has been told.
        const auto started = Start({.index = ++index, .source = pathOf(0), .start = 1, .end = 2});
        while (listener.Values(index).empty() && !started->Write()) std::this_thread::yield();
        EXPECT_EQ(listener.WaitForResult(index), c.result);
        EXPECT_TRUE(IsFolderEmpty());
    }
}

// The room that there was has gone since then.
TEST_F(RecordExport, TellsThatTheTargetIsFull) {
    // A real recording, since AVI can't be made of the bytes that someRecord gives.
    Put(readFile(testkit::clip("plain.zav")));
    std::thread([&] {
        // Here the writing itself fails, yet the result is the same as when the room is found
        // lacking beforehand.
        testkit::failCall(SYS_pwrite64, ENOSPC);
        int index = 0;
        for (const EXPORT_FORMAT format : {EXPORT_ZAV, EXPORT_AVI})
            EXPECT_EQ(Export({.index = ++index, .format = format}), DOWNLOAD_NO_ROOM);
    }).join();
    EXPECT_TRUE(IsFolderEmpty());
}

TEST_F(RecordExport, KeepsWhatADyingDiskGave) {
    const Bytes plain = readFile(testkit::clip("plain.zav"));
    Bytes some;
    while (some.size() < 2'000'000) some.insert(some.end(), plain.begin(), plain.end());
    // At least 2,000,000 bytes, so that there is more to read after the first MiB.
    Put(some);
    int index = 0;
    for (const EXPORT_FORMAT format : {EXPORT_ZAV, EXPORT_AVI}) {
        SCOPED_TRACE(format);
        // The count goes on from one export to the next, and hangsAt is meant for this one alone.
        disk->reads = 0;
        disk->hangsAt = 3;  // opened, header read, 1 MiB copied
        const auto started = Start({.index = ++index, .format = format});
        listener.WaitUntilReady();
        EXPECT_TRUE(started->Write());
        disk->hangs.wait();
        // Must come before the disk is let go: the halted read looks at it on waking and gives 0.
        // The other way round it could still deliver its bytes.
        disk->isGone = true;
        disk->goesOn.set();
        EXPECT_EQ(listener.WaitForResult(index), DOWNLOAD_BROKEN_OFF);
        // ZAV keeps exactly the 1,048,576 bytes of the first read. For AVI only the number of
        // pictures can be told.
        if (format == EXPORT_ZAV)
            EXPECT_TRUE(readFile(target) == Bytes(some.begin(), some.begin() + (1 << 20)));
        else
            EXPECT_GT(testkit::pictureSums(target).size(), 70u);
        fs::remove(target);
        EXPECT_TRUE(IsFolderEmpty());
        disk->isGone = false;
        // Without both resets the second round wouldn't wait for its export, and the read wouldn't
        // halt.
        disk->hangs.reset();
        disk->goesOn.reset();
    }
}

TEST_F(RecordExport, LeavesAnOlderFileUntilItIsDone) {
    const Bytes old = {'o', 'l', 'd'};
    writeFile(target, old);
    {
        // Less than the 1,300,123 bytes of the record, so the writing fails on the way. The limit
        // ends with this block, before the orders that follow.
        const testkit::FileSizeLimit limit(1'200'000);
        EXPECT_EQ(Export({.index = 1, .mayReplace = true}), DOWNLOAD_TOO_LARGE);
    }

    Start({.index = 2, .source = target, .mayReplace = true});  // the record itself
    EXPECT_EQ(listener.WaitForResult(2), DOWNLOAD_NOT_WRITTEN);
    Start({.index = 3, .destination = folder.path(), .mayReplace = true});
    EXPECT_EQ(listener.WaitForResult(3), DOWNLOAD_NOT_WRITTEN);
    EXPECT_EQ(Export({.index = 4, .destination = folder / "missing/record.zav"}), DOWNLOAD_NOT_WRITTEN);
    EXPECT_TRUE(readFile(target) == old);
    // Only the old file is there: the four failures left nothing beside it.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);

    EXPECT_EQ(Export({.index = 5, .mayReplace = true}), DOWNLOAD_DONE);
    EXPECT_TRUE(readFile(target) == disk->record);
}

// The names that are taken before, and what a record of pictures in two sizes becomes then.
TEST_F(RecordExport, NeverTakesThePlaceOfAnotherFile) {
    Bytes both = readFile(testkit::clip("plain.zav"));
    const Bytes small = readFile(testkit::clip("longgroup.zav"));
    both.insert(both.end(), small.begin(), small.end());
    Put(both);
    struct Case {
        const char* name;
        EXPORT_FORMAT format;
        std::set<std::string> older;
        std::vector<std::string> written;
        bool mayReplace = false, isDamaged = false;
    };
    int index = 0;
    for (const Case& c :
         {Case{"one", EXPORT_ZAV, {"door"}, {"door[1]"}},
          Case{"several", EXPORT_ZAV, {"door", "door[1]", "door[3]"}, {"door[2]"}},
          Case{"agreed", EXPORT_ZAV, {"door"}, {"door"}, true},
          Case{"agreed, but incomplete", EXPORT_ZAV, {"door"}, {"door[1]"}, true, true},
          Case{"two files", EXPORT_AVI, {"door"}, {"door[1]", "door[1]_2"}},
          Case{"the second of two", EXPORT_AVI, {"door_2", "door[1]_2"}, {"door[2]", "door[2]_2"}},
          Case{"agreed for two", EXPORT_AVI, {"door"}, {"door", "door_2"}, true},
          Case{"agreed for the first alone", EXPORT_AVI, {"door", "door_2"}, {"door[1]", "door[1]_2"}, true},
          Case{"two incomplete ones", EXPORT_AVI, {"door"}, {"door[1]", "door[1]_2"}, true, true}}) {
        SCOPED_TRACE(c.name);
        const Bytes old = {'o', 'l', 'd'};
        for (const std::string& name : c.older) writeFile(folder / name.c_str(), old);
        disk->badSectors.clear();
        if (c.isDamaged) disk->badSectors = {100};
        EXPECT_EQ(Export({.index = ++index,
                          .destination = folder / "door",
                          .format = c.format,
                          .mayReplace = c.mayReplace}),
                  c.isDamaged ? DOWNLOAD_INCOMPLETE : DOWNLOAD_DONE);
        // The listener is told all names in one string, separated by commas.
        std::string told = folder / c.written.front().c_str();
        for (const std::string& other : std::span(c.written).subspan(1)) told += ", " + other;
        EXPECT_EQ(listener.Name(index), told);
        // The older files that weren't to be replaced. They must have their old content still, and
        // once they and the new ones are removed, the folder shows whether anything else was
        // written.
        std::set<std::string> kept = c.older;
        for (const std::string& name : c.written) {
            EXPECT_GT(fs::file_size(folder / name.c_str()), old.size()) << name;
            fs::remove(folder / name.c_str());
            kept.erase(name);
        }
        for (const std::string& name : kept) {
            EXPECT_EQ(readFile(folder / name.c_str()), old) << name;
            fs::remove(folder / name.c_str());
        }
        EXPECT_TRUE(IsFolderEmpty());
    }
}

// Wherever the disk hangs, the stop doesn't, and the next record is copied meanwhile.
TEST_F(RecordExport, StopsWhileTheDiskHangs) {
    // The hanging exports use 1, so the sound ones begin with 2.
    int index = 1;
    // Numbers 3 and 4 halt the copying itself, 4 after a first read has gone through, so there may
    // be a partly written file to clear away.
    for (const auto& [read, format] : {std::pair{0, EXPORT_ZAV},
                                       {1, EXPORT_ZAV},
                                       {2, EXPORT_ZAV},
                                       {3, EXPORT_ZAV},
                                       {4, EXPORT_ZAV},
                                       {4, EXPORT_AVI}}) {
        SCOPED_TRACE(testing::Message() << read << " format " << format);
        const auto hanging = std::make_shared<Disk>();
        hanging->hangsAt = read;
        hanging->cut = RecordPiece{};
        const auto stopped = std::make_shared<CRecordExport>(ExportOrder{.index = 1,
                                                                         .source = pathOf(1),
                                                                         .destination = target,
                                                                         .start = 1,
                                                                         .end = 2,
                                                                         .format = format},
                                                             hanging, listener);
        // Ends the test at once, as the wait for the halted call would never return without an
        // export.
        ASSERT_TRUE(stopped->Start());
        if (read > 2) {  // opened, header read, index searched
            listener.WaitUntilReady();
            EXPECT_TRUE(stopped->Write());
        }
        hanging->hangs.wait();
        // Refused in either case: up to number 2 it isn't ready yet, and from 3 on it is writing
        // already.
        EXPECT_FALSE(stopped->Write());
        stopped->Stop();
        // Must come true while the read is still halted, as the disk is let go only further down.
        EXPECT_TRUE(testkit::waitFor([this] { return IsFolderEmpty(); }));
        const std::size_t told = listener.Values(1).size();

        EXPECT_EQ(Export({.index = ++index}), DOWNLOAD_DONE);
        // The stopped export wakes up late. It must neither tell the listener anything nor touch
        // the file that has its target's name by now.
        hanging->goesOn.set();
        while (stopped.use_count() > 1) std::this_thread::yield();  // its thread holds the other
        EXPECT_EQ(listener.Values(1).size(), told);
        EXPECT_TRUE(readFile(target) == disk->record);
        fs::remove(target);
        EXPECT_TRUE(IsFolderEmpty());
    }
}

// ---- AVI ----

TEST_F(RecordExport, MakesAviOfWhatCanBeRead) {
    const Bytes plain = readFile(testkit::clip("plain.zav"));
    Put(plain);
    disk->badSectors = {static_cast<std::int64_t>(plain.size()) / kSector / 2};
    EXPECT_EQ(Export({.index = 1, .format = EXPORT_AVI}), DOWNLOAD_INCOMPLETE);
    EXPECT_GE(testkit::pictureSums(target).size(), 70u);  // the rest of a second is lost at most
    fs::remove(target);

    disk->badSectors.clear();
    // All can be read, but it isn't what the recorder wrote. One that just ends has nothing more to give.
    const auto size = static_cast<std::ptrdiff_t>(plain.size());
    for (const auto& [index, begin, end, length, result] :
         {std::tuple{4, size / 2, size / 2 + 5000, size, DOWNLOAD_INCOMPLETE},
          {5, size - 5000, size, size, DOWNLOAD_INCOMPLETE},
          {6, size, size, size - 100, DOWNLOAD_DONE},
          {7, size, size, size + 5000, DOWNLOAD_DONE}}) {
        SCOPED_TRACE(index);
        Bytes damaged = plain;
        // Before the resize, because the positions refer to the full length. Where both are the
        // size, nothing is overwritten.
        std::fill(damaged.begin() + begin, damaged.begin() + end, std::uint8_t{0x55});
        // Cuts off 100 bytes in one case and appends 5000 zeros in another.
        damaged.resize(static_cast<std::size_t>(length));
        Put(damaged);
        EXPECT_EQ(Export({.index = index, .format = EXPORT_AVI}), result);
        fs::remove(target);
    }
}

// Without pictures that AVI could hold, the answer is to take ZAV. A bad place changes that for
// sound alone, since pictures may have been there, but not for an encrypted record.
TEST_F(RecordExport, TellsWhatOnlyZavCanHold) {
    const Bytes encrypted = readFile(testkit::clip("encrypted.zav"));
    const Bytes sound = testkit::soundOf(readFile(testkit::clip("plain.zav")));
    int index = 0;
    for (const auto& [name, record, isBad, result] :
         {std::tuple{"encrypted", encrypted, false, DOWNLOAD_ONLY_ZAV},
          {"encrypted, with a bad place", encrypted, true, DOWNLOAD_ONLY_ZAV},
          {"sound alone", sound, false, DOWNLOAD_ONLY_ZAV},
          {"with a bad place, where pictures may be", sound, true, DOWNLOAD_UNREADABLE},
          {"of an unknown kind", someRecord(), false, DOWNLOAD_ONLY_ZAV}}) {
        SCOPED_TRACE(name);
        Put(record);
        disk->badSectors.clear();
        if (isBad) disk->badSectors = {std::ssize(record) / kSector / 2};
        EXPECT_EQ(Export({.index = ++index, .format = EXPORT_AVI}), result);
        EXPECT_TRUE(IsFolderEmpty());
    }
}

// Each size of picture gets a file, the second with _2 before the extension. Names that tell a
// time span are changed to what each file covers: the first ends at 09:00:04 and the second begins
// at 09:01:30, while the outer times stay as ordered.
TEST_F(RecordExport, BeginsAnotherAviForPicturesOfAnotherSize) {
    Bytes both = readFile(testkit::clip("plain.zav"));
    const Bytes small = readFile(testkit::clip("longgroup.zav"));
    both.insert(both.end(), small.begin(), small.end());
    Put(both);
    const std::string first = folder / "record.avi";
    EXPECT_EQ(Export({.index = 1, .destination = first, .format = EXPORT_AVI}), DOWNLOAD_DONE);
    EXPECT_EQ(testkit::pictureSums(first), testkit::pictureSums(testkit::clip("plain.h264")));
    EXPECT_EQ(testkit::pictureSums(folder / "record_2.avi"),
              testkit::pictureSums(testkit::clip("longgroup.h264")));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);

    // The time line finds each by what its name tells.
    both = readFile(testkit::clip("plain.zav"));
    const Bytes later = readFile(testkit::clip("camera1later.zav"));
    both.insert(both.end(), later.begin(), later.end());
    Put(both);
    const std::string named = folder / "Cut1_20240315090000_20240315091000.avi";
    EXPECT_EQ(Export({.index = 2, .destination = named, .format = EXPORT_AVI}), DOWNLOAD_DONE);
    EXPECT_TRUE(fs::exists(folder / "Cut1_20240315090000_20240315090004.avi"));
    EXPECT_TRUE(fs::exists(folder / "Cut1_20240315090130_20240315091000_2.avi"));
}

// In one file all that follows a pause would seem to have happened earlier.
TEST_F(RecordExport, BeginsAnotherAviBehindAPause) {
    Bytes both = readFile(testkit::clip("plain.zav"));
    const Bytes later = readFile(testkit::clip("october27.zav"));
    both.insert(both.end(), later.begin(), later.end());
    Put(both);
    const std::string named = folder / "ExternDisk_ch1_20240315090000_20241027020002.avi";
    EXPECT_EQ(Export({.index = 1, .destination = named, .format = EXPORT_AVI}), DOWNLOAD_DONE);
    const auto sums = testkit::pictureSums(testkit::clip("plain.h264"));
    EXPECT_EQ(testkit::pictureSums(folder / "ExternDisk_ch1_20240315090000_20240315090004.avi"), sums);
    EXPECT_EQ(testkit::pictureSums(folder / "ExternDisk_ch1_20241027015958_20241027020002_2.avi"), sums);
}

// More than the system keeps open at once.
TEST_F(RecordExport, MakesAnyNumberOfAviFiles) {
    constexpr int kHours = 23, kAtOnce = 12;
    Bytes piece, record;  // more than is written at once
    while (piece.size() < 1 << 20) {
        const Bytes clip = readFile(testkit::clip("plain.zav"));
        piece.insert(piece.end(), clip.begin(), clip.end());
    }
    for (int hour = 0; hour < kHours; ++hour) {
        // Changes the dates in the piece itself, so the same clip is used anew for each hour and
        // has to be appended after this loop.
        for (const auto frame : testkit::framesOf(piece))
            testkit::setDate(frame, {2024, 3, 15, hour, 0, 0, 0});
        record.insert(record.end(), piece.begin(), piece.end());
    }
    Put(record);
    rlimit before{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    const auto open = std::distance(fs::directory_iterator("/proc/self/fd"), {});
    // Only the soft limit is lowered. The hard one stays, so the old value can be set again
    // without special rights.
    const rlimit few{static_cast<rlim_t>(open + kAtOnce), before.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    // Doesn't leave the test on failure, so the limit, which holds for the whole process, is put
    // back in any case.
    EXPECT_EQ(Export({.index = 1, .destination = folder / "record.avi", .format = EXPORT_AVI}),
              DOWNLOAD_DONE);
    EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &before), 0);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), kHours);
}

TEST_F(RecordExport, LeavesAnOlderFileUntilTheAviIsDone) {
    Put(readFile(testkit::clip("plain.zav")));
    const Bytes old = {'o', 'l', 'd'};
    writeFile(target, old);
    {
        // Too small for the AVI of this clip, so it breaks off while the older file is still in
        // place.
        const testkit::FileSizeLimit limit(100'000);
        EXPECT_EQ(Export({.index = 1, .format = EXPORT_AVI, .mayReplace = true}), DOWNLOAD_TOO_LARGE);
    }
    EXPECT_EQ(Export({.index = 2, .destination = folder / "missing/record.avi", .format = EXPORT_AVI}),
              DOWNLOAD_NOT_WRITTEN);
    EXPECT_TRUE(readFile(target) == old);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

// Also in the moment in which the file gets its name.
TEST_F(RecordExport, LeavesAllOrNothingWheneverItIsStopped) {
    Put(readFile(testkit::clip("plain.zav")));
    for (int i = 0; i < 50; ++i) {
        const EXPORT_FORMAT format = i % 2 == 0 ? EXPORT_ZAV : EXPORT_AVI;
        const auto started = Start({.index = i, .format = format});
        listener.WaitUntilReady();
        started->Write();
        // Ends early once a second value has been told, so that late rounds stop near the end of
        // the export and not long after it.
        for (int pause = 0; pause < i * 20 && listener.Values(i).size() < 2; ++pause)
            std::this_thread::yield();
        // Nothing may be told after this returns, even though the thread can still be at work; the
        // loop below waits for it before the folder is looked at.
        started->Stop();
        const std::size_t told = listener.Values(i).size();
        while (started.use_count() > 1) std::this_thread::yield();
        EXPECT_EQ(listener.Values(i).size(), told);
        if (fs::exists(target) && format == EXPORT_ZAV) {
            EXPECT_TRUE(readFile(target) == disk->record);
        }
        fs::remove(target);
        EXPECT_TRUE(IsFolderEmpty());
    }
}

}  // namespace
