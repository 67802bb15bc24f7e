#include "qzplay/Src/FileSource/FileEFS.h"

#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ModuleLoader.h"
#include "infra/Utils/Path.h"
#include "streamparser/Src/Tools/EfsFile.h"

namespace qzplay {

using namespace Quzon::Infra;
using Quzon::StreamParser::EfsFileStat;
using Quzon::StreamParser::EfsServer;
using Quzon::StreamParser::NorvaneLibrary;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\Common\\FileEFS"};
// A server that is slow may have nothing yet; one that has nothing for so long is at the end of the file.
constexpr int kEmptyReads = 3;

// The library is loaded once for the process and stays.
class CEFSGlobal {
public:
    // Null when the library is missing or not whole.
    static const NorvaneLibrary* Functions() {
        static const CEFSGlobal global;
        return global.loaded_ ? &global.norvane_ : nullptr;
    }

private:
    CEFSGlobal() {
        void* library = LoadModuleLibrary("Norvane.dll");
        if (!library) {
            QZ_LOG(kLog, LogLevel::Error, "Load Norvane library fail\n");
            return;
        }
        norvane_.Bind(library);
        const NorvaneLibrary& n = norvane_;
        loaded_ = n.efsGetLastError && n.isEFSHandleValid && n.isEFSFileHandleValid && n.efsCreate &&
                  n.efsClose && n.efsOpenFile && n.efsCloseFile && n.efsRead && n.efsSeek && n.efsGetFileStat;
        if (loaded_)
            QZ_LOG(kLog, LogLevel::Info, "Load symbol success\n");
        else
            QZ_LOG(kLog, LogLevel::Error, "Load symbol fail\n");
    }

    NorvaneLibrary norvane_;
    bool loaded_ = false;
};

}  // namespace

int CFileEFS::Open(const char* path, int mode) {
    if (!path) return 0;
    QZ_LOG(kLog, LogLevel::Debug, "Filename=%s, filemode=%d\n", pathForLog(path).c_str(), mode);
    const auto address = Quzon::StreamParser::SplitEfsAddress(path);
    if (!address) {
        QZ_LOG(kLog, LogLevel::Error, "Parse url fail\n");
        return 0;
    }
    const NorvaneLibrary* norvane = CEFSGlobal::Functions();
    if (!norvane) {
        QZ_LOG(kLog, LogLevel::Error, "EFS load symbol fail\n");
        return 0;
    }
    EfsServer server;
    server.host = address->host.c_str();
    server.port = address->port;
    server.user = address->user.c_str();
    server.password = address->password.c_str();
    service_ = norvane->efsCreate(&server);
    if (!norvane->isEFSHandleValid(service_)) {
        QZ_LOG(kLog, LogLevel::Error, "EFS create fail.errorno=%d\n", norvane->efsGetLastError());
        return 0;
    }
    file_ = norvane->efsOpenFile(service_, address->path.c_str(), mode);
    if (!norvane->isEFSFileHandleValid(file_)) {
        QZ_LOG(kLog, LogLevel::Error, "EFS open file fail.errorno=%d\n", norvane->efsGetLastError());
        return 0;
    }
    QZ_LOG(kLog, LogLevel::Info, "EFS initfile success\n");
    return 1;
}

int CFileEFS::Close() {
    const NorvaneLibrary* norvane = CEFSGlobal::Functions();
    if (!norvane) return 0;
    const std::int64_t file = std::exchange(file_, 0), service = std::exchange(service_, 0);
    if (norvane->isEFSFileHandleValid(file)) norvane->efsCloseFile(file);
    if (norvane->isEFSHandleValid(service)) norvane->efsClose(service);
    QZ_LOG(kLog, LogLevel::Debug, "EFS close file\n");
    return 1;
}

int CFileEFS::GetStat(VEXO_FileStat* stat) {
    const NorvaneLibrary* norvane = CEFSGlobal::Functions();
    if (!norvane || !stat) return 0;
    EfsFileStat found;
    const int result = norvane->efsGetFileStat(file_, &found);
    if (result == 0) {
        QZ_LOG(kLog, LogLevel::Error, "EFS getfilestat fail.errorno=%d\n", norvane->efsGetLastError());
        return 0;
    }
    *stat = {found.created, found.modified, found.size};
    QZ_LOG(kLog, LogLevel::Debug, "EFS getstat ok\n");
    return result;
}

int CFileEFS::Read(void* buffer, int length) {
    const NorvaneLibrary* norvane = CEFSGlobal::Functions();
    if (!norvane || !buffer || length <= 0) return 0;
    std::int64_t count = 0;
    for (int tries = 0; tries < kEmptyReads && count == 0; ++tries)
        count = norvane->efsRead(file_, buffer, length);
    QZ_LOG(kLog, LogLevel::Debug, "EFS read success.readnum=%d\n", static_cast<int>(count));
    return count > 0 && count <= length ? static_cast<int>(count) : 0;
}

int CFileEFS::Seek(std::int64_t offset, int whence) {
    const NorvaneLibrary* norvane = CEFSGlobal::Functions();
    if (!norvane) return 0;
    const int result = norvane->efsSeek(file_, whence == 2 ? -offset : offset, whence);
    if (result != 0)
        QZ_LOG(kLog, LogLevel::Debug, "EFS seek success=%d\n", result);
    else
        QZ_LOG(kLog, LogLevel::Error, "EFS seek fail.errorno=%d\n", norvane->efsGetLastError());
    return result;
}

}  // namespace qzplay
