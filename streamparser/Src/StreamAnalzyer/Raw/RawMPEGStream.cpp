/*
 * Cuts MPEG-2 and MPEG-4 video into frames on top of the start code search of CStreamParseBase.
 * BuildFrame asks FindPictureEnd where the picture stops and returns false until that is known;
 * only then does it run the parser, read the extra headers and count the frame. FindPictureEnd
 * keeps its progress in search_, so a frame that arrives in pieces is not walked again from its
 * start. MPEG-2 adds the joining of two fields, MPEG-4 the sound frames between pictures, which
 * are built and numbered apart from the video.
 */
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"

#include <algorithm>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kStartCode = 4;
constexpr std::uint32_t kPrefix = 0x00000100;
constexpr std::size_t kPictureHeaders = 32;  // of MPEG-2, up to what tells fields

constexpr std::size_t kSoundHeader = 8, kLongSoundHeader = 16;
constexpr int kSoundStreamType = 6;

}  // namespace

std::optional<std::size_t> CRawMPEGStream::FindPictureEnd(const CLogicData& input, std::size_t start) {
    const std::int64_t base = input.Offset(0);
    // Progress is kept as stream offsets, since positions shift when input is consumed. Another
    // frame offset starts afresh behind its own start code, which may already be that of the
    // picture.
    if (search_.frame != input.Offset(start))
        search_ = {input.Offset(start), input.Offset(start + kStartCode),
                   input.Byte(start + 3) == pictureCode_, false};
    for (;;) {
        const auto next = FindNextStartCode(input, static_cast<std::size_t>(search_.from - base));
        if (!next) return std::nullopt;
        const std::uint8_t code = input.Byte(*next + 3);
        if (search_.picture && !search_.otherField && code == pictureCode_) {
            const Bytes rest = input.All().subspan(*next);
            // Too few bytes to tell a second field from a new picture. search_.from stays where it
            // is, so the next call finds this same code again and decides then.
            if (rest.size() < kPictureHeaders && !input.Ended()) return std::nullopt;
            search_.otherField = IsOtherField(input.GetData(start, *next - start),
                                              rest.first(std::min(rest.size(), kPictureHeaders)));
            if (search_.otherField) {
                search_.from = input.Offset(*next + kStartCode);
                continue;
            }
        }
        // Codes before the picture are headers and are stepped over. Behind it, the first accepted
        // code ends the frame, unless it was taken above as the other field.
        if (search_.picture || *next == input.Size() || IsForeignCode(code)) return next;
        search_.picture = code == pictureCode_;
        search_.from = input.Offset(*next + kStartCode);
    }
}

bool CRawMPEGStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const auto end = FindPictureEnd(input, start);
    if (!end) return false;
    const Bytes bytes = input.GetData(start, *end - start);
    frame.type = FrameType::Video;
    frame.encodeType = parser_->GetEncodeType();
    frame.streamType = GetStreamType();
    frame.frame = frame.payload = bytes.data();
    frame.frameLength = frame.payloadLength = static_cast<int>(bytes.size());
    // Counted only behind the wait above; an earlier increment would run again at each retry and
    // leave gaps in the numbers.
    frame.number = ++number_;
    // A failed parse does not lose the frame: it keeps its full length and is handed out with this
    // status.
    if (parser_->ParseFrameInfo(bytes, frame) != 0) frame.status = FrameStatus::ParserFailed;
    ReadHeaders(bytes, frame);
    frame.interlace = ScanMode::Progressive;
    keyFrame_.FillFrameInfo(frame);
    return true;
}

void CRawMPEGStream::Reset() {
    CStreamParseBase::Reset();
    // This puts frame back to -1, so the next frame is searched from its own start. The frame
    // counters are not touched and go on.
    search_ = {};
}

bool CRawMPEG2Stream::IsStartCode(std::uint32_t window) {
    // Slice and extension codes are left out on purpose of the search: they lie inside a picture
    // and must not end it.
    return window == (kPrefix | Mpeg2Code::Picture) || window == (kPrefix | Mpeg2Code::Sequence) ||
           window == (kPrefix | Mpeg2Code::GroupOfPictures);
}

bool CRawMPEG2Stream::IsOtherField(Bytes frame, Bytes picture) const {
    const int structure = FindMpeg2Structure(frame);
    // Fields are 1 and 2, a whole frame is 3. A 1 followed by a 2 gives 3 and joins; 1 followed by
    // 1 gives 0 and begins a new frame.
    return (structure == 1 || structure == 2) && (structure ^ FindMpeg2Structure(picture)) == 3;
}

