// A record on a disk that can't read parts of it: whatever is done with it, all that can be had is there, and
// what is missing is told.

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <set>

#include "desktop/base/KWDateTime.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/vexomodule/tests/ExportListener.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/tests/TestDisk.h"
#include "qzplay/include/vexo.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

namespace {

using Quzon::QZFS::Bytes;
namespace Qzav = Quzon::Qzav;

constexpr std::int64_t kPage = 4096, kKibi = 1024, kMebi = 1024 * kKibi;

struct Stretch {
    std::int64_t begin, end;
};

// What nobody can read of the image, in whole pages, as disks lose them.
struct {
    ino_t image = 0;
    std::vector<Stretch> stretches;  // while nobody reads, these may change
    std::atomic<int> failed = 0;     // reads that began there
} bad;

ssize_t readImage(int file, void* to, std::size_t bytes, off_t from) {
    struct stat status {};
    if (!bad.stretches.empty() && ::fstat(file, &status) == 0 && status.st_ino == bad.image) {
        for (const Stretch& stretch : bad.stretches) {
            if (from >= stretch.begin && from < stretch.end) {
                ++bad.failed;
                errno = EIO;
                return -1;
            }
            if (from < stretch.begin) bytes = std::min(bytes, static_cast<std::size_t>(stretch.begin - from));
        }
    }
    return ::syscall(SYS_pread64, file, to, bytes, from);
}

}  // namespace

// In place of the system's, for all libraries of this program.
extern "C" {
[[gnu::visibility("default")]] ssize_t pread(int file, void* to, std::size_t bytes, off_t from) {
    return readImage(file, to, bytes, from);
}
[[gnu::visibility("default")]] ssize_t pread64(int file, void* to, std::size_t bytes, off64_t from) {
    return readImage(file, to, bytes, from);
}
}

namespace {

// Of the record.
struct Picture {
    Stretch place;
    int number;
    bool isKey;
    std::uint32_t second;  // packed
};

// Twelve seconds in 42 MB: between its pictures stands what some recorders add.
struct Record {
    Bytes bytes;
    std::vector<Picture> pictures;

    Record() {
        const Bytes clip = testkit::readFile(testkit::clip("plain.zav"));
        const Bytes filler = FrameOf(Qzav::Kind::Data, Bytes(140 * kKibi));
        constexpr std::uint32_t kSeconds = 4;
        for (std::uint32_t round = 0; round < 3; ++round) {
            for (const auto frame : testkit::framesOf(clip)) {
                Add({frame.begin(), frame.end()}, round * kSeconds);
                if (testkit::isPicture(frame)) bytes.insert(bytes.end(), filler.begin(), filler.end());
            }
        }
    }

private:
    static Bytes FrameOf(std::uint8_t kind, const Bytes& payload) {
        Bytes frame(Qzav::kHeaderSize + payload.size() + Qzav::kTrailerSize);
        const auto length = static_cast<std::uint32_t>(frame.size());
        std::ranges::copy(Qzav::kHeaderMagic, frame.begin());
        frame[Qzav::At::Kind] = kind;
        frame[6] = 1;
        Quzon::Infra::putLe(&frame[Qzav::At::TotalLength], length);
        frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
        const auto trailer = frame.end() - Qzav::kTrailerSize;
        std::ranges::copy(Qzav::kTrailerMagic, trailer);
        Quzon::Infra::putLe(&trailer[4], length);
        return frame;
    }

