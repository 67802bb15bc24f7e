#include "streampackage/Src/pspacket/PsPacket.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/Checksum.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streampackage/Src/tool/MuxServices.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamPackage {

namespace {

constexpr Infra::LogSource kLog{"STREAMPACKAGE", "Src\\pspacket\\PsPacket"};

constexpr std::int64_t kSecond = 90'000;
constexpr std::int64_t kBytesPerSecond = 307'500;  // as the pack headers tell
constexpr std::size_t kLongestPayload = 61'440;
constexpr std::size_t kLongestSound = UINT16_MAX - 8;
constexpr std::uint32_t kSoundsPerMap = 25;

enum : std::uint8_t { kPack = 0xBA, kSystemHeader = 0xBB, kMap = 0xBC, kSound = 0xC0, kVideo = 0xE0 };
enum : std::uint8_t { kPriority = 0x08, kIsMarker = 0xFC, kNotFirst = 2, kNotLast = 1 };

// Recorders add a number to sizes and rates that nobody outside knows. Readers take these from the pictures
// and the sound.
constexpr std::uint16_t kMask = 0x5A5A;

// The format alone.
void Remember(const SGFrameInfo& frame, SGFrameInfo& format) {
    const int rate = frame.frameRate != 0 ? frame.frameRate : format.frameRate;
    format = frame;
    forgetInput(format);
    format.frameRate = rate;
}

int RateOf(const SGFrameInfo& picture) { return picture.frameRate != 0 ? picture.frameRate : 25; }

// The length of the unit at the start of the data, up to the next start code of three or four bytes.
std::size_t UnitLength(std::span<const std::uint8_t> data, bool onlyLongCodes) {
    using StreamParser::FindStartCode;
    for (std::size_t at = FindStartCode(data, 3); at < data.size(); at = FindStartCode(data, at + 3)) {
        const bool isLong = at > 3 && data[at - 1] == 0;
        if (isLong || !onlyLongCodes) return isLong ? at - 1 : at;
    }
    return data.size();
}

std::uint16_t CodecCodeOf(const SGFrameInfo& frame) {
    const bool isPicture = frame.type == FrameType::Video;
    if (isPicture && frame.encodeType == VideoCodec::MJPEG) return 5;
    if (isPicture && frame.encodeType == VideoCodec::H264High) return VideoCodec::H264Other;
    if (isPicture && frame.encodeType == VideoCodec::H26L) return VideoCodec::H264;
    return static_cast<std::uint16_t>(frame.encodeType);
}

const PsFlavour& FlavourOf(int container) {
    const auto* const found = std::ranges::find(kPsFlavours, container, &PsFlavour::container);
    return found == std::end(kPsFlavours) ? kPsFlavours[0] : *found;
}

}  // namespace

CPsPacket::CPsPacket(const SGCallbacks& callbacks, int container)
    : CPesPackage(callbacks), flavour_(FlavourOf(container)) {}

bool CPsPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    if (frame.type == FrameType::Video) return std::ranges::count(flavour_.video, frame.encodeType) > 0;
    return frame.type == FrameType::Audio && std::ranges::count(flavour_.audio, frame.encodeType) > 0 &&
           (flavour_.sampleRate == 0 || frame.sampleRate == flavour_.sampleRate);
}

int CPsPacket::WriteHeader(const SGHeaderInfo* header) {
    if (!header) return SGResult::Ok;
    SGFrameInfo sound;
    sound.type = FrameType::Audio;
    sound.encodeType = header->audioEncodeType;
    sound.sampleRate = header->sampleRate;
    sound.bitsPerSample = header->bitsPerSample;
    sound.channels = header->channels;
    if (IsFrameSupported(sound)) sound_ = sound;
    SGFrameInfo picture;
    picture.type = FrameType::Video;
    picture.encodeType = header->videoEncodeType;
    picture.width = header->width;
    picture.height = header->height;
    picture.frameRate = header->frameRate;
    if (IsFrameSupported(picture)) picture_ = picture;
    return SGResult::Ok;
}

