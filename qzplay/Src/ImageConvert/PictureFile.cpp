#include "qzplay/Src/ImageConvert/PictureFile.h"

#include "infra/Infra3/PrintLog.h"
#include "platform/unfinishedfile.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

}  // namespace

int SaveDataToFile(const char* path, std::span<const std::uint8_t> data) {
    platform::UnfinishedFile file;
    const bool isThere = file.create(path);
    if (isThere && file.content().write(data.data(), data.size()) == data.size() &&
        file.finish(platform::UnfinishedFile::Wait::forDisk))
        return 1;
    QZ_LOG(kLog, LogLevel::Error, "%s file failed.\n", isThere ? "Write" : "Create");
    return failWith(VEXO_ERROR_WRITE);
}

}  // namespace qzplay
