#include "streampackage/Src/rtppacket/RtpPacket.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "streampackage/Src/rtppacket/RtpJpeg.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/FrameUnits.h"

namespace Quzon::StreamPackage {

namespace {

namespace LogLevel = Infra::LogLevel;
constexpr Infra::LogSource kLog{"STREAMPACKAGE", "Src\\rtppacket\\rtppacket"};

constexpr int kVideo[] = {VideoCodec::H264High, VideoCodec::H265, VideoCodec::MPEG4, VideoCodec::MJPEG};
constexpr int kAudio[] = {AudioCodec::G711a, AudioCodec::G711uOther, AudioCodec::AAC, AudioCodec::MP2,
                          AudioCodec::PCM8};

constexpr std::size_t kLongestSound = 1500;
constexpr std::uint8_t kFirst = 0x80, kLast = 0x40;  // of the fragments of a unit

std::array<std::uint8_t, 2> Two(std::size_t value) {
    std::array<std::uint8_t, 2> bytes;
    Infra::putBe(bytes.data(), static_cast<std::uint16_t>(value));
    return bytes;
}

}  // namespace

CRtpPacket::CRtpPacket(const SGCallbacks& callbacks, RtpOptions options)
    : CPackage(callbacks), options_(std::move(options)) {
    std::random_device random;
    pictures_.source = random();
    sound_.source = random();
    pictures_.payloadType = options_.pictureType;
    sound_.payloadType = options_.soundType;
    pictures_.prefix = options_.picturePrefix;
    sound_.prefix = options_.soundPrefix;
}

std::span<const int> CRtpPacket::VideoTypes() const { return kVideo; }
std::span<const int> CRtpPacket::AudioTypes() const { return kAudio; }

bool CRtpPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    return frame.type == FrameType::Audio ||
           (frame.type == FrameType::Video &&
            (frame.encodeType == VideoCodec::H264 || std::ranges::count(kVideo, frame.encodeType) > 0));
}

int CRtpPacket::SetExtraData(const void* data, int length) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    std::vector<std::uint8_t> copy;
    if (data && length > 0) copy.assign(bytes, bytes + length);
    constexpr std::size_t kLongest = 4 * UINT16_MAX;
    if (copy.size() > kLongest) return SGResult::Failure;
    extension_ = std::move(copy);
    return SGResult::Ok;
}

int CRtpPacket::GetExtraData(const void** data, int* length) const {
    if (!data || !length) return SGResult::Failure;
    *data = extension_.empty() ? nullptr : extension_.data();
    *length = static_cast<int>(extension_.size());
    return SGResult::Ok;
}

int CRtpPacket::InputData(const SGFrameInfo& frame) {
    if (const int refused = CheckFrame(frame)) return refused;
    out_.Clear();
    ends_.clear();
    medium_ = frame.type == FrameType::Video ? &pictures_ : &sound_;
    const int result = frame.type == FrameType::Video ? PutPicture(frame) : PutSound(frame);
    return result == SGResult::Ok ? Send() : result;
}

int CRtpPacket::PutPicture(const SGFrameInfo& frame) {
    const Bytes payload = payloadOf(frame);
    const bool isH265 = frame.encodeType == VideoCodec::H265, isJpeg = frame.encodeType == VideoCodec::MJPEG;
    medium_->hasLength = !(isH265 || isJpeg) || !medium_->prefix.empty();
    medium_->time = static_cast<std::uint32_t>(clock_.NextPicture(frame).display * 9 / 100);
    constexpr std::size_t kLeast = 16;
    if (Room() < kLeast) return SGResult::Failure;
    if (isJpeg) return PutJpeg(payload);
    if (frame.encodeType == VideoCodec::MPEG4)
        PutPlain(payload);
    else
        PutUnits(payload, isH265);
    return SGResult::Ok;
}

