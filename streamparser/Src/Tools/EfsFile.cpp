/*
 * Reads files from a remote server through functions looked up at run time in Norvane.dll. The
 * constructor loads the library and sets ready_ once the needed functions are there; Open then
 * splits the address, connects and opens the file, and Read, Seek and GetLength work on that
 * handle. Public calls take mutex_, while CloseFile and CloseServer take no lock and count on
 * their caller.
 */
#include "streamparser/Src/Tools/EfsFile.h"

#include <cstdlib>

#include "infra/Utils/ModuleLoader.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

using Infra::LogLevel::Warn;

namespace {

constexpr const char* kSource = ".\\Src\\Tools\\EfsFlile";

template <typename Function>
void BindOne(void* library, const char* name, Function& function) {
    // The cast takes its type from the field, so the field's declaration must match the library's
    // function; the compiler can't check that.
    function = reinterpret_cast<Function>(qzplay::DllGetProcAddress(library, name));
}

}  // namespace

void NorvaneLibrary::Bind(void* library) {
    BindOne(library, "efsCreate", efsCreate);
    BindOne(library, "efsClose", efsClose);
    BindOne(library, "isEFSHandleValid", isEFSHandleValid);
    BindOne(library, "efsOpenFile", efsOpenFile);
    BindOne(library, "efsCloseFile", efsCloseFile);
    BindOne(library, "isEFSFileHandleValid", isEFSFileHandleValid);
    BindOne(library, "efsRead", efsRead);
    BindOne(library, "efsSeek", efsSeek);
    BindOne(library, "efsTell", efsTell);
    BindOne(library, "efsGetFileStat", efsGetFileStat);
    BindOne(library, "efsGetLastError", efsGetLastError);
}

std::optional<EfsAddress> SplitEfsAddress(std::string_view text) {
    if (!IsEfsAddress(text)) return std::nullopt;
    text.remove_prefix(std::string_view("efs://").size());
    // The first ':' ends the user and the last '@' the password, so a password may hold both
    // characters. After the prefix, u:p@h:80/f gives 2, 4 and 6 here and 9 for the path.
    const std::size_t password = text.find(':') + 1, host = text.rfind('@') + 1, port = text.rfind(':') + 1;
    // Each separator found, and at least one character between them; 0 stands for one that is missing.
    if (password < 2 || host < password + 2 || port < host + 2) return std::nullopt;
    const std::size_t path = text.find('/', port) + 1;
    if (path < port + 2 || path == text.size()) return std::nullopt;
    EfsAddress address;
    address.user = text.substr(0, password - 1);
    address.password = text.substr(password, host - 1 - password);
    address.host = text.substr(host, port - 1 - host);
    address.port = std::atoi(std::string(text.substr(port, path - 1 - port)).c_str());
    address.path = text.substr(path);
    return address;
}

CEFSFile::CEFSFile() : library_(qzplay::LoadDllFromModuleDir("Norvane.dll")) {
    if (library_) norvane_.Bind(library_);
    const NorvaneLibrary& n = norvane_;
    // efsGetFileStat and efsGetLastError are not asked for, so a library without them still counts
    // as ready.
    ready_ = n.efsCreate && n.efsClose && n.isEFSHandleValid && n.efsOpenFile && n.efsCloseFile &&
             n.isEFSFileHandleValid && n.efsRead && n.efsSeek && n.efsTell;
    if (!ready_) PARSER_LOG(kSource, Warn, "Load Norvane library fail\n");
}

CEFSFile::~CEFSFile() {
    // File, server, library, in this order: the closing functions live in the library.
    CloseFile();
    CloseServer();
    if (library_) qzplay::DllFree(library_);
}

bool CEFSFile::Open(const std::string& text, int mode) {
    const std::lock_guard lock(mutex_);
    const auto address = SplitEfsAddress(text);
    // Checked before anything is closed, so a refused call leaves the current file open.
    if (!ready_ || !address || mode != FileMode::Read) return false;
    CloseFile();
    CloseServer();
    address_ = text;
    EfsServer server;
    // These pointers reach into `address`, which lives until Open returns.
    server.host = address->host.c_str();
    server.port = address->port;
    server.user = address->user.c_str();
    server.password = address->password.c_str();
    server_ = norvane_.efsCreate(&server);
    if (!norvane_.isEFSHandleValid(server_)) return false;
    file_ = norvane_.efsOpenFile(server_, address->path.c_str(), 1);
    return FileValid();
}

void CEFSFile::CloseFile() {
    if (FileValid()) norvane_.efsCloseFile(file_);
    file_ = 0;
    length_ = -1;
}

void CEFSFile::CloseServer() {
    if (ready_ && norvane_.isEFSHandleValid(server_)) norvane_.efsClose(server_);
    server_ = 0;
}

bool CEFSFile::Close() {
    const std::lock_guard lock(mutex_);
    // The server stays connected until the next accepted Open or the destructor.
    CloseFile();
    return ready_;
}

bool CEFSFile::IsOpen() const {
    const std::lock_guard lock(mutex_);
    return FileValid();
}

std::int64_t CEFSFile::Read(std::span<std::uint8_t> out) {
    const std::lock_guard lock(mutex_);
    std::size_t done = 0;
    while (done < out.size() && FileValid()) {
        const std::size_t wanted = out.size() - done;
        const std::int64_t count =
            norvane_.efsRead(file_, out.data() + done, static_cast<std::int64_t>(wanted));
        if (count == -1) CloseFile();  // the connection is lost
        // Ends the loop with what is there: 600 bytes and then 0 give 600. A failure shows as a
        // short count, not as -1.
        if (count <= 0 || static_cast<std::uint64_t>(count) > wanted) break;
        done += static_cast<std::size_t>(count);
    }
    return static_cast<std::int64_t>(done);
}

std::int64_t CEFSFile::GetLength() {
    const std::lock_guard lock(mutex_);
    if (length_ >= 0 || !FileValid()) return length_;
    // The length is found by going to the end, so the position is kept and restored for the next
    // Read. A failed seek isn't remembered, and a later call tries again.
    const std::int64_t position = norvane_.efsTell(file_);
    if (norvane_.efsSeek(file_, 0, 2) != 1) return -1;
    length_ = norvane_.efsTell(file_);
    norvane_.efsSeek(file_, position, 0);
    return length_;
}

bool CEFSFile::Seek(std::int64_t offset, int origin) {
    const std::lock_guard lock(mutex_);
    return FileValid() && norvane_.efsSeek(file_, offset, origin) == 1;
}

std::string CEFSFile::GetFileName() const {
    const std::lock_guard lock(mutex_);
    return address_;
}

}  // namespace Quzon::StreamParser
