/*
 * Buffers a stream in a queue of unnamed files, which begin at key frames, and turns that queue
 * into the front of a recording. Write takes the frames: until Begin they go through Store into
 * the newest part, afterwards straight to the output. Begin copies the parts while it holds the
 * mutex, so frames that arrive meanwhile wait and land behind them. End closes the output and
 * drops what is left.
 */
#include "qzplay/Src/MediaTool/PreRecord.h"

#include <algorithm>
#include <filesystem>
#include <utility>
#include <vector>

#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/MediaTool/LeadIn.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

constexpr int kMostSeconds = 120;
constexpr std::int64_t kPart = 2'000;  // ms: shorter groups share a file
constexpr int kLongestStep = 10'000;   // ms between pictures: stamps further apart don't belong together
constexpr int kReordered = 1'000;      // ms that a picture can stand behind one that is shown later
constexpr std::size_t kPiece = 1 << 20;

}  // namespace

int CPreRecord::Keep(int seconds, const std::string& folder) {
    if (seconds <= 0 || folder.empty()) return failWith(VEXO_ERROR_ARGUMENT);
    const std::lock_guard lock(mutex_);
    if (isRecording_) return failWith(VEXO_ERROR_STATE);
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    // Opening a file and dropping it at once tells whether the folder can be written to, which
    // covers a failed create_directories as well. What an earlier Keep gathered is cleared only
    // after that.
    if (!platform::File().openUnnamed(folder)) return failWith(VEXO_ERROR_WRITE);
    Clear();
    folder_ = folder;
    wanted_ = std::min(seconds, kMostSeconds) * std::int64_t{1'000};
    isActive_ = true;
    return 1;
}

void CPreRecord::Clear() {
    isActive_ = false;
    parts_.clear();
    hasKey_ = false;
    isWhole_ = true;
}

int CPreRecord::Begin(const std::string& path) {
    const std::lock_guard lock(mutex_);
    if (isRecording_) return failWith(VEXO_ERROR_STATE);
    if (!output_.Open(path)) return failWith(VEXO_ERROR_WRITE);
    isRecording_ = isActive_ = true;
    for (bool isFirst = true; !parts_.empty(); parts_.pop_front()) {
        Part& part = parts_.front();
        // The parts continue one another, so only the first needs its lead-in; the others are read
        // from behind theirs. Copy stands in front of && so that one damaged part doesn't keep the
        // later ones out.
        isWhole_ = Copy(part, std::exchange(isFirst, false) ? 0 : part.leadIn) && isWhole_;
    }
    return 1;
}

bool CPreRecord::Copy(Part& part, std::int64_t from) {
    std::vector<std::uint8_t> piece(std::min<std::size_t>(kPiece, static_cast<std::size_t>(part.size)));
    part.file.seek(from);
    for (std::int64_t left = part.size - from; left > 0;) {
        const std::size_t length = std::min<std::size_t>(piece.size(), static_cast<std::size_t>(left));
        if (part.file.read(piece.data(), length) != length || !Put({piece.data(), length})) return false;
        left -= static_cast<std::int64_t>(length);
    }
    return part.isWhole;
}

bool CPreRecord::Put(std::span<const std::uint8_t> bytes) { return output_.Write(bytes) == bytes.size(); }

int CPreRecord::End() {
    const std::lock_guard lock(mutex_);
    if (!isActive_) return failWith(VEXO_ERROR_FAILED);
    const bool wasRecording = std::exchange(isRecording_, false);
    // Close stands first, so the file is closed even when a part couldn't be copied. Clear has to
    // wait until here is done, since it resets isWhole_.
    const bool isWhole = !wasRecording || (output_.Close() && isWhole_);
    const bool isEmpty = wasRecording && output_.Size() == 0;
    Clear();
    if (!isWhole) return failWith(VEXO_ERROR_WRITE);
    return isEmpty ? failWith(VEXO_ERROR_NO_FRAME) : 1;
}

void CPreRecord::Write(const SP_FRAME_INFO& frame) {
    if (!frame.frame || frame.frameLength <= 0) return;
    const std::lock_guard lock(mutex_);
    const bool isFirstKey = !hasKey_ && isKeyFrame(frame);
    hasKey_ = hasKey_ || isFirstKey;
    if (!isActive_ || !hasKey_) return;
    if (!isRecording_) return Store(frame);
    if (isFirstKey) Put(LeadInOf(frame));
    Put({frame.frame, static_cast<std::size_t>(frame.frameLength)});
}

// The oldest part goes once the one behind it covers the wanted time alone: with 10,000 ms wanted
// and parts begun at 0, 2,000 and 4,000, the first goes when now_ reaches 12,000. The newest part
// stays in any case.
void CPreRecord::Store(const SP_FRAME_INFO& frame) {
    if (frame.type == FrameType::Video) Advance(frame);
    if (parts_.empty() || (isKeyFrame(frame) && now_ - parts_.back().begin >= kPart)) {
        Part& next = parts_.emplace_back();
        next.begin = now_;
        const auto leadIn = LeadInOf(frame);
        next.leadIn = next.size = std::ssize(leadIn);
        next.isWhole =
            next.file.openUnnamed(folder_) && next.file.write(leadIn.data(), leadIn.size()) == leadIn.size();
    }
    Part& part = parts_.back();
    const auto length = static_cast<std::size_t>(frame.frameLength);
    part.isWhole = part.isWhole && part.file.write(frame.frame, length) == length;
    if (part.isWhole) part.size += frame.frameLength;
    while (parts_.size() > 1 && now_ - parts_[1].begin >= wanted_) parts_.pop_front();
}

// Sums up steps between stamps, so that now_ never runs backwards. At 25 pictures a second a jump
// of 60,000 ms counts as 40. A picture 300 ms behind the last one is taken as reordered and
// changes nothing.
void CPreRecord::Advance(const SP_FRAME_INFO& picture) {
    const int step = StampDifference(picture.timeStamp, stamp_);
    if (step < 0 && step > -kReordered) return;
    stamp_ = picture.timeStamp;
    now_ += step > 0 && step <= kLongestStep ? step : static_cast<int>(1000 / frameRateOf(picture));
}

}  // namespace qzplay
