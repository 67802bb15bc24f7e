#include "qzplay/Src/MediaTool/PreRecord.h"

#include <algorithm>
#include <filesystem>
#include <utility>
#include <vector>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

constexpr int kMostGroups = 60;
constexpr std::size_t kPiece = 1 << 20;

}  // namespace

int CPreRecord::Keep(int seconds, const std::string& folder) {
    if (seconds <= 0 || folder.empty()) return failWith(VEXO_ERROR_ARGUMENT);
    const std::lock_guard lock(mutex_);
    if (isRecording_) return failWith(VEXO_ERROR_STATE);
    Clear();
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    const int count = std::min(seconds / 2 + seconds % 2, kMostGroups);
    for (int i = 0; i < count; ++i) {
        Group& group = groups_.emplace_back();
        const std::string name = std::to_string(port_) + "_" + std::to_string(i) + ".zav";
        group.path = (std::filesystem::path(folder) / name).string();
        if (group.file.open(group.path, platform::Access::readWrite, platform::Disposition::createAlways))
            continue;
        groups_.pop_back();
        Clear();
        return failWith(VEXO_ERROR_WRITE);
    }
    isActive_ = true;
    return 1;
}

void CPreRecord::Clear() {
    isActive_ = false;
    std::error_code missing;
    for (const Group& group : groups_) std::filesystem::remove(group.path, missing);
    groups_.clear();
    newest_ = -1;
    hasKey_ = false;
    isWhole_ = true;
}

int CPreRecord::Begin(const std::string& path) {
    const std::lock_guard lock(mutex_);
    if (isRecording_) return failWith(VEXO_ERROR_STATE);
    if (!output_.Open(path)) return failWith(VEXO_ERROR_WRITE);
    isRecording_ = isActive_ = true;
    const int count = static_cast<int>(groups_.size());
    for (int i = 1; i <= count; ++i) WriteGroup(groups_[static_cast<std::size_t>((newest_ + i) % count)]);
    return 1;
}

void CPreRecord::WriteGroup(Group& group) {
    isWhole_ = isWhole_ && group.isWhole;
    std::vector<std::uint8_t> piece(std::min<std::size_t>(kPiece, static_cast<std::size_t>(group.size)));
    group.file.seek(0);
    for (std::int64_t left = group.size; left > 0;) {
        const std::size_t length = std::min<std::size_t>(piece.size(), static_cast<std::size_t>(left));
        if (group.file.read(piece.data(), length) != length ||
            output_.Write({piece.data(), length}) != length) {
            isWhole_ = false;
            return;
        }
        left -= static_cast<std::int64_t>(length);
    }
}

int CPreRecord::End() {
    const std::lock_guard lock(mutex_);
    if (!isActive_) return failWith(VEXO_ERROR_FAILED);
    const bool wasRecording = std::exchange(isRecording_, false);
    const bool isWhole = !wasRecording || (output_.Close() && isWhole_);
    const bool isEmpty = wasRecording && output_.Size() == 0;
    Clear();
    if (!isWhole) return failWith(VEXO_ERROR_WRITE);
    return isEmpty ? failWith(VEXO_ERROR_NO_FRAME) : 1;
}

void CPreRecord::Write(const SP_FRAME_INFO& frame) {
    if (!frame.frame || frame.frameLength <= 0) return;
    const std::lock_guard lock(mutex_);
    hasKey_ = hasKey_ || isKeyFrame(frame);
    if (!isActive_ || !hasKey_) return;
    const auto length = static_cast<std::size_t>(frame.frameLength);
    if (isRecording_) {
        output_.Write({frame.frame, length});
        return;
    }
    if (isKeyFrame(frame)) {
        newest_ = (newest_ + 1) % static_cast<int>(groups_.size());
        Group& next = groups_[static_cast<std::size_t>(newest_)];
        next.file.seek(0);
        next.size = 0;
        next.isWhole = true;
    }
    Group& group = groups_[static_cast<std::size_t>(newest_)];
    group.isWhole = group.isWhole && group.file.write(frame.frame, length) == length;
    if (group.isWhole) group.size += frame.frameLength;
}

}  // namespace qzplay