bool CRawMPEG4Stream::IsStartCode(std::uint32_t window) {
    if ((window & ~0xFFu) != kPrefix) return false;
    const std::uint32_t code = window & 0xFF;
    return code <= Mpeg4Code::LastLayer || code == Mpeg4Code::Sequence ||
           code == Mpeg4Code::GroupOfPictures || code == Mpeg4Code::Picture || code == Mpeg4Code::Sound;
}

// Without this, headers followed by sound would swallow the sound frame while the search goes on
// for their picture.
bool CRawMPEG4Stream::IsForeignCode(std::uint8_t code) const { return code == Mpeg4Code::Sound; }

bool CRawMPEG4Stream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    return input.Byte(start + 3) == Mpeg4Code::Sound ? BuildSound(input, start, frame)
                                                     : CRawMPEGStream::BuildFrame(input, start, frame);
}

bool CRawMPEG4Stream::BuildSound(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const Bytes header = input.GetData(start, kSoundHeader);
    if (header.empty()) return false;
    const std::size_t length = Infra::getLe<std::uint16_t>(&header[6]);
    // The start code behind the frame confirms it.
    const std::size_t confirmed = input.Ended() ? 0 : kStartCode;
    const std::size_t longest = isLegacy_ ? kLongSoundHeader : kSoundHeader;
    // With a length of 160 this asks for 8 + 160 + 4 = 172 bytes, or 168 once the input has ended.
    if (input.Size() - start < kSoundHeader + length + confirmed) return false;
    const auto leadsOn = [&](std::size_t headerLength) {
        const Bytes next = input.GetData(start + headerLength + length, kStartCode);
        return !next.empty() && IsNextStartCode(Infra::getBe<std::uint32_t>(next.data()));
    };
    std::size_t headerLength = kSoundHeader;
    // The short header is tried first. If no start code follows it, the long one is taken when a
    // start code follows that, or when the input ends exactly there: 16 + 160 = 176 bytes. If
    // neither fits, the short one stays and CheckFrame marks the frame as damaged.
    if (isLegacy_ && !leadsOn(kSoundHeader)) {
        if (!input.Ended() && input.Size() - start < longest + length + confirmed) return false;
        const bool isLastLong = input.Ended() && input.Size() - start == longest + length;
        if (isLastLong || leadsOn(longest)) headerLength = longest;
    }
    if (!TakeFrame(input, start, headerLength, length, frame)) return false;
    frame.type = FrameType::Audio;
    frame.streamType = kSoundStreamType;
    frame.encodeType = header[4];
    frame.channels = 1;
    frame.bitsPerSample = header[4] == AudioCodec::PCM8 || header[4] == AudioCodec::Talk ? 8 : 16;
    // An index beyond the table falls back to its first rate.
    frame.sampleRate =
        static_cast<int>(Qzav::kSampleRates[header[5] < Qzav::kSampleRates.size() ? header[5] : 0]);
    frame.number = ++soundNumber_;
    return true;
}

void CRawMPEG4Stream::CheckFrame(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Audio) return;
    const Bytes next = input.GetData(start + static_cast<std::size_t>(frame.frameLength), kStartCode);
    // No bytes behind the sound means that the input ended there, which is no damage. Anything but
    // a start code means that the length was wrong; CutFrame then lets FindFrameEnd stretch the
    // frame to the next start code.
    if (next.empty() || IsNextStartCode(Infra::getBe<std::uint32_t>(next.data()))) return;
    frame.status = FrameStatus::Damaged;
    frame.frameLength = static_cast<int>(kStartCode);
}

void CRawMPEG4Stream::ReadHeaders(Bytes headers, SP_FRAME_INFO& frame) {
    // Stops at the picture code, so picture data is never read as headers.
    for (Bytes unit = headers; NextUnit(unit) && unit[0] != Mpeg4Code::Picture;) {
        if (unit[0] == Mpeg4Code::GroupOfPictures) {
            // Five bits of hour, six of minute, one marker, six of second: 01100 100010 1 111000
            // is 12:34:56.
            CBitReader bits(unit.subspan(1));
            frame.time.hour = static_cast<int>(bits.GetBits(5));
            frame.time.minute = static_cast<int>(bits.GetBits(6));
            bits.GetBit();
            frame.time.second = static_cast<int>(bits.GetBits(6));
        }
        // Recorders without timing in the layer header tell the rate here.
        if (unit[0] == Mpeg4Code::UserData && unit.size() > 7 && frame.frameRate == 0) {
            // 255 stands for 1, while 0 and values from 101 to 254 give 25; a 12 stays 12. The
            // result is never 0, so the first such unit wins.
            const int rate = unit[7];
            frame.frameRate = rate == 255 ? 1 : rate == 0 || rate > 100 ? 25 : rate;
        }
    }
}

}  // namespace Quzon::StreamParser
