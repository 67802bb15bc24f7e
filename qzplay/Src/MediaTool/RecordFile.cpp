/*
 * Writes a growing file either directly or, for a copy, through a buffer that holds its end. Write
 * works out the position: appends to a copy go to Gather, anything else calls Flush and then Put,
 * so that buffered bytes reach the file before a write elsewhere. size_ counts the buffered bytes
 * too. The first failed write clears isWhole_, and from then on Write returns 0 until the file is
 * opened again.
 */
#include "qzplay/Src/MediaTool/RecordFile.h"

#include <algorithm>
#include <cstring>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\MediaTool"};
constexpr std::int64_t kPiece = 256 * 1024;  // all end at multiples of it, where pages end, too
}  // namespace

bool CRecordFile::Open(const std::string& path, bool isCopy) {
    isWhole_ = file_.open(path, platform::Access::readWrite, platform::Disposition::createAlways);
    if (!isWhole_)
        QZ_LOG(kLog, LogLevel::Error, "create %s failed: %s\n", path.c_str(), std::strerror(file_.error()));
    path_ = path;
    size_ = position_ = 0;
    isCopy_ = isCopy;
    gathered_.clear();
    return isWhole_;
}

bool CRecordFile::Close() {
    Flush();
    if (!file_.close()) isWhole_ = false;
    return isWhole_;
}

std::size_t CRecordFile::Write(std::span<const std::uint8_t> data, std::int64_t distance,
                               platform::From from) {
    if (!isWhole_) return 0;
    const std::int64_t position = from == platform::From::begin     ? distance
                                  : from == platform::From::current ? position_ + distance
                                                                    : size_ - distance;
    std::size_t written = 0;
    if (isCopy_ && position == size_)
        written = Gather(data) ? data.size() : 0;
    else if (Flush())
        written = Put(data, position);
    position_ = position + static_cast<std::int64_t>(written);
    // The listener hears of bytes when they are taken, which in a copy can be before they are in
    // the file.
    if (written > 0 && listener_) listener_->OnDataWritten(data.data(), static_cast<int>(written), position);
    return written;
}

std::size_t CRecordFile::Put(std::span<const std::uint8_t> data, std::int64_t position) {
    const std::size_t written = file_.seek(position) ? file_.write(data.data(), data.size()) : 0;
    if (written > 0) size_ = std::max(size_, file_.position());
    isWhole_ = written == data.size();
    if (!isWhole_)
        QZ_LOG(kLog, LogLevel::Error, "write to %s failed: %s\n", path_.c_str(),
               std::strerror(file_.error()));
    return written;
}

bool CRecordFile::Gather(std::span<const std::uint8_t> data) {
    while (!data.empty()) {
        // With size_ at 262,000, 500 new bytes are split: 144 fill the piece up to 262,144 and
        // flush it, the other 356 start the next one.
        const auto part =
            data.first(std::min(data.size(), static_cast<std::size_t>(kPiece - size_ % kPiece)));
        gathered_.insert(gathered_.end(), part.begin(), part.end());
        size_ += static_cast<std::int64_t>(part.size());
        data = data.subspan(part.size());
        if (size_ % kPiece == 0 && !Flush()) return false;
    }
    return true;
}

bool CRecordFile::Flush() {
    if (gathered_.empty()) return isWhole_;
    // The buffered bytes belong where the written part of the file ends. Put raises size_ again by
    // what it could write, so after a failure Size doesn't count the bytes that were lost.
    size_ -= static_cast<std::int64_t>(gathered_.size());
    Put(gathered_, size_);
    gathered_.clear();
    return isWhole_;
}

}  // namespace qzplay
