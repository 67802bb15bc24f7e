/*
 * Writes a file under a spare name and renames it when it is complete. create registers the object
 * and opens the spare file, complete syncs and closes it, and finishBy renames it under the lock
 * that discard takes as well, so a file is either named or removed. A registry of all objects lets
 * discardAll remove what still grows when the program exits.
 */
#include "platform/unfinishedfile.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <list>
#include <set>

#include "platform/clock.h"
#include "platform/thread.h"

namespace platform {
namespace {

// As rename, but never in place of anything.
int renameToNew(const char* from, const char* to) {
    if (::renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return -1;
    // Some network drives can't do that. There an empty file holds the name, which only its maker replaces.
    File holder;
    if (!holder.open(to, Access::write, Disposition::createNew)) {
        errno = holder.error();
        return -1;
    }
    holder.close();
    if (std::rename(from, to) == 0) return 0;
    const int error = errno;
    // Otherwise the empty holder would keep the name taken. The removal may change errno, so the
    // reason is saved around it.
    std::remove(to);
    errno = error;
    return -1;
}

// Never destroyed: threads may write until the very end of the program.
class Growing {
public:
    // False when the program ends.
    bool add(UnfinishedFile* file) {
        const std::lock_guard lock(mutex_);
        if (!isOver_) files_.insert(file);
        return !isOver_;
    }
    void remove(UnfinishedFile* file) {
        const std::lock_guard lock(mutex_);
        files_.erase(file);
    }
    // One that hangs doesn't keep the others.
    bool discardAll(std::uint32_t milliseconds) {
        // Held until the joins are over: a destructor waits in remove(), so no file vanishes while
        // a thread here discards it.
        const std::lock_guard lock(mutex_);
        isOver_ = true;
        std::list<Thread> threads;
        for (UnfinishedFile* const file : files_)
            if (!threads.emplace_back().start([file] { file->discard(); })) file->discard();
        // One deadline for all: of 1000 ms, if the first thread takes 300, the second has 700
        // left.
        const std::int64_t end = platform::milliseconds() + milliseconds;
        return std::ranges::all_of(threads, [end](Thread& thread) {
            return thread.join(
                static_cast<std::uint32_t>(std::max<std::int64_t>(end - platform::milliseconds(), 0)));
        });
    }

private:
    std::mutex mutex_;
    std::set<UnfinishedFile*> files_;
    bool isOver_ = false;
};

Growing& growing() {
    // Made on first use, which also registers the exit handler just once.
    static Growing* const all = [] {
        std::atexit([] { UnfinishedFile::discardAll(); });
        return new Growing;
    }();
    return *all;
}

}  // namespace

UnfinishedFile::~UnfinishedFile() {
    // Discards first: a file taken off the list earlier could be missed by discardAll while it
    // still lies on the disk.
    discard();
    growing().remove(this);
}

bool UnfinishedFile::discardAll(std::uint32_t milliseconds) { return growing().discardAll(milliseconds); }

bool UnfinishedFile::result(bool isDone, int error) {
    error_ = isDone ? 0 : error;
    return isDone;
}

bool UnfinishedFile::create(const std::string& path) {
    // Registered before anything is on the disk, and before mutex_ is locked: discardAll may
    // discard files while it holds the registry's lock, so taking the two in the other order could
    // deadlock. A discard that comes in between is seen below.
    const bool mayBegin = growing().add(this);
    const std::lock_guard lock(mutex_);
    path_ = path;
    if (!mayBegin || isDiscarded_) return result(false, ECANCELED);
    return createBeside();
}

// Others may be writing to the same place.
bool UnfinishedFile::createBeside() {
    std::string name = path_ + ".part";
    // Creating the file is itself the test whether a name is free, so two writers can't get the
    // same one.
    for (int next = 2; !file_.open(name, Access::write, Disposition::createNew); ++next) {
        if (file_.error() != EEXIST) return result(false, file_.error());
        name = path_ + ".part" + std::to_string(next);
    }
    place_ = name;
    return result(true, 0);
}

// The system tells only once that it has lost something.
bool UnfinishedFile::complete(Wait wait) {
    if (!isWhole_ && loss_ == 0) {
        // Done without mutex_, so that a discard needn't wait for a slow disk.
        isWhole_ = (wait == Wait::no || file_.sync()) && file_.close();
        if (!isWhole_) loss_ = file_.error();
    }
    return result(isWhole_, loss_);
}

bool UnfinishedFile::finish(Wait wait) { return finishBy(std::rename, path_, wait); }
bool UnfinishedFile::finishAs(const std::string& path, Wait wait) {
    return finishBy(renameToNew, path, wait);
}

bool UnfinishedFile::finishBy(int (*rename)(const char* from, const char* to), const std::string& path,
                              Wait wait) {
    if (!complete(wait)) return false;
    {
        const std::lock_guard lock(mutex_);
        // Empty when create failed or was never called.
        if (isDiscarded_ || place_.empty()) return result(false, ECANCELED);
        if (rename(place_.c_str(), path.c_str()) != 0) return result(false, errno);
        // A later finishAs moves the file on from here, and takeBack removes it here.
        place_ = path;
        isFinished_ = true;
    }
    // The added dot gives a path without a folder a usable one: "file" yields ".", "a/file" yields
    // "a/.".
    const std::string folder = std::filesystem::path(path).parent_path() / ".";
    const bool isKept = wait == Wait::no || syncFolder(folder);
    // On failure the file has its name all the same; only its lasting on the disk is in doubt.
    return result(isKept, errno);
}

void UnfinishedFile::discard() {
    const std::lock_guard lock(mutex_);
    // Set even when nothing was created yet, so that a later create is refused.
    isDiscarded_ = true;
    if (!isFinished_) remove();
}

void UnfinishedFile::takeBack() {
    const std::lock_guard lock(mutex_);
    isDiscarded_ = true;
    remove();
}

// Where it can't be removed nothing else can be done, either.
void UnfinishedFile::remove() {
    if (!place_.empty()) std::remove(place_.c_str());
    place_.clear();
}

}  // namespace platform
