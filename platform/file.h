#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform {

// The values are the numbers that callers of CKWFile pass.
enum class Access : std::uint32_t { read = 0x80000000, write = 0x40000000, readWrite = read | write };
enum class Disposition : std::uint32_t {
    createNew = 1,     // fails when the file exists
    createAlways = 2,  // empties a file that exists
    openExisting = 3,
    openAlways = 4,  // creates the file when it is missing
    truncateExisting = 5,
};
enum class From : std::uint32_t { begin = 0, current = 1, end = 2 };

// A file or a block device with a position of its own. One thread at a time uses the object.
class File {
public:
    File() = default;
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() { close(); }

    // A file that was open stays open when this fails, and is closed when it succeeds. Folders and pipes are
    // refused.
    bool open(const std::string& path, Access access, Disposition disposition);
    // The same with a new file, for reading and writing, that has no name and is gone when it is closed. The
    // folder has to exist.
    bool openUnnamed(const std::string& folder);
    // A new file, for reading and writing, that gets its name in the folder only when it is complete, from
    // giveName. Not every file system can do that.
    bool openToBeNamed(const std::string& folder);
    bool isOpen() const { return file_ >= 0; }
    // False when nothing was open, or when the system could not keep what was written.
    bool close();

    // The bytes that were moved. Fewer than asked for means the end of the file or trouble: error() tells.
    std::size_t read(void* buffer, std::size_t bytes);
    std::size_t write(const void* buffer, std::size_t bytes);

    // Returns when all that was written has reached the disk. False when some of it can't.
    bool sync();
    // For who writes much: the first lets the disk begin with a part and returns at once, the second waits
    // for it. Little is then left for sync() to do.
    bool beginSync(std::int64_t from, std::int64_t bytes);
    bool awaitSync(std::int64_t from, std::int64_t bytes);

    // From the end the distance counts back: 10 is ten bytes before it. A place before the beginning is
    // refused, and the position stays.
    bool seek(std::int64_t distance, From from = From::begin);
    std::int64_t position() const { return position_; }
    // -1 when the system doesn't tell.
    std::int64_t size();
    // False where its drive has no files of this size: those of FAT32 end at 4 GiB.
    bool canReach(std::int64_t size);
    // Never in place of anything: false with EEXIST when the name is taken, also at this very moment. Another
    // one may be tried then.
    bool giveName(const std::string& path);
    // Opens this very file, whatever became of its name. As long as it is open here.
    std::string descriptorPath() const { return "/proc/self/fd/" + std::to_string(file_); }

    // What the system said to the last call above: an errno value, 0 after a success.
    int error() const { return error_; }

private:
    bool result(int error);
    bool take(int file);
    bool syncRange(std::int64_t from, std::int64_t bytes, unsigned flags);

    int file_ = -1;
    int error_ = 0;
    std::int64_t position_ = 0;
};

struct FileStatus {
    std::int64_t size = 0;
    // Seconds since 1970.
    std::int64_t modified = 0;
    std::int64_t accessed = 0;
    std::int64_t created = 0;  // the last change of any kind where the file system doesn't keep it
    bool isFolder = false;
};

// These give false with errno set. For removing, renaming and listing there is std::filesystem.
bool readStatus(const std::string& path, FileStatus& status);
// With 0 the path exists, 2 it may be written, 4 read, 6 both.
bool isAccessible(const std::string& path, int mode);
bool createFolder(const std::string& path);
// Writes into what is there and is no file: a pipe that somebody reads, or a device. Disks are refused.
bool writeInto(const std::string& path, const void* buffer, std::size_t bytes);
// Returns when the names in a folder have reached the disk, and so has its own: it may be as new as they are.
bool syncFolder(const std::string& path);
// Returns when all has reached the drive of this folder that anybody wrote to it: that takes as long for a
// hundred small files as for one. False when some of it can't; File::sync tells whether a file is concerned.
bool syncDrive(const std::string& folder);

}  // namespace platform
