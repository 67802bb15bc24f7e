// A record on a disk that can't read parts of it, and on an image of that disk, which has zeros there:
// whatever is done with it, all that can be had is there, and what is missing is told.

#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <mutex>
#include <set>
#include <span>
#include <utility>

#include "desktop/base/KWDateTime.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/vexomodule/tests/ExportListener.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"
#include "infra/Utils/PackedTime.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/tests/TestDisk.h"
#include "qzplay/include/vexo.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

namespace {

using Quzon::QZFS::Bytes;
namespace Qzav = Quzon::Qzav;

constexpr std::int64_t kPage = 4096, kKibi = 1024, kMebi = 1024 * kKibi;

// Half open: the byte at end is no longer part of it. Whether it counts from the start of the
// image or of the record depends on where it is used; RecordOnDisk::Lose converts from one to the
// other.
struct Stretch {
    std::int64_t begin, end;
};

using FileId = std::pair<dev_t, ino_t>;

// What nobody can read of the image, in whole pages, as disks lose them.
struct {
    // Device and inode, so the image is recognized through every descriptor, whoever opened it and
    // by whatever path.
    FileId image;
    bool isDisk = true;                 // as the program sees it
    std::size_t mostAtOnce = SIZE_MAX;  // of a read
    // Counted from the start of the image, not of the record.
    std::vector<Stretch> stretches;     // while nobody reads, these may change
    std::atomic<int> failed = 0;        // reads that came upon them, each of which costs time
} bad;

// Goes to the kernel directly: fstat would lead to the replacement below, which calls this
// function again without end. It also fills status, from which ioctl takes the size.
bool isImage(int file, struct stat& status) {
    return ::syscall(SYS_fstat, file, &status) == 0 && FileId(status.st_dev, status.st_ino) == bad.image;
}

// Gives what lies before a bad stretch and fails once a read begins inside one. With {8192, 12288}
// lost, a read of 16384 bytes at 0 returns 8192, and the next one at 8192 fails with EIO. Reads of
// other files pass unchanged.
ssize_t readImage(int file, void* to, std::size_t bytes, off_t from) {
    struct stat status {};
    if (isImage(file, status)) {
        bytes = std::min(bytes, bad.mostAtOnce);
        // With stretches in ascending order a read counts as failed once at most: after the first
        // stretch has shortened it, it no longer reaches those behind.
        for (const Stretch& stretch : bad.stretches) {
            if (from >= stretch.end || from + static_cast<off_t>(bytes) <= stretch.begin) continue;
            ++bad.failed;
            if (from >= stretch.begin) {
                errno = EIO;
                return -1;
            }
            // A short read is no error. The caller meets the error when it goes on from here.
            bytes = static_cast<std::size_t>(stretch.begin - from);
        }
    }
    return ::syscall(SYS_pread64, file, to, bytes, from);
}

}  // namespace

// In place of the system's, for all libraries of this program.
extern "C" {
// Default visibility keeps the symbol exportable even where a build hides symbols; otherwise
// shared libraries would go on using the C library's function. Both this name and pread64 are
// needed, since a library may have been built to call either.
[[gnu::visibility("default")]] ssize_t pread(int file, void* to, std::size_t bytes, off_t from) {
    return readImage(file, to, bytes, from);
}
[[gnu::visibility("default")]] ssize_t pread64(int file, void* to, std::size_t bytes, off64_t from) {
    return readImage(file, to, bytes, from);
}
// Makes the image file look like a block device, so the program treats it as a disk and not as an
// image. Size, device and inode stay true; with isDisk off, the mode does too.
[[gnu::visibility("default")]] int fstat(int file, struct stat* status) noexcept {
    const bool isFound = ::syscall(SYS_fstat, file, status) == 0;
    if (isFound && bad.isDisk && isImage(file, *status)) status->st_mode = S_IFBLK | 0600;
    return isFound ? 0 : -1;
}
// The kernel refuses BLKGETSIZE64 for a regular file, so a program that takes the image for a
// block device gets its size from here. Other requests go on to the kernel with their argument
// taken as one pointer.
[[gnu::visibility("default")]] int ioctl(int file, unsigned long request, ...) noexcept {
    std::va_list rest;
    va_start(rest, request);
    void* const to = va_arg(rest, void*);
    va_end(rest);
    struct stat status {};
    if (request != BLKGETSIZE64 || !isImage(file, status))
        return static_cast<int>(::syscall(SYS_ioctl, file, request, to));
    *static_cast<std::uint64_t*>(to) = static_cast<std::uint64_t>(status.st_size);
    return 0;
}
}

