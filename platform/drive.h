#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

namespace platform {

// One open disk or disk image, read and written in whole sectors. It is opened for reading; only the first
// write opens it for writing, too, so a disk that is just looked at is never touched. Any thread may read
// while others read or write.
class Drive {
public:
    static constexpr std::size_t kSectorSize = 512;

    // Null when it can't be opened; `error` then tells why, as errno does.
    static std::unique_ptr<Drive> open(const std::string& path, int& error);
    // Another handle on the same disk, for a reader of its own, with the size that it has now. Null when the
    // path leads elsewhere by now.
    std::unique_ptr<Drive> reopen(int& error) const;
    Drive(const Drive&) = delete;
    Drive& operator=(const Drive&) = delete;
    ~Drive();

    std::uint64_t sectors() const { return sectors_; }

    // Both return how many whole sectors were moved, in order from the first. Fewer than asked for means that
    // the next one is beyond the end or can't be read or written.
    //
    // Each try takes a failing disk seconds, and it loses whole pages: those that it couldn't read aren't
    // asked for again, by this handle and those that were made of it.
    std::size_t read(std::uint64_t first, std::span<std::uint8_t> buffer) const;
    std::size_t write(std::uint64_t first, std::span<const std::uint8_t> data);

    // From now on they are, or with `keeps` once more.
    void forgetFailures(bool keeps) const;
    // These sectors are, once more.
    void forgetFailures(std::uint64_t first, std::uint64_t count) const;
    // The same for this handle alone and those to be made of it. Before anybody uses it.
    void askAnew();

    // What is read of these sectors next comes from the disk itself. The system answers from memory, also
    // when somebody has put another disk into a dock: it doesn't notice that.
    void forget(std::uint64_t first, std::uint64_t count) const;

    // Fills sectors with zeros. An image gives back the room they took.
    bool clear(std::uint64_t first, std::uint64_t count);
    // Returns when everything written has reached the disk.
    bool sync();

private:
    Drive(std::string path, int file, std::uint64_t sectors);
    static std::unique_ptr<Drive> take(const std::string& path, int file, int& error);
    int openAgain(int flags) const;
    int writable();

    const std::string path_;
    const int readFile_;
    const std::uint64_t sectors_;
    struct Failures;
    std::shared_ptr<Failures> failures_;
    std::mutex openMutex_;
    int writeFile_ = -1;
};

// A partition of a PC partition table, in sectors.
struct DrivePartition {
    std::uint64_t start;
    std::uint64_t sectors;
};

// The partitions of an MBR (logical ones included) or GPT disk, in the order of the table. Empty when there
// is no such table. Entries that reach beyond the disk are left out, and so are partitions that a system
// keeps reserved. Tables count in sectors of the disk that they were written for, which nobody can see: some
// adapters show a disk's 512 bytes as 4096.
std::vector<DrivePartition> readPcPartitions(const Drive& drive, std::size_t sectorSize = Drive::kSectorSize);

}  // namespace platform
