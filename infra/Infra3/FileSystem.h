#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The base file layer: the demultiplexers read through CLfsFile whatever the file lies on. Paths of the local
// file system need nothing; whoever serves other ones hooks them in.

namespace Quzon::Infra {

namespace OpenMode {
enum : int { Read = 0, Write = 1, ReadWrite = 2, Create = 0x1000 };  // Create empties a file that exists
}

// An open file without a position. One thread at a time uses it.
class IFile {
public:
    virtual ~IFile() = default;
    virtual std::int64_t length() = 0;
    // Both return the bytes moved. Fewer than asked for means the end of the file or trouble.
    virtual std::size_t readAt(std::int64_t position, std::span<std::uint8_t> out) = 0;
    virtual std::size_t writeAt(std::int64_t position, std::span<const std::uint8_t> data) = 0;
};

// Opens files for paths that are hooked to it, on any thread. It outlives its hooks and its files.
class IFileSystem {
public:
    virtual ~IFileSystem() = default;
    // Null on failure.
    virtual std::unique_ptr<IFile> open(const std::string& path, int mode) = 0;
};

// Sends every opening of exactly this path to `system`, until as many hooks are gone as were made for it.
// Files that are open by then stay open.
struct Unhook {
    void operator()(const std::string* path) const;
};
using FileHook = std::unique_ptr<const std::string, Unhook>;
[[nodiscard]] FileHook hookFileSystem(std::string path, IFileSystem& system);

// A file of any length, here or hooked in. Nothing is buffered: read in large pieces. One thread at a time.
class CLfsFile {
public:
    // Closes what was open. Other programs that this one starts never inherit the file.
    bool open(const std::string& path, int mode);
    bool isOpen() const { return file_ != nullptr; }
    bool close();  // false when nothing was open

    std::size_t read(std::span<std::uint8_t> out);
    std::size_t write(std::span<const std::uint8_t> data);
    // Origin 0 is the start, 1 the position, 2 the end. A place before the start is refused.
    bool seek(std::int64_t offset, int origin);
    std::int64_t position() const { return position_; }
    std::int64_t length() const;  // 0 when nothing is open

private:
    std::unique_ptr<IFile> file_;
    std::int64_t position_ = 0;
};

struct FolderEntry {
    std::filesystem::path path;
    std::filesystem::file_time_type modified;
};
// In no order; nothing when the folder cannot be read.
std::optional<std::vector<FolderEntry>> listFolder(const std::filesystem::path& folder);

}  // namespace Quzon::Infra
