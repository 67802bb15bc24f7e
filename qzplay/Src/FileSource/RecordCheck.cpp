#include "qzplay/Src/FileSource/RecordCheck.h"

#include <span>

#include "infra/Records/FrameHole.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {
namespace {

VEXO_TIME toTime(const SP_TIME& time) {
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, time.millisecond};
}

}  // namespace

CRecordCheck::CRecordCheck() {
    if (CKWStreamParser::Startup()) handle_ = SP_CreateStreamParser(0);
}

CRecordCheck::~CRecordCheck() { SP_Destroy(handle_); }

void CRecordCheck::Add(const void* data, int length) {
    // The demux library lets go of so much that shows no frames, and knows nothing of zeros in it any more.
    constexpr std::int64_t kLetGo = 4 * 1024 * 1024;
    const std::span bytes(static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length));
    const bool isUnknown = SP_InputData(handle_, data, length) == ParserResult::Undetected;
    if (isUnknown && (unknown_ > 0 || hasZeroSector(bytes))) unknown_ += length;
    hasHole_ = hasHole_ || unknown_ > kLetGo;
    SP_FRAME_INFO frame;
    while (SP_GetOneFrame(handle_, &frame) == ParserResult::Ok) {
        hasHole_ = hasHole_ || frame.hasHole;
        if (frame.type != FrameType::Video || frame.status == FrameStatus::NumberGap) continue;
        last_ = frame.time;
        if (!first_) first_ = last_;
    }
}

void CRecordCheck::GetState(VEXO_RecordState* state) const {
    *state = {hasHole_, toTime(first_.value_or(SP_TIME())), toTime(last_)};
}

}  // namespace qzplay
