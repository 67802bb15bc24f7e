/*
 * Turns H.264 pictures and AAC, G.711 or PCM sound into FLV tags and hands them to the caller with
 * their place in the file. InputData clears one shared buffer, PutPicture or PutSound fills it
 * with tags, and Append delivers it and only then moves the end of the file on. While that end is
 * zero, sound and pictures that aren't key frames are dropped. Unless the output is live, Finish
 * writes the header again over the first one, now with the totals gathered on the way; that works
 * because its length doesn't depend on its values.
 */
#include "streampackage/Src/flvpacket/FlvPacket.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>
#include <string_view>

#include "streampackage/Src/tool/AudioTool.h"
#include "streampackage/Src/tool/CodecConfig.h"

namespace Quzon::StreamPackage {

namespace {

constexpr int kVideo[] = {VideoCodec::H264High};
constexpr int kAudio[] = {AudioCodec::G711a, AudioCodec::G711uOther, AudioCodec::AAC};

enum : std::uint32_t { kSoundTag = 8, kPictureTag = 9, kScriptTag = 18 };
enum : std::uint32_t { kKey = 0x17, kPredicted = 0x27 };  // in H.264
enum : std::uint32_t { kConfig = 0, kFrame = 1, kEndOfSequence = 2 };
constexpr std::uint32_t kTagHead = 11;
constexpr std::size_t kLongestData = 0xFFFFFF;
constexpr std::int64_t kMillisecond = 1000;  // µs

// The rates that there are, each as recorders round it and exactly.
constexpr int kPcmRates[] = {5500, 5512, 11000, 11025, 22000, 22050, 44000, 44100};

bool IsPcm(int encodeType) { return encodeType == AudioCodec::PCM8 || encodeType == AudioCodec::PCM16Other; }

std::uint8_t FormatOf(const SGFrameInfo& sound) {
    const int bits = sound.bitsPerSample == 8 ? 0 : 2;
    switch (sound.encodeType) {
        case AudioCodec::G711a:
            return 0x70;
        case AudioCodec::G711uOther:
            return 0x80;
        case AudioCodec::AAC:
            return static_cast<std::uint8_t>(0xAD | bits);
        default: {
            // The table holds each rate twice, so half the index is the rate's two-bit code. 44100
            // has index 7 and code 3; with 16 bits and two channels that makes 0x30 | 0x0C | 2 | 1
            // = 0x3F. The rate has to be in the table.
            const auto rate = std::ranges::find(kPcmRates, sound.sampleRate) - std::begin(kPcmRates);
            return static_cast<std::uint8_t>(0x30 | rate / 2 << 2 | bits | (sound.channels == 2 ? 1 : 0));
        }
    }
}

// Whatever is written as long as it lives is in the tag.
class Tag {
public:
    // Leaves four bytes for type and length, which are known only at the end. The time goes in
    // with its low 24 bits first and the top eight behind them: 0x01020304 becomes 02 03 04 01.
    Tag(BeWriter& out, std::uint32_t type, std::int64_t milliseconds)
        : out_(out), type_(type), begin_(out.Length()) {
        const auto time = static_cast<std::uint32_t>(milliseconds);
        out.Put32(0);
        out.Put24(time);
        out.Put8(time >> 24);
        out.Put24(0);
    }
    // The head gets the length of the content alone; the number behind the tag counts the head as
    // well. For a content of 100 bytes they are 100 and 111. The buffer mustn't be cleared while a
    // Tag lives.
    ~Tag() {
        const auto length = static_cast<std::uint32_t>(out_.Length() - begin_);
        out_.Change(begin_, type_ << 24 | (length - kTagHead));
        out_.Put32(length);
    }
    Tag(const Tag&) = delete;
    Tag& operator=(const Tag&) = delete;

private:
    BeWriter& out_;
    const std::uint32_t type_;
    const std::size_t begin_;
};

void PutName(BeWriter& out, std::string_view name) {
    out.Put16(static_cast<std::uint32_t>(name.size()));
    for (const char letter : name) out.Put8(static_cast<std::uint8_t>(letter));
}

// The value is stored as the eight bytes of a double, so an entry keeps its length whatever the
// number. Finish relies on that when it replaces the header.
void PutNumber(BeWriter& out, std::string_view name, double value) {
    PutName(out, name);
    out.Put8(0);
    out.Put({std::bit_cast<std::uint64_t>(value)});
}

}  // namespace

std::span<const int> CFlvPacket::VideoTypes() const { return kVideo; }
std::span<const int> CFlvPacket::AudioTypes() const { return kAudio; }

bool CFlvPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    if (frame.type == FrameType::Video)
        return frame.encodeType == VideoCodec::H264High || frame.encodeType == VideoCodec::H264;
    if (frame.type != FrameType::Audio) return false;
    if (IsPcm(frame.encodeType))
        return std::ranges::count(kPcmRates, frame.sampleRate) > 0 &&
               (frame.bitsPerSample == 8 || frame.bitsPerSample == 16) &&
               (frame.channels == 1 || frame.channels == 2);
    // To players G.711 is always the same.
    return frame.encodeType == AudioCodec::AAC || (std::ranges::count(kAudio, frame.encodeType) > 0 &&
                                                   frame.sampleRate == 8000 && frame.channels == 1);
}