    void Add(Bytes frame, std::uint32_t later) {
        using Quzon::Infra::getLe, Quzon::Infra::putLe;
        const bool isPicture = frame[Qzav::At::Kind] != Qzav::Kind::Audio;
        const std::uint32_t second = getLe<std::uint32_t>(&frame[Qzav::At::DateTime]) + later;
        putLe(&frame[Qzav::At::DateTime], second);
        const auto stamp =
            static_cast<std::uint16_t>(getLe<std::uint16_t>(&frame[Qzav::At::TimeStamp]) + later * 1000);
        putLe(&frame[Qzav::At::TimeStamp], stamp);
        const std::uint32_t number = getLe<std::uint32_t>(&frame[Qzav::At::Number]) + later * 25;
        putLe(&frame[Qzav::At::Number], number);
        frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
        const auto begin = std::ssize(bytes);
        bytes.insert(bytes.end(), frame.begin(), frame.end());
        if (isPicture)
            pictures.push_back({{begin, std::ssize(bytes)},
                                static_cast<int>(number),
                                frame[Qzav::At::Kind] == Qzav::Kind::Key,
                                second});
    }
};

bool isLost(const Stretch& place, const std::vector<Stretch>& lost) {
    return std::ranges::any_of(
        lost, [&](const Stretch& each) { return each.begin < place.end && place.begin < each.end; });
}

struct Shown {
    std::mutex mutex;
    std::map<int, VEXO_TIME> times;  // by the number of the picture
    std::atomic<bool> hasEnded = false, isIncomplete = false;
};

// Everything there is to be seen, as fast as it comes.
void playAll(const std::string& path, Shown& shown) {
    int port = 0;
    ASSERT_TRUE(VEXO_GetFreePort(&port));
    const auto user = reinterpret_cast<std::intptr_t>(&shown);
    VEXO_SetDecodeCallBack(
        port,
        [](int, const VEXO_DECODE_INFO* decoded, const VEXO_DECODE_FRAME* frame, std::intptr_t to) {
            if (decoded->isSound) return;
            auto& all = *reinterpret_cast<Shown*>(to);
            const std::lock_guard lock(all.mutex);
            all.times[frame->number] = frame->time;
        },
        user);
    VEXO_SetDecCBStream(port, 1);
    VEXO_SetFileEndCallBack(
        port, [](int, std::intptr_t to) { reinterpret_cast<Shown*>(to)->hasEnded = true; }, user);
    ASSERT_TRUE(VEXO_OpenFile(port, path.c_str()));
    VEXO_SetPercentCallBack(
        port, 0, 0,
        [](int, int percent, std::intptr_t to) {
            if (percent < 0) reinterpret_cast<Shown*>(to)->isIncomplete = true;
        },
        user);
    ASSERT_TRUE(VEXO_Play(port, 0));
    EXPECT_TRUE(testkit::waitFor([&] { return shown.hasEnded.load(); }));
    VEXO_CloseFile(port);
}

TEST(FailingDisk, GivesAllThatItHas) {
    const Record record;
    const Quzon::QZFS::TestDisk disk;
    {
        const auto partition = disk.write();
        Quzon::QZFS::addRecord(
            *partition, {.start = record.pictures.front().second, .end = record.pictures.back().second},
            record.bytes);
        ASSERT_TRUE(partition->Close());
    }
    ::setenv("VAULTINE_DISKS", disk.path().c_str(), 1);
    const auto module = VEXO_MODULE::CreatePlayModule();
    ExportListener listener;
    const auto disks = module->CreateFileSystem(listener);
    ASSERT_EQ(disks->InitDisk().disks.size(), 1u);
    std::vector<_FILE_INFO> records;
    ASSERT_TRUE(disks->FileListSearch(0, &records));
    ASSERT_EQ(records.size(), 1u);
    const _FILE_INFO& found = records[0];
    const std::string path = std::string("/mnt/") + found.devicePath + '/' + found.partitionName +
                             "/-/-/-/-/" + std::to_string(found.kibibytes) + '/' +
                             std::to_string(found.firstCluster) + ".zav";
    // It lies there in a row.
    const auto use = Quzon::QZFS::CQZFSDeviceManager::Instance().UsePartition(disk.partition(0));
    const auto onDisk =
        static_cast<std::int64_t>(use.partition->GetAreas()->SectorOf(found.firstCluster)) * 512;
    struct stat status {};
    ASSERT_EQ(::stat(disk.path().c_str(), &status), 0);
    bad.image = status.st_ino;

    const std::int64_t length = std::ssize(record.bytes), middle = length / 2;
    const std::int64_t key = record.pictures[0].place.begin;
    struct Case {
        const char* name;
        std::vector<Stretch> lost;  // of the record
    };
    std::vector<Case> cases{
        {"nothing", {}},
        {"two pages at the start", {{0, kPage}, {2 * kPage, 3 * kPage}}},
        {"two places 1 MiB apart",
         {{middle, middle + 700 * kKibi}, {middle + 1724 * kKibi, middle + 2500 * kKibi}}}};
    for (const std::int64_t size : {kPage, 700 * kKibi, 9 * kMebi, 17 * kMebi})
        for (const auto& [name, begin] : {std::pair{"the start", std::int64_t{0}},
                                          {"behind the first key frame", key + 5000},
                                          {"the middle", middle},
                                          {"the end", length - size}})
            cases.push_back({name, {{begin, begin + size}}});

    const testkit::TempFolder folder;
    int index = 0;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name + std::string(", ") +
                     std::to_string(c.lost.empty() ? 0 : (c.lost[0].end - c.lost[0].begin) / kKibi) + " KiB");
        std::vector<Stretch> lost;  // in whole pages of the disk
        bad.stretches.clear();
        for (const Stretch& each : c.lost) {
            const std::int64_t begin = (onDisk + each.begin) / kPage * kPage;
            const std::int64_t end = (onDisk + std::min(each.end, length) + kPage - 1) / kPage * kPage;
            bad.stretches.push_back({begin, end});
            lost.push_back({begin - onDisk, end - onDisk});
        }
        const auto expectFewTries = [&](const char* what, int readings) {
            EXPECT_LE(bad.failed.exchange(0), 100 * readings) << what;
        };

