#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <span>
#include <string>
#include <vector>

#include "platform/unfinishedfile.h"

struct FileToFinish {
    platform::UnfinishedFile* file;
    std::string path;  // all in one folder
};

// Gives files that belong together their names: "door.avi", "door_2.avi" and so on. Nothing that is there is
// replaced, but for the first one where that is allowed: when a name is taken, all go on to the next number,
// "door[1].avi" and "door[1]_2.avi". What the first one is called now; empty when it can't be done, and then
// none of them is there.
std::string FinishFiles(std::span<const FileToFinish> files, bool mayReplace,
                        platform::UnfinishedFile::Wait wait);

// Small files, of which there may be thousands. They reach their disks together, which takes as long for a
// hundred as for one. Each has its name only when it is there as a whole.
class CSmallFiles {
public:
    // Of this name, or the next free one as above. It stays open until Finish.
    void Add(const std::string& path, std::span<const std::uint8_t> bytes);
    std::size_t GetCount() const { return files_.size(); }

    struct Saved {
        std::string path;  // what the file is called now; empty: it isn't there
        int error = 0;     // why, an errno value
    };
    // Waits for the disk. In the order in which they were added.
    std::vector<Saved> Finish();

private:
    struct File {
        std::string path, name;           // as it was asked for, and as it is called
        platform::File nameless;          // until then, where that can be done
        platform::UnfinishedFile beside;  // else
        int error = 0;
    };
    static void Name(File& file);

    std::list<File> files_;
};
