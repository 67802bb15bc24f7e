/*
 * Drives the formats whose frames begin with a start code. ParseData searches for a beginning,
 * passes over what lies before it, lets CutFrame build and check the frame, delivers it and steps
 * behind it, until nothing more is found or a frame has to wait. A damaged frame without a known
 * end is parked in open_ and taken up again at the same offset. Whatever outlives a call is kept
 * as stream offsets, because Consume shifts the positions in the input.
 */
#include "streamparser/Src/StreamAnalzyer/StreamParseBase.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kWindow = 4;

// Nothing that could be read: the search goes on behind the start code.
SP_FRAME_INFO SteppedOver(Bytes startCode) {
    SP_FRAME_INFO frame;
    frame.status = FrameStatus::Damaged;
    frame.frame = startCode.data();
    frame.frameLength = kWindow;
    return frame;
}

}  // namespace

template <typename Test>
std::optional<std::size_t> CStreamParseBase::Search(Bytes data, std::size_t from, Test accepts) const {
    // The size is tested first because the subtraction would wrap on fewer than four bytes. With
    // 10 bytes the last window begins at 6.
    for (; data.size() >= kWindow && from <= data.size() - kWindow; ++from) {
        if (codes_ == Codes::ZeroZeroOne) {
            from = FindStartCode(data, from);
            // Covers both no start code at all and one whose fourth byte is not there yet.
            if (from > data.size() - kWindow) break;
        }
        if (accepts(Infra::getBe<std::uint32_t>(&data[from]))) return from;
    }
    return std::nullopt;
}

int CStreamParseBase::ParseData(CLogicData& input, IFrameCallBack& callback) {
    callback_ = &callback;
    BeginParse();
    const auto findStart = [&](std::size_t from) {
        // What began a damaged frame may no longer look like a beginning.
        if (open_ && open_->framePosition == input.Offset(from)) return std::optional(from);
        return Search(input.All(), from, [this](std::uint32_t window) { return IsStartCode(window); });
    };
    // What is held was cut already.
    std::size_t at = heldFrom_ ? static_cast<std::size_t>(cutTo_ - input.Offset(0)) : 0;
    const auto moveTo = [&](std::size_t next) {
        if (next > at) PassOver(input.GetData(at, next - at), input.Offset(at));
        at = next;
    };
    bool waits = false;
    while (const auto start = findStart(at)) {
        moveTo(*start);
        SP_FRAME_INFO frame;
        if (!CutFrame(input, at, frame)) {
            // What exceeds every frame, or gets no more input, is damage and hides the frames behind it.
            waits = !input.Ended() && input.Size() - at <= kLargestFrame;
            if (waits) break;
            frame = SteppedOver(input.GetData(at, kWindow));
        }
        input.SetFramePos(frame, at);
        DeliverFrame(frame);
        // Read after DeliverFrame, so an override that changes frameLength also changes the step.
        at += static_cast<std::size_t>(frame.frameLength);
    }
    if (!waits) {
        // The last bytes may begin a start code.
        const std::size_t kept = input.Ended() ? 0 : std::min(input.Size(), kWindow - 1);
        moveTo(std::max(at, input.Size() - kept));
    }
    // Runs before the hold is judged and the input consumed, so an override can still read held
    // bytes and set or clear heldFrom_.
    EndParse(input);
    cutTo_ = input.Offset(at);
    const std::int64_t end = input.Offset(input.Size());
    if (heldFrom_ && (input.Ended() || end - *heldFrom_ > std::int64_t{kLargestFrame})) heldFrom_.reset();
    input.Consume(heldFrom_ ? static_cast<std::size_t>(*heldFrom_ - input.Offset(0)) : at);
    return ParserResult::Ok;
}

void CStreamParseBase::Reset() {
    open_.reset();
    heldFrom_.reset();
    // An empty range, so the next search does not skip anything. cutTo_ needs no reset, as it is
    // read only while something is held.
    searchedFrom_ = searchedTo_ = 0;
}

bool CStreamParseBase::CutFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    // BuildFrame and CheckFrame already ran for this frame; running them again would count it
    // twice. Only the pointers are renewed, since the input may have moved.
    if (open_ && open_->framePosition == input.Offset(start)) {
        frame = *open_;
        if (frame.payload) {
            const auto header = static_cast<std::size_t>(frame.payloadPosition - frame.framePosition);
            frame.payload = input.All().data() + start + header;
        }
    } else {
        if (!BuildFrame(input, start, frame)) return false;
        if (frame.status == FrameStatus::Ok) CheckFrame(input, start, frame);
    }
    open_.reset();
    if (frame.status == FrameStatus::Damaged && !FindFrameEnd(input, start, frame)) {
        input.SetFramePos(frame, start);
        frame.ext = {};  // its pointers do not survive the wait
        frame.overlay = nullptr;
        open_ = frame;
        return false;
    }
    const auto length = static_cast<std::size_t>(std::max(frame.frameLength, 0));
    // A length of zero, below zero or beyond the input is replaced by the four bytes of the start
    // code. ParseData thus moves on after each frame and its loop comes to an end.
    if (input.GetData(start, length).empty()) frame = SteppedOver(input.GetData(start, kWindow));
    return true;
}

bool CStreamParseBase::FindFrameEnd(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    // Starts behind the frame's own start code, which would otherwise be found at once and give a
    // length of 0.
    const auto end = FindNextStartCode(input, start + kWindow);
    if (!end) return false;
    frame.frame = input.All().data() + start;
    frame.frameLength = static_cast<int>(*end - start);
    return true;
}

std::optional<std::size_t> CStreamParseBase::FindNextStartCode(const CLogicData& input, std::size_t from) {
    const std::int64_t wanted = input.Offset(from);
    // A search from offset 1000 that fails with input up to 1500 sets searchedTo_ to 1497. Asked
    // again from 1000, it begins at 1497, as the last three bytes may start a code.
    const bool goesOn = searchedFrom_ <= wanted && wanted < searchedTo_;
    const std::size_t begin = goesOn ? from + static_cast<std::size_t>(searchedTo_ - wanted) : from;
    const auto found =
        Search(input.All(), begin, [this](std::uint32_t window) { return IsNextStartCode(window); });
    if (found) return found;
    if (input.Ended()) return input.Size();
    // Only a search in vain is remembered: it is the long one, and it will be repeated.
    if (!goesOn) searchedFrom_ = wanted;
    searchedTo_ =
        std::max(input.Offset(begin), input.Offset(input.Size()) - static_cast<std::int64_t>(kWindow - 1));
    return std::nullopt;
}

bool CStreamParseBase::TakeFrame(const CLogicData& input, std::size_t start, std::size_t headerLength,
                                 std::uint64_t payloadLength, SP_FRAME_INFO& frame) {
    // Comes before the test for missing bytes, as waiting for such a length would hold up the
    // stream. It also keeps the sum below from wrapping. The answer is true with status Damaged,
    // and CutFrame then looks for the end.
    if (payloadLength > kLargestFrame) {
        frame = SteppedOver(input.GetData(start, kWindow));
        return true;
    }
    const Bytes whole = input.GetData(start, headerLength + payloadLength);
    if (whole.empty()) return false;
    frame.frame = whole.data();
    frame.frameLength = static_cast<int>(whole.size());
    frame.payload = whole.data() + headerLength;
    frame.payloadLength = static_cast<int>(payloadLength);
    return true;
}

}  // namespace Quzon::StreamParser
