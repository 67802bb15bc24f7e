/*
 * Gathers the payload of one video stream and cuts it into pictures. Where AnalyserOf knows the
 * codec, an analyser of bare streams does the cutting and reports to OnFrame; for some others,
 * time stamps or markers of the packets decide in AddMarked. Both ways end in HandOut, which works
 * out time and rate and calls the callback. While no codec is known the payload is kept, so that
 * the analyser found later gets what came before it.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/VideoStream.h"

#include <algorithm>
#include <utility>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/ESParse/PictureKind.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH265Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawSvacStream.h"

namespace Quzon::StreamParser {

namespace {

// A codec shows itself sooner, or this is none that anybody knows.
constexpr std::size_t kPatience = 1024 * 1024;
// Between the starts of packets the payload is searched so much at a time.
constexpr std::int64_t kPiece = 4096;
// So far apart two neighbours are shown at most; more is damage.
constexpr std::int64_t kMostReordered = 16;

// Packets begin with pictures: the first one counts, whatever it is, and so does the delimiter before it.
class CPacketH264Stream : public CRawH264Stream {
protected:
    void BeginUnit(std::size_t start, Bytes unit) override {
        // With no frame pending, one is started here at once; otherwise the base class decides
        // alone.
        if (!Pending() && CH264ESParser::IsUnitHeader(unit[0]) && OpensPicture(unit)) StartFrame(start);
        CRawH264Stream::BeginUnit(start, unit);
    }

private:
    static bool OpensPicture(Bytes unit) {
        const int type = unit[0] & 0x1F;
        const bool isSlice = type == H264Unit::Slice || type == H264Unit::IdrSlice;
        // A slice begins with the number of its first macroblock, and 0 is coded as a single 1
        // bit. So 0x65 0x88 is an IDR slice that opens a picture, and 0x65 0x40 is one from
        // further down.
        return isSlice ? unit.size() > 1 && (unit[1] & 0x80)
                       : type >= H264Unit::Sei && type <= H264Unit::AccessUnit;
    }
};

// The rest of a picture that began before is none.
class CPacketH265Stream : public CRawH265Stream {
protected:
    void BeginUnit(std::size_t start, Bytes unit) override {
        // Behind the two header bytes the top bit marks the first slice of a picture. A slice
        // without it is left out as long as no frame is pending.
        const bool goesOn =
            H265Unit::IsSlice(H265Unit::TypeOf(unit[0])) && unit.size() > 2 && !(unit[2] & 0x80);
        if (Pending() || !goesOn) CRawH265Stream::BeginUnit(start, unit);
    }
};

std::unique_ptr<IStreamAnalzyer> AnalyserOf(int encodeType) {
    if (isH264(encodeType)) return std::make_unique<CPacketH264Stream>();
    switch (encodeType) {
        case VideoCodec::H265:
            return std::make_unique<CPacketH265Stream>();
        case VideoCodec::MPEG2:
            return std::make_unique<CRawMPEG2Stream>();
        case VideoCodec::MPEG4:
            return std::make_unique<CRawMPEG4Stream>();
        case VideoCodec::SVAC:
            return std::make_unique<CRawSvacStream>();
        default:
            return nullptr;
    }
}

int CodecOf(int detected) {
    switch (detected) {
        case DetectedCodec::MPEG4:
            return VideoCodec::MPEG4;
        case DetectedCodec::H264:
            return VideoCodec::H264High;
        case DetectedCodec::H265:
            return VideoCodec::H265;
        case DetectedCodec::MPEG2:
            return VideoCodec::MPEG2;
        default:
            return 0;
    }
}

}  // namespace

void CVideoStream::SetCodec(int encodeType) {
    if (encodeType == encodeType_) return;
    // The old analyser must cut what is left before it is replaced. With no codec so far, the
    // payload stays for the new one.
    if (encodeType_ != 0) End();
    encodeType_ = encodeType;
    analyser_ = AnalyserOf(encodeType);
    cut_ = analyser_                         ? Cut::Headers
           : encodeType == VideoCodec::MJPEG ? Cut::TimeStamps
           : encodeType == VideoCodec::H26L  ? Cut::Markers
                                             : Cut::Unknown;
    pace_.SetTold({});
}

void CVideoStream::Add(const StreamPacket& packet) {
    if (cut_ == Cut::TimeStamps || cut_ == Cut::Markers) return AddMarked(packet);
    if (cut_ == Cut::Unknown && encodeType_ != 0) return;  // nothing cuts it
    isOpen_ = isOpen_ || packet.begins;
    if (!isOpen_ || !Append(packet)) return;
    if (cut_ == Cut::Unknown) FindCodec();
    // This saves an analysis for each small packet: after one at offset 10000 the next waits for
    // offset 14096 or for a packet that begins.
    if (cut_ == Cut::Headers && (packet.begins || payload_.Offset(payload_.Size()) - analysed_ >= kPiece))
        CutByHeaders();
}

void CVideoStream::FindCodec() {
    if (const int found = CodecOf(DetectVideoCodec(BehindSlices(payload_.All())))) return SetCodec(found);
    // Reset closes isOpen_ too, so the search starts anew at the next packet that begins.
    if (payload_.Size() > kPatience) Reset();
}

void CVideoStream::CutByHeaders() {
    analysed_ = payload_.Offset(payload_.Size());
    analyser_->ParseData(payload_, *this);
    // ParseData can take cut bytes off the front of the payload, so the trail follows only now.
    trail_.ForgetBefore(payload_.Offset(0));
}

int CVideoStream::OnFrame(SP_FRAME_INFO& cut) {
    if (cut.type != FrameType::Video || cut.status == FrameStatus::Damaged) return ParserResult::Ok;
    SP_FRAME_INFO frame = cut;  // the analyser still needs its own
    const std::int64_t begin = frame.framePosition;
    HandOut(frame, begin, begin + frame.frameLength);
    return ParserResult::Ok;
}

void CVideoStream::AddMarked(const StreamPacket& packet) {
    if (packet.begins) {
        const PesHeader& header = *packet.begins;
        const bool isFirst =
            cut_ == Cut::TimeStamps ? header.times.has_value() : (header.marker & PesMarker::NotFirst) == 0;
        if (cut_ == Cut::Markers && header.marker == 0) return;
        if (isFirst) {
            if (cut_ == Cut::Markers) isOpen_ = false;  // its last packet is missing
            // Hands out the picture before this packet, or just clears its bytes where isOpen_ has
            // been set to false above.
            EndMarked();
            isOpen_ = true;
        }
        // This has to come behind EndMarked, which sets the kind back to Predicted. Where both
        // conditions hold, the lack of priority wins.
        if (packet.followsMap) markedSubType_ = VideoSubType::Key;
        if (!header.hasPriority) markedSubType_ = VideoSubType::Bidirectional;
    }
    if (!isOpen_ || !Append(packet)) return;
    if (cut_ == Cut::Markers && packet.begins && (packet.begins->marker & PesMarker::NotLast) == 0)
        EndMarked();
}

void CVideoStream::EndMarked() {
    const std::size_t length = payload_.Size();
    if (std::exchange(isOpen_, false) && length > 0) {
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.encodeType = encodeType_;
        frame.interlace = ScanMode::Progressive;
        const Bytes picture = payload_.All();
        frame.subType = cut_ == Cut::Markers ? markedSubType_ : FindPictureKind(encodeType_, picture);
        if (const auto format = FindVideoFormat(encodeType_, picture)) FillFormat(*format, frame);
        HandOut(frame, payload_.Offset(0), payload_.Offset(length));
        markedSubType_ = VideoSubType::Predicted;
    }
    // Also where nothing was handed out, or the bytes of a broken picture would run into the next
    // one.
    payload_.Clear();
    trail_.ForgetBefore(payload_.Offset(0));
}

void CVideoStream::HandOut(SP_FRAME_INFO& frame, std::int64_t begin, std::int64_t end) {
    // Program streams tell the time of the first picture in a packet alone.
    const std::int64_t number = order_.NumberOf(encodeType_, PayloadBetween(begin, end)),
                       passed = number - std::exchange(number_, number);
    // Time passes in display order, not in the order of the stream. At 25 pictures a second the
    // numbers 0, 3, 1 give steps of 3 * 0.04 = 0.12 s and -2 * 0.04 = -0.08 s.
    SetInterval(interval_ * static_cast<double>(std::abs(passed) <= kMostReordered ? passed : 1));
    const auto times = Describe(frame, begin, end);
    // Before Fill, so that the rate in the header of this key frame already counts for itself.
    if (isKeyFrame(frame))
        if (const auto format = FindVideoFormat(encodeType_, payloadOf(frame))) pace_.SetTold(*format);
    pace_.Fill(frame, times.has_value());
    interval_ = 1 / frameRateOf(frame);
    callback_.OnFrame(frame);
}

void CVideoStream::End() {
    if (cut_ == Cut::Unknown && encodeType_ == 0) SetCodec(CodecOf(DetectVideoCodec(payload_.All())));
    if (cut_ == Cut::Headers) {
        // The analyser learns that nothing follows the last picture. It is taken back below, as
        // packets can come after End.
        payload_.SetEnded(true);
        analyser_->FlushRemainder(payload_, *this);
        payload_.SetEnded(false);
        analysed_ = payload_.Offset(payload_.Size());
    } else if (cut_ == Cut::TimeStamps) {
        EndMarked();
    }
    // A picture cut by markers that is still open lacks its last packet and is dropped here.
    Reset();
}

// The codec and its analyser stay, and so do the rates told and learned: pace_.Reset forgets its
// measurements alone.
void CVideoStream::Reset() {
    CElementaryStream::Reset();
    if (analyser_) analyser_->Reset();
    pace_.Reset();
    isOpen_ = false;
}

}  // namespace Quzon::StreamParser
