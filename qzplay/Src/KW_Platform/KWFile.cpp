/*
 * Opens, reads, writes and measures files for callers that pass numbers, by turning these into the
 * enumerations of platform::File, and makes and examines paths. Read, Write, Seek and
 * GetFileLength work on the file that KWCreateFile opened and share its position. A failed open is
 * logged here; after other calls the caller asks for the error itself.
 */
#include "qzplay/Src/KW_Platform/KWFile.h"

#include <algorithm>
#include <string>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\KW_Platform\\KWFile"};

}  // namespace

int CKWFile::KWCreateFile(const char* path, unsigned int access, unsigned int /*shareMode*/,
                          unsigned int disposition, unsigned int /*flagsAndAttributes*/) {
    if (file_.open(path ? path : "", platform::Access{access}, platform::Disposition{disposition})) return 1;
    QZ_LOG(kLog, Quzon::Infra::LogLevel::Error, "CreateFile Failed. errCode:%d\n", file_.error());
    return 0;
}

int CKWFile::Close() {
    if (!file_.isOpen()) return -1;
    return file_.close();
}

int CKWFile::Write(const void* buffer, int bytes) {
    // A negative count would become a huge std::size_t, so it ends here as 0.
    return bytes > 0 ? static_cast<int>(file_.write(buffer, static_cast<std::size_t>(bytes))) : 0;
}

int CKWFile::Read(void* buffer, int bytes) {
    return bytes > 0 ? static_cast<int>(file_.read(buffer, static_cast<std::size_t>(bytes))) : 0;
}

int CKWFile::Seek(std::int64_t distance, unsigned int method) {
    file_.seek(distance, platform::From{method});
    return 1;
}

int CKWFile::GetFileLength(std::uint32_t* high, std::uint32_t* low) {
    const bool known = file_.seek(0, platform::From::end);
    // The length is the position at the end: 2^32 + 11 gives 1 in high and 11 in low. Both are 0
    // when it isn't known.
    const auto length = known ? static_cast<std::uint64_t>(file_.position()) : 0;
    *high = static_cast<std::uint32_t>(length >> 32);
    *low = static_cast<std::uint32_t>(length);
    return known;
}

int KWCreateDirectory(const char* path) { return path && platform::createFolder(path); }

int KWStat(const char* path, platform::FileStatus* status) {
    return path && status && platform::readStatus(path, *status) ? 0 : -1;
}

int KWAccess(const char* path, int mode) { return path && platform::isAccessible(path, mode); }

int CreateMultiDirectory(const char* path) {
    if (!path) return 0;
    std::string folders = path;
    // Tested before the slash, as a share has none in front and would count as relative.
    if (folders.starts_with("\\\\")) return 1;  // a share, whose folders are its server's
    if (!folders.starts_with('/')) return 0;
    std::replace(folders.begin(), folders.end(), '\\', '/');
    // Starts behind the root, so "/a/b/file" tries "/a" and then "/a/b", parents first.
    for (auto end = folders.find('/', 1); end != folders.npos; end = folders.find('/', end + 1)) {
        const std::string folder = folders.substr(0, end);
        if (!platform::isAccessible(folder, 0)) platform::createFolder(folder);
    }
    return 1;
}

}  // namespace qzplay
