/*
 * Turns the pushed bytes of one stream into a queue of frames. Input gathers in a buffer until its
 * format is recognised; from then on one analyser parses that buffer and reports frames to
 * OnFrame, which filters, completes and queues them for GetOneFrame. A queued frame at first only
 * points into the input or the completed payloads, so KeepFrames has to copy what nobody took
 * before either of them changes. The public methods take the mutex, and the private ones count on
 * its being held.
 */
#include "streamparser/Src/ParserMethod/StreamAnalyzer.h"

#include <utility>

#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace Quzon::StreamParser {

namespace {

// So many bytes of frames and their records wait at most for a caller that takes none.
constexpr std::size_t kMostKept = 2 * kLargestFrame;
// Data that shows no format for so long is let go: it may still become readable.
constexpr std::size_t kDetectionWindow = 4 * 1024 * 1024;

// Used while checks are off: these three statuses are held back, and a frame with any other status
// reaches the caller.
bool IsPassedOn(int status) {
    return status != FrameStatus::Damaged && status != FrameStatus::HeaderChecksum &&
           status != FrameStatus::StrayTrailer;
}

}  // namespace

int CStreamAnalyzer::InputData(const void* data, int length) {
    const std::lock_guard lock(mutex_);
    if (!data || length <= 0) return ParserResult::BadArgument;
    // Has to come before the buffer takes the new bytes, as queued frames may still point into it.
    // On BufferFull nothing of this block was taken, so the caller can fetch frames and feed the
    // same block again.
    if (!KeepFrames()) return ParserResult::BufferFull;
    int result = input_.InputData(data, static_cast<std::size_t>(length));
    if (result == ParserResult::Ok) result = ChooseAnalyser();
    if (result == ParserResult::Ok) result = analyser_->ParseData(input_, *this);
    return result;
}

int CStreamAnalyzer::Flush() {
    const std::lock_guard lock(mutex_);
    // The answer doesn't matter here: a flush adds no input, so a full queue is no reason to
    // refuse it.
    KeepFrames();
    input_.SetEnded(true);
    int result = ChooseAnalyser();
    if (result == ParserResult::Ok) result = analyser_->FlushRemainder(input_, *this);
    input_.SetEnded(false);
    input_.BeginAnew();
    return result;
}

void CStreamAnalyzer::Clear() {
    const std::lock_guard lock(mutex_);
    queue_.clear();
    kept_ = 0;
    handedOut_.clear();
    input_.BeginAnew();
    nextTry_ = 0;
    // A type without an analyser would make ChooseAnalyser drop all later input, so it is
    // forgotten and detection starts again.
    if (analyser_)
        analyser_->Reset();
    else
        type_ = StreamType::Unknown;
}

int CStreamAnalyzer::ChooseAnalyser() {
    if (analyser_) return ParserResult::Ok;
    if (type_ == StreamType::Unknown) {
        // Each try looks at all that came so far, so not with every byte.
        const std::size_t size = input_.Size();
        if (size < nextTry_ && !input_.Ended()) return ParserResult::Undetected;
        // The wait grows with the input: after a failed try at 8000 bytes the next comes at 9000.
        // That keeps the repeated scans from growing with the square of the input.
        nextTry_ = size + size / 8;
        const Format* format = DetectFormat(input_.All(), input_.Ended(), true);
        if (!format) {
            if (size > kDetectionWindow) {
                // Half goes and the next try waits for 4 MiB again. With 5 MiB gathered, 2.5 MiB
                // stay and another 1.5 MiB must come first.
                input_.Consume(size / 2);
                nextTry_ = kDetectionWindow;
            }
            return ParserResult::Undetected;
        }
        type_ = format->type;
        if (format->stream) {
            UseAnalyser(format->stream());
            return ParserResult::Ok;
        }
    }
    // The format is known but can't be read as a stream. Later input ends here too, so nothing
    // piles up.
    input_.Clear();
    return ParserResult::NoStreamAnalyser;
}

void CStreamAnalyzer::UseAnalyser(std::unique_ptr<IStreamAnalzyer> analyser) {
    analyser_ = std::move(analyser);
    // Keys and checks may have been set before there was an analyser to take them.
    keys_.GiveTo(*analyser_);
    analyser_->SetParam(kChecksFrames, checks_);
}

// Frames that nobody took before the next input keep their bytes. False when the caller takes none at all.
bool CStreamAnalyzer::KeepFrames() {
    handedOut_.clear();
    // New frames join at the back, so those without their own bytes stand behind those that have
    // them. Going backwards, the loop can stop at the first frame that was copied earlier.
    for (auto frame = queue_.rbegin(); frame != queue_.rend() && frame->own.empty(); ++frame) {
        frame->own = OwnBytes(frame->info);
        kept_ += frame->own.size();
    }
    // Only after the copying, since queued frames may point into these payloads.
    completed_.Clear();
    // The records count as well, so that frames with few or no bytes can't pile up without limit.
    return kept_ + queue_.size() * sizeof(QueuedFrame) <= kMostKept;
}