// Decoders get a second before the first frame is due.
std::int64_t CPsPacket::StartTime(const SGFrameInfo& frame) const {
    return flavour_.isAligned ? 0 : std::int64_t{frame.timeStamp} * 90 + kSecond;
}

CPsPacket::Times CPsPacket::NextTimes(const SGFrameInfo& frame) {
    if (!flavour_.isAligned) return CPesPackage::NextTimes(frame);
    // These count frames, whatever their stamps say, and show each one when the next is decoded.
    SGFrameInfo counted = frame;
    counted.timeStamp = counted.number = 0;
    counted.isStamped = false;
    Times times = CPesPackage::NextTimes(counted);
    const double duration = frame.type == FrameType::Audio ? GetAudioFrameDuration(frame) * 90
                                                           : static_cast<double>(kSecond) / RateOf(frame);
    times.display += std::llround(duration);
    return times;
}

bool CPsPacket::PutPicture(const SGFrameInfo& frame, const Times& times) {
    const bool isKey = isKeySubType(frame.subType);
    Remember(frame, picture_);
    NoteDate(frame, times);
    PutPackHeader(times.decoding, payloadOf(frame).size());
    if (isKey || (flavour_.hasDescriptors && date_ != mapDate_)) {
        if (!flavour_.isAligned) PutSystemHeader();
        PutMap();
    }

    Bytes rest = payloadOf(frame);
    const bool hasUnits = isH264(frame.encodeType) || frame.encodeType == VideoCodec::H265;
    if (hasUnits) {
        const std::size_t start = StreamParser::FindStartCode(rest);
        if (start == rest.size()) {
            QZ_LOG_PLACE(kLog, Infra::LogLevel::Warn,
                         "Cannot find prefix code while encode_type is h264(or h265).\n");
            return false;
        }
        rest = rest.subspan(start > 0 && rest[start - 1] == 0 ? start - 1 : start);
    }
    const bool isMarked = frame.encodeType == VideoCodec::H26L;
    PesHead head{.id = kVideo, .display = times.display};
    if (!flavour_.isAligned) head.decoding = times.decoding;
    while (!rest.empty()) {
        const std::size_t unit = hasUnits ? UnitLength(rest, flavour_.isAligned) : rest.size();
        const Bytes payload = rest.first(std::min(unit, kLongestPayload));
        rest = rest.subspan(payload.size());
        if (isMarked) {
            const int place = (head.display ? 0 : kNotFirst) | (rest.empty() ? 0 : kNotLast);
            head.marker = static_cast<std::uint8_t>(kIsMarker | place);
            if (frame.subType != VideoSubType::Bidirectional) head.flags |= kPriority;
        }
        PutPacket(head, payload);
        head.display.reset();
        head.decoding.reset();
    }
    return true;
}

bool CPsPacket::PutSound(const SGFrameInfo& frame, const Times& times) {
    const Bytes payload = payloadOf(frame);
    if (payload.size() > kLongestSound) return false;
    Remember(frame, sound_);
    NoteDate(frame, times);
    PutPackHeader(times.decoding, payload.size());
    if (sounds_++ % kSoundsPerMap == 0) PutMap();
    PutPacket({.id = kSound, .display = times.display}, payload);
    return true;
}

void CPsPacket::PutPacket(PesHead head, Bytes payload) {
    if (flavour_.isAligned) head.stuffing = -(head.Length() + payload.size()) & 3;
    head.Write(payload.size(), out_);
    out_.Add(payload);
}

// The bytes of the frame arrive before it is due, and behind those of the frame before.
void CPsPacket::PutPackHeader(std::int64_t decoding, std::size_t payload) {
    const std::int64_t arrival =
        flavour_.isAligned ? 0 : static_cast<std::int64_t>(payload) * kSecond / kBytesPerSecond;
    out_.Put({0, 0, 1, kPack});
    clock_ = std::max(clock_, decoding - arrival);
    PutPackClock(out_, clock_);
    out_.Put({0x00, 0x60, 0x1B});  // kBytesPerSecond
    if (flavour_.isAligned)
        out_.Put({0xFA, 0xFF, 0xFF});
    else
        out_.Put({0xF8});
}