namespace {

// Of the record.
struct Picture {
    // Offsets in Record::bytes, without the filler that may follow.
    Stretch place;
    int number;
    bool isKey;
    std::uint32_t second;  // packed
};

// Twelve seconds. Between its pictures can stand what some recorders add: with that it has 42 MB.
struct Record {
    Bytes bytes;
    std::vector<Picture> pictures;

    // Strings the clip of four seconds together three times, moved by 0, 4 and 8 seconds, so that
    // times and numbers run on: 3 x 100 pictures. With filler, 300 x 140 KiB = 42 000 KiB are
    // added.
    explicit Record(bool hasFiller) {
        const Bytes clip = testkit::readFile(testkit::clip("plain.zav"));
        const Bytes filler = hasFiller ? FrameOf(Qzav::Kind::Data, Bytes(140 * kKibi)) : Bytes();
        constexpr std::uint32_t kSeconds = 4;
        for (std::uint32_t round = 0; round < 3; ++round) {
            for (const auto frame : testkit::framesOf(clip)) {
                Add({frame.begin(), frame.end()}, round * kSeconds);
                // The filler comes after Add has noted the picture's place, so a loss that hits
                // filler alone costs no picture.
                if (testkit::isPicture(frame)) bytes.insert(bytes.end(), filler.begin(), filler.end());
            }
        }
    }

private:
    // The frame's length stands twice, in the header and in the last four bytes of the trailer,
    // and both have to agree.
    static Bytes FrameOf(std::uint8_t kind, const Bytes& payload) {
        Bytes frame(Qzav::kHeaderSize + payload.size() + Qzav::kTrailerSize);
        const auto length = static_cast<std::uint32_t>(frame.size());
        std::ranges::copy(Qzav::kHeaderMagic, frame.begin());
        frame[Qzav::At::Kind] = kind;
        frame[6] = 1;
        Quzon::Infra::putLe(&frame[Qzav::At::TotalLength], length);
        // Taken after the other header fields are set; one that changed later would no longer fit
        // the sum.
        frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
        const auto trailer = frame.end() - Qzav::kTrailerSize;
        std::ranges::copy(Qzav::kTrailerMagic, trailer);
        Quzon::Infra::putLe(&trailer[4], length);
        return frame;
    }

