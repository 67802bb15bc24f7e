/*
 * Turns video and audio frames into the packets of an ASF file or broadcast. A frame is checked,
 * gets a time counted from the first key frame and reaches PutObject, which cuts it into packets
 * and delivers them at `end_`. The steps share one header object, raise its packet count and
 * duration, and send it in front of the first packet. At the end a file gets its index and the
 * header once more, while a broadcast gets neither.
 */
#include "streampackage/Src/asfpacket/AsfPacket.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "infra/Utils/ByteReader.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streampackage/Src/tool/CodecConfig.h"
#include "streamparser/Src/ESParse/AudioFrame.h"

namespace Quzon::StreamPackage {

namespace {

constexpr int kVideo[] = {VideoCodec::H264High, VideoCodec::MPEG4, VideoCodec::MJPEG, VideoCodec::H265};
constexpr int kAudio[] = {AudioCodec::G711a, AudioCodec::G711uOther, AudioCodec::AAC, AudioCodec::PCM16Other,
                          AudioCodec::G711u};

constexpr std::size_t kPacketHead = 28;
constexpr std::size_t kMostInPacket = CAsfHeader::kPacketLength - kPacketHead;
constexpr std::int64_t kMillisecond = 1000, kSecond = 1'000'000;  // µs

}  // namespace

std::span<const int> CAsfPacket::VideoTypes() const { return kVideo; }
std::span<const int> CAsfPacket::AudioTypes() const { return kAudio; }

// Accepts more than VideoTypes and AudioTypes list: whatever isH264 takes, and PCM8.
bool CAsfPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    if (frame.type == FrameType::Video)
        return isH264(frame.encodeType) || std::ranges::count(kVideo, frame.encodeType) > 0;
    return frame.type == FrameType::Audio &&
           (frame.encodeType == AudioCodec::PCM8 || std::ranges::count(kAudio, frame.encodeType) > 0);
}

// Delivers nothing yet, as PutObject sends the header along with the first picture. For a file the
// values given here are passed over: a sound frame describes the sound later.
int CAsfPacket::WriteHeader(const SGHeaderInfo* header) {
    if (header && header->audioEncodeType != 0 && isBroadcast_) {
        SGFrameInfo sound;
        sound.encodeType = header->audioEncodeType;
        sound.sampleRate = header->sampleRate;
        sound.bitsPerSample = header->bitsPerSample;
        sound.channels = header->channels;
        // Nothing is written twice: players get what they need of AAC now or never.
        const bool isAac = sound.encodeType == AudioCodec::AAC;
        header_.SetAudio(sound,
                         isAac ? StreamParser::PlainAacConfig(header->sampleRate, header->channels) : 0);
    }
    return SGResult::Ok;
}

int CAsfPacket::InputData(const SGFrameInfo& frame) {
    if (const int refused = CheckFrame(frame)) return refused;
    return frame.type == FrameType::Video ? PutPicture(frame) : PutSound(frame);
}

int CAsfPacket::PutPicture(const SGFrameInfo& frame) {
    const bool isKey = isKeySubType(frame.subType) || frame.encodeType == VideoCodec::MJPEG;
    if (!hasPicture_ && !isKey) return SGResult::Ok;  // nothing could decode it
    const std::int64_t time = clock_.NextPicture(frame).decoding;
    Bytes payload = payloadOf(frame);
    if (!hasPicture_) {
        start_ = time;
        BeginPictures(frame, payload);
    } else if (isKey && !codecData_.empty() && std::ranges::equal(Mpeg4Headers(payload), codecData_)) {
        // Only headers equal to the stored ones are cut off. A key frame with different headers
        // keeps them, so that decoders still get the change.
        payload = payload.subspan(codecData_.size());
    }
    pictureTime_ = std::max(time - start_, pictureTime_);

    // Taken before PutObject raises the packet count, so it names the packet in which the picture
    // begins. The count is rounded up: 5000 bytes give (5000 + 2047) / 2048 = 3 packets.
    const CAsfHeader::IndexEntry place{
        static_cast<std::uint32_t>(header_.packets),
        static_cast<std::uint16_t>((payload.size() + kMostInPacket - 1) / kMostInPacket)};
    if (isKey) key_ = place;
    while (pictureTime_ > std::ssize(index_) * kSecond) index_.push_back(key_);
    const auto [rate, per] = clock_.Rate();
    // The picture lasts one interval beyond its time: at 25/1 that is 1'000'000 * 1 / 25 = 40'000
    // µs.
    LastUpTo(pictureTime_ + static_cast<std::int64_t>(kSecond * per / rate));
    // The low bits are the number of the stream, the top bit marks a key frame. Sound has it set
    // in each object.
    const auto stream = static_cast<std::uint8_t>(isKey ? 0x81 : 0x01);
    return PutObject(stream, pictures_++, payload, pictureTime_);
}