        Shown shown;
        playAll(path, shown);
        expectFewTries("play", 1);
        EXPECT_EQ(shown.isIncomplete, !lost.empty());
        bool isGroupWhole = false;
        for (const Picture& picture : record.pictures) {
            isGroupWhole = (picture.isKey || isGroupWhole) && !isLost(picture.place, lost);
            if (!isGroupWhole) continue;
            const auto time = shown.times.find(picture.number);
            if (time == shown.times.end()) {
                ADD_FAILURE() << "picture " << picture.number << " is missing";
                break;
            }
            EXPECT_EQ(static_cast<std::uint32_t>(time->second.second), picture.second & 63);
        }

        const auto save = [&](std::uint32_t from, std::uint32_t to) {
            const std::string target = folder / "record.zav";
            EXPECT_EQ(disks->RecordDownloadStartEx(++index, path, target, from, to, VEXO_MODULE::EXPORT_ZAV,
                                                   {}, true),
                      1);
            listener.WaitUntilReady();
            EXPECT_EQ(disks->DoDownload(), 1);
            const int result = listener.WaitForResult(index);
            EXPECT_EQ(disks->RecordDownloadStop(), 1);
            EXPECT_EQ(result, lost.empty() ? VEXO_MODULE::DOWNLOAD_DONE : VEXO_MODULE::DOWNLOAD_INCOMPLETE);
            return result >= VEXO_MODULE::DOWNLOAD_DONE
                       ? testkit::readFile(listener.Name(index).empty() ? target : listener.Name(index))
                       : Bytes();
        };
        Bytes left = record.bytes;
        for (const Stretch& each : lost)
            std::fill(left.begin() + std::max<std::int64_t>(each.begin, 0),
                      left.begin() + std::min(each.end, length), std::uint8_t{0});
        EXPECT_TRUE(save(0, 0) == left);
        expectFewTries("save", 2);  // it looks into the record before

        // Of a second of which nothing is left it is said that it can't be read.
        const auto isGone = [&](std::uint32_t second) {
            return std::ranges::all_of(record.pictures, [&](const Picture& picture) {
                return picture.second != second || isLost(picture.place, lost);
            });
        };
        const auto gone = std::ranges::find_if(record.pictures, isGone, &Picture::second);
        if (gone == record.pictures.end()) continue;
        const auto second =
            static_cast<std::uint32_t>(Quzon::Infra::toSeconds(Quzon::Infra::unpackTime(gone->second)));
        disks->RecordDownloadStartEx(++index, path, folder / "gone.zav", second, second,
                                     VEXO_MODULE::EXPORT_ZAV, {}, true);
        EXPECT_EQ(listener.WaitForResult(index), VEXO_MODULE::DOWNLOAD_UNREADABLE);
        EXPECT_EQ(disks->RecordDownloadStop(), 1);
        expectFewTries("cut", 3);
    }
    bad.stretches.clear();
}

}  // namespace