    // Moves a frame by some seconds and appends it. In the last round, with later = 8, picture 5
    // becomes 205 and its time stamp grows by 8000. The frame is passed by value because it is
    // changed here.
    void Add(Bytes frame, std::uint32_t later) {
        using Quzon::Infra::getLe, Quzon::Infra::putLe;
        const bool isPicture = frame[Qzav::At::Kind] != Qzav::Kind::Audio;
        // Plain addition to a packed time works because the seconds are its lowest bits, as long
        // as they stay below 60. Here they reach 11 at most.
        const std::uint32_t second = getLe<std::uint32_t>(&frame[Qzav::At::DateTime]) + later;
        putLe(&frame[Qzav::At::DateTime], second);
        // The stamp has 16 bits and wraps at 65 536; the cast keeps it that way.
        const auto stamp =
            static_cast<std::uint16_t>(getLe<std::uint16_t>(&frame[Qzav::At::TimeStamp]) + later * 1000);
        putLe(&frame[Qzav::At::TimeStamp], stamp);
        // 25 pictures a second.
        const std::uint32_t number = getLe<std::uint32_t>(&frame[Qzav::At::Number]) + later * 25;
        putLe(&frame[Qzav::At::Number], number);
        frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
        // Noted before the frame is appended, so it is the offset of the frame's first byte.
        const auto begin = std::ssize(bytes);
        bytes.insert(bytes.end(), frame.begin(), frame.end());
        if (isPicture)
            pictures.push_back({{begin, std::ssize(bytes)},
                                static_cast<int>(number),
                                frame[Qzav::At::Kind] == Qzav::Kind::Key,
                                second});
    }
};

// One common byte is enough. Ranges that merely touch do not overlap: a picture that ends at 4096
// survives the loss of {4096, 8192}.
bool isLost(const Stretch& place, const std::vector<Stretch>& lost) {
    return std::ranges::any_of(
        lost, [&](const Stretch& each) { return each.begin < place.end && place.begin < each.end; });
}

// Filled by the player's callbacks. The tests read the maps without the lock, which works because
// playAll closes the port before it returns.
struct Shown {
    std::mutex mutex;
    std::map<int, VEXO_TIME> times;   // by the number of the picture
    std::map<int, std::string> sums;  // the same, of what it looks like
    std::atomic<bool> hasEnded = false, isIncomplete = false;
};

// Everything there is to be seen, as fast as it comes.
void playAll(const std::string& path, Shown& shown) {
    int port = 0;
    ASSERT_TRUE(VEXO_GetFreePort(&port));
    // The callbacks get the address of shown as a plain number, so shown has to outlive the open
    // port.
    const auto user = reinterpret_cast<std::intptr_t>(&shown);
    VEXO_SetDecodeCallBack(
        port,
        [](int, const VEXO_DECODE_INFO* decoded, const VEXO_DECODE_FRAME* frame, std::intptr_t to) {
            if (decoded->isSound) return;
            Bytes pixels;
            for (int plane = 0; plane < 3; ++plane)
                for (int row = 0; row < decoded->heights[plane]; ++row) {
                    const unsigned char* const from = decoded->planes[plane] + row * decoded->strides[plane];
                    // Row by row and by width, not by stride: bytes between the rows are not part
                    // of the picture and could make the sums of equal pictures differ.
                    pixels.insert(pixels.end(), from, from + decoded->widths[plane]);
                }
            auto& all = *reinterpret_cast<Shown*>(to);
            const std::lock_guard lock(all.mutex);
            // Keyed by number, so a picture that is decoded twice still counts once.
            all.times[frame->number] = frame->time;
            all.sums[frame->number] = Quzon::Infra::md5Hex(pixels);
        },
        user);
    VEXO_SetDecCBStream(port, 1);
    VEXO_SetFileEndCallBack(
        port, [](int, std::intptr_t to) { reinterpret_cast<Shown*>(to)->hasEnded = true; }, user);
    ASSERT_TRUE(VEXO_OpenFile(port, path.c_str()));
    VEXO_SetPercentCallBack(
        port, 0, 0,
        [](int, int percent, std::intptr_t to) {
            // A negative percent is how the player tells that parts could not be read.
            if (percent < 0) reinterpret_cast<Shown*>(to)->isIncomplete = true;
        },
        user);
    ASSERT_TRUE(VEXO_Play(port, 0));
    EXPECT_TRUE(testkit::waitFor([&] { return shown.hasEnded.load(); }));
    VEXO_CloseFile(port);
}

// One record on one disk.
class RecordOnDisk {
public:
    // Writes the record to a fresh disk, lists it as the program would, and works out both the
    // path by which the program opens it and the offset at which its bytes lie in the image.
    explicit RecordOnDisk(const Record& record) : record_(record) {
        {
            // The writer is closed and gone before the disk is searched, so the list sees a
            // finished record.
            const auto partition = disk_.write();
            Quzon::QZFS::addRecord(
                *partition, {.start = record.pictures.front().second, .end = record.pictures.back().second},
                record.bytes);
            EXPECT_TRUE(partition->Close());
        }
        ::setenv("VAULTINE_DISKS", disk_.path().c_str(), 1);
        EXPECT_EQ(disks_->InitDisk().disks.size(), 1u);
        std::vector<_FILE_INFO> records;
        EXPECT_TRUE(disks_->FileListSearch(0, &records));
        const _FILE_INFO& found = records.at(0);
        path_ = std::string("/mnt/") + found.devicePath + '/' + found.partitionName +
                "/2024-03-15/001/09.00.00-09.00.12/video/" + std::to_string(found.kibibytes) + '/' +
                std::to_string(found.firstCluster) + ".zav";
        // It lies there in a row.
        const auto use = Quzon::QZFS::CQZFSDeviceManager::Instance().UsePartition(disk_.partition(0));
        // Sectors have 512 bytes. One offset is enough for the whole record only because its
        // clusters follow one another.
        onDisk_ = static_cast<std::int64_t>(use.partition->GetAreas()->SectorOf(found.firstCluster)) * 512;
        struct stat status {};
        EXPECT_EQ(::stat(disk_.path().c_str(), &status), 0);
        // Set once the disk is written and listed. From here on the replaced calls treat this file
        // as the disk that can fail.
        bad.image = {status.st_dev, status.st_ino};
    }
    // bad is global and outlives the test; stretches left in it could hit the image of the next
    // one.
    ~RecordOnDisk() { bad.stretches.clear(); }

    const std::string& Path() const { return path_; }