int CStreamAnalyzer::OnFrame(SP_FRAME_INFO& frame) {
    if (!checks_ && !IsPassedOn(frame.status)) return ParserResult::Ok;
    if (frame.streamType == StreamType::Unknown) frame.streamType = analyser_->GetStreamType();
    if (!checks_ && frame.payload && headers_.Read(frame)) {
        // The frame is pointed at the completed copy, which lives until the next KeepFrames. With
        // checks on, the payload stays as the stream had it.
        const Bytes whole =
            completed_.Push(headers_.PutInto({frame.payload, static_cast<std::size_t>(frame.payloadLength)}));
        frame.payload = whole.data();
        frame.payloadLength = static_cast<int>(whole.size());
        frame.lacksHeaders = true;
    }
    if (!checks_ && frame.isLeadIn) return ParserResult::Ok;  // its headers go on
    queue_.push_back({frame, {}});
    return ParserResult::Ok;
}

int CStreamAnalyzer::GetOneFrame(SP_FRAME_INFO& frame) {
    const std::lock_guard lock(mutex_);
    frame = {};
    if (queue_.empty()) return ParserResult::Empty;
    frame = queue_.front().info;
    // The size is taken off before the move, which leaves the vector empty. Moving a vector keeps
    // its bytes at their address, so the payload pointer in the handed out record still holds.
    kept_ -= queue_.front().own.size();
    if (!queue_.front().own.empty()) handedOut_.push_back(std::move(queue_.front().own));
    queue_.pop_front();
    return ParserResult::Ok;
}

int CStreamAnalyzer::GetStreamType() const {
    const std::lock_guard lock(mutex_);
    return analyser_ ? analyser_->GetStreamType() : type_;
}

int CStreamAnalyzer::GetRemainData(const std::uint8_t*& data, int& length) const {
    const std::lock_guard lock(mutex_);
    data = input_.All().data();
    length = static_cast<int>(input_.Size());
    // An empty buffer may also mean that all was consumed. The offset behind the last byte tells
    // that apart from a stream that was never fed.
    const bool fed = input_.Offset(input_.Size()) > 0;
    return fed ? ParserResult::Ok : -1;
}

int CStreamAnalyzer::SetKey(int type, const void* key, int length) {
    const std::lock_guard lock(mutex_);
    if (!CKeyList::IsKey(type, key, length)) return ParserResult::BadArgument;
    if (analyser_) return analyser_->SetDecryptKey(type, key, length);
    keys_.Add(type, key, length);
    return ParserResult::Ok;
}

int CStreamAnalyzer::SetHeaders(int encodeType, Bytes headers) {
    const std::lock_guard lock(mutex_);
    headers_ = {};
    headers_.Read(encodeType, headers);
    return ParserResult::Ok;
}

int CStreamAnalyzer::SetChecks(bool checks) {
    const std::lock_guard lock(mutex_);
    // The exchange stores the new value and yields the old one, so the analyser hears only of a
    // change.
    if (std::exchange(checks_, checks) != checks && analyser_) analyser_->SetParam(kChecksFrames, checks);
    return ParserResult::Ok;
}

int CStreamAnalyzer::SetRtpParam(const SP_RTP_PARAM& param) {
    const std::lock_guard lock(mutex_);
    if (!analyser_) {
        // Packets don't tell what they carry, so that only these settings can choose the format.
        const Format* rtp = FindFormat(StreamType::RTP);
        if (!rtp) return ParserResult::NoStreamAnalyser;
        type_ = rtp->type;
        UseAnalyser(rtp->stream());
    }
    const std::pair<const char*, int> options[] = {
        {"rtp_payload_type", param.payloadType},
        {"rtp_encode_type", param.encodeType},
        {"rtp_audio_sample", param.audioSampleRate},
        {"rtp_audio_channels", param.audioChannels},
        {"rtp_channel_count", param.channelCount},
        {"rtp_channel_id", param.channelId},
        {"rtp_discard_flag", param.discardFlag},
        {"rtp_audio_payload_type", param.audioPayloadType},
        {"rtp_audio_encode_type", param.audioEncodeType},
        {"rtp_deinter_lace", param.deinterlace},
        {"rtp_frame_rate", param.frameRate},
    };
    // An analyser that was chosen earlier stays, whatever its format, and is given these settings.
    for (const auto& [name, value] : options) analyser_->SetParam(name, value);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
