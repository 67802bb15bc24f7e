/*
 * Writes bytes to a path in one of two ways. What exists but isn't a regular file, such as a
 * device or a pipe, is written into directly, since it can't be replaced by a new file. Otherwise
 * an UnfinishedFile is filled and takes its place only when complete.
 */
#include "qzplay/Src/ImageConvert/PictureFile.h"

#include <filesystem>

#include "infra/Infra3/PrintLog.h"
#include "platform/file.h"
#include "platform/unfinishedfile.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

// Where a link leads, also to a file that isn't there yet.
std::filesystem::path placeOf(std::filesystem::path path) {
    constexpr int kMostLinks = 40;  // as many as the system follows
    std::error_code error;
    // A relative target counts from the link's own folder, while an absolute one replaces the
    // path. The limit ends links that lead in a circle.
    for (int i = 0; i < kMostLinks && std::filesystem::is_symlink(path, error); ++i)
        path = path.parent_path() / std::filesystem::read_symlink(path, error);
    return path;
}

}  // namespace

int SaveDataToFile(const char* path, std::span<const std::uint8_t> data) {
    std::error_code error;
    // Follows links, so a link to a device counts as the device.
    const auto status = std::filesystem::status(path, error);
    if (std::filesystem::exists(status) && !std::filesystem::is_regular_file(status)) {
        if (platform::writeInto(path, data.data(), data.size())) return 1;
        QZ_LOG(kLog, LogLevel::Error, "Write file failed.\n");
        return failWith(VEXO_ERROR_WRITE);
    }
    platform::UnfinishedFile file;
    // Made where the link leads, so the link itself stays.
    const bool isThere = file.create(placeOf(path));
    // A short write stops before `finish`, which leaves the earlier file in place.
    if (isThere && file.content().write(data.data(), data.size()) == data.size() &&
        file.finish(platform::UnfinishedFile::Wait::forDisk))
        return 1;
    QZ_LOG(kLog, LogLevel::Error, "%s file failed.\n", isThere ? "Write" : "Create");
    return failWith(VEXO_ERROR_WRITE);
}

}  // namespace qzplay