    // Of the record. Returns them in whole pages of the disk.
    std::vector<Stretch> Lose(const std::vector<Stretch>& stretches) {
        std::vector<Stretch> lost;
        bad.stretches.clear();
        for (const Stretch& each : stretches) {
            // Rounds outwards to pages of the disk, not of the record. With the record at 10240,
            // the loss of {5000, 5001} becomes {12288, 16384} on the disk, which is {2048, 6144}
            // in the record.
            const std::int64_t begin = (onDisk_ + each.begin) / kPage * kPage;
            // The end is held to the record first, so a case that reaches beyond it loses no more
            // than the page in which the record ends. The result can still begin below 0 or end
            // behind the record; whoever uses it as an index has to clamp it.
            const std::int64_t end =
                (onDisk_ + std::min(each.end, std::ssize(record_.bytes)) + kPage - 1) / kPage * kPage;
            bad.stretches.push_back({begin, end});
            lost.push_back({begin - onDisk_, end - onDisk_});
        }
        return lost;
    }
    // The disk becomes its image, as a rescue tool makes it, or what it was before.
    void Rescue(bool isRescued) {
        std::FILE* const image = std::fopen(disk_.path().c_str(), "r+");
        // Taking the stretches away makes the places readable again. Lose has to come before each
        // call, as it tells which places to write, also when the old bytes are put back.
        for (const Stretch& each : std::exchange(bad.stretches, {})) {
            // Held to the record, so what else lies on the first and last page stays as it is.
            const Stretch inside{std::max(each.begin - onDisk_, std::int64_t{0}),
                                 std::min(each.end - onDisk_, std::ssize(record_.bytes))};
            const Bytes zeros(static_cast<std::size_t>(inside.end - inside.begin));
            std::fseek(image, onDisk_ + inside.begin, SEEK_SET);
            std::fwrite(isRescued ? zeros.data() : &record_.bytes[static_cast<std::size_t>(inside.begin)], 1,
                        zeros.size(), image);
        }
        std::fclose(image);
    }

    void Search() { disks_->InitDisk(); }

    // The file that the record becomes, or nothing.
    std::string Save(VEXO_MODULE::EXPORT_FORMAT format, int& result, const std::string& other = "") {
        const std::string target = folder_ / "record";
        // A fresh index each time: the listener keeps old values and would answer with the result
        // of an earlier export.
        EXPECT_EQ(disks_->RecordDownloadStartEx(++exports_, other.empty() ? path_ : other, target, 0, 0,
                                                format, {}, true),
                  1);
        listener_.WaitUntilReady();
        EXPECT_EQ(disks_->DoDownload(), 1);
        result = listener_.WaitForResult(exports_);
        EXPECT_EQ(disks_->RecordDownloadStop(), 1);
        // DOWNLOAD_INCOMPLETE leaves a file too, so it does not end here.
        if (result < VEXO_MODULE::DOWNLOAD_DONE) return "";
        // An export that gives its file another name tells it; no name means that the target was
        // kept.
        return listener_.Name(exports_).empty() ? target : listener_.Name(exports_);
    }

