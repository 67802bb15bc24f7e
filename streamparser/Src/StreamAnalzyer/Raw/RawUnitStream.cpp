/*
 * Walks the input from start code to start code and tells the codec where each unit begins and,
 * within a pending frame, where it ends. The codec answers through StartFrame and EndFrame, and
 * the latter fetches the description and calls back. After each run the input is consumed up to
 * the pending frame, and the stored positions are moved back by the same amount.
 */
#include "streamparser/Src/StreamAnalzyer/Raw/RawUnitStream.h"

#include <algorithm>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {
// The fields at the start of a slice fit into this whatever their values, so that the meaning of a unit does
// not depend on where the input was cut.
constexpr std::size_t kUnitStart = 48;
}  // namespace

int CRawUnitStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    input_ = &input;
    callback_ = &callback;
    FindUnits(input.All(), input.Ended());
    if (input.Ended()) {
        EndPreviousUnit(input.Size());
        if (HasPicture()) EndFrame(input.Size(), FrameStatus::Ok);
        DropFrame();
        searched_ = input.Size();
    } else if (frame_ && input.Size() - *frame_ > kLargestFrame) {
        DropFrame();
    }
    // The byte before a start code may be the first one of its four.
    const std::size_t consumed =
        frame_.value_or(searched_ - std::min<std::size_t>(searched_, !input.Ended()));
    input.Consume(consumed);
    searched_ -= consumed;
    if (frame_) *frame_ -= consumed;
    if (unit_) *unit_ -= consumed;
    return ParserResult::Ok;
}

void CRawUnitStream::FindUnits(Bytes data, bool ended) {
    for (;;) {
        const std::size_t code = FindStartCode(data, searched_);
        if (code == data.size()) {
            // The last two bytes may be the zeros of a start code that is still to be completed:
            // of 100 bytes, 98 are done.
            searched_ = std::max(searched_, data.size() - std::min<std::size_t>(data.size(), 2));
            return;
        }
        searched_ = code;
        const Bytes unit = data.subspan(code + 3);
        // searched_ stays on this code, so the unit is found again when more input has come.
        if (unit.empty() || (unit.size() < kUnitStart && !ended)) return;
        const std::size_t start = code > 0 && data[code - 1] == 0 ? code - 1 : code;
        // Must come before BeginUnit: the codec may need the parameter set that ends here to read
        // the next slice header, and BeginUnit may hand out the frame that this unit belongs to.
        EndPreviousUnit(start);
        BeginUnit(start, unit.first(std::min(unit.size(), kUnitStart)));
        searched_ = code + 3;
        if (frame_) unit_ = searched_;
    }
}

void CRawUnitStream::EndPreviousUnit(std::size_t end) {
    // Two start codes in a row leave an empty unit; it is skipped because EndUnit reads the first
    // byte.
    if (unit_ && *unit_ < end) EndUnit(input_->GetData(*unit_, end - *unit_));
    unit_.reset();
}

void CRawUnitStream::EndFrame(std::size_t end, int status) {
    const Bytes bytes = input_->GetData(*frame_, end - *frame_);
    if (bytes.size() > kLargestFrame) return DropFrame();
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.status = status;
    frame.frame = frame.payload = bytes.data();
    frame.frameLength = frame.payloadLength = static_cast<int>(bytes.size());
    TakeDescription(frame);
    // Set after TakeDescription, so that 25 applies only where the stream told no rate.
    if (frame.frameRate == 0) frame.frameRate = 25;
    frame.interlace = ScanMode::Progressive;
    frame.number = ++number_;
    input_->SetFramePos(frame, *frame_);
    callback_->OnFrame(frame);
    frame_ = end;
}

void CRawUnitStream::DropFrame() {
    // Called only to clear the codec's state. If HasPicture stayed true without a frame, the next
    // unit would lead to EndFrame with no start to cut from.
    SP_FRAME_INFO forgotten;
    TakeDescription(forgotten);
    frame_.reset();
    unit_.reset();
}

void CRawUnitStream::Reset() {
    // The frame counter and the parameter sets the parser knows are kept.
    DropFrame();
    searched_ = 0;
}

}  // namespace Quzon::StreamParser