int CRtpPacket::PutSound(const SGFrameInfo& frame) {
    if (options_.soundClock == 0) {
        QZ_LOG_PLACE(kLog, LogLevel::Warn, "AudioSample(%d), AudioGranularity(%d) should not be 0.\n", 0, 0);
        return SGResult::Failure;
    }
    const double time = static_cast<double>(clock_.NextSound(frame, GetAudioFrameDuration(frame)));
    medium_->time = static_cast<std::uint32_t>(std::llround(time * options_.soundClock / 1e6));
    constexpr std::size_t kLeast = 16;
    if (Room() < kLeast) return SGResult::Failure;
    const Bytes payload = payloadOf(frame);
    if (frame.encodeType == AudioCodec::AAC) return PutAac(payload);
    if (frame.encodeType == AudioCodec::MP2) return PutMpegAudio(payload);
    if (frame.encodeType != AudioCodec::PCM16Other) {
        PutPlain(payload);
        return SGResult::Ok;
    }
    if (payload.size() % 2 != 0) return SGResult::Failure;
    std::vector<std::uint8_t> turned(payload.begin(), payload.end());
    for (std::size_t i = 0; i < turned.size(); i += 2) std::swap(turned[i], turned[i + 1]);
    PutPlain(turned, 2 * std::clamp<std::size_t>(frame.channels, 1, 8));
    return SGResult::Ok;
}

void CRtpPacket::PutUnits(Bytes frame, bool isH265) {
    const std::size_t headLength = isH265 ? 2 : 1;
    for (Bytes unit = StreamParser::TakeUnit(frame); !unit.empty(); unit = StreamParser::TakeUnit(frame)) {
        if (unit.size() <= headLength) continue;
        const Bytes content = unit.subspan(headLength);
        if (unit.size() <= Room()) {
            PutPacket({unit});
        } else if (isH265) {
            const std::uint8_t head[] = {static_cast<std::uint8_t>((unit[0] & 0x81) | 49 << 1), unit[1]};
            PutFragments(head, unit[0] >> 1 & 63, content);
        } else {
            const std::uint8_t head[] = {static_cast<std::uint8_t>((unit[0] & 0xE0) | 28)};
            PutFragments(head, unit[0] & 31, content);
        }
    }
    MarkLast();
}

void CRtpPacket::PutFragments(Bytes head, std::uint8_t type, Bytes unit) {
    const std::size_t room = Room() - head.size() - 1;
    for (std::uint8_t place = kFirst; !unit.empty(); place = 0) {
        const Bytes part = unit.first(std::min(unit.size(), room));
        unit = unit.subspan(part.size());
        const std::uint8_t kind[] = {static_cast<std::uint8_t>(type | place | (unit.empty() ? kLast : 0))};
        PutPacket({head, kind, part});
    }
}

int CRtpPacket::PutJpeg(Bytes picture) {
    const auto jpeg = ReadRtpJpeg(picture);
    if (!jpeg) {
        QZ_LOG_PLACE(kLog, LogLevel::Warn, "parse JPEG frame failed.\n");
        return SGResult::Failure;
    }
    constexpr std::uint8_t kOwnTables = 128;
    constexpr std::size_t kLongest = 0xFFFFFF;
    if (jpeg->scan.size() > kLongest) return SGResult::Failure;
    BeWriter head;
    for (Bytes rest = jpeg->scan; !rest.empty();) {
        const std::size_t offset = jpeg->scan.size() - rest.size();
        head.Clear();
        head.Put32(static_cast<std::uint32_t>(offset));
        head.Put({jpeg->type, kOwnTables, jpeg->width, jpeg->height});
        if (jpeg->restartInterval > 0) {
            head.Put16(jpeg->restartInterval);
            head.Put16(0xFFFF);  // packets begin anywhere
        }
        if (offset == 0) {
            head.Put({std::uint8_t{0}, jpeg->precision});
            head.Put16(static_cast<std::uint32_t>(jpeg->tables.size()));
            head.Add(jpeg->tables);
        }
        if (head.Length() >= Room()) return SGResult::Failure;
        const Bytes part = rest.first(std::min(rest.size(), Room() - head.Length()));
        rest = rest.subspan(part.size());
        PutPacket({head.Bytes(), part});
    }
    MarkLast();
    return SGResult::Ok;
}

