/*
 * Turns the payloads of packets into frames that are described by the options, as the packets
 * themselves don't tell rate or channels. Add checks the sequence first, because a part of an AAC
 * frame can only go on in the very next packet. GoOnTo has to run before a frame is handed out,
 * since it moves time_ on to the packet. The bytes belong to buffers_, which the next Add clears.
 */
#include "streamparser/Src/StreamAnalzyer/RTP/RtpSound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/AudioFrame.h"

namespace Quzon::StreamParser {

namespace {

constexpr double kMpegClock = 90'000;

// An AudioSpecificConfig for what the options say.
std::vector<std::uint8_t> ConfigOf(const SP_RTP_PARAM& options) {
    std::vector<std::uint8_t> config(2);
    Infra::putBe(config.data(), PlainAacConfig(options.audioSampleRate, options.audioChannels));
    return config;
}

// Behind a wish for the other side stand the heads of all frames, then what they hold. Files have each frame
// behind its head, and so have senders that leave the wish out. Nothing for those.
std::vector<std::uint8_t> AmrFrames(Bytes payload) {
    constexpr int kMore = 0x80;
    // Bytes of speech by the four bits of type in the head: 0x3C has type 7 and 31 bytes. The
    // types behind the ninth entry have none.
    constexpr std::size_t kLengths[16] = {12, 13, 15, 17, 19, 20, 26, 31, 5};
    Infra::ByteReader reader(payload);
    reader.skip(1);
    std::vector<std::uint8_t> heads, frames;
    do heads.push_back(reader.u8());
    while (reader.ok() && (heads.back() & kMore));
    for (const std::uint8_t head : heads) {
        const Bytes speech = reader.take(kLengths[head >> 3 & 15]);
        frames.push_back(static_cast<std::uint8_t>(head & ~kMore));
        frames.insert(frames.end(), speech.begin(), speech.end());
    }
    // Only an exact fit proves this layout. A wish, the head 0x3C and 31 bytes of speech make 33
    // bytes and give a frame of 32. Otherwise AddPlain takes the payload as it is.
    return reader.ok() && reader.left() == 0 ? frames : std::vector<std::uint8_t>();
}

}  // namespace

bool CRtpSound::Knows(int encodeType) {
    return (encodeType >= AudioCodec::PCM8 && encodeType <= AudioCodec::PCM16Other) ||
           encodeType == AudioCodec::G711uOther ||
           (encodeType >= AudioCodec::G723_1 && encodeType <= AudioCodec::MP3) ||
           encodeType == AudioCodec::Talk;
}

// Time and number go on from where they are. Without lastTime_ the next packet adds no time,
// however far its clock has jumped.
void CRtpSound::Reset() {
    part_.clear();
    sequence_.reset();
    lastTime_.reset();
}

void CRtpSound::Add(const RtpPacket& packet, const SP_RTP_PARAM& options, IFrameCallBack& callback) {
    buffers_.Clear();
    const bool isFirst = !sequence_;
    isDirect_ = !isFirst && packet.sequence == static_cast<std::uint16_t>(*sequence_ + 1);
    sequence_ = packet.sequence;
    if (!isDirect_) part_.clear();
    if (packet.payload.empty()) return;
    // Only the packet right behind the gap is dropped; the next one is direct again. Its number
    // and time are still counted, so that later frames keep their places.
    if (!isFirst && !isDirect_ && options.discardFlag != 0) {
        ++number_;
        GoOnTo(packet, options.audioSampleRate, 0);
    } else if (encodeType_ == AudioCodec::AAC) {
        GoOnTo(packet, options.audioSampleRate, 0);
        AddAac(packet.payload, options, callback);
    } else {
        AddPlain(packet, options, callback);
    }
}

// The lengths of all frames stand before the first one.
void CRtpSound::AddAac(Bytes payload, const SP_RTP_PARAM& options, IFrameCallBack& callback) {
    Infra::ByteReader reader(payload);
    // The first two bytes count the bits of the lengths, 16 for each frame: 32 means two frames.
    const std::size_t count = reader.be<std::uint16_t>() / 16;
    Infra::ByteReader lengths(reader.take(2 * count));
    double time = time_;
    for (std::size_t i = 0; i < count && reader.left() > 0; ++i) {
        // The upper 13 bits are the length, so 0x0800 means 256 bytes.
        const std::size_t length = lengths.be<std::uint16_t>() >> 3;
        // The length is that of the whole frame, even if the packet has just a part. With 600 of
        // 1000 bytes in part_, 400 are still missing.
        const std::size_t missing = length - std::min(length, part_.size());
        const Bytes there = reader.take(std::min(missing, reader.left()));
        part_.insert(part_.end(), there.begin(), there.end());
        if (there.size() < missing) return;  // the rest comes with the next packet
        SP_FRAME_INFO frame = Describe(WithAdtsHeader(ConfigOf(options), std::exchange(part_, {})), options);
        HandOut(frame, time, callback);
        // A frame has 1024 samples, 21.3 ms at 48000 Hz. Only the local time moves on, because the
        // next packet brings its own to time_.
        if (options.audioSampleRate > 0) time += 1'024'000.0 / options.audioSampleRate;
    }
}

void CRtpSound::AddPlain(const RtpPacket& packet, const SP_RTP_PARAM& options, IFrameCallBack& callback) {
    constexpr std::size_t kMpegHeader = 4;
    const std::size_t header = encodeType_ == AudioCodec::MP2 ? kMpegHeader : 0;
    const Bytes payload = packet.payload.subspan(std::min(packet.payload.size(), header));
    std::vector<std::uint8_t> data;
    if (encodeType_ == AudioCodec::AMR) data = AmrFrames(payload);
    if (data.empty()) data.assign(payload.begin(), payload.end());
    if (encodeType_ == AudioCodec::PCM16Other) {
        // Half a sample can't be swapped, so the packet gives no frame. lastTime_ stays as it was,
        // and the next packet's step covers this time too.
        if (data.size() % 2 != 0) return;
        for (std::size_t i = 0; i < data.size(); i += 2) std::swap(data[i], data[i + 1]);
    }
    // The duration is worked out from the described frame, so this comes before GoOnTo, and time_
    // is right only after that.
    SP_FRAME_INFO frame = Describe(std::move(data), options);
    GoOnTo(packet, options.audioSampleRate, AudioFrameDurationMs(frame));
    HandOut(frame, time_, callback);
}

SP_FRAME_INFO CRtpSound::Describe(std::vector<std::uint8_t> data, const SP_RTP_PARAM& options) {
    const Bytes own = buffers_.Push(std::move(data));
    SP_FRAME_INFO frame;
    frame.type = FrameType::Audio;
    frame.streamType = StreamType::RTP;
    frame.encodeType = encodeType_;
    frame.payload = frame.frame = own.data();
    frame.payloadLength = frame.frameLength = static_cast<int>(own.size());
    frame.sampleRate = options.audioSampleRate;
    frame.channels = options.audioChannels;
    frame.bitsPerSample = encodeType_ == AudioCodec::PCM8 ? 8 : 16;
    frame.channelCount = static_cast<std::uint16_t>(options.channelCount);
    frame.channelId = options.channelId;
    return frame;
}

// Most clocks count samples, that of MPEG audio doesn't. How long a packet lasts tells them apart.
void CRtpSound::GoOnTo(const RtpPacket& packet, int sampleRate, double duration) {
    const double ticks = lastTime_ ? static_cast<std::int32_t>(packet.time - *lastTime_) : 0;
    lastTime_ = packet.time;
    if (sampleRate <= 0) return;
    // An MP2 frame of 1152 samples at 48000 Hz lasts 24 ms. A step of 2160 ticks would be 45 ms if
    // they were samples, but is 24 ms at 90 kHz, so the clock is that of MPEG. Only direct
    // neighbours are compared, as a gap makes the step longer. Once found, the clock stays, even
    // over a reset.
    if (isDirect_ && duration > 0 && ticks * 1000 / sampleRate > duration + 1 &&
        std::abs(ticks * 1000 / kMpegClock - duration) < 1)
        hasMpegClock_ = true;
    time_ += ticks * 1000 / (hasMpegClock_ ? kMpegClock : sampleRate);
}

void CRtpSound::HandOut(SP_FRAME_INFO& frame, double time, IFrameCallBack& callback) {
    // Returning before the count keeps empty frames from leaving holes in the numbers.
    if (frame.payloadLength == 0) return;
    frame.number = ++number_;
    frame.timeStamp = static_cast<std::uint32_t>(std::llround(time));
    callback.OnFrame(frame);
}

}  // namespace Quzon::StreamParser
