#include "desktop/base/FinishFiles.h"

#include <array>
#include <cerrno>
#include <filesystem>

namespace {

// "door.avi", "door_2.avi", "door[1].avi", "door[1]_2.avi"
std::string NameOf(const std::filesystem::path& path, int next, std::size_t number) {
    std::string name = path.stem();
    if (next > 0) name += '[' + std::to_string(next) + ']';
    if (number > 1) name += '_' + std::to_string(number);
    return path.parent_path() / (name + path.extension().string());
}

bool Write(platform::File& file, std::span<const std::uint8_t> bytes) {
    return file.write(bytes.data(), bytes.size()) == bytes.size();
}

// With thousands of files it shows that they have one name in their lives, not two.
std::string SaveNameless(const std::string& path, std::span<const std::uint8_t> bytes) {
    platform::File file;
    if (!file.openToBeNamed(std::filesystem::path(path).parent_path()) || !Write(file, bytes)) return {};
    for (int next = 0;; ++next) {
        std::string name = NameOf(path, next, 1);
        if (file.giveName(name)) return name;
        if (file.error() != EEXIST) return {};
    }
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

std::string FinishSmallFile(platform::UnfinishedFile& file, const std::string& path) {
    return FinishFiles(std::array{FileToFinish{&file, path}}, false, platform::UnfinishedFile::Wait::no);
}

std::string SaveSmallFile(const std::string& path, std::span<const std::uint8_t> bytes) {
    if (std::string name = SaveNameless(path, bytes); !name.empty()) return name;
    platform::UnfinishedFile file;
    return file.create(path) && Write(file.content(), bytes) ? FinishSmallFile(file, path) : std::string();
}