    // What becomes of one second of which nothing is left.
    int Cut(std::uint32_t second) {
        // First and last second are the same, in seconds and not packed. DoDownload isn't called,
        // because the answer is expected from the search for that second, before anything is
        // copied.
        disks_->RecordDownloadStartEx(++exports_, path_, folder_ / "gone.zav", second, second,
                                      VEXO_MODULE::EXPORT_ZAV, {}, true);
        const int result = listener_.WaitForResult(exports_);
        EXPECT_EQ(disks_->RecordDownloadStop(), 1);
        return result;
    }

private:
    // Not a copy: the record has to outlive this object, as Rescue takes the old bytes from it.
    const Record& record_;
    const Quzon::QZFS::TestDisk disk_;
    const testkit::TempFolder folder_;
    ExportListener listener_;
    // Declared after the listener and the folder and so destroyed before them, while an export
    // that still runs can reach both.
    const std::unique_ptr<VEXO_MODULE::CFileSystemModule> disks_ =
        VEXO_MODULE::CreatePlayModule()->CreateFileSystem(listener_);
    std::string path_;
    std::int64_t onDisk_ = 0;
    int exports_ = 0;
};

// Plays and saves the record for 19 kinds of loss and, where a whole second is gone, also cuts
// that second out, from the disk and from its image. The record has filler, so that losses of up
// to 17 MiB fit into it.
TEST(FailingDisk, GivesAllThatItHas) {
    const Record record(true);
    RecordOnDisk disk(record);
    const std::int64_t length = std::ssize(record.bytes), middle = length / 2;
    const std::int64_t key = record.pictures[0].place.begin;
    struct Case {
        const char* name;
        std::vector<Stretch> lost;  // of the record
    };
    // In the last of these, 1724 - 700 = 1024 KiB between the two places are readable and must not
    // be given up with them.
    std::vector<Case> cases{
        {"nothing", {}},
        {"two pages at the start", {{0, kPage}, {2 * kPage, 3 * kPage}}},
        {"two places 1 MiB apart",
         {{middle, middle + 700 * kKibi}, {middle + 1724 * kKibi, middle + 2500 * kKibi}}}};
    // Four sizes at four places each.
    for (const std::int64_t size : {kPage, 700 * kKibi, 9 * kMebi, 17 * kMebi})
        for (const auto& [name, begin] : {std::pair{"the start", std::int64_t{0}},
                                          {"behind the first key frame", key + 5000},
                                          {"the middle", middle},
                                          {"the end", length - size}})
            cases.push_back({name, {{begin, begin + size}}});

    for (const Case& c : cases) {
        SCOPED_TRACE(c.name + std::string(", ") +
                     std::to_string(c.lost.empty() ? 0 : (c.lost[0].end - c.lost[0].begin) / kKibi) + " KiB");
        const std::vector<Stretch> lost = disk.Lose(c.lost);
        // A loss of 17 MiB has 4352 pages, so a reader that tries every page breaks the limit of
        // 100. The exchange also sets the counter back for the next step.
        const auto expectFewTries = [&](const char* what, int readings) {
            EXPECT_LE(bad.failed.exchange(0), 100 * readings) << what;
        };

        Shown shown;
        playAll(disk.Path(), shown);
        expectFewTries("play", 1);
        EXPECT_EQ(shown.isIncomplete, !lost.empty());
        bool isGroupWhole = false;
        for (const Picture& picture : record.pictures) {
            // A picture needs its key frame and all pictures between the two. One loss therefore
            // spoils the rest of the group, until a key frame that is whole sets the flag again.
            isGroupWhole = (picture.isKey || isGroupWhole) && !isLost(picture.place, lost);
            if (!isGroupWhole) continue;
            const auto time = shown.times.find(picture.number);
            if (time == shown.times.end()) {
                ADD_FAILURE() << "picture " << picture.number << " is missing";
                // One message is enough; the rest would repeat it for hundreds of pictures.
                break;
            }
            // The lowest six bits of a packed time are its seconds.
            EXPECT_EQ(static_cast<std::uint32_t>(time->second.second), picture.second & 63);
        }

        // The saved file keeps its length: what could not be read is zeros, and everything else
        // stands at its old offset.
        Bytes left = record.bytes;
        for (const Stretch& each : lost)
            std::fill(left.begin() + std::max<std::int64_t>(each.begin, 0),
                      left.begin() + std::min(each.end, length), std::uint8_t{0});
        int result = 0;
        EXPECT_TRUE(testkit::readFile(disk.Save(VEXO_MODULE::EXPORT_ZAV, result)) == left);
        EXPECT_EQ(result, lost.empty() ? VEXO_MODULE::DOWNLOAD_DONE : VEXO_MODULE::DOWNLOAD_INCOMPLETE);
        expectFewTries("save", 2);  // it looks into the record before

        // Of a second of which nothing is left it is said that it can't be read.
        const auto isGone = [&](std::uint32_t second) {
            // True if no picture of that second is left; pictures of other seconds don't count.
            return std::ranges::all_of(record.pictures, [&](const Picture& picture) {
                return picture.second != second || isLost(picture.place, lost);
            });
        };
        const auto gone = std::ranges::find_if(record.pictures, isGone, &Picture::second);
        // A second has 25 x 140 KiB = 3500 KiB of filler alone, so a page or 700 KiB in one place
        // take no whole second away, while 9 MiB do.
        if (gone == record.pictures.end()) continue;
        const auto second =
            static_cast<std::uint32_t>(Quzon::Infra::toSeconds(Quzon::Infra::unpackTime(gone->second)));
        EXPECT_EQ(disk.Cut(second), VEXO_MODULE::DOWNLOAD_UNREADABLE);
        expectFewTries("cut", 3);
        // Now the same places are readable and hold zeros, so no read fails, and the answer still
        // has to be the same.
        disk.Rescue(true);
        EXPECT_EQ(disk.Cut(second), VEXO_MODULE::DOWNLOAD_UNREADABLE) << "image";
        // Rescue has emptied the stretches, so they are set once more to put the record back for
        // the next case.
        disk.Lose(c.lost);
        disk.Rescue(false);
    }
}

// Somebody may take a picture for what a camera saw: each one is as in the whole record, or isn't there.
TEST(FailingDisk, AndItsImageShowNothingThatIsBroken) {
    const Record record(false);
    RecordOnDisk disk(record);
    Shown whole;
    // What every picture looks like when nothing is lost, against which the cases are held.
    playAll(disk.Path(), whole);
    ASSERT_EQ(whole.sums.size(), record.pictures.size());
    const auto placeOf = [&](std::size_t picture) { return record.pictures[picture].place; };
    // Key frames stand at 0, 25, 50 and so on. A loss in picture 110 costs at least 110 to 124;
    // rounding to pages can take neighbours too.
    const struct {
        const char* name;
        std::vector<Stretch> lost;
    } cases[] = {
        {"nothing", {}},
        {"in a key frame", {{placeOf(50).begin + 1000, placeOf(50).begin + 1001}}},
        {"behind it", {{placeOf(110).begin, placeOf(110).begin + 1}}},
        {"over several pictures", {{placeOf(130).begin, placeOf(140).end}}},
        {"at the end", {{placeOf(220).begin, std::ssize(record.bytes)}}},
    };
    for (const auto& c : cases) {
        for (const bool isRescued : {false, true}) {
            SCOPED_TRACE(c.name + std::string(isRescued ? ", image" : ", disk"));
            const std::vector<Stretch> lost = disk.Lose(c.lost);
            if (isRescued) disk.Rescue(true);
            std::map<int, std::string> want;
            bool isGroupWhole = false;
            for (const Picture& picture : record.pictures) {
                isGroupWhole = (picture.isKey || isGroupWhole) && !isLost(picture.place, lost);
                // Pictures that are not whole are left out here, so one that is shown all the same
                // makes the comparison fail.
                if (isGroupWhole) want[picture.number] = whole.sums[picture.number];
            }
            const int done = lost.empty() ? VEXO_MODULE::DOWNLOAD_DONE : VEXO_MODULE::DOWNLOAD_INCOMPLETE;

            Shown shown;
            playAll(disk.Path(), shown);
            EXPECT_EQ(shown.sums, want);
            int result = 0;
            Shown saved;
            playAll(disk.Save(VEXO_MODULE::EXPORT_ZAV, result), saved);
            EXPECT_EQ(result, done);
            EXPECT_EQ(saved.sums, want) << "saved";
            Shown avi;
            playAll(disk.Save(VEXO_MODULE::EXPORT_AVI, result), avi);
            EXPECT_EQ(result, done) << "AVI";
            // For an AVI the numbers are left out of the comparison: what counts is that the same
            // pictures come in the same order.
            std::vector<std::string> wanted, found;
            for (const auto& [number, sum] : want) wanted.push_back(sum);
            for (const auto& [number, sum] : avi.sums) found.push_back(sum);
            EXPECT_EQ(found, wanted) << "AVI";
            // The failing disk still has its bytes; only the image was overwritten and has to be
            // put back.
            if (!isRescued) continue;
            disk.Lose(c.lost);
            disk.Rescue(false);
        }
    }
}

// A frame with another payload. Nobody here holds that against its check value.
Bytes withPayload(std::span<const std::uint8_t> frame, const Bytes& payload) {
    // The extension stays with the header, so the new payload begins where the old one did.
    const auto head = frame.begin() + Qzav::kHeaderSize + frame[Qzav::At::ExtensionLength];
    Bytes changed(frame.begin(), head);
    changed.insert(changed.end(), payload.begin(), payload.end());
    changed.insert(changed.end(), Qzav::kTrailerMagic.begin(), Qzav::kTrailerMagic.end());
    // Room for the length, which is known only now that everything else is in place.
    changed.resize(changed.size() + 4);
    const auto length = static_cast<std::uint32_t>(changed.size());
    Quzon::Infra::putLe(&changed[length - 4], length);
    Quzon::Infra::putLe(&changed[Qzav::At::TotalLength], length);
    changed[Qzav::At::HeaderSum] = Qzav::headerSum(changed.data());
    return changed;
}

// The pictures of a clip, each changed by its number from 0 on. Nothing leaves one out.
template <typename Change>
Bytes changedClip(const char* name, Change change) {
    const Bytes clip = testkit::readFile(testkit::clip(name));
    Bytes record;
    int number = 0;
    // Goes on by the length in each frame's header, so the clip has to consist of whole frames
    // from its first byte on.
    for (std::size_t at = 0, length = 0; at < clip.size(); at += length) {
        length = Quzon::Infra::getLe<std::uint32_t>(&clip[at + Qzav::At::TotalLength]);
        const std::span frame(&clip[at], length);
        if (frame[Qzav::At::Kind] == Qzav::Kind::Audio) continue;
        const std::size_t head = Qzav::kHeaderSize + frame[Qzav::At::ExtensionLength];
        // Change gets the payload without header, extension and trailer, and returns a complete
        // frame or nothing.
        const Bytes changed = change(
            number++, frame,
            Bytes(frame.begin() + static_cast<std::ptrdiff_t>(head), frame.end() - Qzav::kTrailerSize));
        record.insert(record.end(), changed.begin(), changed.end());
    }
    return record;
}

// None of these records has a bad place, but each has something that could be taken for one, such
// as zeros, gaps in the numbers or pictures that cannot be decoded. None may be called incomplete.
TEST(FailingDisk, IsNotBlamedForOddRecords) {
    using Frame = std::span<const std::uint8_t>;
    const testkit::TempFolder folder;
    testkit::makeWithFfmpeg("-f lavfi -i color=black:size=1280x720 -frames:v 1 -pix_fmt yuvj420p",
                            folder / "black.jpg");
    const Bytes black = testkit::readFile(folder / "black.jpg"), zeros(5000);
    // Makes sure that the JPEG really has a long run of zeros; without one its case would prove
    // nothing.
    ASSERT_NE(std::search(black.begin(), black.end(), zeros.begin(), zeros.begin() + 600), black.end());
    const struct {
        const char* name;
        Bytes record;
        std::size_t pictures;
    } cases[] = {
        {"open groups", testkit::readFile(testkit::clip("opengroups4.zav")), 350},
        {"one key frame", testkit::readFile(testkit::clip("refresh.zav")), 200},
        {"begins inside a group",
         changedClip("plain.zav",
                     [](int number, Frame frame, const Bytes& payload) {
                         // 90 pictures are left, but 10 to 24 have lost their key frame: 100 - 25
                         // = 75 can be shown.
                         return number < 10 ? Bytes() : withPayload(frame, payload);
                     }),
         75},
        {"padding behind each picture",
         changedClip("plain.zav",
                     [&](int, Frame frame, Bytes payload) {
                         // 5000 zeros are more than a page of the disk.
                         payload.insert(payload.end(), zeros.begin(), zeros.end());
                         return withPayload(frame, payload);
                     }),
         100},
        {"last bytes cut off",
         changedClip("plain.zav",
                     [](int, Frame frame, Bytes payload) {
                         // The size is unsigned, so each payload needs at least 12 bytes.
                         payload.resize(payload.size() - 12);
                         return withPayload(frame, payload);
                     }),
         100},
        {"a pause",
         changedClip("plain.zav",
                     [](int number, Frame frame, const Bytes& payload) {
                         Bytes later(frame.begin(), frame.end());
                         // From picture 50, a key frame, the numbers jump from 49 to 1050, while
                         // the pictures themselves stay the same.
                         if (number >= 50)
                             Quzon::Infra::putLe(&later[Qzav::At::Number],
                                                 static_cast<std::uint32_t>(number + 1000));
                         return withPayload(later, payload);
                     }),
         100},
        {"black JPEG pictures",
         changedClip("plain.zav",
                     [&](int number, Frame frame, const Bytes&) {
                         Bytes picture(frame.begin(), frame.begin() + Qzav::kHeaderSize);
                         picture[Qzav::At::Kind] = Qzav::Kind::Picture;
                         // Has to match the 12 bytes appended next, since withPayload copies the
                         // header and as many bytes as stand here.
                         picture[Qzav::At::ExtensionLength] = 12;
                         picture.insert(picture.end(), {Qzav::Tag::Codec, 0, 5, 25, Qzav::Tag::Size, 0, 0, 0,
                                                        0, 5, 0xD0, 2});
                         return number < 20 ? withPayload(picture, black) : Bytes();
                     }),
         20},
    };
    // This record isn't used itself; the disk is there for its Save, which can take another
    // source.
    const Record any(false);
    RecordOnDisk disk(any);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        testkit::writeFile(folder / "odd.zav", c.record);
        Shown shown;
        playAll(folder / "odd.zav", shown);
        EXPECT_EQ(shown.sums.size(), c.pictures);
        EXPECT_FALSE(shown.isIncomplete);
        for (const auto format : {VEXO_MODULE::EXPORT_ZAV, VEXO_MODULE::EXPORT_AVI}) {
            int result = 0;
            disk.Save(format, result, folder / "odd.zav");
            EXPECT_EQ(result, VEXO_MODULE::DOWNLOAD_DONE) << format;
        }
    }
}

