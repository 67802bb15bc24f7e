/*
 * Reads, writes and flushes files and block devices through Linux system calls, with the position
 * kept in the object instead of the descriptor. Each way to open a file ends in take(), which
 * closes the earlier descriptor only once the new one is ready. System errors go through result(),
 * so that error_ and the returned bool agree, while read and write let moveAll fill error_. The
 * free functions at the end work on paths without a File and leave their reason in errno.
 */
#include "platform/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <utility>

namespace platform {
namespace {

// -1 for numbers that mean nothing.
int openFlags(Access access, Disposition disposition) {
    int flags = O_CLOEXEC | O_NONBLOCK;  // a pipe would wait for its other end
    switch (access) {
        case Access::read:
            flags |= O_RDONLY;
            break;
        case Access::write:
            flags |= O_WRONLY;
            break;
        case Access::readWrite:
            flags |= O_RDWR;
            break;
        // A caller's number that is no enumerator ends up here; open() turns the -1 into EINVAL
        // before it touches the file system.
        default:
            return -1;
    }
    switch (disposition) {
        case Disposition::createNew:
            return flags | O_CREAT | O_EXCL;
        case Disposition::createAlways:
            return flags | O_CREAT | O_TRUNC;
        case Disposition::openExisting:
            return flags;
        case Disposition::openAlways:
            return flags | O_CREAT;
        case Disposition::truncateExisting:
            return flags | O_TRUNC;
    }
    return -1;
}

// Why nothing can be read and written there at a position, or 0.
int refusal(int file) {
    struct stat status;
    if (::fstat(file, &status) != 0) return errno;
    return S_ISDIR(status.st_mode) ? EISDIR : S_ISFIFO(status.st_mode) ? ESPIPE : 0;
}

// Calls `move(done)` until all bytes are moved, the file ends or an error comes, which is kept.
template <typename Move>
std::size_t moveAll(std::size_t bytes, int& error, Move move) {
    // One call may move less than asked, so the rest is requested again from `done` on. With 10
    // bytes wanted and answers of 6 and then 0, the result is 6 with error 0: the end of the file.
    // After a failure the bytes moved earlier still count.
    std::size_t done = 0;
    error = 0;
    while (done < bytes) {
        const ssize_t moved = move(done);
        if (moved < 0 && errno == EINTR) continue;
        if (moved < 0) error = errno;
        if (moved <= 0) break;
        done += static_cast<std::size_t>(moved);
    }
    return done;
}

constexpr int kFolder = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

// The folder in which this one lies. -1 at the top of the drive, and where this user may not read it: then he
// has made nothing there, either.
int openAbove(int folder) {
    const int above = ::openat(folder, "..", kFolder);
    if (above < 0) return -1;
    struct stat here, there;
    // At the root of a mounted file system ".." lies on another device, and at the very top it is
    // the folder itself, with the same inode. Both count as the end, which stops the loop in
    // syncFolder.
    if (::fstat(folder, &here) == 0 && ::fstat(above, &there) == 0 && here.st_dev == there.st_dev &&
        here.st_ino != there.st_ino)
        return above;
    ::close(above);
    return -1;
}

}  // namespace

bool File::result(int error) {
    error_ = error;
    return error == 0;
}

bool File::open(const std::string& path, Access access, Disposition disposition) {
    const int flags = openFlags(access, disposition);
    if (flags < 0) return result(EINVAL);
    const int file = ::open(path.c_str(), flags, 0666);
    if (file < 0) return result(errno);
    if (const int error = refusal(file)) {
        ::close(file);
        return result(error);
    }
    ::fcntl(file, F_SETFL, ::fcntl(file, F_GETFL) & ~O_NONBLOCK);
    return take(file);
}

bool File::openUnnamed(const std::string& folder) {
    // mkostemp writes the chosen letters over the X's in this string, so the unlink below removes
    // that very file. The open descriptor keeps the data alive without a name.
    std::string name = folder + "/.unnamed-XXXXXX";
    const int file = ::mkostemp(name.data(), O_CLOEXEC);
    if (file < 0) return result(errno);
    ::unlink(name.c_str());
    return take(file);
}

bool File::openToBeNamed(const std::string& folder) {
    const int file = ::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
    return file < 0 ? result(errno) : take(file);
}

bool File::giveName(const std::string& path) {
    // To close a file, be it a copy of this one, is to hear whether the system could keep what was written.
    const int copy = ::fcntl(file_, F_DUPFD_CLOEXEC, 0);
    const bool isKept = copy >= 0 && ::close(copy) == 0;
    // descriptorPath() is a symbolic link, so AT_SYMLINK_FOLLOW is needed to link the open file
    // rather than the link itself.
    const bool isNamed = isKept && ::linkat(AT_FDCWD, descriptorPath().c_str(), AT_FDCWD, path.c_str(),
                                            AT_SYMLINK_FOLLOW) == 0;
    return result(isNamed ? 0 : errno);
}

bool File::take(int file) {
    close();
    file_ = file;
    position_ = 0;
    // Comes last because close() sets EBADF when nothing was open before, and error() would report
    // that after a successful open.
    return result(0);
}

bool File::close() {
    if (!isOpen()) return result(EBADF);
    // The member becomes -1 before the system call, so the object counts as closed even when that
    // fails, and the descriptor isn't closed twice.
    return result(::close(std::exchange(file_, -1)) == 0 ? 0 : errno);
}

std::size_t File::read(void* buffer, std::size_t bytes) {
    // pread takes the offset as an argument and leaves the descriptor's own alone. The position
    // then advances by what was moved, even if an error cut it short, so the next call goes on
    // right behind it.
    const auto done = moveAll(bytes, error_, [&](std::size_t at) {
        return ::pread(file_, static_cast<char*>(buffer) + at, bytes - at,
                       position_ + static_cast<std::int64_t>(at));
    });
    position_ += static_cast<std::int64_t>(done);
    return done;
}

std::size_t File::write(const void* buffer, std::size_t bytes) {
    const auto done = moveAll(bytes, error_, [&](std::size_t at) {
        return ::pwrite(file_, static_cast<const char*>(buffer) + at, bytes - at,
                        position_ + static_cast<std::int64_t>(at));
    });
    position_ += static_cast<std::int64_t>(done);
    return done;
}

bool File::sync() { return result(::fsync(file_) == 0 ? 0 : errno); }

bool File::beginSync(std::int64_t from, std::int64_t bytes) {
    return syncRange(from, bytes, SYNC_FILE_RANGE_WRITE);
}

bool File::awaitSync(std::int64_t from, std::int64_t bytes) {
    return syncRange(from, bytes,
                     SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER);
}

bool File::syncRange(std::int64_t from, std::int64_t bytes, unsigned flags) {
    if (bytes == 0) return result(0);  // the system would take that for all the rest
    return result(::sync_file_range(file_, from, bytes, flags) == 0 ? 0 : errno);
}

bool File::seek(std::int64_t distance, From from) {
    std::int64_t start = 0;
    if (from == From::current) start = position_;
    if (from == From::end) {
        start = size();
        if (start < 0) return false;
    }
    std::int64_t target = 0;
    // With 100 bytes, a distance of 10 from the end gives 90 and one of -10 gives 110: places
    // behind the end are allowed. The builtins report an overflow instead of wrapping round, so it
    // ends as EINVAL.
    const bool tooFar = from == From::end ? __builtin_sub_overflow(start, distance, &target)
                                          : __builtin_add_overflow(start, distance, &target);
    if (!isOpen() || tooFar || target < 0) return result(isOpen() ? EINVAL : EBADF);
    position_ = target;
    return result(0);
}

std::int64_t File::size() {
    const auto size = ::lseek(file_, 0, SEEK_END);  // also right for block devices, whose status says 0
    result(size < 0 ? errno : 0);
    return size;
}

// Reads and writes don't use the position that this moves.
bool File::canReach(std::int64_t size) { return result(::lseek(file_, size, SEEK_SET) < 0 ? errno : 0); }

bool readStatus(const std::string& path, FileStatus& status) {
    struct statx found;
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &found) != 0) return false;
    status.size = static_cast<std::int64_t>(found.stx_size);
    status.modified = found.stx_mtime.tv_sec;
    status.accessed = found.stx_atime.tv_sec;
    status.created = found.stx_mask & STATX_BTIME ? found.stx_btime.tv_sec : found.stx_ctime.tv_sec;
    status.isFolder = S_ISDIR(found.stx_mode);
    return true;
}

