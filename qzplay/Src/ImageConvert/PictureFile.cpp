#include "qzplay/Src/ImageConvert/PictureFile.h"

#include <cerrno>
#include <cstdio>
#include <string>

#include "infra/Infra3/PrintLog.h"
#include "platform/file.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

// Beside `path`, under a name that nobody has: others may be writing to the same place. Empty on failure.
std::string createBeside(const std::string& path, platform::File& file) {
    for (int number = 1;; ++number) {
        std::string name = path + ".part" + std::to_string(number);
        if (file.open(name, platform::Access::write, platform::Disposition::createNew)) return name;
        if (file.error() != EEXIST) return {};
    }
}

}  // namespace

int SaveDataToFile(const char* path, std::span<const std::uint8_t> data) {
    platform::File file;
    const std::string unfinished = createBeside(path, file);
    if (unfinished.empty()) {
        QZ_LOG(kLog, LogLevel::Error, "Create file failed.\n");
        return failWith(VEXO_ERROR_WRITE);
    }
    const bool isWhole = file.write(data.data(), data.size()) == data.size() && file.sync();
    if (file.close() && isWhole && std::rename(unfinished.c_str(), path) == 0) return 1;
    std::remove(unfinished.c_str());
    QZ_LOG(kLog, LogLevel::Error, "Write file failed.\n");
    return failWith(VEXO_ERROR_WRITE);
}

}  // namespace qzplay
