#include "platform/drive.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <set>

namespace platform {
namespace {

constexpr std::uint64_t kPage = 4096 / Drive::kSectorSize;

// Size in bytes, or -1 with errno for what is neither a disk nor a file.
std::int64_t sizeOf(int file) {
    struct stat status {};
    if (fstat(file, &status) != 0) return -1;
    if (S_ISREG(status.st_mode)) return status.st_size;
    if (!S_ISBLK(status.st_mode)) {
        errno = ENOTBLK;
        return -1;
    }
    std::uint64_t bytes = 0;
    return ioctl(file, BLKGETSIZE64, &bytes) == 0 ? static_cast<std::int64_t>(bytes) : -1;
}

// What is neither that nor a file was refused when it was opened.
bool isDisk(int file) {
    struct stat status {};
    return fstat(file, &status) == 0 && S_ISBLK(status.st_mode);
}

// pread and pwrite may move less than asked for; `move(done)` carries on from there.
template <typename Move>
std::size_t moveAll(std::size_t bytes, Move move) {
    std::size_t done = 0;
    while (done < bytes) {
        const ssize_t moved = move(done);
        if (moved < 0 && errno == EINTR) continue;
        if (moved <= 0) break;
        done += static_cast<std::size_t>(moved);
    }
    return done / Drive::kSectorSize;
}

}  // namespace

struct Drive::Failures {
    std::atomic<bool> hasSome = false;  // mostly there are none
    std::mutex mutex;
    std::set<std::uint64_t> pages;
    bool isKept = true;

    void add(std::uint64_t sector) {
        const std::lock_guard lock(mutex);
        if (!isKept) return;
        pages.insert(sector / kPage);
        hasSome = true;
    }
    // What is written can be read again.
    void remove(std::uint64_t first, std::uint64_t sectors) {
        if (!hasSome || sectors == 0) return;
        const std::lock_guard lock(mutex);
        pages.erase(pages.lower_bound(first / kPage), pages.upper_bound((first + sectors - 1) / kPage));
    }
    // How many sectors there are to try before the next one.
    std::uint64_t countBefore(std::uint64_t first, std::uint64_t sectors) {
        if (!hasSome) return sectors;
        const std::lock_guard lock(mutex);
        const auto next = pages.lower_bound(first / kPage);
        return next == pages.end() ? sectors : std::min(sectors, std::max(*next * kPage, first) - first);
    }
};

std::unique_ptr<Drive> Drive::open(const std::string& path, int& error) {
    // Without O_NONBLOCK, a pipe of that name would wait for its other end.
    return take(path, ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK), error);
}

std::unique_ptr<Drive> Drive::take(const std::string& path, int file, int& error) {
    const std::int64_t bytes = file < 0 ? -1 : sizeOf(file);
    error = bytes < 0 ? errno : 0;
    if (bytes < 0) {
        if (file >= 0) ::close(file);
        return nullptr;
    }
    return std::unique_ptr<Drive>(new Drive(path, file, static_cast<std::uint64_t>(bytes) / kSectorSize));
}

Drive::Drive(std::string path, int file, std::uint64_t sectors)
    : path_(std::move(path)), readFile_(file), sectors_(sectors), failures_(std::make_shared<Failures>()) {}

Drive::~Drive() {
    ::close(readFile_);
    if (writeFile_ >= 0) ::close(writeFile_);
}

std::size_t Drive::read(std::uint64_t first, std::span<std::uint8_t> buffer) const {
    if (first >= sectors_) return 0;
    const std::uint64_t wanted = std::min<std::uint64_t>(buffer.size() / kSectorSize, sectors_ - first);
    const std::size_t bytes = failures_->countBefore(first, wanted) * kSectorSize;
    bool hasFailed = false;
    return moveAll(bytes, [&](std::size_t done) -> ssize_t {
        constexpr std::size_t kMost = 1 << 30;  // the system moves little more at once
        if (hasFailed) return 0;
        const std::size_t asked = std::min(bytes - done, kMost);
        const ssize_t moved =
            pread(readFile_, buffer.data() + done, asked, static_cast<off_t>(first * kSectorSize + done));
        // A disk that begins to fail often gives a sector at the second try. The system makes both itself,
        // and ends before what fails: asking again only takes time. Images can come in pieces, too.
        const std::size_t given = moved > 0 ? static_cast<std::size_t>(moved) : 0;
        hasFailed = moved < 0 ? errno == EIO : given > 0 && given < asked && isDisk(readFile_);
        if (hasFailed) failures_->add(first + (done + given) / kSectorSize);
        return moved;
    });
}

