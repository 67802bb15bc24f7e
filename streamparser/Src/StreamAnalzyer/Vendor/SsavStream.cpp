/*
 * Unwraps frames that carry another stream in pieces and gives out the frames of that inner
 * stream. TakePayload appends each payload to innerInput_ and notes in pieces_ where it came from;
 * EndParse then runs the inner parser over what has gathered. Its frames come back through
 * OnFrame, which turns their positions into those of the outer stream.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/SsavStream.h"

#include <algorithm>

#include "streamparser/Src/StreamAnalzyer/MPEG-2/HikPsStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HikPrivateStream.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kRemembered = 4096;  // pieces: more than any frame has

constexpr HeaderFormat kSsav{.streamType = StreamType::Ssav,
                             .longestHeader = 25,
                             .begins = [](std::uint32_t marker) { return marker == 0x53534156; },
                             .read = [](const CHeaderFields& h) -> std::optional<HeaderedFrame> {
                                 return HeaderedFrame{.header = 25, .payload = h.le32(21)};
                             },
                             .standsAlone = true,
                             .proves = [](const CHeaderFields&) -> std::size_t { return 25; }};

// The payload has to begin with "IMKH"; the 16 bits at offset 8 then choose the parser. Null means
// that the inner stream is of no kind that can be read.
std::unique_ptr<IStreamAnalzyer> InnerOf(const CHeaderFields& payload) {
    if (!payload.Has(0, "IMKH")) return nullptr;
    if (payload.le16(8) == 1) return std::make_unique<CHikPrivateStream>();
    if (payload.le16(8) == 2) return std::make_unique<CHikPsStream>();
    return nullptr;
}

}  // namespace

CSsavStream::CSsavStream() : CHeaderStream(kSsav) {}

std::size_t CSsavStream::Detect(Bytes data) { return CHeaderStream::Detect(kSsav, data); }

void CSsavStream::Reset() {
    CHeaderStream::Reset();
    // The inner parser and isMarked_ stay, so that the stream can go on without another marked
    // frame. Only the gathered bytes and their places are dropped.
    innerInput_.Clear();
    pieces_.clear();
    if (inner_) inner_->Reset();
}

void CSsavStream::TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    const Bytes payload = payloadOf(frame);
    if (frame.frame[4] == 1) {
        isMarked_ = true;
        // The first parser found is kept. While there is none, each further marked frame gets a
        // try.
        if (!inner_) inner_ = InnerOf(CHeaderFields(payload));
    }
    if (inner_) {
        // The distance of the pointers is the place in the input, which holds only as long as the
        // payload lies in the input's own memory.
        const auto position = static_cast<std::size_t>(payload.data() - input.All().data());
        // This has to come before InputData: the present end of innerInput_ is where the payload
        // is going to begin.
        pieces_.push_back({innerInput_.Offset(innerInput_.Size()), input.Offset(position)});
        innerInput_.InputData(payload.data(), payload.size());
        if (pieces_.size() > kRemembered) pieces_.pop_front();
    }
    // Bytes given to the inner stream, or met before a marked frame, are not handed out
    // themselves. With a mark but no parser the frame goes out as it is.
    if (inner_ || !isMarked_)
        frame.frame = nullptr;
    else
        Describe(header, frame);
}

// The inner stream is parsed only now, so that the frames handed out before hold as long as they should.
void CSsavStream::EndParse(const CLogicData& input) {
    if (!inner_) return;
    innerInput_.SetEnded(input.Ended());
    if (input.Ended())
        inner_->FlushRemainder(innerInput_, *this);
    else
        inner_->ParseData(innerInput_, *this);
}

// What can't be read comes behind the frames of the inner stream that came before it.
int CSsavStream::DeliverFrame(SP_FRAME_INFO& frame) {
    // Frames that TakePayload gave to the inner stream have no pointer any more and don't come in
    // here.
    if (frame.frame && inner_) {
        isInnerAhead_ = true;
        inner_->ParseData(innerInput_, *this);
        isInnerAhead_ = false;
    }
    return CHeaderStream::DeliverFrame(frame);
}

int CSsavStream::OnFrame(SP_FRAME_INFO& frame) {
    const auto outside = [this](std::int64_t position) {
        // The last piece that begins at or before the position counts. With pieces at 0 (outside
        // 25) and 100 (outside 150), position 130 becomes 130 - 100 + 150 = 180. A position before
        // the oldest piece still known stays unchanged.
        const auto behind = std::ranges::upper_bound(pieces_, position, {}, &Piece::inner);
        return behind == pieces_.begin() ? position : position - behind[-1].inner + behind[-1].outer;
    };
    const std::int64_t payload = frame.payloadPosition;
    frame.framePosition = outside(frame.framePosition);
    frame.payloadPosition = outside(payload);
    if (isInnerAhead_) buffers_.Push(OwnBytes(frame));
    // The override in this class would start the inner parser again from within its own callback,
    // so the base is called directly.
    return CStreamParseBase::DeliverFrame(frame);
}

}  // namespace Quzon::StreamParser
