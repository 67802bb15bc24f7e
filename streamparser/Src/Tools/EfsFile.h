#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "streamparser/Src/Tools/FileManipulate.h"

// Files on a storage server, read through the companion library Norvane.

namespace Quzon::StreamParser {

// "efs://user:password@host:port/path"
struct EfsAddress {
    std::string host;
    int port = 0;
    std::string user;
    std::string password;
    std::string path;
};
inline bool IsEfsAddress(std::string_view text) { return text.starts_with("efs://"); }
// The password may hold colons and at signs; the user and the path may not hold a colon.
std::optional<EfsAddress> SplitEfsAddress(std::string_view text);

// What Norvane takes to reach a server. It counts on zeros behind the fields.
struct EfsServer {
    const char* host = nullptr;
    std::int32_t port = 0;
    const char* user = nullptr;
    const char* password = nullptr;
    char unused[120] = {};
};

// Times in seconds since 1970.
struct EfsFileStat {
    std::int32_t created = 0;
    std::int32_t modified = 0;
    std::int64_t size = 0;
};

// Norvane's functions, under its names. Handles mean something to the library alone.
struct NorvaneLibrary {
    // What the library lacks stays null.
    void Bind(void* library);

    std::int64_t (*efsCreate)(const EfsServer* server) = nullptr;
    int (*efsClose)(std::int64_t server) = nullptr;
    int (*isEFSHandleValid)(std::int64_t server) = nullptr;
    std::int64_t (*efsOpenFile)(std::int64_t server, const char* path, int mode) = nullptr;
    int (*efsCloseFile)(std::int64_t file) = nullptr;
    int (*isEFSFileHandleValid)(std::int64_t file) = nullptr;
    std::int64_t (*efsRead)(std::int64_t file, void* out, std::int64_t length) = nullptr;
    int (*efsSeek)(std::int64_t file, std::int64_t offset, int origin) = nullptr;
    std::int64_t (*efsTell)(std::int64_t file) = nullptr;
    int (*efsGetFileStat)(std::int64_t file, EfsFileStat* stat) = nullptr;
    int (*efsGetLastError)() = nullptr;
};

class CEFSFile : public IFileManipulate {
public:
    CEFSFile();
    CEFSFile(const CEFSFile&) = delete;
    CEFSFile& operator=(const CEFSFile&) = delete;
    ~CEFSFile() override;

    bool Open(const std::string& address, int mode) override;
    bool Close() override;
    bool IsOpen() const override;
    std::int64_t Write(std::span<const std::uint8_t>) override { return 0; }
    std::int64_t Read(std::span<std::uint8_t> out) override;
    std::int64_t GetLength() override;
    bool Seek(std::int64_t offset, int origin) override;
    std::string GetFileName() const override;

private:
    bool FileValid() const { return ready_ && norvane_.isEFSFileHandleValid(file_) == 1; }
    void CloseFile();
    void CloseServer();

    mutable std::mutex mutex_;
    void* library_ = nullptr;
    NorvaneLibrary norvane_;
    bool ready_ = false;  // the library is there with all its functions
    std::string address_;
    std::int64_t server_ = 0;
    std::int64_t file_ = 0;
    std::int64_t length_ = -1;  // -1 while unknown
};

}  // namespace Quzon::StreamParser
