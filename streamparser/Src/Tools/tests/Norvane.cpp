#include <sys/stat.h>

#include <cstdint>
#include <cstdio>
#include <cstring>

#include "streamparser/Src/Tools/EfsFile.h"

// Stands in for the storage library: the server "here", port 7, user "u", password "p:@w" serves the files of
// this machine. It reads at most 1000 bytes at a time.

#define EXPORTED extern "C" __attribute__((visibility("default")))

using Quzon::StreamParser::EfsFileStat, Quzon::StreamParser::EfsServer;

namespace {
int servers = 0;
std::FILE* toFile(std::int64_t handle) { return reinterpret_cast<std::FILE*>(handle); }
}  // namespace

EXPORTED std::int64_t efsCreate(const EfsServer* server) {
    const bool known = std::strcmp(server->host, "here") == 0 && server->port == 7 &&
                       std::strcmp(server->user, "u") == 0 && std::strcmp(server->password, "p:@w") == 0;
    return known ? ++servers : 0;
}
EXPORTED int efsClose(std::int64_t) { return --servers; }
EXPORTED int isEFSHandleValid(std::int64_t server) { return server > 0; }
EXPORTED std::int64_t efsOpenFile(std::int64_t, const char* path, int) {
    return reinterpret_cast<std::int64_t>(std::fopen(path, "rb"));
}
EXPORTED int efsCloseFile(std::int64_t file) { return std::fclose(toFile(file)); }
EXPORTED int isEFSFileHandleValid(std::int64_t file) { return file != 0; }
EXPORTED std::int64_t efsRead(std::int64_t file, void* out, std::int64_t length) {
    return static_cast<std::int64_t>(
        std::fread(out, 1, static_cast<std::size_t>(length < 1000 ? length : 1000), toFile(file)));
}
EXPORTED int efsSeek(std::int64_t file, std::int64_t offset, int origin) {
    return std::fseek(toFile(file), static_cast<long>(offset), origin) == 0;
}
EXPORTED std::int64_t efsTell(std::int64_t file) { return std::ftell(toFile(file)); }
EXPORTED int efsGetFileStat(std::int64_t file, EfsFileStat* stat) {
    struct stat found;
    if (file == 0 || fstat(fileno(toFile(file)), &found) != 0) return 0;
    *stat = {static_cast<std::int32_t>(found.st_ctime), static_cast<std::int32_t>(found.st_mtime),
             found.st_size};
    return 1;
}
EXPORTED int efsGetLastError() { return 5; }
