#include "qzplay/Src/FileSource/DisplayTimes.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "streamparser/Src/ESParse/StreamHeaders.h"

namespace qzplay {

using namespace Quzon::StreamParser;

void CDisplayTimes::Add(const FrameNode& entry, const Next& next) {
    const SP_FRAME_INFO& frame = entry.frame;
    Bytes payload = payloadOf(frame);
    std::vector<std::uint8_t> whole;
    const bool isPicture = frame.type == FrameType::Video && frame.payload;
    if (isPicture && ahead_ < 0) {
        // The headers of a picture may stand in those of the container. The parser remembers them.
        if (CStreamHeaders headers; headers.Read(frame)) payload = whole = headers.PutInto(payload);
        // A cut file begins with pictures that tell nothing.
        const auto format = FindVideoFormat(frame.encodeType, payload);
        if (format || isKeyFrame(frame)) missing_ = ahead_ = format ? std::max(format->reordered, 0) : 0;
        if (ahead_ > 0) parser_ = CreateESParser(frame.encodeType);
    }
    if (!parser_) return next(entry);
    waiting_.push_back({entry, isPicture ? parser_->GetDisplayPlace(payload) : std::nullopt});
    forgetInput(waiting_.back().entry.frame);
    if (isPicture && missing_ > 0)
        --missing_;
    else if (isPicture)
        GiveTime(entry.time);
    PassOn(next);
}

// The picture that the decoder gives out now gets this time.
void CDisplayTimes::GiveTime(int time) {
    constexpr std::size_t kMostWaiting = 1000;  // with sound; else a picture told a place that never comes
    const bool isStuck = waiting_.size() > kMostWaiting;
    Waiting* shown = nullptr;
    for (Waiting& waiting : waiting_) {
        const bool isBefore =
            waiting.place && (!shown || (!isStuck && waiting.place->IsBefore(*shown->place)));
        if (isBefore) shown = &waiting;
    }
    if (!shown) return;
    if (!delay_) delay_ = last_ = time;
    interval_ = time - std::exchange(last_, time);
    shown->entry.time = time - *delay_;
    shown->place.reset();
}

void CDisplayTimes::PassOn(const Next& next) {
    for (; !waiting_.empty() && !waiting_.front().place; waiting_.pop_front()) next(waiting_.front().entry);
}

void CDisplayTimes::End(const Next& next) {
    while (!waiting_.empty()) {
        GiveTime(last_ + interval_);
        PassOn(next);
    }
}

}  // namespace qzplay
