#include "infra/Infra3/FileSystem.h"

#include <map>
#include <mutex>
#include <utility>

#include "platform/file.h"

namespace Quzon::Infra {
namespace {

class LocalFile : public IFile {
public:
    bool open(const std::string& path, int mode) {
        constexpr platform::Access kAccess[] = {platform::Access::read, platform::Access::write,
                                                platform::Access::readWrite};
        const int access = mode & 0xF;
        if (access > OpenMode::ReadWrite) return false;
        const bool create = (mode & OpenMode::Create) != 0 && access != OpenMode::Read;
        return file_.open(path, kAccess[access],
                          create ? platform::Disposition::createAlways : platform::Disposition::openExisting);
    }
    std::int64_t length() override { return file_.size(); }
    std::size_t readAt(std::int64_t position, std::span<std::uint8_t> out) override {
        return file_.seek(position) ? file_.read(out.data(), out.size()) : 0;
    }
    std::size_t writeAt(std::int64_t position, std::span<const std::uint8_t> data) override {
        return file_.seek(position) ? file_.write(data.data(), data.size()) : 0;
    }

private:
    platform::File file_;
};

struct Hooks {
    std::mutex mutex;
    std::multimap<std::string, IFileSystem*> systems;
};

// Never destroyed: files may still be open while the process ends.
Hooks& hooks() {
    static Hooks& all = *new Hooks;
    return all;
}

IFileSystem* hookedTo(const std::string& path) {
    std::lock_guard lock(hooks().mutex);
    const auto hook = hooks().systems.find(path);
    return hook == hooks().systems.end() ? nullptr : hook->second;
}

std::unique_ptr<IFile> openFile(const std::string& path, int mode) {
    if (IFileSystem* system = hookedTo(path)) return system->open(path, mode);
    auto file = std::make_unique<LocalFile>();
    if (!file->open(path, mode)) return nullptr;
    return file;
}

}  // namespace

FileHook hookFileSystem(std::string path, IFileSystem& system) {
    std::lock_guard lock(hooks().mutex);
    return FileHook(&hooks().systems.emplace(std::move(path), &system)->first);
}

void Unhook::operator()(const std::string* path) const {
    std::lock_guard lock(hooks().mutex);
    auto [hook, end] = hooks().systems.equal_range(*path);
    while (hook != end && &hook->first != path) ++hook;
    if (hook != end) hooks().systems.erase(hook);
}

bool CLfsFile::open(const std::string& path, int mode) {
    close();
    file_ = openFile(path, mode);
    return isOpen();
}

bool CLfsFile::close() {
    position_ = 0;
    return std::exchange(file_, nullptr) != nullptr;
}

std::size_t CLfsFile::read(std::span<std::uint8_t> out) {
    const std::size_t count = file_ ? file_->readAt(position_, out) : 0;
    position_ += static_cast<std::int64_t>(count);
    return count;
}

std::size_t CLfsFile::write(std::span<const std::uint8_t> data) {
    const std::size_t count = file_ ? file_->writeAt(position_, data) : 0;
    position_ += static_cast<std::int64_t>(count);
    return count;
}

bool CLfsFile::seek(std::int64_t offset, int origin) {
    if (!file_ || origin < 0 || origin > 2) return false;
    const std::int64_t start = origin == 0 ? 0 : origin == 1 ? position_ : length();
    std::int64_t target = 0;
    if (__builtin_add_overflow(start, offset, &target) || target < 0) return false;
    position_ = target;
    return true;
}

std::int64_t CLfsFile::length() const { return file_ ? file_->length() : 0; }

std::optional<std::vector<FolderEntry>> listFolder(const std::filesystem::path& folder) {
    std::vector<FolderEntry> found;
    std::error_code error;
    std::filesystem::directory_iterator entry(folder, error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        std::error_code gone;  // by now: somebody else's file was removed
        const auto modified = entry->last_write_time(gone);
        if (!gone) found.push_back({entry->path(), modified});
    }
    if (error) return std::nullopt;
    return found;
}

}  // namespace Quzon::Infra
