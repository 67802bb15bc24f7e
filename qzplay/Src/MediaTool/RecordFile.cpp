#include "qzplay/Src/MediaTool/RecordFile.h"

#include <algorithm>
#include <cstring>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\MediaTool"};
}

bool CRecordFile::Open(const std::string& path) {
    isWhole_ = file_.open(path, platform::Access::readWrite, platform::Disposition::createAlways);
    if (!isWhole_)
        QZ_LOG(kLog, LogLevel::Error, "create %s failed: %s\n", path.c_str(), std::strerror(file_.error()));
    path_ = path;
    size_ = 0;
    return isWhole_;
}

bool CRecordFile::Close() {
    if (!file_.close()) isWhole_ = false;
    return isWhole_;
}

std::size_t CRecordFile::Write(std::span<const std::uint8_t> data, std::int64_t distance,
                               platform::From from) {
    if (!isWhole_) return 0;
    std::size_t written = 0;
    if (file_.seek(distance, from)) {
        const std::int64_t position = file_.position();
        written = file_.write(data.data(), data.size());
        size_ = std::max(size_, file_.position());
        if (written > 0 && listener_)
            listener_->OnDataWritten(data.data(), static_cast<int>(written), position);
    }
    isWhole_ = written == data.size();
    if (!isWhole_)
        QZ_LOG(kLog, LogLevel::Error, "write to %s failed: %s\n", path_.c_str(),
               std::strerror(file_.error()));
    return written;
}

}  // namespace qzplay