void Drive::forgetFailures(bool keeps) const {
    const std::lock_guard lock(failures_->mutex);
    failures_->isKept = keeps;
    failures_->pages.clear();
    failures_->hasSome = false;
}

void Drive::forgetFailures(std::uint64_t first, std::uint64_t count) const {
    failures_->remove(first, count);
}

void Drive::askAnew() { failures_ = std::make_shared<Failures>(); }

std::size_t Drive::write(std::uint64_t first, std::span<const std::uint8_t> data) {
    const int file = writable();
    if (file < 0 || first >= sectors_) return 0;
    failures_->remove(first, data.size() / kSectorSize);
    const std::size_t bytes =
        std::min<std::uint64_t>(data.size() / kSectorSize, sectors_ - first) * kSectorSize;
    return moveAll(bytes, [&](std::size_t done) {
        return pwrite(file, data.data() + done, bytes - done, static_cast<off_t>(first * kSectorSize + done));
    });
}

void Drive::forget(std::uint64_t first, std::uint64_t count) const {
    // A piece of the system's memory goes only as a whole, and none is larger.
    constexpr std::uint64_t kPiece = (2 << 20) / kSectorSize;
    if (first >= sectors_ || !isDisk(readFile_)) return;
    const std::uint64_t begin = first / kPiece * kPiece,
                        end = first + std::min(count, sectors_ - first) + kPiece;
    posix_fadvise(readFile_, static_cast<off_t>(begin * kSectorSize),
                  static_cast<off_t>((end / kPiece * kPiece - begin) * kSectorSize), POSIX_FADV_DONTNEED);
}

bool Drive::clear(std::uint64_t first, std::uint64_t count) {
    const int file = writable();
    if (file < 0 || first > sectors_ || count > sectors_ - first) return false;
    failures_->remove(first, count);
    if (count == 0 ||
        fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(first * kSectorSize),
                  static_cast<off_t>(count * kSectorSize)) == 0)
        return true;
    const std::vector<std::uint8_t> zeros(std::min<std::uint64_t>(count, 2048) * kSectorSize);
    while (count > 0) {
        const std::uint64_t part = std::min<std::uint64_t>(count, 2048);
        if (write(first, std::span(zeros).first(part * kSectorSize)) != part) return false;
        first += part;
        count -= part;
    }
    return true;
}

bool Drive::sync() {
    std::lock_guard lock(openMutex_);
    return writeFile_ < 0 || fdatasync(writeFile_) == 0;
}

// The same disk or file with other flags, or -1.
int Drive::openAgain(int flags) const {
    const int file = ::open(path_.c_str(), flags | O_CLOEXEC | O_NONBLOCK);
    if (file < 0) return -1;
    struct stat ours {
    }, found{};
    if (fstat(readFile_, &ours) == 0 && fstat(file, &found) == 0 && ours.st_dev == found.st_dev &&
        ours.st_ino == found.st_ino && ours.st_rdev == found.st_rdev)
        return file;
    ::close(file);
    errno = ENODEV;
    return -1;
}

std::unique_ptr<Drive> Drive::reopen(int& error) const {
    auto another = take(path_, openAgain(O_RDONLY), error);
    if (another) another->failures_ = failures_;
    return another;
}

// -1 when the disk refuses it. A disk that the system uses itself is never written to: the exclusive open
// fails while one of its partitions is mounted.
int Drive::writable() {
    std::lock_guard lock(openMutex_);
    if (writeFile_ >= 0) return writeFile_;
    if (isDisk(readFile_)) {
        const int probe = openAgain(O_RDONLY | O_EXCL);
        if (probe < 0) return -1;
        ::close(probe);
    }
    return writeFile_ = openAgain(O_RDWR);
}

}  // namespace platform
