#include "desktop/base/IndexFile.h"

#include <QCryptographicHash>
#include <QSaveFile>
#include <algorithm>
#include <array>
#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>

#include "desktop/base/FolderPath.h"
#include "desktop/base/KWFile.h"
#include "desktop/base/KWStreamConvert.h"
#include "infra/Utils/Path.h"

using KW_SOFT_BASE::CKWFile;
using KW_SOFT_BASE::ToUtf8;
namespace fs = std::filesystem;

namespace {

// Size, creation and last change of the record.
using Header = std::array<std::int64_t, 3>;
static_assert(sizeof(Header) == 24);

// Nothing when there is no such record. The path of one on a recorder disk already tells all of it.
std::optional<Header> headerOf(const std::wstring& recordPath) {
    const std::string path = ToUtf8(recordPath);
    if (Quzon::Infra::isDiskRecord(path)) return Header{};
    platform::FileStatus status;
    if (CKWFile::Stat(path.c_str(), &status) != 0) return std::nullopt;
    return Header{status.size, status.created, status.modified};
}

void makeRoom(const std::wstring& folder) {
    constexpr std::uint64_t kEnough = 100 << 20;
    std::uint64_t free = 0;
    CKWFile::GetDiskFreeSpace(ToUtf8(folder).c_str(), &free);
    if (free < kEnough) PurgeOldIndexFiles();
}

void removeIf(const std::function<bool(const fs::path&)>& isUseless) {
    std::error_code error;
    fs::directory_iterator entry(ToUtf8(GetIndexFolder()), error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error))
        if (isUseless(entry->path())) CKWFile::DeleteFile(entry->path().c_str());
}

}  // namespace

std::wstring GetIndexFolder() { return GetProgramFolder() + L"Index/"; }

std::wstring BuildIndexFilePath(const std::wstring& recordPath) {
    constexpr int kLongest =
        200;  // a name has 255 bytes, and a few more are needed while the file is written
    const QByteArray bytes = QByteArray::fromStdString(ToUtf8(recordPath));
    std::wstring name = recordPath;
    std::ranges::replace(name, L'/', L'_');
    const bool isText =
        QString::fromUtf8(bytes).toUtf8() == bytes;  // Qt writes the file, and knows no others
    if (bytes.size() > kLongest || !isText)
        name = QString(QCryptographicHash::hash(bytes, QCryptographicHash::Sha1).toHex()).toStdWString();
    return GetIndexFolder() + name + L".qzi";
}

bool LoadIndexFile(const std::wstring& recordPath, std::vector<std::uint8_t>* data) {
    const auto wanted = headerOf(recordPath);
    platform::File file;
    Header header;
    if (!wanted || !file.open(ToUtf8(BuildIndexFilePath(recordPath)), platform::Access::read,
                              platform::Disposition::openExisting))
        return false;
    if (file.read(&header, sizeof header) != sizeof header || header != *wanted) return false;
    if (!data) return true;
    data->resize(static_cast<std::size_t>(std::max<std::int64_t>(file.size() - sizeof header, 0)));
    return file.read(data->data(), data->size()) == data->size();
}

void SaveIndexFile(const void* data, std::size_t length, const std::wstring& recordPath) {
    const auto header = headerOf(recordPath);
    if (!data || length == 0 || !header) return;
    const std::wstring folder = GetIndexFolder();
    MakePathDirectories(folder);
    makeRoom(folder);
    // The name appears with commit() alone: nobody ever reads half an index.
    QSaveFile file(QString::fromStdWString(BuildIndexFilePath(recordPath)));
    if (!file.open(QIODevice::WriteOnly)) return;
    file.write(reinterpret_cast<const char*>(header->data()), sizeof *header);
    file.write(static_cast<const char*>(data), static_cast<qint64>(length));
    file.commit();  // fails when one of them did
}

void PurgeOldIndexFiles() {
    constexpr std::int64_t kWeek = 7 * 24 * 60 * 60;
    removeIf([](const fs::path& file) {
        platform::FileStatus status;
        return CKWFile::Stat(file.c_str(), &status) == 0 && std::time(nullptr) - status.accessed > kWeek;
    });
}

void RemoveDiskIndexFiles() {
    removeIf([](const fs::path& file) {
        std::string record = file.filename();
        std::ranges::replace(record, '_', '/');
        return Quzon::Infra::isDiskRecord(record);
    });
}

void RemoveIndexFolder() { CKWFile::RemoveDirectoryTree(ToUtf8(GetIndexFolder()).c_str()); }