// An image may lie on a disk that fails, too.
TEST(FailingDisk, PlaysWhatIsLeftBehindManyZeros) {
    const Record record(true);
    RecordOnDisk disk(record);
    // The filler leaves more than 7000 KiB behind these 34 MiB, about two seconds of pictures.
    const std::vector<Stretch> lost = disk.Lose({{0, 34 * kMebi}});
    disk.Rescue(true);
    // Rescue has emptied the stretches but left the zeros, so now the first page fails and zeros
    // follow it.
    disk.Lose({{0, 1}});
    Shown shown;
    playAll(disk.Path(), shown);
    const auto left = std::ranges::find_if(
        record.pictures, [&](const Picture& each) { return each.isKey && !isLost(each.place, lost); });
    // Everything from the first whole key frame on, and nothing before it.
    EXPECT_EQ(std::ssize(shown.sums), record.pictures.end() - left);
    EXPECT_TRUE(shown.isIncomplete);
}

// Each time can take 14 seconds: the system tries a page twice.
TEST(FailingDisk, IsAskedAsLittleAsCanBe) {
    const Record record(false);
    RecordOnDisk disk(record);
    disk.Lose({{record.pictures[60].place.begin, record.pictures[60].place.begin + 1}});
    // Earlier tests may have left a count behind.
    bad.failed = 0;
    int result = 0;
    disk.Save(VEXO_MODULE::EXPORT_ZAV, result);
    EXPECT_EQ(result, VEXO_MODULE::DOWNLOAD_INCOMPLETE);
    // One byte lost is one page, and one failed read has to settle it: neither the look into the
    // record nor the copying may try it again.
    EXPECT_EQ(bad.failed.exchange(0), 1) << "saved";
    disk.Lose({{0, 1}});
    Shown shown;
    playAll(disk.Path(), shown);
    EXPECT_EQ(bad.failed.exchange(0), 1) << "played from its first page on";
    for (const std::int64_t pages : {1, 2, 3, 4, 5}) {
        // Set directly and not by Lose: these are the first pages of the disk itself, not of the
        // record.
        bad.stretches = {{0, pages * kPage}};
        disk.Search();
        EXPECT_LE(bad.failed.exchange(0), pages) << "searched, " << pages << " pages lost";
    }
}

