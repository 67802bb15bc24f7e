#include "desktop/base/IndexFile.h"

#include <QCryptographicHash>
#include <QString>
#include <algorithm>
#include <array>
#include <atomic>
#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <random>

#include "desktop/base/FolderPath.h"
#include "desktop/base/KWFile.h"
#include "desktop/base/KWStreamConvert.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Path.h"
#include "platform/unfinishedfile.h"

using KW_SOFT_BASE::CKWFile;
using KW_SOFT_BASE::ToUtf8;
namespace fs = std::filesystem;

namespace {

// Size, creation and last change of the record.
using Header = std::array<std::int64_t, 3>;
static_assert(sizeof(Header) == 24);

// Another one each time the program runs.
std::int64_t numberOfRun() {
    static const std::int64_t number = [] {
        std::random_device random;
        return std::int64_t{random()} << 32 | random();
    }();
    return number;
}

// Nothing when there is no such record. The path of one on a recorder disk already tells all of it.
std::optional<Header> headerOf(const std::wstring& recordPath) {
    const std::string path = ToUtf8(recordPath);
    if (Quzon::Infra::isDiskRecord(path)) return Header{0, numberOfRun(), 0};
    platform::FileStatus status;
    if (CKWFile::Stat(path.c_str(), &status) != 0) return std::nullopt;
    return Header{status.size, status.created, status.modified};
}

// The index of a record says at 8 whether it is whole. One that was broken off, or lacks what a failing disk
// didn't give, has another value there: a sound copy of the record has the same path and more to show.
constexpr std::size_t kStateAt = 8, kStateEnd = 16;
bool isWhole(const std::uint8_t* index) { return Quzon::Infra::getLe<std::uint64_t>(index + kStateAt) == 1; }

std::atomic<bool> isOver = false;
std::atomic<int> diskSearches = 0;

bool hasRoom(const std::wstring& folder, std::uint64_t bytes) {
    constexpr std::uint64_t kEnough = 100 << 20, kShare = 10;
    std::uint64_t free = 0;
    const auto look = [&] { return CKWFile::GetDiskFreeSpace(ToUtf8(folder).c_str(), &free) != 0; };
    if (look() && free < kEnough) PurgeOldIndexFiles();
    return look() && bytes < free / kShare;
}

// In pieces that reach the disk one after the other: others who write there wait for no more than one, nor
// does who ends the program.
bool writeAll(platform::File& file, const std::uint8_t* data, std::size_t length) {
    constexpr std::size_t kPiece = 4 << 20;
    for (std::size_t piece = 0; length > 0; data += piece, length -= piece) {
        piece = std::min(length, kPiece);
        if (isOver || file.write(data, piece) != piece || !file.sync()) return false;
    }
    return true;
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
    if (bytes.size() > kLongest)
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
    std::array<std::uint8_t, kStateEnd> start;
    if (file.read(start.data(), start.size()) != start.size() || !isWhole(start.data())) return false;
    if (!data) return true;
    data->resize(static_cast<std::size_t>(std::max<std::int64_t>(file.size() - sizeof header, 0)));
    return file.seek(sizeof header) && file.read(data->data(), data->size()) == data->size();
}

void SaveIndexFile(const void* data, std::size_t length, const std::wstring& recordPath) {
    const auto* const index = static_cast<const std::uint8_t*>(data);
    if (!index || length < kStateEnd || !isWhole(index)) return;
    const int search = diskSearches;
    const auto header = headerOf(recordPath);
    const std::wstring folder = GetIndexFolder();
    MakePathDirectories(folder);
    platform::UnfinishedFile file;
    if (header && hasRoom(folder, length) && file.create(ToUtf8(BuildIndexFilePath(recordPath))) &&
        file.content().write(header->data(), sizeof *header) == sizeof *header &&
        writeAll(file.content(), index, length) && search == diskSearches)
        file.finish(platform::UnfinishedFile::Wait::no);
}

void StopSavingIndexFiles() { isOver = true; }

void PurgeOldIndexFiles() {
    constexpr std::int64_t kWeek = 7 * 24 * 60 * 60;
    removeIf([](const fs::path& file) {
        platform::FileStatus status;
        return CKWFile::Stat(file.c_str(), &status) == 0 && std::time(nullptr) - status.accessed > kWeek;
    });
}

void RemoveDiskIndexFiles() {
    ++diskSearches;  // what is being written belongs to the disk before
    removeIf([](const fs::path& file) {
        std::string record = file.filename();
        std::ranges::replace(record, '_', '/');
        return Quzon::Infra::isDiskRecord(record);
    });
}

void RemoveIndexFolder() { CKWFile::RemoveDirectoryTree(ToUtf8(GetIndexFolder()).c_str()); }
