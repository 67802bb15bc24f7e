/*
 * Gathers the payloads of one picture in data_, as a stream with start codes, and hands it out
 * when it ends. Add compares sequence numbers and times to find gaps and the borders of pictures,
 * and the Append methods undo the packing of each codec. End then decides by followsGap_ and
 * isDamaged_ whether the picture is whole, and HandOut describes it. Packets have to come in
 * order, since nothing here sorts them.
 */
#include "streamparser/Src/StreamAnalzyer/RTP/RtpPictures.h"

#include <iterator>
#include <utility>

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr int kFragmentStart = 0x80, kFragmentEnd = 0x40;

}  // namespace

bool CRtpPictures::Knows(int encodeType) {
    return isH264(encodeType) || encodeType == VideoCodec::H265 || encodeType == VideoCodec::MPEG2;
}

CRtpPictures::CRtpPictures(int encodeType) : parser_(CreateESParser(encodeType)) {}

// Leaves handedOut_ alone: End calls this right after a picture was handed out, and its bytes must
// hold until the next Add.
void CRtpPictures::Clear() {
    data_.clear();
    hasPicture_ = isUnitOpen_ = followsGap_ = isDamaged_ = false;
}

void CRtpPictures::Reset() {
    Clear();
    sequence_.reset();
}

// Sequence numbers wrap: the cast makes 65535 + 1 a 0, so a packet 0 behind 65535 is no gap. One
// call can end two pictures, the old one by a new time and the new one by its last packet.
void CRtpPictures::Add(const RtpPacket& packet, const SP_RTP_PARAM& options, IFrameCallBack& callback) {
    // The first one may come in the middle of a picture.
    const bool isGap = !sequence_ || packet.sequence != static_cast<std::uint16_t>(*sequence_ + 1);
    sequence_ = packet.sequence;
    handedOut_.Clear();
    if (packet.payload.empty()) return Clear();
    const bool isNext = packet.time != time_;
    if (isNext && isGap && !hasPicture_) Clear();  // the picture behind these headers is missing
    // This has to come before End: the missing packets may have been the last ones of the picture
    // that ends now.
    isDamaged_ = isDamaged_ || (isGap && !data_.empty());
    if (isNext && hasPicture_) End(options, callback);
    // Comes behind End, which empties data_, so that the gap is noted for the picture that begins
    // with this packet.
    if (data_.empty()) followsGap_ = isGap;
    time_ = packet.time;
    const std::size_t before = data_.size();
    Append(packet.payload);
    hasPicture_ = hasPicture_ || parser_->HasPicture(Bytes(data_).subspan(before));
    // Reset also forgets the sequence number, so the next packet counts as one behind a gap.
    if (data_.size() > kLargestFrame) Reset();
    if (!packet.isLast) return;
    // Parameter sets that were sent apart belong to the next picture.
    if (hasPicture_)
        End(options, callback);
    else if (isDamaged_)
        Clear();
}

void CRtpPictures::Append(Bytes payload) {
    constexpr std::size_t kMpegHeader = 4;
    switch (parser_->GetEncodeType()) {
        case VideoCodec::H265:
            return AppendH265(payload);
        case VideoCodec::MPEG2:
            // The stream has its own start codes, so nothing is put before it; only the four bytes
            // that RTP adds are dropped.
            if (payload.size() > kMpegHeader)
                data_.insert(data_.end(), payload.begin() + kMpegHeader, payload.end());
            return;
        default:
            return AppendH264(payload);
    }
}

void CRtpPictures::AppendH264(Bytes payload) {
    enum : int { kAggregation = 24, kFragment = 28 };
    const int type = payload[0] & 31;
    if (type == kAggregation) return AppendUnits(payload.subspan(1));
    if (type != kFragment) return AppendUnit(payload);
    if (payload.size() < 3) return;
    // The unit's own header is spread over two bytes: the upper three bits are in the first, the
    // type is in the second. 0x7C and 0x85 give 0x60 | 5 = 0x65.
    const std::uint8_t header[] = {static_cast<std::uint8_t>((payload[0] & 0xE0) | (payload[1] & 31))};
    AppendFragment(header, payload[1], payload.subspan(2));
}