void CPsPacket::PutSystemHeader() {
    out_.Put({0, 0, 1, kSystemHeader, 0, 9, 0xA1, 0x9A, 0xC9, 0x04, 0x21, 0xFF, 0xE0, 0xE0, 0xE6});
}

void CPsPacket::PutMap() {
    const int types = StreamTypeOf(picture_) << 8 | StreamTypeOf(sound_);
    const int turn = flavour_.isAligned ? 32 : 4;
    if (mapTypes_ != 0 && types != mapTypes_)
        mapVersion_ = static_cast<std::uint8_t>((mapVersion_ + 1) % turn);
    mapTypes_ = types;
    mapDate_ = date_;

    const std::size_t begin = out_.Length();
    out_.Put({0, 0, 1, kMap, 0, 0});
    out_.Put8(flavour_.isAligned ? 0xE1u | mapVersion_ << 1 : 0xE0u | mapVersion_ << 3);
    out_.Put({0xFF, 0, 0, 0, 0});
    const std::size_t entries = out_.Length();
    if (picture_.type != 0 || flavour_.isAligned) PutMapEntry(picture_, kVideo);
    if (sound_.type != 0 || flavour_.isAligned) PutMapEntry(sound_, kSound);
    out_.Change(entries - 2, static_cast<std::uint16_t>(out_.Length() - entries));
    constexpr std::size_t kHead = 6, kChecksum = 4;
    out_.Change(begin + 4, static_cast<std::uint16_t>(out_.Length() - begin - kHead + kChecksum));
    out_.Put({Infra::crc32Mpeg2(Bytes(out_.Bytes()).subspan(begin))});
}

void CPsPacket::PutMapEntry(const SGFrameInfo& format, std::uint8_t id) {
    const bool isPicture = id == kVideo;
    if (flavour_.isAligned) {
        constexpr std::uint8_t kH264 = 0x1B, kG711 = 0x90;
        out_.Put({isPicture ? format.encodeType == VideoCodec::MPEG4 ? StreamTypeOf(format) : kH264 : kG711,
                  id, 0, static_cast<std::uint8_t>(isPicture ? 12 : 0)});
        if (isPicture) PutPictureFormat();
        return;
    }
    out_.Put({StreamTypeOf(format), id, 0, static_cast<std::uint8_t>(flavour_.hasDescriptors ? 20 : 0)});
    if (!flavour_.hasDescriptors) return;
    const auto masked = [](int value) { return static_cast<std::uint16_t>(value + kMask); };
    out_.Put({'Q', 'Z', 'E', 'S', 0, 1});
    out_.Put({CodecCodeOf(format)});
    if (isPicture) {
        out_.Put<std::uint16_t>({masked(format.width), masked(format.height),
                                 static_cast<std::uint16_t>(RateOf(format) * 10), 10});
    } else {
        out_.Put({static_cast<std::uint32_t>(format.sampleRate + kMask)});
        out_.Put({masked(format.bitsPerSample), masked(format.channels)});
    }
    std::array<std::uint8_t, 4> date;
    Infra::putLe(date.data(), date_);
    out_.Add(date);
}

void CPsPacket::PutPictureFormat() {
    out_.Put({0x2A, 10, 0x7F, 0xFF});
    out_.Put({static_cast<std::uint32_t>(kSecond / (2 * RateOf(picture_)))});
    out_.Put({0x1F, 0xFE, static_cast<std::uint8_t>(picture_.width / 8),
              static_cast<std::uint8_t>(picture_.height / 8)});
}

void CPsPacket::NoteDate(const SGFrameInfo& frame, const Times& times) {
    if (!flavour_.hasDescriptors) return;
    if (startTime_ < 0) {
        startTime_ = times.decoding;
        startDate_ = CurrentClock();
    }
    date_ = PackClock(frame.wallClock != 0 ? frame.wallClock
                                           : startDate_ + (times.decoding - startTime_) / kSecond);
}

}  // namespace Quzon::StreamPackage
