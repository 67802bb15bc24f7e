#include "qzplay/Src/FileSource/FileLocal.h"

#include "platform/file.h"

namespace qzplay {

int CFileLocal::Open(const char* path, int mode) {
    using platform::Access, platform::Disposition;
    const bool reads = mode == 1;
    if (!reads && mode != 2) return 0;
    platform::FileStatus status;
    if (reads && KWStat(path, &status) == 0) stat_ = {status.created, status.modified, status.size};
    return file_.KWCreateFile(
        path, static_cast<unsigned>(reads ? Access::read : Access::write), 0,
        static_cast<unsigned>(reads ? Disposition::openExisting : Disposition::createAlways), 0);
}

int CFileLocal::GetStat(VEXO_FileStat* stat) {
    if (!stat) return 0;
    *stat = stat_;
    return 1;
}

int CFileLocal::Seek(std::int64_t offset, int whence) {
    return file_.Seek(offset, whence == 1 || whence == 2 ? static_cast<unsigned>(whence) : 0);
}

}  // namespace qzplay