// A server may give less than it is asked for.
TEST(FailingDisk, IsNoImageThatComesInPieces) {
    const Quzon::QZFS::TestDisk disk;
    struct stat status {};
    ASSERT_EQ(::stat(disk.path().c_str(), &status), 0);
    bad.image = {status.st_dev, status.st_ino};
    // The file now shows itself as what it is, a regular file, so short reads come from an image.
    bad.isDisk = false;
    int error = 0;
    const auto drive = platform::Drive::open(disk.path(), error);
    ASSERT_TRUE(drive);
    Bytes whole(8 * kPage), pieces(whole.size());
    EXPECT_EQ(drive->read(0, whole), whole.size() / platform::Drive::kSectorSize);
    // 1000 is no multiple of a sector, so a piece can end in the middle of one. The 32 768 bytes
    // need at least 33 reads.
    bad.mostAtOnce = 1000;
    EXPECT_EQ(drive->read(0, pieces), pieces.size() / platform::Drive::kSectorSize);
    // Both are global and have to be as before for the tests that follow.
    bad.mostAtOnce = SIZE_MAX;
    bad.isDisk = true;
    EXPECT_TRUE(pieces == whole);
}

// Without a disk in it, a dock fails at each read.
TEST(FailingDisk, IsKnownAgainOnceItIsBack) {
    const Quzon::QZFS::TestDisk disk;
    int error = 0;
    const auto drive = platform::Drive::open(disk.path(), error);
    ASSERT_TRUE(drive);
    Quzon::QZFS::Sector first;
    ASSERT_EQ(drive->read(0, first.Bytes()), 1u);
    Quzon::QZFS::CDiskWatch watch;
    // The disk is known by what stood in its first sector.
    watch.SetMarks({{0, first}});
    struct stat status {};
    ASSERT_EQ(::stat(disk.path().c_str(), &status), 0);
    bad.image = {status.st_dev, status.st_ino};
    bad.stretches = {{0, kPage}};
    // A failed read counts as another disk for now, but must not be remembered: the same watch has
    // to agree as soon as the sector can be read again.
    EXPECT_FALSE(watch.IsSameDiskNow(*drive));
    bad.stretches.clear();
    EXPECT_TRUE(watch.IsSameDiskNow(*drive));
}

}  // namespace
