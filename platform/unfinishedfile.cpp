#include "platform/unfinishedfile.h"

#include <cerrno>
#include <cstdio>
#include <filesystem>

namespace platform {

bool UnfinishedFile::result(bool isDone, int error) {
    error_ = isDone ? 0 : error;
    return isDone;
}

bool UnfinishedFile::create(const std::string& path) {
    const std::lock_guard lock(mutex_);
    path_ = path;
    if (isDiscarded_) return result(false, ECANCELED);
    return createBeside();
}

// Others may be writing to the same place.
bool UnfinishedFile::createBeside() {
    std::string name = path_ + ".part";
    for (int next = 2; !file_.open(name, Access::write, Disposition::createNew); ++next) {
        if (file_.error() != EEXIST) return result(false, file_.error());
        name = path_ + ".part" + std::to_string(next);
    }
    unfinished_ = name;
    return result(true, 0);
}

bool UnfinishedFile::finish(Wait wait) {
    const bool waits = wait == Wait::forDisk;
    if ((waits && !file_.sync()) || !file_.close()) return result(false, file_.error());
    if (!takeName()) return false;
    const std::string folder = std::filesystem::path(path_).parent_path() / ".";
    return !waits || result(syncFolder(folder), errno);
}

bool UnfinishedFile::takeName() {
    const std::lock_guard lock(mutex_);
    if (unfinished_.empty()) return result(false, ECANCELED);
    if (std::rename(unfinished_.c_str(), path_.c_str()) != 0) return result(false, errno);
    unfinished_.clear();
    return result(true, 0);
}

void UnfinishedFile::discard() {
    const std::lock_guard lock(mutex_);
    isDiscarded_ = true;
    // Where it can't be removed nothing else can be done, either.
    if (!unfinished_.empty()) std::remove(unfinished_.c_str());
    unfinished_.clear();
}

}  // namespace platform
