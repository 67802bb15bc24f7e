#include "streamparser/Src/FileAnalzyer/MultiplexFile.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::int64_t kMostApart = 1500;  // ms
constexpr std::size_t kMostWaiting = 512;

std::int64_t Passed(const SP_FRAME_INFO& from, const SP_FRAME_INFO& to) {
    return static_cast<std::int32_t>(to.timeStamp - from.timeStamp);
}

bool IsSound(const SP_FRAME_INFO& frame) { return frame.type == FrameType::Audio; }

}  // namespace

int CMultiplexFile::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    const int result = CFileParseBase::FindFrames(file, start, end);
    while (!waiting_.empty()) PassOn();
    return result;
}

int CMultiplexFile::AddFrame(SP_FRAME_INFO& frame) {
    // Times further apart are no longer of one stream, and tell no order.
    while (!waiting_.empty() && (waiting_.size() >= kMostWaiting || ownBytes_ > kLargestFrame ||
                                 std::abs(Passed(waiting_.front().info, frame)) > kMostApart))
        PassOn();
    // Pictures keep their order, which isn't that of their times. At the same time sound comes last.
    const auto isBefore = [&](const Waiting& other) {
        return IsSound(other.info) == IsSound(frame) ||
               Passed(other.info, frame) + slack_ >= (IsSound(other.info) ? 1 : 0);
    };
    Waiting added{frame, {}};
    if (needsBytes_)
        added.own = OwnBytes(added.info);
    else
        added.info.payload = nullptr;
    ownBytes_ += added.own.size();
    waiting_.insert(std::find_if(waiting_.rbegin(), waiting_.rend(), isBefore).base(), std::move(added));
    // The index begins with the first picture.
    if (!hasPictures_ && !IsSound(frame)) {
        hasPictures_ = true;
        while (IsSound(waiting_.front().info)) PassOn();
        PassOn();
    }
    return ParserResult::Ok;
}

void CMultiplexFile::PassOn() {
    if (CFileParseBase::AddFrame(waiting_.front().info) < 0) needsBytes_ = false;
    ownBytes_ -= waiting_.front().own.size();
    waiting_.pop_front();
}

}  // namespace Quzon::StreamParser
