#pragma once

#include <mutex>
#include <string>

#include "platform/event.h"
#include "platform/file.h"

namespace platform {

// A file that takes its name only when it is complete. Until then it grows beside that, under a name that
// nobody has. What is given up leaves nothing behind, and an older file of the name stays as it was. So does
// what grows while the program exits.
//
//   UnfinishedFile file;
//   return file.create(path) && file.content().write(data, size) == size && file.finish(Wait::no);
//
// One thread writes. Any other may discard the file, also while the writer waits for a slow disk.
class UnfinishedFile {
public:
    UnfinishedFile() = default;
    UnfinishedFile(const UnfinishedFile&) = delete;
    UnfinishedFile& operator=(const UnfinishedFile&) = delete;
    ~UnfinishedFile();

    // Once. False also after a discard.
    bool create(const std::string& path);
    File& content() { return file_; }
    // Where it lies now. Who writes it by that name may also put another file there.
    const std::string& place() const { return place_; }

    // Whether the writer waits until the file has reached its disk under its name. That takes a while each
    // time: whoever writes thousands of small ones doesn't.
    enum class Wait { no, forDisk };
    // Nothing more is written: closes the file, which has its name still to come.
    bool complete(Wait wait);
    // Takes the name that it was created for, in place of an older file.
    bool finish(Wait wait);
    // Takes this name in the same folder, but never the place of anything: false with EEXIST when the name is
    // taken, also at this very moment. Another one may be tried then. A file that has a name moves on.
    bool finishAs(const std::string& path, Wait wait);
    // Does nothing to what was finished.
    void discard();
    // Removes that as well. Only for the writer.
    void takeBack();
    // Every one that there is, and all that are still to come, as exit() does. False when a folder hangs for
    // so long: the process must then end by _Exit, for its threads use what would be destroyed.
    static bool discardAll(std::uint32_t milliseconds = kForever);

    // Why create or finish failed, an errno value.
    int error() const { return error_; }

private:
    bool createBeside();
    bool finishBy(int (*rename)(const char* from, const char* to), const std::string& path, Wait wait);
    void remove();
    bool result(bool isDone, int error);

    // Of the writer.
    File file_;
    std::string path_;
    bool isWhole_ = false;  // the system has taken all of it
    int loss_ = 0;          // why it couldn't
    int error_ = 0;

    // Also held while the file gets a name or loses it, so that a discarded one never comes back. That moves
    // no data.
    std::mutex mutex_;
    bool isDiscarded_ = false;
    bool isFinished_ = false;
    std::string place_;  // empty when there is no file
};

}  // namespace platform