int CFlvPacket::InputData(const SGFrameInfo& frame) {
    if (const int refused = CheckFrame(frame)) return refused;
    out_.Clear();
    return frame.type == FrameType::Video ? PutPicture(frame) : PutSound(frame);
}

int CFlvPacket::PutPicture(const SGFrameInfo& frame) {
    const bool isKey = isKeySubType(frame.subType);
    if (end_ == 0 && !isKey) return SGResult::Ok;  // nothing could decode it
    const PictureTimes times = clock_.NextPicture(frame);
    if (end_ == 0) {
        start_ = times.decoding;
        told_.width = frame.width;
        told_.height = frame.height;
        PutHead(out_);
    }
    // Both times are cut to milliseconds before they are subtracted, so tag time plus offset gives
    // exactly the display time. 33,366 and 100,100 µs after the start become 33 and 100, with an
    // offset of 67.
    const std::int64_t decoding = (times.decoding - start_) / kMillisecond,
                       display = (times.display - start_) / kMillisecond;
    const Bytes payload = payloadOf(frame);
    if (isKey) PutPictureConfig(payload, decoding);
    const std::size_t begin = out_.Length();
    std::size_t length = 0;
    {
        // Has to end before the length is checked and the buffer delivered, because the destructor
        // fills in the size.
        const Tag tag(out_, kPictureTag, decoding);
        out_.Put8(isKey ? kKey : kPredicted);
        out_.Put8(kFrame);
        out_.Put24(static_cast<std::uint32_t>(display - decoding));
        length = out_.Length();
        StreamParser::AppendWithLengths(payload, out_.Bytes());
        length = out_.Length() - length;
    }
    // Either the payload yielded nothing, or the tag is too long for the 24 bits of its length.
    // Nothing has been delivered yet, so the file stays as it was.
    if (length == 0 || out_.Length() - begin > kLongestData) return SGResult::Failure;
    lastPicture_ = decoding;
    const auto [rate, per] = clock_.Rate();
    const double shownUpTo =
        static_cast<double>(times.display) / 1e6 + static_cast<double>(per) / static_cast<double>(rate);
    // With reordered pictures a later one can have an earlier display time, hence the maximum. At
    // 25 pictures per second, one shown at 2 s lasts up to 2.04 s.
    told_.duration = std::max(told_.duration, shownUpTo);
    return Append();
}

// A recorder can change the size of its pictures at a key frame.
void CFlvPacket::PutPictureConfig(Bytes key, std::int64_t time) {
    const StreamParser::ParameterSets sets = StreamParser::FindParameterSets(VideoCodec::H264, key);
    BeWriter config;
    PutAvcConfig(config, sets);
    // The first key frame gets a configuration in any case, later ones only if they carry an SPS
    // and the result differs from the last one.
    if (end_ > 0 && (sets.sps.empty() || config.Bytes() == config_)) return;
    config_ = config.Bytes();
    const Tag tag(out_, kPictureTag, time);
    out_.Put8(kKey);
    out_.Put32(kConfig);
    out_.Add(config_);
}