// Each frame in packets of its own. A part tells how long the whole frame is.
int CRtpPacket::PutAac(Bytes rest) {
    Bytes frame;
    while (StreamParser::TakeAudioFrame(rest, AudioCodec::AAC, frame)) {
        if (frame.size() >= kLongestSound) return SGResult::OutOfMemory;
        const std::uint32_t rate = SampleRateOf(frame);
        frame = WithoutAdtsHeader(frame);
        const auto count = Two(16), length = Two(frame.size() << 3);
        while (!frame.empty()) {
            const Bytes part = frame.first(std::min(frame.size(), Room() - count.size() - length.size()));
            frame = frame.subspan(part.size());
            PutPacket({count, length, part});
        }
        MarkLast();
        if (rate > 0)
            medium_->time += static_cast<std::uint32_t>(std::uint64_t{1024} * options_.soundClock / rate);
    }
    return ends_.empty() ? SGResult::Failure : SGResult::Ok;
}

int CRtpPacket::PutMpegAudio(Bytes frame) {
    constexpr std::array<std::uint8_t, 2> kZero{};
    if (frame.size() + 4 >= kLongestSound) return SGResult::OutOfMemory;
    for (std::size_t offset = 0; offset < frame.size();) {
        const auto place = Two(offset);
        const Bytes part = frame.subspan(offset, std::min(frame.size() - offset, Room() - 4));
        PutPacket({kZero, place, part});
        offset += part.size();
    }
    MarkLast();
    return SGResult::Ok;
}

void CRtpPacket::PutPlain(Bytes frame, std::size_t sample) {
    const std::size_t room = Room() / sample * sample;
    while (!frame.empty()) {
        const Bytes part = frame.first(std::min(frame.size(), room));
        frame = frame.subspan(part.size());
        PutPacket({part});
    }
    MarkLast();
}

std::size_t CRtpPacket::HeaderLength() const {
    return extension_.empty() ? 12 : 16 + (extension_.size() + 3) / 4 * 4;
}

std::size_t CRtpPacket::Room() const {
    const std::size_t unit = options_.largestUnit > 0 ? options_.largestUnit : 1000;
    const std::size_t taken = medium_->prefix.size() + (medium_->hasLength ? 2 : 0) + HeaderLength();
    return unit - std::min(unit, taken);
}

void CRtpPacket::PutPacket(std::initializer_list<Bytes> parts) {
    constexpr std::uint32_t kVersion = 0x80, kExtended = 0x10;
    std::size_t length = HeaderLength();
    for (const Bytes part : parts) length += part.size();
    out_.Add(medium_->prefix);
    if (medium_->hasLength) out_.Put16(static_cast<std::uint32_t>(length));
    lastType_ = out_.Length() + 1;
    out_.Put8(kVersion | (extension_.empty() ? 0 : kExtended));
    out_.Put8(static_cast<std::uint32_t>(medium_->payloadType & 0x7F));
    out_.Put16(++medium_->sequence);
    out_.Put32(medium_->time);
    out_.Put32(medium_->source);
    if (!extension_.empty()) {
        const std::size_t words = (extension_.size() + 3) / 4;
        out_.Put16(0);
        out_.Put16(static_cast<std::uint32_t>(words));
        out_.Add(extension_);
        out_.Zeros(4 * words - extension_.size());
    }
    for (const Bytes part : parts) out_.Add(part);
    ends_.push_back(out_.Length());
}

void CRtpPacket::MarkLast() {
    if (!ends_.empty()) out_.Bytes()[lastType_] |= 0x80;
}

int CRtpPacket::Send() {
    const Bytes all = out_.Bytes();
    if (options_.isWholeFrame) {
        if (!all.empty()) Deliver(all, SGSeek::Append, 0);
        return SGResult::Ok;
    }
    std::size_t begin = 0;
    for (const std::size_t end : ends_) {
        Deliver(all.subspan(begin, end - begin), SGSeek::Append, 0);
        begin = end;
    }
    return SGResult::Ok;
}

}  // namespace Quzon::StreamPackage
