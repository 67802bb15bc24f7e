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
    if (isPicture && !parser_ && ahead_ < 0) {
        // The headers of a picture may stand in those of the container. The parser remembers them.
        if (CStreamHeaders headers; headers.Read(frame)) payload = whole = headers.PutInto(payload);
        // A cut file begins with pictures that tell nothing.
        if (isKeyFrame(frame) || FindVideoFormat(frame.encodeType, payload)) {
            parser_ = CreateESParser(frame.encodeType);
            if (!parser_) ahead_ = 0;
        }
    }
    if (!parser_) return next(entry);
    waiting_.push_back({entry, isPicture ? parser_->GetDisplayPlace(payload) : std::nullopt});
    forgetInput(waiting_.back().entry.frame);
    if (isPicture && ahead_ >= 0) Count(entry.time);
    if (isPicture && ahead_ < 0) {
        SP_FRAME_INFO told = frame;
        told.payload = payload.data();
        told.payloadLength = static_cast<int>(payload.size());
        order_.Add(told);
        if (order_.IsCertain()) Begin();
    }
    if (ahead_ >= 0) PassOn(next);
}

// Goes through the pictures that came before it was known how many are held back.
void CDisplayTimes::Begin() {
    missing_ = ahead_ = order_.Count();
    std::vector<int> times;
    for (Waiting& waiting : waiting_) {
        if (ahead_ == 0) waiting.place.reset();  // each is shown at once
        if (waiting.entry.frame.type == FrameType::Video) times.push_back(waiting.entry.time);
    }
    for (const int time : times) Count(time);
    if (ahead_ == 0) parser_.reset();
}

// Another picture has been decoded.
void CDisplayTimes::Count(int time) {
    if (missing_ > 0)
        --missing_;
    else
        GiveTime(time);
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
    if (ahead_ < 0) Begin();
    while (!waiting_.empty()) {
        GiveTime(last_ + interval_);
        PassOn(next);
    }
}

}  // namespace qzplay
