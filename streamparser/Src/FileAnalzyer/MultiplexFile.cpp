#include "streamparser/Src/FileAnalzyer/MultiplexFile.h"

#include <algorithm>
#include <cstdlib>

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

int CMultiplexFile::OnFrame(SP_FRAME_INFO& frame) {
    // Times further apart are no longer of one stream, and tell no order.
    while (!waiting_.empty() &&
           (waiting_.size() >= kMostWaiting || std::abs(Passed(waiting_.front(), frame)) > kMostApart))
        PassOn();
    // Pictures keep their order, which isn't that of their times.
    const auto isBefore = [&frame](const SP_FRAME_INFO& other) {
        return IsSound(other) == IsSound(frame) || Passed(other, frame) >= (IsSound(other) ? 1 : 0);
    };
    auto place = std::find_if(waiting_.rbegin(), waiting_.rend(), isBefore).base();
    // A file begins with a picture.
    if (!hasBegun_ && IsSound(frame) && place == waiting_.begin() && !waiting_.empty()) ++place;
    waiting_.insert(place, frame);
    return ParserResult::Ok;
}

void CMultiplexFile::PassOn() {
    CFileParseBase::OnFrame(waiting_.front());
    waiting_.pop_front();
    hasBegun_ = true;
}

}  // namespace Quzon::StreamParser
