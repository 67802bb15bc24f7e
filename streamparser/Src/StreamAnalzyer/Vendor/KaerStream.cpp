/*
 * Gathers neighbouring blocks with the same number into a frame and hands it out with the blocks'
 * payloads joined. ParseData moves next_ from block to block, and HandOut delivers what lies
 * between the start of the open frame and next_. Between calls the open frame begins at offset 0
 * of the input and next_ remembers how far it reaches, so its blocks aren't walked twice. Time
 * comes from short stamps that wrap, and the picture rate is counted from that time.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/KaerStream.h"

#include <algorithm>

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kHeader = 16;
constexpr std::size_t kUncounted = 12;  // of the header; its last four bytes count as data
constexpr int kSound = 0x50;

// The length counts from byte 12 and so includes the four bytes of the start code. Less than 4
// would put the end of the data before its beginning in Join. A length of 100 makes a block of 112
// bytes.
bool IsBlock(const CHeaderFields& block) { return block.be32(12) == 1 && block.le16(10) >= 4; }
std::size_t LengthOf(const CHeaderFields& block) { return kUncounted + block.le16(10); }

}  // namespace

CKaerStream::CKaerStream() : parser_(CreateESParser(VideoCodec::H264High)) {}

// Only the place in the input is forgotten; time, rate and frame numbers run on.
void CKaerStream::Reset() { next_ = 0; }

int CKaerStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    buffers_.Clear();
    std::size_t frame = 0;
    while (next_ < input.Size()) {
        const Bytes rest = input.All().subspan(next_);
        const CHeaderFields block(rest);
        if (rest.size() < kHeader) break;
        if (!IsBlock(block)) {
            // Lost: what is open ends here, and the next block may begin anywhere.
            HandOut(input, frame, callback);
            // Moving both together leaves no open frame, so the bytes that are stepped over never
            // get into one.
            frame = ++next_;
            continue;
        }
        if (rest.size() < LengthOf(block)) break;
        // Compares with the first block of the open frame. With blocks of 112 bytes numbered 7, 7,
        // 8, the third finds next_ at 224 and hands out bytes 0 to 224.
        const bool goesOn = CHeaderFields(input.All().subspan(frame)).le16(0) == block.le16(0);
        // The size limit keeps a number that never changes from holding back the input without
        // end.
        if (next_ > frame && (!goesOn || next_ - frame > kLargestFrame)) {
            HandOut(input, frame, callback);
            frame = next_;
        }
        next_ += LengthOf(block);
    }
    if (input.Ended()) {
        // No further number will come to close the last frame, so it goes out now, and an
        // incomplete block behind it is dropped.
        HandOut(input, frame, callback);
        frame = next_ = input.Size();
    }
    input.Consume(frame);
    // The input now begins at the open frame, so the offset has to shift by the same amount.
    next_ -= frame;
    return ParserResult::Ok;
}

void CKaerStream::HandOut(const CLogicData& input, std::size_t start, IFrameCallBack& callback) {
    const Bytes blocks = input.GetData(start, next_ - start);
    if (blocks.empty()) return;
    const CHeaderFields first(blocks);
    // The joined copy is kept in buffers_, which is emptied at the start of the next ParseData;
    // the payload pointer relies on that.
    const Bytes payload = buffers_.Push(Join(blocks));
    if (payload.empty()) return;
    SP_FRAME_INFO frame;
    frame.streamType = GetStreamType();
    frame.frame = blocks.data();
    frame.frameLength = static_cast<int>(blocks.size());
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    // Must come before MeasureRate, which reads time_. Sounds move the clock on, too.
    CountTime(first.u8(8));
    frame.timeStamp = time_;
    if (first.u8(9) == kSound) {
        frame.type = FrameType::Audio;
        frame.encodeType = AudioCodec::G711a;
        frame.sampleRate = 8000;
        frame.bitsPerSample = 8;
        frame.channels = 1;
        frame.number = ++sounds_;
    } else {
        MeasureRate();
        frame.type = FrameType::Video;
        frame.encodeType = VideoCodec::H264High;
        parser_->ParseFrameInfo(payload, frame);
        frame.frameRate = rate_;
        frame.interlace = ScanMode::Progressive;
        frame.number = ++pictures_;
        keyFrame_.FillFrameInfo(frame);
        // Set once more, so that the measured rate holds whatever FillFrameInfo puts there.
        frame.frameRate = rate_;
    }
    input.SetFramePos(frame, start);
    callback.OnFrame(frame);
}

void CKaerStream::CountTime(int timeStamp) {
    constexpr int kTurn = 100;
    // From 98 to 5 is (5 - 98 + 100) % 100 = 7, so 70 ms. A gap of a second or more counts only
    // with its remainder. Stamps above 99 can make this negative, which the next line turns into
    // 0.
    const int passed = (timeStamp - lastStamp_.value_or(0) + kTurn) % kTurn;
    time_ += static_cast<std::uint32_t>(std::max(passed, 0)) * 10;
    lastStamp_ = timeStamp;
}

void CKaerStream::MeasureRate() {
    // Works because HandOut raises pictures_ only after this call.
    if (pictures_ == 0) second_ = time_;
    if (time_ - second_ >= 1000) {
        // The picture that completes the second already belongs to the next one: at 40 ms apart,
        // those from 0 to 960 ms make 25, and the one at 1000 ms sets the rate.
        rate_ = picturesInSecond_;
        second_ = time_;
        picturesInSecond_ = 0;
    }
    ++picturesInSecond_;
}

std::vector<std::uint8_t> CKaerStream::Join(Bytes blocks) {
    std::vector<std::uint8_t> payload;
    while (blocks.size() >= kHeader) {
        const CHeaderFields block(blocks);
        if (!IsBlock(block) || LengthOf(block) > blocks.size()) break;
        // The start code belongs to the data only where a unit begins.
        const bool isSound = block.u8(9) == kSound;
        // With 0x80 set the block continues a unit, and a start code left in would split it. Of a
        // length of 100, such a block gives 96 bytes, one that begins a unit all 100.
        const std::size_t begin = isSound || (block.u8(9) & 0x80) ? kHeader : kUncounted;
        payload.insert(payload.end(), blocks.begin() + static_cast<std::ptrdiff_t>(begin),
                       blocks.begin() + static_cast<std::ptrdiff_t>(LengthOf(block)));
        blocks = blocks.subspan(LengthOf(block));
    }
    return payload;
}

// H.264 has such start codes everywhere: only at the very beginning it means something when the lengths
// before them lead from one to the next.
std::size_t CKaerStream::Detect(Bytes data) {
    std::size_t at = 0;
    for (int i = 0; i < 2; ++i) {
        // A length may lead past the end of the data; the limit keeps subspan within it.
        const CHeaderFields block(data.subspan(std::min(at, data.size())));
        if (!IsBlock(block)) return 0;
        at += LengthOf(block);
    }
    // Two whole blocks and the header of a third are needed: with lengths of 100 that is 2 * 112 +
    // 16 = 240 bytes.
    return at + kHeader <= data.size() && IsBlock(CHeaderFields(data.subspan(at))) ? at + kHeader : 0;
}

}  // namespace Quzon::StreamParser
