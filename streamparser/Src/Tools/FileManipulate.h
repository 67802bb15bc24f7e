#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace Quzon::StreamParser {

// The file that an analyser reads, wherever it lies: on this machine, on a recorder disk or on a storage
// server. The indexing thread and the readers of single frames each open one of their own by GetFileName.
class IFileManipulate {
public:
    virtual ~IFileManipulate() = default;

    virtual bool Open(const std::string& path, int mode) = 0;
    virtual bool Close() = 0;
    virtual bool IsOpen() const = 0;
    // Both return the bytes moved: fewer than asked for at the end of the file, or when it fails.
    virtual std::int64_t Write(std::span<const std::uint8_t> data) = 0;
    virtual std::int64_t Read(std::span<std::uint8_t> out) = 0;
    virtual std::int64_t GetLength() = 0;
    // Origin 0 is the start, 1 the position, 2 the end. False when the position did not change as asked.
    virtual bool Seek(std::int64_t offset, int origin) = 0;
    // The path or address it was opened by, whole: a password in it is not for logs.
    virtual std::string GetFileName() const = 0;
};

namespace FileMode {
enum : int { Read = 0, Write = 1, ReadWrite = 2, ReadWriteNew = 3, WriteNew = 4 };
}

// Never null. What could not be opened is an object that is not open, reads nothing and has the length 1.
// Addresses that begin "efs://" can be read only.
std::shared_ptr<IFileManipulate> OpenFileManipulate(const std::string& path, int mode);

// The bytes at a place of the file; fewer where it ends or can't be read.
std::vector<std::uint8_t> ReadAt(IFileManipulate& file, std::int64_t position, std::int64_t length);

// As Infra::findReadable. Ends early once `goesOn` says no.
std::int64_t FindReadable(IFileManipulate& file, std::int64_t bad, std::int64_t end,
                          const std::function<bool()>& goesOn);

}  // namespace Quzon::StreamParser
