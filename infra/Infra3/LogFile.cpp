#include "infra/Infra3/LogFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <optional>
#include <tuple>
#include <vector>

#include "infra/Infra3/FileSystem.h"

namespace Quzon::Infra {
namespace {

namespace fs = std::filesystem;

bool sameDay(const SP_TIME& a, const SP_TIME& b) {
    return std::tie(a.year, a.month, a.day) == std::tie(b.year, b.month, b.day);
}

// A log file that was moved away.
struct OldLog {
    fs::path path;
    SP_TIME date;
    int index = 0;
    fs::file_time_type modified;

    auto age() const { return std::tie(modified, date.year, date.month, date.day, index); }
};

std::optional<OldLog> readName(const FolderEntry& entry, const std::string& path) {
    const std::string name = entry.path.filename().string();
    const std::string stem = fs::path(path).filename().string();
    OldLog old{entry.path, {}, 0, entry.modified};
    int end = 0;
    if (!name.starts_with(stem)) return std::nullopt;
    const char* suffix = name.c_str() + stem.size();
    const int fields = std::sscanf(suffix, "_%4d-%2d-%2d_%9d%n", &old.date.year, &old.date.month,
                                   &old.date.day, &old.index, &end);
    if (fields != 4 || suffix[end] != '\0') return std::nullopt;
    return old;
}

std::vector<OldLog> findOldLogs(const std::string& path) {
    const auto entries = listFolder(fs::path(path).parent_path());
    if (!entries) {
        std::printf("[PrintLog:%d]no such logpath\n", __LINE__);
        return {};
    }
    std::vector<OldLog> found;
    for (const FolderEntry& entry : *entries)
        if (auto old = readName(entry, path)) found.push_back(std::move(*old));
    return found;
}

std::string rotatedName(const std::string& path, const SP_TIME& date) {
    int index = 0;
    for (const OldLog& old : findOldLogs(path))
        if (sameDay(old.date, date)) index = std::max(index, old.index + 1);
    char suffix[64];
    std::snprintf(suffix, sizeof suffix, "_%04d-%02d-%02d_%d", date.year, date.month, date.day, index);
    return path + suffix;
}

}  // namespace

std::string userLogPath(const std::string& path) {
    fs::path folder;
    if (const char* state = std::getenv("XDG_STATE_HOME"); state && *state == '/') {
        folder = state;
    } else if (const char* home = std::getenv("HOME"); home && *home == '/') {
        folder = fs::path(home) / ".local/state";
    } else {
        return {};
    }
    folder /= "qzplay";
    std::error_code error;
    fs::create_directories(folder, error);
    return (folder / fs::path(path).filename()).string();
}

LogFile::~LogFile() { close(); }

void LogFile::setPath(std::string path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    if (path.ends_with('/')) {
        std::printf("[PrintLog:%d]logDir is invalid\n", __LINE__);
        path.clear();
    }
    if (!path.empty() && path.find('/') == std::string::npos) path.insert(0, "./");

    std::lock_guard lock(mutex_);
    close();
    path_ = std::move(path);
    started_ = failureTold_ = false;
}

void LogFile::setSizeLimit(std::uint64_t bytes) {
    std::lock_guard lock(mutex_);
    sizeLimit_ = bytes;
}

void LogFile::keepOne() {
    std::lock_guard lock(mutex_);
    rotating_ = false;
}

void LogFile::rotateByDay(bool on, int maxFiles) {
    std::lock_guard lock(mutex_);
    rotating_ = true;
    byDay_ = on;
    maxFiles_ = maxFiles;
}

void LogFile::rotateBySize(std::uint64_t bytes, int maxFiles) {
    std::lock_guard lock(mutex_);
    rotating_ = true;
    sizeLimit_ = bytes;
    maxFiles_ = maxFiles;
}

bool LogFile::append(std::string_view line, const SP_TIME& date) {
    std::lock_guard lock(mutex_);
    if (path_.empty()) return false;
    const bool justOpened = file_ < 0;
    if (justOpened && !openFirst(date) && !openElsewhere(date)) return false;
    const bool full = sizeLimit_ > 0 && written_ >= sizeLimit_;
    const bool newDay = byDay_ && !sameDay(fileDate_, date);
    const bool due = rotating_ ? !justOpened && (full || newDay) : full;
    if (due && !startOver(date)) return false;
    const auto count = ::write(file_, line.data(), line.size());
    if (count > 0) written_ += static_cast<std::uint64_t>(count);
    return count == static_cast<ssize_t>(line.size());
}

bool LogFile::open(const SP_TIME& date, bool truncate) {
    const int flags = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | (truncate ? O_TRUNC : 0);
    file_ = ::open(path_.c_str(), flags, 0644);
    if (file_ < 0) {
        tellFailure(__LINE__, "fopen", errno);
        return false;
    }
    struct stat state {};
    written_ = ::fstat(file_, &state) == 0 ? static_cast<std::uint64_t>(state.st_size) : 0;
    fileDate_ = date;
    started_ = true;
    return true;
}

// What an earlier run left is moved away in rotating mode and continued otherwise.
bool LogFile::openFirst(const SP_TIME& date) {
    const bool moved = !started_ && rotating_ && ::access(path_.c_str(), F_OK) == 0 && moveAway(date);
    if (!open(date, false)) return false;
    if (moved) prune();
    return true;
}

// An installed library's folder is closed to its users: their own state folder takes the log.
bool LogFile::openElsewhere(const SP_TIME& date) {
    std::string elsewhere = userLogPath(path_);
    if (elsewhere.empty() || elsewhere == path_) return false;
    path_.swap(elsewhere);
    if (openFirst(date)) return true;
    path_.swap(elsewhere);
    return false;
}

bool LogFile::startOver(const SP_TIME& date) {
    const SP_TIME old = fileDate_;
    close();
    if (!rotating_) return open(date, true);
    if (!moveAway(old)) {
        const bool opened = open(date, false);
        written_ = 0;  // tried again once as much has been written, not with every line
        return opened;
    }
    if (!open(date, true)) return false;
    prune();
    return true;
}

bool LogFile::moveAway(const SP_TIME& date) {
    if (std::rename(path_.c_str(), rotatedName(path_, date).c_str()) == 0) return true;
    tellFailure(__LINE__, "rename", errno);
    return false;
}

// At most one file goes at a time, and never the one being written.
void LogFile::prune() const {
    if (maxFiles_ <= 0) return;
    const auto old = findOldLogs(path_);
    if (old.size() + 1 <= static_cast<std::size_t>(maxFiles_)) return;
    const auto oldest = std::min_element(old.begin(), old.end(),
                                         [](const OldLog& a, const OldLog& b) { return a.age() < b.age(); });
    if (oldest != old.end()) ::unlink(oldest->path.c_str());
}

// Once: where nothing can be written, every line fails.
void LogFile::tellFailure(int line, const char* what, int error) {
    if (!failureTold_)
        std::printf("[PrintLog:%d]%s faild,errno:%d, errmesg:%s\n", line, what, error, std::strerror(error));
    failureTold_ = true;
}

void LogFile::close() {
    if (file_ >= 0) ::close(file_);
    file_ = -1;
    written_ = 0;
}

}  // namespace Quzon::Infra