void CRtpPictures::AppendH265(Bytes payload) {
    enum : int { kLastUnit = 47, kAggregation = 48, kFragment = 49 };
    const int type = payload[0] >> 1 & 63;
    if (payload.size() <= 3) return;
    if (type <= kLastUnit) return AppendUnit(payload);
    if (type == kAggregation) return AppendUnits(payload.subspan(2));
    if (type != kFragment) return;
    // The type stands one bit further up here than in the fragment's flags: 0x62 and a third byte
    // of 0x93 give type 19, and so a header byte of 0x26. The second byte is taken as it is.
    const std::uint8_t header[] = {static_cast<std::uint8_t>((payload[0] & 0x81) | (payload[2] & 63) << 1),
                                   payload[1]};
    AppendFragment(header, payload[2], payload.subspan(3));
}

void CRtpPictures::AppendUnit(Bytes unit) {
    data_.insert(data_.end(), std::begin(kStartCode), std::end(kStartCode));
    data_.insert(data_.end(), unit.begin(), unit.end());
    isUnitOpen_ = false;
}

// Several small ones in a packet, each behind its length.
void CRtpPictures::AppendUnits(Bytes units) {
    for (Infra::ByteReader reader(units); reader.left() > 0;) {
        const Bytes unit = reader.take(reader.be<std::uint16_t>());
        // A length that reaches past the end stops the loop, but the units before it stay in the
        // picture.
        if (!reader.ok()) return;
        if (!unit.empty()) AppendUnit(unit);
    }
}

void CRtpPictures::AppendFragment(Bytes header, int flags, Bytes fragment) {
    if (flags & kFragmentStart) {
        AppendUnit(header);
    } else if (!isUnitOpen_) {  // it lacks its beginning
        isDamaged_ = true;
        return;
    }
    // Has to follow AppendUnit, which closes the unit. A whole unit between fragments closes it
    // too, and the fragments behind that count as damage.
    isUnitOpen_ = (flags & kFragmentEnd) == 0;
    data_.insert(data_.end(), fragment.begin(), fragment.end());
}

void CRtpPictures::End(const SP_RTP_PARAM& options, IFrameCallBack& callback) {
    // Pictures that are dropped are counted too, so the numbers of those handed out show where
    // some are missing.
    ++number_;
    // A gap before the picture does no harm if the data begins like a frame: then the missing
    // packets belonged to others.
    const bool isWhole = !isDamaged_ && (!followsGap_ || parser_->IsFrameStart(data_));
    if (isWhole || options.discardFlag == 0) HandOut(options, callback);
    Clear();
}

// The difference of times is taken as signed, which covers both a wrap and a step back: from
// 0xFFFFFF00 to 0x100 is +512, from 9000 to 6000 is -3000.
void CRtpPictures::HandOut(const SP_RTP_PARAM& options, IFrameCallBack& callback) {
    // Pictures that are shown earlier than they come have an earlier time.
    if (lastTime_) passed_ += static_cast<std::int32_t>(time_ - *lastTime_);
    lastTime_ = time_;
    const Bytes picture = handedOut_.Push(std::exchange(data_, {}));
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.streamType = StreamType::RTP;
    frame.encodeType = parser_->GetEncodeType();
    frame.payload = frame.frame = picture.data();
    frame.payloadLength = frame.frameLength = static_cast<int>(picture.size());
    frame.channelId = options.channelId;
    // 90 ticks are a millisecond, so 3600 ticks give 40.
    frame.timeStamp = static_cast<std::uint32_t>(passed_ / 90);
    frame.interlace = ScanMode::Progressive;
    parser_->ParseFrameInfo(picture, frame);
    // A rate from the options goes before what the stream says, which is looked up in key frames
    // only.
    if (options.frameRate > 0)
        pace_.SetTold({.rate = static_cast<std::uint64_t>(options.frameRate)});
    else if (const auto format =
                 isKeyFrame(frame) ? FindVideoFormat(frame.encodeType, picture) : std::nullopt)
        pace_.SetTold(*format);
    pace_.Fill(frame, true);
    frame.number = number_;
    callback.OnFrame(frame);
}

}  // namespace Quzon::StreamParser