int CFlvPacket::PutSound(SGFrameInfo frame) {
    // Noted before the frame may be dropped, so that the header written with the first picture
    // already announces sound that came ahead of it.
    hasSound_ = true;
    if (end_ == 0) return SGResult::Ok;
    const auto format = ReadSoundFormat(frame);
    if (!format) return SGResult::Failure;
    if (!track_.Holds(frame)) return SGResult::Ok;
    frame.sampleRate = format->sampleRate;
    const double duration = GetAudioFrameDuration(frame);
    const std::int64_t time = clock_.NextSound(frame, duration);
    told_.duration = std::max(told_.duration, static_cast<double>(time) / 1e6 + duration / 1e3);
    const auto milliseconds = [&](std::int64_t offset) {
        // Sound from before the first picture's decoding time would get a negative time; it is put
        // at 0 instead.
        return std::max<std::int64_t>(time - start_ + offset, 0) / kMillisecond;
    };
    if (soundFormat_ == 0) BeginSound(frame, format->aacConfig, milliseconds(0));
    const int result = PutSoundFrames(frame, [&](const SoundFrame& one) {
        if (one.data.size() + 2 > kLongestData) return SGResult::Failure;
        const Tag tag(out_, kSoundTag, milliseconds(one.offset));
        out_.Put8(soundFormat_);
        if (frame.encodeType == AudioCodec::AAC) out_.Put8(kFrame);
        out_.Add(one.data);
        return SGResult::Ok;
    });
    return result == SGResult::Ok ? Append() : result;
}

void CFlvPacket::BeginSound(const SGFrameInfo& frame, std::uint16_t aacConfig, std::int64_t time) {
    soundFormat_ = FormatOf(frame);
    // The upper half of the format byte is the codec: 0xAF gives 10 for AAC. The first header is
    // out by now, so these values reach the file only through Finish.
    told_.soundCodec = soundFormat_ >> 4;
    told_.sampleRate = frame.sampleRate;
    told_.sampleSize = frame.bitsPerSample == 8 ? 8 : 16;
    told_.isStereo = frame.channels == 2;
    if (frame.encodeType != AudioCodec::AAC) return;
    const Tag tag(out_, kSoundTag, time);
    out_.Put8(soundFormat_);
    out_.Put8(kConfig);
    out_.Put16(aacConfig);
}

void CFlvPacket::PutHead(BeWriter& out) const {
    constexpr std::uint8_t kSignature[] = {'F', 'L', 'V', 1};
    out.Add(kSignature);
    out.Put8(hasSound_ || isLive_ ? 5 : 1);
    out.Put({9u, 0u});
    const Tag tag(out, kScriptTag, 0);
    out.Put8(2);
    PutName(out, "onMetaData");
    out.Put8(8);
    out.Put32(13);
    const auto [rate, per] = clock_.Rate();
    PutNumber(out, "duration", told_.duration);
    PutNumber(out, "width", told_.width);
    PutNumber(out, "height", told_.height);
    PutNumber(out, "videodatarate", 0);
    PutNumber(out, "framerate", static_cast<double>(rate) / static_cast<double>(per));
    PutNumber(out, "videocodecid", 7);
    PutNumber(out, "audiodatarate", 0);
    PutNumber(out, "audiosamplerate", told_.sampleRate);
    PutNumber(out, "audiosamplesize", told_.sampleSize);
    PutName(out, "stereo");
    out.Put8(1);
    out.Put8(told_.isStereo);
    PutNumber(out, "audiocodecid", told_.soundCodec);
    PutNumber(out, "filesize", static_cast<double>(end_));
    // Two zero bytes for an empty name, then the mark 9, close the list.
    out.Put24(9);
}

int CFlvPacket::Append() {
    if (Deliver(out_.Bytes(), SGSeek::FromStart, end_) != out_.Length()) return SGResult::Failure;
    end_ += static_cast<std::int64_t>(out_.Length());
    return SGResult::Ok;
}

int CFlvPacket::Finish() {
    if (end_ == 0) return SGResult::Failure;
    if (isLive_) return SGResult::Ok;
    out_.Clear();
    {
        const Tag tag(out_, kPictureTag, lastPicture_);
        out_.Put8(kKey);
        out_.Put8(kEndOfSequence);
        out_.Put24(0);
    }
    // Comes before PutHead, which stores a file size that includes this tag. If it fails, the
    // header is still written, but the result is a failure.
    const bool isWritten = Append() == SGResult::Ok;
    BeWriter head;
    PutHead(head);
    return Deliver(head.Bytes(), SGSeek::FromStart, 0) == head.Length() && isWritten ? SGResult::Ok
                                                                                     : SGResult::Failure;
}

}  // namespace Quzon::StreamPackage