bool isAccessible(const std::string& path, int mode) { return ::access(path.c_str(), mode) == 0; }

bool createFolder(const std::string& path) { return ::mkdir(path.c_str(), 0777) == 0; }

bool writeInto(const std::string& path, const void* buffer, std::size_t bytes) {
    // O_NONBLOCK makes this fail at once for a pipe that nobody reads, instead of waiting for a
    // reader. The flag is removed before writing, so that a full pipe makes the call wait.
    const int file = ::open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return false;
    struct stat status;
    int error = ::fstat(file, &status) != 0 ? errno : 0;
    if (error == 0 && !S_ISFIFO(status.st_mode) && !S_ISCHR(status.st_mode)) error = EPERM;
    if (error == 0) {
        ::fcntl(file, F_SETFL, ::fcntl(file, F_GETFL) & ~O_NONBLOCK);
        // Whoever reads may go. That is an error here, and no reason to end the program.
        sigset_t pipe, before;
        ::sigemptyset(&pipe);
        ::sigaddset(&pipe, SIGPIPE);
        ::pthread_sigmask(SIG_BLOCK, &pipe, &before);
        moveAll(bytes, error, [&](std::size_t at) {
            return ::write(file, static_cast<const char*>(buffer) + at, bytes - at);
        });
        // A SIGPIPE that the write raised is still pending. It has to be taken, without waiting,
        // before the old mask returns, or it would be delivered then.
        constexpr timespec kNow{};
        if (error == EPIPE) ::sigtimedwait(&pipe, nullptr, &kNow);
        ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    }
    ::close(file);
    errno = error;
    return error == 0;
}

bool syncFolder(const std::string& path) {
    // Some file systems keep names without being asked, and don't know the question.
    const auto sync = [](int folder) { return ::fsync(folder) == 0 || errno == EINVAL ? 0 : errno; };
    int folder = ::open(path.c_str(), kFolder);
    if (folder < 0) return false;
    int error = sync(folder);
    // For /a/b on one file system this syncs b, then a, then /. Each step opens the folder above
    // before it closes the one below, and the first error ends the climb.
    for (int above; error == 0 && (above = openAbove(folder)) >= 0; error = sync(folder))
        ::close(std::exchange(folder, above));
    ::close(folder);
    errno = error;
    return error == 0;
}

bool syncDrive(const std::string& folder) {
    const int opened = ::open(folder.c_str(), kFolder);
    if (opened < 0) return false;
    const int error = ::syncfs(opened) == 0 ? 0 : errno;
    ::close(opened);
    errno = error;
    return error == 0;
}

}  // namespace platform