void CAsfPacket::BeginPictures(const SGFrameInfo& key, Bytes& payload) {
    hasPicture_ = true;
    if (key.encodeType == VideoCodec::MPEG4) {
        const Bytes header = Mpeg4Headers(payload);
        // Longer headers stay in the payload. `codecData_` then stays empty, which also keeps
        // PutPicture from cutting later key frames.
        if (header.size() <= CAsfHeader::kMostCodecData) {
            codecData_.assign(header.begin(), header.end());
            payload = payload.subspan(header.size());
        }
    }
    const auto [rate, per] = clock_.Rate();
    header_.SetVideo(key, codecData_, 10'000'000 * per / rate);
}

int CAsfPacket::PutSound(SGFrameInfo frame) {
    const auto format = ReadSoundFormat(frame);
    if (!format || frame.channels <= 0) return SGResult::Failure;
    frame.sampleRate = format->sampleRate;
    if (!header_.HasAudio() || (!hasPicture_ && isBroadcast_)) {
        header_.SetAudio(frame, format->aacConfig);
        if (hasPicture_ && Deliver(header_.Build(), SGSeek::FromStart, 0) == 0) return SGResult::Failure;
    }
    // Sound ahead of the first picture is dropped, but only after its format was noted, so that
    // the header sent with that picture has it.
    if (!hasPicture_) return SGResult::Ok;

    if (!track_.Holds(frame)) return SGResult::Ok;
    const double duration = GetAudioFrameDuration(frame);
    const std::int64_t time = clock_.NextSound(frame, duration) - start_;
    LastUpTo(time + std::llround(duration * kMillisecond));
    // Players count an object as one frame.
    return PutSoundFrames(frame, [&](const SoundFrame& one) {
        soundTime_ = std::max<std::int64_t>(time + one.offset, 0);
        return PutObject(0x82, sounds_++, one.data, soundTime_);
    });
}

// Players stop where the header says.
void CAsfPacket::LastUpTo(std::int64_t time) {
    // From µs to units of 100 ns. Negative times become 0 before the cast, which would make them
    // huge.
    header_.duration =
        std::max(header_.duration, static_cast<std::uint64_t>(std::max<std::int64_t>(time, 0)) * 10);
}

// With the header in front, as long as there is none.
int CAsfPacket::PutObject(std::uint8_t stream, std::uint8_t number, Bytes object, std::int64_t time) {
    packets_.clear();
    if (end_ == 0) packets_ = header_.Build();
    const auto length = static_cast<std::uint32_t>(object.size());
    const auto sent = static_cast<std::uint32_t>(std::min(pictureTime_, soundTime_) / kMillisecond);
    std::uint32_t count = 0;
    for (std::uint32_t offset = 0; offset < length; ++count) {
        const auto part = static_cast<std::uint32_t>(std::min<std::size_t>(length - offset, kMostInPacket));
        packets_.resize(packets_.size() + CAsfHeader::kPacketLength);
        // Has to be taken after the resize, which may move the buffer. The added bytes are zero,
        // and so are the padding and the fields not set below.
        std::uint8_t* const at = packets_.data() + packets_.size() - CAsfHeader::kPacketLength;
        at[0] = 0x82;  // two bytes of error correction that aren't used
        at[3] = 0x90;  // the padding has 16 bits
        at[4] = 0x5D;
        // An object of 5000 bytes fills two packets and leaves 904 bytes for a third, which gets
        // 2048 - 904 = 1144 bytes of padding.
        Infra::putLe(at + 5, static_cast<std::uint16_t>(kMostInPacket - part));
        Infra::putLe(at + 7, sent);
        at[13] = stream;
        at[14] = number;
        Infra::putLe(at + 15, offset);
        // Eight bytes follow that belong to the object as a whole: its size and its time. They are
        // the same in each of its packets.
        at[19] = 8;
        Infra::putLe(at + 20, length);
        Infra::putLe(at + 24, static_cast<std::uint32_t>(time / kMillisecond));
        std::copy_n(object.begin() + offset, part, at + kPacketHead);
        offset += part;
    }
    // On failure neither the count nor `end_` moves, so the next object takes the same place, with
    // the header again if none was delivered.
    if (Deliver(packets_, SGSeek::FromStart, end_) != packets_.size()) return SGResult::Failure;
    header_.packets += count;
    end_ += std::ssize(packets_);
    return SGResult::Ok;
}

int CAsfPacket::Finish() {
    if (end_ == 0) return SGResult::Failure;
    if (isBroadcast_) return SGResult::Ok;
    const std::vector<std::uint8_t> index = CAsfHeader::BuildIndex(index_);
    bool isWritten = Deliver(index, SGSeek::FromStart, end_) == index.size();
    end_ += std::ssize(index);
    header_.fileLength = static_cast<std::uint64_t>(end_);
    // Comes last, as only now the length of the file is known. It is written even if the index
    // failed, and the result reports either failure.
    isWritten = Deliver(header_.Build(), SGSeek::FromStart, 0) == CAsfHeader::kLength && isWritten;
    return isWritten ? SGResult::Ok : SGResult::Failure;
}

}  // namespace Quzon::StreamPackage
