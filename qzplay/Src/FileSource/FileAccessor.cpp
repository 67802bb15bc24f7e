#include "qzplay/Src/FileSource/FileAccessor.h"

#include <string_view>

#include "infra/Utils/BadPlace.h"
#include "infra/Utils/Path.h"
#include "qzplay/Src/FileSource/FileEFS.h"
#include "qzplay/Src/FileSource/FileLocal.h"
#include "qzplay/Src/FileSource/FileQZ.h"

namespace qzplay {

int FileKindOf(const char* path) {
    const std::string_view text(path);
    if (text.find("efs://") != std::string_view::npos) return FileKind::Storage;
    return Quzon::Infra::isDiskRecord(text) ? FileKind::DiskRecord : FileKind::Local;
}

int CFileAccessor::Open(const char* path, int mode, IFileIndexListener* listener) {
    if (file_ || !path) return 0;
    kind_ = FileKindOf(path);
    path_ = path;
    if (kind_ == FileKind::Storage)
        file_ = std::make_unique<CFileEFS>();
    else if (kind_ == FileKind::DiskRecord)
        file_ = std::make_unique<CFileQZ>();
    else
        file_ = std::make_unique<CFileLocal>();
    const int result = file_->OpenEx(path, mode, listener);
    opened_ = result != 0;
    return result;
}

void CFileAccessor::Close() {
    if (file_) file_->Close();
    file_.reset();
    opened_ = false;
    kind_ = FileKind::None;
    path_.clear();
}

std::int64_t CFileAccessor::FindReadable(std::int64_t bad, std::int64_t end,
                                         const std::function<bool()>& goesOn) {
    constexpr std::int64_t kPage = 4096;
    return Quzon::Infra::findReadable(bad / kPage * kPage, end, [&](std::int64_t at) {
        std::uint8_t byte = 0;
        return !goesOn() || (Seek(at, 0) != 0 && Read(&byte, 1) == 1);
    });
}

}  // namespace qzplay
