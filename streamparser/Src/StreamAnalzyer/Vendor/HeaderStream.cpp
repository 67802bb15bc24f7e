/*
 * Cuts a stream into frames by the headers of its recorder and tells whether a stream has such
 * headers; what differs between recorders comes from a HeaderFormat. BuildFrame reads the header,
 * takes the end from its length or from FindNextHeader, checks what follows and hands the payload
 * to TakePayload. It returns false while bytes are missing and is then called again for the same
 * frame. Describe fills in the frame and keeps codec, parser, time stamp and counters from one
 * frame to the next.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

#include <algorithm>
#include <cmath>

#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kMarker = 4;
constexpr std::size_t kBlindStep = 8;

// A header without a length can't be judged here and passes. Lengths of 0, below 0 or above
// kLargestFrame don't.
bool MakesSense(const HeaderedFrame& header) {
    return !header.payload || (*header.payload > 0 && *header.payload <= std::int64_t{kLargestFrame});
}

// Just the marker is given up, so a true header among the bytes behind it can still be found.
void CallDamaged(SP_FRAME_INFO& frame) {
    frame.status = FrameStatus::Damaged;
    frame.payload = nullptr;
    frame.payloadLength = 0;
    frame.frameLength = kMarker;
}

}  // namespace

// With 0 the codec stays open, and Describe asks again at the next picture.
int FindEncodeType(Bytes picture) {
    switch (DetectVideoCodec(picture)) {
        case DetectedCodec::MPEG4:
            return VideoCodec::MPEG4;
        case DetectedCodec::H264:
            return VideoCodec::H264;
        case DetectedCodec::H265:
            return VideoCodec::H265;
        default:
            return 0;
    }
}

bool CHeaderStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const Bytes rest = input.All().subspan(start);
    // At the end of the input a short header is read all the same, with zeros for what is missing.
    if (rest.size() < format_->longestHeader && !input.Ended()) return false;
    frame.frame = rest.data();
    frame.streamType = GetStreamType();
    const CHeaderFields fields(rest);
    auto header = format_->read(fields);
    if (!header) {
        CallDamaged(frame);
        return true;
    }
    std::size_t next = 0;
    if (header->payload) {
        next = start + header->header + static_cast<std::size_t>(*header->payload);
    } else {
        const auto end = FindNextHeader(input, start, header->header);
        if (!end) return false;
        next = *end;
        // From here on both ways are alike: 2064 bytes up to the next marker with a header of 64
        // make a payload of 2000.
        header->payload = static_cast<std::int64_t>(next - start) - static_cast<std::int64_t>(header->header);
    }
    if (!TakeFrame(input, start, header->header, static_cast<std::uint64_t>(*header->payload), frame))
        return false;
    if (frame.status != FrameStatus::Ok) return true;
    if (!format_->standsAlone) {
        const Bytes marker = input.GetData(next, kMarker);
        // The frame is held back until the marker behind it can be seen. At the end of the input
        // nothing needs to follow.
        if (marker.empty() && !input.Ended()) return false;
        if (!marker.empty() && !IsNextStartCode(Infra::getBe<std::uint32_t>(marker.data()))) {
            CallDamaged(frame);
            return true;
        }
    }
    if (frame.payloadLength == 0)
        CallDamaged(frame);
    else
        TakePayload(input, *header, frame);
    return true;
}

std::optional<std::size_t> CHeaderStream::FindNextHeader(const CLogicData& input, std::size_t start,
                                                         std::size_t from) {
    const std::int64_t base = input.Offset(0);
    // The place is kept as an offset in the whole stream, since indexes shift when input is
    // consumed. A frame that needs several calls is thus searched on from there, and another frame
    // starts anew.
    if (search_.frame != input.Offset(start)) search_ = {input.Offset(start), input.Offset(start + from)};
    for (;;) {
        const auto next = FindNextStartCode(input, static_cast<std::size_t>(search_.from - base));
        if (!next || *next >= input.Size()) return next;
        const Bytes rest = input.All().subspan(*next);
        if (rest.size() < format_->longestHeader && !input.Ended()) return std::nullopt;
        const CHeaderFields fields(rest);
        // A marker that can follow but not begin a frame ends it at once. One that begins a frame
        // must also have a header that can be read.
        if (!format_->begins(fields.be32(0)) || format_->read(fields)) return next;
        // One byte on and not four, as the true marker may overlap the false one.
        search_.from = input.Offset(*next + 1);
    }
}

// Formats that stand alone go on in steps of 8 bytes, or fewer at the end, without looking for a
// next marker.
bool CHeaderStream::FindFrameEnd(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    if (!format_->standsAlone) return CStreamParseBase::FindFrameEnd(input, start, frame);
    frame.frameLength = static_cast<int>(std::min(kBlindStep, input.Size() - start));
    return true;
}

bool CHeaderStream::PassHeader(const CLogicData& input, std::size_t start, std::size_t length,
                               SP_FRAME_INFO& frame) {
    frame.frameLength = static_cast<int>(length);
    return !input.GetData(start, length).empty();
}

void CHeaderStream::TakeEndMark(const CLogicData& input, std::uint32_t mark, SP_FRAME_INFO& frame) {
    // The frame must point into this same input, or the difference means nothing.
    const auto start = static_cast<std::size_t>(frame.frame - input.All().data());
    const Bytes behind = input.GetData(start + static_cast<std::size_t>(frame.frameLength), kMarker);
    if (!behind.empty() && Infra::getBe<std::uint32_t>(behind.data()) == mark) frame.frameLength += kMarker;
}

void CHeaderStream::Describe(const HeaderedFrame& header, SP_FRAME_INFO& frame) {
    frame.type = header.type;
    // Play holds sound against the pictures: where it has no time, it has theirs.
    timeStamp_ = header.timeStamp.value_or(timeStamp_);
    frame.timeStamp = timeStamp_;
    frame.time = header.time;
    if (header.type == FrameType::Audio) {
        frame.encodeType = header.encodeType;
        frame.sampleRate = header.sampleRate;
        frame.bitsPerSample = 16;
        frame.channels = 1;
        frame.number = ++sounds_;
    }
    // Frames of type None have their type and times by now and get no number.
    if (header.type != FrameType::Video) return;

    const Bytes picture = payloadOf(frame);
    // The header's word counts first, then the codec of the picture before; the bytes are examined
    // when neither is known.
    const int encodeType = header.encodeType ? header.encodeType
                           : encodeType_     ? encodeType_
                                             : FindEncodeType(picture);
    if (encodeType != encodeType_) parser_ = CreateESParser(encodeType);
    frame.encodeType = encodeType_ = encodeType;
    // The parser goes first so that the header can overrule it; zeros in the header leave what the
    // parser found.
    if (parser_) parser_->ParseFrameInfo(picture, frame);
    frame.subType = header.subType.value_or(frame.subType);
    if (header.width) frame.width = header.width;
    if (header.height) frame.height = header.height;
    if (header.frameRate) frame.frameRate = header.frameRate;
    frame.interlace = ScanMode::Progressive;
    ++pictures_;
    frame.number = header.number.value_or(pictures_);
    // What neither the recorder nor the stream tells the times do.
    const float measured = rate_.InputFrame(frame);
    // The measured rate is rounded: 24.98 becomes 25. Below 1 it is left out.
    if (frame.frameRate == 0 && measured >= 1) frame.frameRate = static_cast<int>(std::lround(measured));
    keyFrame_.FillFrameInfo(frame);
}

std::size_t CHeaderStream::DetectAtStart(const HeaderFormat& format, Bytes data) {
    const CHeaderFields fields(data);
    if (!format.proves || !format.begins(fields.be32(0))) return 0;
    const std::size_t proof = format.proves(fields);
    const auto header = format.read(fields);
    // A proof of 0 passes the comparison too, but returns 0 and so means no.
    return proof <= data.size() && header && MakesSense(*header) ? proof : 0;
}

std::size_t CHeaderStream::Detect(const HeaderFormat& format, Bytes data) {
    std::size_t certain = DetectAtStart(format, data);
    if (certain) return certain;
    // The first frame that is proved by the next one; a longer one before it may turn out to be none.
    for (std::size_t at = 0; at + kMarker <= (certain ? certain : data.size()); ++at) {
        if (!format.begins(Infra::getBe<std::uint32_t>(&data[at]))) continue;
        const Bytes rest = data.subspan(at);
        // Later places have even fewer bytes behind them, so the search can end.
        if (rest.size() < format.longestHeader) break;
        const CHeaderFields fields(rest);
        const auto header = format.read(fields);
        // Sound has nothing by which it could be told from other bytes.
        if (!header || header->type != FrameType::Video) continue;
        std::size_t next = at + header->header;
        if (header->payload) {
            if (!MakesSense(*header)) continue;
            next += static_cast<std::size_t>(*header->payload);
        } else {
            while (next + kMarker <= data.size() && !format.begins(Infra::getBe<std::uint32_t>(&data[next])))
                ++next;
        }
        // A shorter frame may still begin further on, so this one is just passed over.
        if (next + kMarker > data.size()) continue;
        if (!format.MayFollow(Infra::getBe<std::uint32_t>(&data[next]))) continue;
        // A header isn't read before so many bytes are there.
        const std::size_t proof = std::max(next + kMarker, at + format.longestHeader);
        // The smallest proof wins. A frame at 0 with a header of 16 and a payload of 500 has its
        // next marker at 516 and is certain after 520 bytes.
        if (!certain || proof < certain) certain = proof;
    }
    return certain;
}

}  // namespace Quzon::StreamParser
