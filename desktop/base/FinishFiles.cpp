#include "desktop/base/FinishFiles.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <map>
#include <utility>

namespace {

// "door.avi", "door_2.avi", "door[1].avi", "door[1]_2.avi"
std::string NameOf(const std::filesystem::path& path, int next, std::size_t number) {
    std::string name = path.stem();
    if (next > 0) name += '[' + std::to_string(next) + ']';
    if (number > 1) name += '_' + std::to_string(number);
    return path.parent_path() / (name + path.extension().string());
}

std::string FolderOf(const std::string& path) { return std::filesystem::path(path).parent_path() / "."; }

bool Write(platform::File& file, std::span<const std::uint8_t> bytes) {
    return file.write(bytes.data(), bytes.size()) == bytes.size();
}

bool Copy(platform::File& from, platform::File& to) {
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(std::max<std::int64_t>(from.size(), 0)));
    return from.seek(0) && from.read(bytes.data(), bytes.size()) == bytes.size() && Write(to, bytes);
}

}  // namespace

std::string FinishFiles(std::span<const FileToFinish> files, bool mayReplace,
                        platform::UnfinishedFile::Wait wait) {
    for (int next = 0;; ++next) {
        // The first one comes last: when it is there, all are.
        std::size_t left = files.size();
        const auto finish = [&](const FileToFinish& each) {
            if (mayReplace && next == 0 && left == 1) return each.file->finish(wait);
            return each.file->finishAs(NameOf(each.path, next, left), wait);
        };
        while (left > 0 && finish(files[left - 1])) --left;
        if (left == 0) return NameOf(files.front().path, next, 1);
        if (files[left - 1].file->error() == EEXIST) continue;
        // Whatever name they have by now. What took the place of an older file stays: else both would be
        // gone.
        const bool hasReplaced = mayReplace && next == 0;
        for (const FileToFinish& each : files.subspan(hasReplaced ? 1 : 0)) each.file->takeBack();
        return {};
    }
}

// With thousands of files it shows that they have one name in their lives, not two.
void CSmallFiles::Add(const std::string& path, std::span<const std::uint8_t> bytes) {
    File& file = files_.emplace_back();
    file.path = path;
    const bool isNameless = file.nameless.openToBeNamed(FolderOf(path));
    if (!isNameless && !file.beside.create(path)) {
        file.error = file.beside.error();
        return;
    }
    platform::File& content = isNameless ? file.nameless : file.beside.content();
    if (!Write(content, bytes)) file.error = content.error();
}

// The first wait is for what is in the files, the second for their names. Where the drive has lost something
// it isn't told of which file: each is asked.
std::vector<CSmallFiles::Saved> CSmallFiles::Finish() {
    std::map<std::string, int> folders;  // what went wrong with the names there
    for (const File& file : files_)
        if (file.error == 0) folders.emplace(FolderOf(file.path), 0);
    const bool isSynced =
        std::ranges::all_of(folders, [](const auto& each) { return platform::syncDrive(each.first); });
    for (File& file : files_) {
        platform::File& content = file.nameless.isOpen() ? file.nameless : file.beside.content();
        if (file.error == 0 && !(isSynced ? content.awaitSync(0, content.size()) : content.sync()))
            file.error = content.error();
        if (file.error == 0) Name(file);
    }
    for (auto& [folder, error] : folders)
        if (!platform::syncDrive(folder) && !platform::syncFolder(folder)) error = errno;
    std::vector<Saved> saved;
    for (File& file : files_) {
        if (file.error == 0) file.error = folders.at(FolderOf(file.path));
        if (file.error != 0 && !file.name.empty()) std::remove(file.name.c_str());
        saved.push_back({file.error == 0 ? std::move(file.name) : std::string(), file.error});
    }
    files_.clear();
    return saved;
}

void CSmallFiles::Name(File& file) {
    auto wait = platform::UnfinishedFile::Wait::no;
    if (file.nameless.isOpen()) {
        for (int next = 0;; ++next) {
            file.name = NameOf(file.path, next, 1);
            if (file.nameless.giveName(file.name)) return;
            if (file.nameless.error() != EEXIST) break;
        }
        // Some drives let a file have no name, and then never give it one.
        file.name.clear();
        wait = platform::UnfinishedFile::Wait::forDisk;
        if (!file.beside.create(file.path) || !Copy(file.nameless, file.beside.content())) {
            file.error = EIO;
            return;
        }
    }
    file.name = FinishFiles(std::array{FileToFinish{&file.beside, file.path}}, false, wait);
    if (file.name.empty()) file.error = file.beside.error();
}
